import type {
  CreateWorldOutcome,
  GameSystemState,
  NewWorldFolderState,
  PersonalDefaultRecord,
  Schema,
  TemplateApplyResult,
  TemplateSummary,
} from "../schemas.ts";
import { ask, request } from "./kinds.ts";

export const schemaMembers = {
  schemasListAll: ask<Schema[]>("schemas:listAll"),
  schemasSave: request<[schema: Schema, token: string], Schema[]>("schemas:save"),
  schemasResetToBundled: request<[id: string, token: string], Schema[]>("schemas:resetToBundled"),
  schemasBundledIds: ask<string[]>("schemas:bundledIds"),
  schemasBundledShapes: ask<Record<string, Schema>>("schemas:bundledShapes"),
  schemasActiveTemplateShapes: ask<Record<string, Schema>>("schemas:activeTemplateShapes"),
  schemasEarlierBuiltInIds: ask<string[]>("schemas:earlierBuiltInIds"),

  gameSystemListTemplates: ask<TemplateSummary[]>("game-system:listTemplates"),
  gameSystemRead: ask<GameSystemState>("game-system:read"),
  gameSystemApplyToFreshWorld: request<[templateId: string], TemplateApplyResult>(
    "game-system:applyToFreshWorld",
  ),
  gameSystemInspectFolder: request<[folderPath: string], NewWorldFolderState>("game-system:inspectFolder"),
  gameSystemCreateWorld: request<
    [folderPath: string, name: string, templateId: string, presetId?: string],
    CreateWorldOutcome
  >("game-system:createWorld"),
  gameSystemPlanSwitch: request<[templateId: string], unknown>("game-system:planSwitch"),
  gameSystemSwitch: request<
    [templateId: string, choices: Readonly<Record<string, "keep" | "theirs">>, previewToken: string],
    unknown
  >("game-system:switch"),

  schemaPresetsList: ask<unknown[]>("schema-presets:list"),
  schemaPresetsSaveFromWorld: request<
    [name: string, description: string, typeIds: readonly string[]],
    unknown
  >("schema-presets:saveFromWorld"),
  schemaPresetsRename: request<[id: string, name: string, description: string], unknown>(
    "schema-presets:rename",
  ),
  schemaPresetsDelete: request<[id: string], unknown>("schema-presets:delete"),
  schemaPresetsImport: ask<unknown>("schema-presets:import"),
  schemaPresetsExport: request<[id: string], unknown>("schema-presets:export"),
  schemaPresetsPlanApply: request<[id: string], unknown>("schema-presets:planApply"),
  schemaPresetsApply: request<
    [id: string, choices: Readonly<Record<string, "keep" | "merge">>, previewToken: string],
    unknown
  >("schema-presets:apply"),

  personalDefaultsList: ask<string[]>("personal-defaults:list"),
  personalDefaultsGet: request<[id: string], PersonalDefaultRecord | null>("personal-defaults:get"),
  personalDefaultsWrite: request<[record: PersonalDefaultRecord], void>("personal-defaults:write"),
  personalDefaultsDelete: request<[id: string], void>("personal-defaults:delete"),
};
