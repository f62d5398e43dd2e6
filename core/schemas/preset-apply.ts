// Schema presets and the open world: saving some of its types as a preset, and laying a preset over it. Applying only adds:
// types and pick lists that are missing, and missing fields where the person said so. Nothing is kept between the preview
// and the apply, which plans again and refuses when its plan is another one.

import { isDeepStrictEqual } from "node:util";

import type { EnumList } from "../../common/one-file.ts";
import type {
  PresetApplyChoice,
  PresetApplyPlan,
  PresetApplyPreview,
  PresetApplyRefusal,
  PresetApplyResult,
  SchemaPresetSummary,
} from "../../common/schema-presets.ts";
import type { Schema } from "../../common/schemas.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { withoutIdentity } from "../disk/object-uid.ts";
import { persistCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { oneFileObjectPath } from "../formats/one-file-address.ts";
import { parseEnumListYaml } from "../formats/pick-list-format.ts";
import {
  GAME_SYSTEM_CONFIG_DIRNAME,
  GAME_SYSTEM_CONFIG_FILENAME,
} from "../formats/entry-types/game-system-config.ts";
import {
  isPresetName,
  presetDescription,
  PresetFileError,
  presetIdFromName,
  serialisePreset,
} from "./preset-file.ts";
import type { SchemaPreset } from "./preset-file.ts";
import { PRESET_GONE, PRESET_NEEDS_NAME } from "./preset-library.ts";
import type { PresetLibrary } from "./preset-library.ts";
import { canonicalSchemaText } from "../formats/entry-types/retired-shipped-versions.ts";
import { forgetSchemaSelfHeal } from "./schema-self-heal.ts";
import {
  backupKind,
  commitChange,
  enumListWrite,
  fieldLabel,
  historyProblem,
  previewToken,
  readWorldSchemas,
  schemaWrite,
  takeBackupPoint,
  typeFolders,
} from "./world-type-changes.ts";
import type { WorldSchemaFiles } from "./world-type-changes.ts";

/**
 * Reads the chosen types from the world, gathers the pick lists their fields name and hands the
 * whole to the library as a new preset. The checks come before the save, so a bad name, an empty
 * choice or one unreadable type leaves no half-made preset. `today` defaults to the first ten
 * characters of the ISO time, which is the day in UTC and not always the local one.
 */
export async function savePresetFromWorld(
  library: Pick<PresetLibrary, "saveNewPreset">,
  root: string,
  wish: { name: string; description: string; typeIds: readonly string[] },
  today: string = new Date().toISOString().slice(0, "YYYY-MM-DD".length),
): Promise<SchemaPresetSummary> {
  const name = wish.name.trim();
  if (!isPresetName(name)) throw new PresetFileError(PRESET_NEEDS_NAME);
  if (wish.typeIds.length === 0) throw new PresetFileError("Choose at least one entry type.");

  const files = await readWorldSchemas(root);
  const schemas = wish.typeIds.map((id) => {
    const schema = files.get(id)?.value;
    if (!schema) throw new PresetFileError(`The entry type "${id}" could not be read in this world.`);
    return withoutIdentity(schema);
  });
  const enumLists: EnumList[] = [];
  // Types may share a list, so the ids pass through a set and each list is read once; sorting
  // keeps the order in the preset independent of the order of the types.
  for (const id of [...new Set(schemas.flatMap(enumListsUsedBy))].toSorted()) {
    const text = await readEntryFile(root, enumListPath(id));
    const list = text === null ? null : parseEnumListYaml(text);
    // The field goes on naming a list that is not there.
    if (list) enumLists.push(withoutIdentity(list));
  }
  return library.saveNewPreset({
    id: presetIdFromName(name),
    name,
    description: presetDescription(wish.description),
    game_system: await readGameSystem(root),
    created: today,
    schemas,
    enum_lists: enumLists,
  });
}

/** The pick lists that a type's fields draw on. */
export function enumListsUsedBy(schema: Schema): string[] {
  // The columns of a data table are looked at in place of the table field itself, since a column
  // can name a pick list too.
  const fields = schema.fields.flatMap((field) => (field.type === "data_table" ? field.columns : field));
  const sources = fields.flatMap((field) =>
    (field.type === "enum" || field.type === "enum_list") && field.source ? [field.source] : [],
  );
  return [...new Set(sources)].toSorted();
}

export async function planPresetApply(
  library: Pick<PresetLibrary, "getPreset">,
  root: string,
  presetId: string,
): Promise<PresetApplyPlan> {
  const plan = await planFor(library, root, presetId);
  return "preview" in plan ? plan.preview : plan;
}

/**
 * Plans again from disk, compares tokens, picks what to write, takes the backup, writes and then
 * commits. The order matters: up to the write a failed step ends in a refusal, while after it a
 * failed commit can only add a notice, because the files are already there.
 */
export async function applyPreset(
  library: Pick<PresetLibrary, "getPreset">,
  root: string,
  presetId: string,
  choices: Readonly<Record<string, PresetApplyChoice>>,
  expectedToken: string,
): Promise<PresetApplyResult> {
  const plan = await planFor(library, root, presetId);
  if (!("preview" in plan)) return plan;
  const { preview, files } = plan;
  if (preview.token !== expectedToken) {
    return refuse(
      "stale",
      "This world changed since the preview was made. Look at the changes again before applying. Nothing was changed.",
    );
  }
  const isMerged = (id: string): boolean => Object.hasOwn(choices, id) && choices[id] === "merge";
  // Missing types go in without a choice; a type that differs goes in only with the choice
  // `merge`. Blocked types are in neither list, so no choice can bring them in.
  const schemas = [...plan.addedTypes, ...plan.mergedTypes.filter(({ id }) => isMerged(id))];
  if (schemas.length === 0 && plan.addedLists.length === 0) {
    return refuse(
      "nothing-to-do",
      "This world already has everything this preset would add. Nothing was changed.",
    );
  }

  const keepsHistory = preview.backup === "git";
  // The files that the write is going to touch. A type the world already has goes by the path it
  // was read from, a new one by its standard address.
  const touchable = [
    ...schemas.map(({ id }) => files.get(id)?.rel ?? oneFileObjectPath({ kind: "schema", id })),
    ...plan.addedLists.map(({ id }) => enumListPath(id)),
  ];
  // A world without git counts as backed up with no commit and no paths, so the steps below can
  // treat both cases alike, and `backupCommit` comes out null.
  const backup = keepsHistory
    ? await takeBackupPoint(root, touchable, `Backup before applying the preset ${preview.preset.name}`)
    : { ok: true as const, commit: null, paths: [] };
  if (!backup.ok) {
    return refuse(
      "backup-failed",
      `Tavro could not take a backup point (${backup.reason}), so it did not apply the preset. Nothing was changed.`,
    );
  }

  const act = `Apply the preset ${preview.preset.name}`;
  const members = [
    ...schemas.map((schema) => schemaWrite(schema, files)),
    ...plan.addedLists.map((list) => enumListWrite(list, null)),
  ];
  const intent = { intent: act, subsystem: "schema-preset:apply", members };
  // The landing gets the folders of the world's types and those of the types being written,
  // because a new type such as `port` is not in `files` yet.
  const folders = {
    ...typeFolders(files),
    ...Object.fromEntries(schemas.map(({ id, folder }) => [id, folder])),
  };
  const landing = await persistCrossFamilyIntent(root, intent, folders);
  if (!landing.ok) return refuse("write-failed", `The preset was not applied: ${landing.error}`);
  forgetSchemaSelfHeal(root);

  const paths = landing.results.map(({ relativePath }) => relativePath.replaceAll("\\", "/")).toSorted();
  let { notice } = landing;
  if (keepsHistory) {
    const problem = await commitChange(root, [...backup.paths, ...paths], act);
    if (problem !== null) {
      notice = `The preset is applied, but Tavro could not record it in this world's history (${problem}).`;
    }
  }
  return {
    status: "applied",
    backupCommit: backup.commit,
    schemasWritten: schemas.map(({ id }) => id).toSorted(),
    enumsWritten: plan.addedLists.map(({ id }) => id).toSorted(),
    paths,
    ...(notice !== undefined && { notice }),
  };
}

interface ApplyPlan {
  preview: PresetApplyPreview;
  files: WorldSchemaFiles;
  addedTypes: Schema[];
  /** The world's types with the preset's further fields; written only where the person chose that. */
  mergedTypes: Schema[];
  addedLists: EnumList[];
}

/**
 * Three things must hold before anything is compared, and the first that fails gives the refusal:
 * no revision history in the way, a preset that can be read, and entry types that can be read.
 * Doubt about the history refuses just as a confirmed one does.
 */
async function planFor(
  library: Pick<PresetLibrary, "getPreset">,
  root: string,
  presetId: string,
): Promise<ApplyPlan | PresetApplyRefusal> {
  const history = await historyProblem(root, {
    active:
      "This world keeps a Vodeziz’ Eviz revision history, and applying a preset is not recorded in that history yet, so Tavro will not apply it. Nothing was changed.",
    unsure: (detail) =>
      `Tavro could not confirm whether this world keeps a revision history (${detail}), so it will not apply the preset. Nothing was changed.`,
  });
  if (history !== null) return refuse("lineage-active", history);

  let preset: SchemaPreset | null;
  try {
    preset = await library.getPreset(presetId);
  } catch (error) {
    const sentence = error instanceof PresetFileError ? error.sentence : "That preset could not be read.";
    return refuse("invalid-preset", `${sentence} Nothing was changed.`);
  }
  if (!preset) return refuse("unknown-preset", `${PRESET_GONE} Nothing was changed.`);

  let files: WorldSchemaFiles;
  try {
    files = await readWorldSchemas(root);
  } catch (error) {
    const detail = `This world's entry types could not be read (${messageOf(error)}). Nothing was changed.`;
    return refuse("unreadable-world", detail);
  }
  return buildPlan(root, preset, files);
}

async function buildPlan(root: string, preset: SchemaPreset, files: WorldSchemaFiles): Promise<ApplyPlan> {
  const types = compareTypes(preset, files);
  const lists = await compareEnumLists(root, preset);
  const worldSystem = await readGameSystem(root);
  const { id, name, game_system } = preset;
  // A preset that names no game system fits any world. One that names a system differs from a
  // world that names none, and the preview then shows `world` as null.
  const isOtherSystem = game_system !== null && game_system !== worldSystem;

  // The token is made of this record's JSON, so the order of its keys is part of it.
  const shown: Omit<PresetApplyPreview, "status" | "token"> = {
    preset: { id, name, game_system },
    otherGameSystem: isOtherSystem ? { preset: game_system, world: worldSystem } : null,
    added: types.addedTypes.map((schema) => ({ id: schema.id, name: schema.name })),
    same: types.same,
    different: types.different,
    blocked: types.blocked,
    enums: { added: lists.addedLists.map((list) => list.name), kept: lists.kept },
    backup: await backupKind(root),
  };
  // Covers the bytes of the world's type files and of its copies of the preset's lists, the preset
  // itself and what is shown. A changed byte that the preview would not show still makes the plan
  // another one, and so does a world that gains git in between, since `backup` is part of `shown`.
  const token = previewToken([
    ...[...files.values()].map(({ rel, raw }) => `${rel}:${entryByteHash(raw)}`),
    ...lists.tokens,
    serialisePreset(preset),
    JSON.stringify(shown),
  ]);
  return {
    preview: { status: "ready", ...shown, token },
    files,
    addedTypes: types.addedTypes,
    mergedTypes: types.mergedTypes,
    addedLists: lists.addedLists,
  };
}

/**
 * Sorts each of the preset's types into one of four groups: added, same, different or blocked. A
 * different type also leaves its merged form in `mergedTypes`, ready should the person choose it.
 */
function compareTypes(preset: SchemaPreset, files: WorldSchemaFiles) {
  const addedTypes: Schema[] = [];
  const mergedTypes: Schema[] = [];
  const same: PresetApplyPreview["same"] = [];
  const different: PresetApplyPreview["different"] = [];
  const blocked: PresetApplyPreview["blocked"] = [];
  // Two types in one folder would read each other's entries, and many disks take "Ships" and "ships" for one.
  const folderOwners = new Map<string, string>();
  for (const { value } of files.values()) if (value) folderOwners.set(value.folder.toLowerCase(), value.id);

  for (const theirs of preset.schemas) {
    const { id, name, folder } = theirs;
    const file = files.get(id);
    if (!file) {
      const owner = folderOwners.get(folder.toLowerCase());
      if (owner === undefined) {
        addedTypes.push(theirs);
        // Claimed at once, so that a later type of the same preset with that folder is blocked.
        // The owner is then not in `files`, and the reason names it by its id.
        folderOwners.set(folder.toLowerCase(), id);
      } else {
        const ownerName = files.get(owner)?.value?.name ?? owner;
        blocked.push({ id, name, reason: `Its folder "${folder}" already belongs to ${ownerName}.` });
      }
      continue;
    }
    const mine = file.value;
    // The file is there, so the type must not count as missing: an added type would be written
    // over it.
    if (!mine) {
      const reason = "This world's version of it could not be read, so Tavro leaves it alone.";
      blocked.push({ id, name, reason });
      continue;
    }
    const myFields = new Map(mine.fields.map((field) => [field.id, field]));
    const missing = theirs.fields.filter((field) => !myFields.has(field.id));
    // With no field to add, the type counts as the same even where shared fields differ, because a
    // merge could change nothing.
    if (missing.length === 0 || canonicalSchemaText(mine) === canonicalSchemaText(theirs)) {
      same.push({ id, name: mine.name });
      continue;
    }
    // Shared ids with another definition, labelled by the preset's field: in a world whose `crew`
    // is called Hands, the preview says Crew.
    const keptYours = theirs.fields.filter((field) => {
      const own = myFields.get(field.id);
      return own !== undefined && !isDeepStrictEqual(own, field);
    });
    const labels = { missingFields: missing.map(fieldLabel), keptYours: keptYours.map(fieldLabel) };
    different.push({ id, name: mine.name, ...labels });
    // The world's own name, folder and fields win, and the missing fields follow in the preset's
    // order: crew and motto in the world, crew and rig in the preset, give crew, motto, rig.
    mergedTypes.push({ ...mine, fields: [...mine.fields, ...missing] });
  }
  return { addedTypes, mergedTypes, same, different, blocked };
}

async function compareEnumLists(root: string, preset: SchemaPreset) {
  const addedLists: EnumList[] = [];
  const kept: string[] = [];
  const tokens: string[] = [];
  for (const list of preset.enum_lists) {
    const text = await readEntryFile(root, enumListPath(list.id));
    // `absent` is recorded too, so a list that appears between preview and apply makes the token
    // stale.
    tokens.push(`enum:${list.id}:${text === null ? "absent" : entryByteHash(text)}`);
    // A list file that exists is kept even when it cannot be read; it then goes by the preset's
    // name for it.
    if (text === null) addedLists.push(list);
    else kept.push(parseEnumListYaml(text)?.name ?? list.name);
  }
  return { addedLists, kept, tokens };
}

/** The template that the world's record names, whether it loads or not. */
async function readGameSystem(root: string): Promise<string | null> {
  const text = await readEntryFile(root, `${GAME_SYSTEM_CONFIG_DIRNAME}/${GAME_SYSTEM_CONFIG_FILENAME}`);
  if (text === null) return null;
  try {
    const record = yamlCompat.load(text);
    const template = isMapping(record) ? record["template"] : null;
    return typeof template === "string" ? template : null;
  } catch {
    // A broken record counts as naming no system, so it stops neither a save nor a preview.
    return null;
  }
}

function enumListPath(id: string): string {
  return oneFileObjectPath({ kind: "enum_list", id });
}

function refuse(reason: PresetApplyRefusal["reason"], detail: string): PresetApplyRefusal {
  return { status: "refused", reason, detail };
}
