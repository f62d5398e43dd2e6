/*
 * Describes the requests for exporting bundles, saving, printing and opening manuscripts, and
 * reading a source for migration. There are no pushes, so a screen learns each outcome from the
 * promise of its own call.
 */
import type { ExportBundlePayload, ExportBundleResult } from "../documents/export-bundle.ts";
import type {
  FountainOpenAnswer,
  ManuscriptPrintRequest,
  ManuscriptSaveOutcome,
  ManuscriptSaveRequest,
} from "../documents/manuscripts.ts";
import type { MigrationReadAnswer } from "../documents/migration.ts";
import { ask, request } from "./kinds.ts";

/**
 * `chooseExportFolder` and `migrationChooseSource` can answer null, which a caller must handle
 * before passing a path on. `manuscriptStopPdf` takes no arguments, so a button can name it
 * directly as its click handler.
 */
export const documentCalls = {
  chooseExportFolder: ask<string | null>("export:chooseFolder"),
  writeExportBundle: request<[payload: ExportBundlePayload], ExportBundleResult>("export:writeBundle"),

  manuscriptSave: request<[payload: ManuscriptSaveRequest], ManuscriptSaveOutcome>("manuscript:save"),
  manuscriptSavePdf: request<[payload: ManuscriptPrintRequest], ManuscriptSaveOutcome>("manuscript:savePdf"),
  /** Ends the printing that this window asked for; that request then answers as cancelled. */
  manuscriptStopPdf: ask<void>("manuscript:stopPdf"),
  manuscriptOpenFountain: ask<FountainOpenAnswer>("manuscript:openFountain"),

  migrationChooseSource: request<[tool: string, mode: string], string | null>("migration:choose"),
  migrationReadSource: request<[tool: string, sourcePath: string], MigrationReadAnswer>("migration:read"),
  migrationReleaseSource: request<[token: string], void>("migration:release"),
};
