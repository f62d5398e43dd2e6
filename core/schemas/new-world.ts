// What a folder is that a person chose for a world, and a new world in it. The world is made before it is
// opened, so that its first opening already finds the template's entry types.

import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";

import type {
  CreateWorldOutcome,
  CreateWorldRefusalReason,
  NewWorldFolderState,
} from "../../common/schemas.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { worldFolderNameFor } from "../../common/world-folder-name.ts";
import { isNotFound } from "../base/file-presence.ts";
import { HALVEK_DIR_NAME_MIRROR } from "../disk/lineage-fence.ts";
import { ENUM_LISTS_FOLDER_NAME } from "../formats/pick-list-format.ts";
import { isSameFolder } from "../base/folder-relations.ts";
import { SCHEMAS_FOLDER_NAME } from "../formats/entry-types/built-in-schemas.ts";
import { GAME_SYSTEM_CONFIG_DIRNAME } from "../formats/entry-types/game-system-config.ts";
import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";
import { applyTemplateToFreshWorld } from "./schema-migration.ts";

/** A folder that holds any of these names is a world. */
export const WORLD_SIGNALS: readonly string[] = [
  SCHEMAS_FOLDER_NAME,
  "_world",
  GAME_SYSTEM_CONFIG_DIRNAME,
  ENUM_LISTS_FOLDER_NAME,
  HALVEK_DIR_NAME_MIRROR,
];
export const MARKDOWN_PROBE_DEPTH = 3;
export const MARKDOWN_PROBE_LIMIT = 2000;

/** The device's preset library, as far as a new world needs it. */
export interface NewWorldPresets {
  /** Null when the library has no such preset. */
  getPreset: (presetId: string) => Promise<{ name: string } | null>;
  planPresetApply: (
    root: string,
    presetId: string,
  ) => Promise<
    | { status: "ready"; different: readonly { id: string }[]; token: string }
    | { status: "refused"; detail: string }
  >;
  applyPreset: (
    root: string,
    presetId: string,
    choices: Record<string, "keep" | "merge">,
    token: string,
  ) => Promise<{ status: "applied" } | { status: "refused"; reason: string; detail: string }>;
}

export interface CreateWorldOptions {
  /** The computer's own folders, which may never be a world themselves. */
  protectedPaths?: readonly string[];
  presetId?: string | null;
  presets?: NewWorldPresets;
  /** The day to record, YYYY-MM-DD; today by default. */
  applied?: string;
}

/** Never throws for a folder it cannot read. */
export async function inspectNewWorldFolder(
  folder: unknown,
  options: { protectedPaths?: readonly string[] } = {},
): Promise<NewWorldFolderState> {
  if (typeof folder !== "string" || !path.isAbsolute(folder)) {
    return { state: "unreadable", detail: "the folder must be an absolute path" };
  }
  let names: string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    return {
      state: "unreadable",
      detail: isNotFound(error) ? "the folder does not exist" : messageOf(error),
    };
  }
  // Asked first, so that a world which already lives at one of the computer's own folders still opens.
  if (names.some(isWorldSignal)) return { state: "doverodiz" };
  const world = await worldAround(folder, options.protectedPaths ?? []);
  if (world !== null && (await mayRead(world, folder))) return { state: "part-of-world", world };

  if (isComputersOwnFolder(folder, options.protectedPaths ?? [])) {
    const resolved = path.resolve(folder);
    const folderName = path.basename(resolved) || resolved;
    return { state: "new", folderName, empty: false, ownFolderRequired: true };
  }
  const probe: MarkdownProbe = { left: MARKDOWN_PROBE_LIMIT, hasPassedWorld: false };
  try {
    // A folder of plain notes, from another editor or from before there were entry types, opens as a world.
    if (await holdsMarkdown(folder, 0, probe)) return { state: "doverodiz" };
  } catch (error) {
    return { state: "unreadable", detail: messageOf(error) };
  }
  if (world !== null) return { state: "part-of-world", world };
  const folderName = path.basename(folder);
  // Where people keep their worlds, the next one belongs beside the others and not around them.
  if (probe.hasPassedWorld) return { state: "new", folderName, empty: false, ownFolderRequired: true };
  return { state: "new", folderName, empty: names.every((name) => name.startsWith(".")) };
}

/** In one of the computer's own folders, other things have their place beside a world that lives there. */
async function worldAround(folder: string, protectedPaths: readonly string[]): Promise<string | null> {
  for (let place = path.dirname(path.resolve(folder)); ; place = path.dirname(place)) {
    if (isComputersOwnFolder(place, protectedPaths)) return null;
    const names = await readdir(place).catch(() => []);
    if (names.some(isWorldSignal)) return place;
  }
}

/** Whoever once opened the folder around their notes as a world has one there that reads none of them. */
async function mayRead(world: string, folder: string): Promise<boolean> {
  const [top = ""] = path.relative(world, path.resolve(folder)).split(path.sep);
  // Where its types are not known, it may read any folder.
  const types = await listSchemaFolders(world).catch(() => []);
  return types.length === 0 || /^[._]/.test(top) || types.some((type) => type.folder === top);
}

const isWorldSignal = (name: string): boolean => WORLD_SIGNALS.includes(name);

