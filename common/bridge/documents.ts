import type {
  FountainOpenAnswer,
  ManuscriptPrintRequest,
  ManuscriptSaveOutcome,
  ManuscriptSaveRequest,
} from "../documents/manuscripts.ts";
import { ask, request } from "./kinds.ts";

export const documentMembers = {
  chooseExportFolder: ask<string | null>("export:chooseFolder"),
  writeExportBundle: request<[payload: unknown], unknown>("export:writeBundle"),

  manuscriptSave: request<[payload: ManuscriptSaveRequest], ManuscriptSaveOutcome>("manuscript:save"),
  manuscriptSavePdf: request<[payload: ManuscriptPrintRequest], ManuscriptSaveOutcome>("manuscript:savePdf"),
  manuscriptOpenFountain: ask<FountainOpenAnswer>("manuscript:openFountain"),

  migrationChooseSource: request<[tool: string, mode: string], string | null>("migration:choose"),
  migrationReadSource: request<[tool: string, sourcePath: string], unknown>("migration:read"),
  migrationReleaseSource: request<[token: string], unknown>("migration:release"),
};
