import { ask, request } from "./kinds.ts";

export const documentMembers = {
  chooseExportFolder: ask<string | null>("export:chooseFolder"),
  writeExportBundle: request<[payload: unknown], unknown>("export:writeBundle"),

  manuscriptSave: request<[payload: unknown], unknown>("manuscript:save"),
  manuscriptSavePdf: request<[payload: unknown], unknown>("manuscript:savePdf"),
  manuscriptOpenFountain: ask<unknown>("manuscript:openFountain"),

  migrationChooseSource: request<[tool: string, mode: string], string | null>("migration:choose"),
  migrationReadSource: request<[tool: string, sourcePath: string], unknown>("migration:read"),
  migrationReleaseSource: request<[token: string], unknown>("migration:release"),
};