/** Only the folder itself counts, not one inside or above it. */
export function isComputersOwnFolder(folder: string, protectedPaths: readonly string[]): boolean {
  const resolved = path.resolve(folder);
  const isDriveTop = resolved === path.parse(resolved).root;
  return isDriveTop || protectedPaths.some((own) => own !== "" && isSameFolder(own, folder));
}

/** Who keeps the chosen folder's name gets the world in that folder, anyone else in a new one inside it. */
export function newWorldTargetFor(folder: string, name: string, ownFolderRequired = false): string | null {
  const folderName = worldFolderNameFor(name);
  if (folderName === null) return null;
  const resolved = path.resolve(folder);
  const isChosenFolder = folderName === path.basename(resolved) && !ownFolderRequired;
  return isChosenFolder ? resolved : path.join(resolved, folderName);
}

export async function createWorldWithTemplate(
  folder: string,
  name: unknown,
  templateId: string,
  options: CreateWorldOptions = {},
): Promise<CreateWorldOutcome> {
  const { protectedPaths = [], presetId, presets, applied } = options;
  if (typeof name !== "string") return refuse("invalid-name", "the world needs a name");

  let presetName: string | null = null;
  if (presetId) {
    const preset = await readPreset(presetId, presets);
    if ("problem" in preset) return refuse("preset-refused", preset.problem);
    presetName = preset.name;
  }

  const chosen = await inspectNewWorldFolder(folder, { protectedPaths });
  if (chosen.state === "unreadable") return refuse("unreadable", chosen.detail);
  if (chosen.state === "doverodiz") return refuse("not-new", "this folder already holds a world");
  if (chosen.state === "part-of-world") return refuse("not-new", "this folder is a part of a world");
  const target = newWorldTargetFor(folder, name, chosen.ownFolderRequired);
  if (target === null) {
    return refuse("invalid-name", "the world needs a name made of letters or numbers");
  }
  if (target !== path.resolve(folder)) {
    const problem = await occupiedTarget(target, protectedPaths);
    if (problem) return problem;
  }

  const apply = await applyTemplateToFreshWorld(target, templateId, applied === undefined ? {} : { applied });
  if (apply.status !== "applied") return refuse("template-refused", apply.detail);
  if (!presetId || !presets || presetName === null) return { status: "created", path: target, apply };
  const problem = await layPresetOver(target, presetId, presets);
  return { status: "created", path: target, apply, preset: { name: presetName, problem } };
}

async function readPreset(
  presetId: string,
  presets: NewWorldPresets | undefined,
): Promise<{ name: string } | { problem: string }> {
  try {
    const preset = await presets?.getPreset(presetId);
    return preset ?? { problem: "the entry type preset you chose is no longer on this computer" };
  } catch (error) {
    // The library words what a person can act on; any other message would mean nothing to them.
    const isForPeople = error instanceof Error && error.name === "PresetFileError";
    const reason = isForPeople ? ` (${error.message})` : "";
    return { problem: `the entry type preset could not be read${reason}` };
  }
}

/** The refusal, when something already stands where the world would go. An empty folder may be used. */
async function occupiedTarget(
  target: string,
  protectedPaths: readonly string[],
): Promise<CreateWorldOutcome | null> {
  try {
    await stat(target);
  } catch (error) {
    return isNotFound(error) ? null : refuse("unreadable", messageOf(error));
  }
  const existing = await inspectNewWorldFolder(target, { protectedPaths });
  if (existing.state === "new" && existing.empty) return null;
  return refuse("target-exists", `a folder called "${path.basename(target)}" is already there`);
}

/** The problem, or null. The preset lands whole or not at all, so the template's world stands either way. */
async function layPresetOver(
  root: string,
  presetId: string,
  presets: NewWorldPresets,
): Promise<string | null> {
  const plan = await presets.planPresetApply(root, presetId);
  if (plan.status !== "ready") return plan.detail;
  const choices = Object.fromEntries(plan.different.map(({ id }) => [id, "merge" as const]));
  const result = await presets.applyPreset(root, presetId, choices, plan.token);
  return result.status === "applied" || result.reason === "nothing-to-do" ? null : result.detail;
}

function refuse(reason: CreateWorldRefusalReason, detail: string): CreateWorldOutcome {
  return { status: "refused", reason, detail };
}

interface MarkdownProbe {
  /** How many more names it may look at. */
  left: number;
  hasPassedWorld: boolean;
}

/** Looks at a folder's own files before it opens any subfolder. Links are passed over, and so are whole worlds. */
async function holdsMarkdown(folder: string, depth: number, probe: MarkdownProbe): Promise<boolean> {
  if (depth > MARKDOWN_PROBE_DEPTH || probe.left <= 0) return false;
  let entries: Dirent[];
  try {
    entries = await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if (isNotFound(error)) return false;
    throw error;
  }
  if (entries.some(({ name }) => isWorldSignal(name))) {
    probe.hasPassedWorld = true;
    return false;
  }
  const isSkipped = (name: string): boolean => name.startsWith(".") || name === "node_modules";
  for (const entry of entries) {
    probe.left -= 1;
    if (probe.left <= 0) return false;
    if (!isSkipped(entry.name) && entry.isFile() && /\.md$/i.test(entry.name)) return true;
  }
  for (const entry of entries) {
    if (isSkipped(entry.name) || !entry.isDirectory()) continue;
    if (await holdsMarkdown(path.join(folder, entry.name), depth + 1, probe)) return true;
  }
  return false;
}
