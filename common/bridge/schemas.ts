/*
 * Builds the table of calls for the types of a world, the templates and presets that supply them,
 * and a person's own defaults. Each entry joins a channel name to the types of its arguments and
 * answer, and the table itself keeps no state. Larger changes come in two steps: a planning call
 * takes only an id, and the call that carries it out takes that id again with the choices made and
 * a preview token. The caller holds these between the steps. Apart from the helpers that build the
 * entries, the imports are types and leave nothing behind at runtime.
 */
import type {
  PresetApplyChoice,
  PresetApplyPlan,
  PresetApplyResult,
  PresetDeleted,
  PresetExported,
  PresetImported,
  PresetSaved,
  SchemaPresetSummary,
} from "../schema-presets.ts";
import type {
  CreateWorldOutcome,
  GameSystemState,
  NewWorldFolderState,
  PersonalDefaultRecord,
  Schema,
  TemplateApplyResult,
  TemplateSummary,
} from "../schemas.ts";
import type { TemplateSwitchChoice, TemplateSwitchOutcome, TemplateSwitchPlan } from "../template-switch.ts";
import type { SetAside } from "../world.ts";
import { ask, request, worldSave } from "./kinds.ts";

/**
 * Saving or resetting one type answers an array of types, not just the one that changed. The two
 * calls for shapes answer records keyed by string, so looking up a missing id gives undefined at
 * runtime although the value type is `Schema`. Choices for a switch or a preset are also keyed by
 * string, so the compiler accepts a misspelt key. Creating a world may leave out `presetId`, but
 * never `templateId`. Reading a personal default can answer null, while writing or deleting one
 * answers nothing, so a caller who wants the resulting state has to read it afterwards.
 */
export const schemaCalls = {
  schemasListAll: ask<Schema[]>("schemas:listAll"),
  schemasSave: worldSave<[schema: Schema, token: string], Schema[]>("schemas:save"),
  schemasResetToBundled: worldSave<[id: string, token: string], Schema[]>("schemas:resetToBundled"),
  schemasBundledIds: ask<string[]>("schemas:bundledIds"),
  schemasBundledShapes: ask<Record<string, Schema>>("schemas:bundledShapes"),
  schemasActiveTemplateShapes: ask<Record<string, Schema>>("schemas:activeTemplateShapes"),
  schemasEarlierBuiltInIds: ask<string[]>("schemas:earlierBuiltInIds"),
  /** The types that can still come back: a new one with their id or their folder would keep them out. */
  schemasInBin: ask<Pick<Schema, "id" | "folder">[]>("schemas:inBin"),
  /** The files that keep the world shut. */
  schemasUnreadable: request<[expectedPath: string], string[]>("schemas:unreadable"),
  schemasSetUnreadableAside: request<[expectedPath: string], SetAside>("schemas:setUnreadableAside"),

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
  gameSystemPlanSwitch: request<[templateId: string], TemplateSwitchPlan>("game-system:planSwitch"),
  gameSystemSwitch: request<
    [templateId: string, choices: Readonly<Record<string, TemplateSwitchChoice>>, previewToken: string],
    TemplateSwitchOutcome
  >("game-system:switch"),

  schemaPresetsList: ask<SchemaPresetSummary[]>("schema-presets:list"),
  schemaPresetsSaveFromWorld: request<
    [name: string, description: string, typeIds: readonly string[]],
    PresetSaved
  >("schema-presets:saveFromWorld"),
  schemaPresetsRename: request<[id: string, name: string, description: string], PresetSaved>(
    "schema-presets:rename",
  ),
  schemaPresetsDelete: request<[id: string], PresetDeleted>("schema-presets:delete"),
  schemaPresetsImport: ask<PresetImported>("schema-presets:import"),
  schemaPresetsExport: request<[id: string], PresetExported>("schema-presets:export"),
  schemaPresetsPlanApply: request<[id: string], PresetApplyPlan>("schema-presets:planApply"),
  schemaPresetsApply: request<
    [id: string, choices: Readonly<Record<string, PresetApplyChoice>>, previewToken: string],
    PresetApplyResult
  >("schema-presets:apply"),

  personalDefaultsList: ask<string[]>("personal-defaults:list"),
  personalDefaultsGet: request<[id: string], PersonalDefaultRecord | null>("personal-defaults:get"),
  personalDefaultsWrite: request<[record: PersonalDefaultRecord], void>("personal-defaults:write"),
  personalDefaultsDelete: request<[id: string], void>("personal-defaults:delete"),
};
