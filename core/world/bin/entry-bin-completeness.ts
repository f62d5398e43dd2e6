/**
 * What must leave or change together with a removed object: another active calendar, the other half of a mirrored
 * relationship, every entry of an entry type.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { isNothingThere } from "../../base/file-presence.ts";
import { ACTIVE_CALENDAR_CONFIG_FILENAME, CALENDARS_DIRNAME } from "../../formats/calendar-names.ts";
import { readActiveCalendarChoice } from "../../singletons/active-calendar.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { oneFileObjectPath } from "../../formats/one-file-address.ts";
import { schemaFolderIn } from "./bin-entry-types.ts";
import { readConfined } from "./entry-bin-plan.ts";
import { type LifecyclePlan } from "../../saving/lifecycle-plans.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";

type Removal = Pick<LifecyclePlan, "action" | "activePath" | "entryId" | "address">;

/**
 * Keeps the position in the intent beside the plan, because filtering shifts array positions and a
 * problem must still be reported against the member that caused it.
 */
export interface IndexedRemoval {
  /** In the intent. */
  index: number;
  plan: Removal;
}

interface Completeness {
  root: string;
  /** The live paths that this intent removes. */
  removed: ReadonlySet<string>;
  /**
   * What the same change is going to write, not yet on disk. The calendar check reads it to learn
   * which calendar becomes the active one.
   */
  settingsWrites: readonly { relativePath: string; proposedBytes: string }[];
  typeToFolder: FolderMap;
}

/** The first problem in the order of the members; null when every removal is complete. */
export async function lifecycleCompletenessProblem(
  root: string,
  plans: readonly IndexedRemoval[],
  settingsWrites: Completeness["settingsWrites"],
  typeToFolder: FolderMap,
): Promise<{ problem: string; member: number } | null> {
  // Plans with another action, such as a restore or a purge, take no live object away and have
  // nothing to complete.
  const removals = plans.filter(({ plan }) => plan.action === "trash" || plan.action === "delete");
  // Gathered from all removals before the first check, because members can cover each other. When
  // both halves of a mirrored pair leave, the first half passes only because the path of the
  // second is already in this set.
  const removed = new Set(removals.map(({ plan }) => plan.activePath));
  const all = { root, removed, settingsWrites, typeToFolder };
  for (const { index, plan } of removals) {
    const problem = await problemOf(plan, all);
    if (problem !== null) return { problem, member: index };
  }
  return null;
}

/**
 * A plan without an address, or with one of another kind, has no partner that must go along and
 * passes at once.
 */
async function problemOf(plan: Removal, all: Completeness): Promise<string | null> {
  const kind = plan.address?.kind;
  if (kind === "calendar") return calendarProblem(plan.entryId, all);
  if (kind === "edge") return mirrorProblem(plan, all);
  return kind === "schema" ? entryTypeProblem(plan, all) : null;
}

/**
 * Only the active calendar is held back. With "a" active, its removal passes when the proposed
 * settings name "b", the file of "b" exists now, and "b" is not leaving in the same change.
 */
async function calendarProblem(id: string, { root, removed, settingsWrites }: Completeness) {
  const choice = await readActiveCalendarChoice(root);
  if (!choice.ok) {
    return `${choice.detail}, so whether this calendar is the active one cannot be checked; nothing was removed`;
  }
  if (choice.id !== id) return null;

  const configPath = `${CALENDARS_DIRNAME}/${ACTIVE_CALENDAR_CONFIG_FILENAME}`;
  // The path is compared as an exact string. Without such a write, `next` stays null and the
  // removal is refused.
  const write = settingsWrites.find(({ relativePath }) => relativePath === configPath);
  const next = write ? chosenCalendar(write.proposedBytes) : null;
  if (next === null || next === id) {
    return `"${id}" is the active calendar; deleting it must choose another active calendar in the same change`;
  }
  const nextPath = oneFileObjectPath({ kind: "calendar", id: next });
  const reading = await readConfined(root, nextPath);
  // Existing on disk is not enough, since a calendar that leaves in this very change would be left
  // as the active one.
  const stays = reading.ok && reading.file !== null && !removed.has(nextPath);
  return stays ? null : `the new active calendar "${next}" does not exist after this change`;
}

/**
 * Null when the bytes are no JSON, when the top level is no mapping, or when the id is no string.
 */
function chosenCalendar(json: string): string | null {
  try {
    const config: unknown = JSON.parse(json);
    const id = isMapping(config) ? config["active_calendar_id"] : null;
    return typeof id === "string" ? id : null;
  } catch {
    // Then the change chooses no other calendar, and is refused.
    return null;
  }
}

/**
 * A pair counts only when each half names the other. If A names B, but B is gone, cannot be read
 * or names C, A may leave alone. Otherwise the path of B must be among the removed ones.
 */
async function mirrorProblem({ activePath, entryId }: Removal, { root, removed }: Completeness) {
  const partnerId = await mirrorOf(root, activePath);
  if (partnerId === null) return null;
  const partnerPath = oneFileObjectPath({ kind: "edge", id: partnerId });
  if (removed.has(partnerPath) || (await mirrorOf(root, partnerPath)) !== entryId) return null;
  return `relationship ${entryId} is one half of a mirrored pair; its mirror ${partnerId} must be deleted in the same change`;
}

/**
 * A file that is absent, cannot be read or does not parse gives the same null as an edge without a
 * partner, so none of these blocks a removal.
 */
async function mirrorOf(root: string, edgePath: string): Promise<string | null> {
  const reading = await readConfined(root, edgePath);
  if (!reading.ok || !reading.file) return null;
  try {
    const edge = yamlCompat.load(reading.file.text);
    const partner = isMapping(edge) ? edge["mirror_of"] : null;
    return typeof partner === "string" && partner !== "" ? partner : null;
  } catch {
    // A damaged relationship must still be removable, and it names no partner.
    return null;
  }
}

async function entryTypeProblem({ activePath, entryId: id }: Removal, all: Completeness) {
  const { root, removed, typeToFolder } = all;
  const own = await readConfined(root, activePath);
  // The folder map comes first, and `Object.hasOwn` keeps an id such as "constructor" from finding
  // an inherited member. A type missing from the map falls back to the folder that its own schema
  // file names.
  const folder = Object.hasOwn(typeToFolder, id)
    ? typeToFolder[id]!
    : own.ok && own.file && schemaFolderIn(own.file.text);
  if (!folder) {
    return `the "${id}" type's Entry folder cannot be determined, so its Entries cannot be checked; nothing was removed`;
  }
  let names: string[];
  try {
    names = await readdir(join(root, folder));
  } catch (error) {
    // A folder that is not there holds no entries, so the type may go. After any other failure
    // entries might stay behind unseen, so the removal is refused.
    return isNothingThere(error) ? null : `the ${id} Entries could not be listed; nothing was removed`;
  }
  // Hidden files are no entries: nobody sees them, so nobody could move them to the Bin.
  const left = names
    .filter((name) => !name.startsWith(".") && name.toLowerCase().endsWith(".md"))
    .find((name) => !removed.has(`${folder}/${name}`));
  return left === undefined
    ? null
    : `deleting the "${id}" type must move every Entry of that type in the same change, and ${folder}/${left} is not part of it`;
}
