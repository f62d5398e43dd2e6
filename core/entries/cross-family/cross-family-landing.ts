/*
 * Saves one user action whose files are of several kinds: one lock, one plan before any byte, one landing, and one result
 * for each member. This is the road of a world without revision history; the dispatcher chooses it, or the one that
 * records the change, and both answer alike.
 */
import { rmdir } from "node:fs/promises";
import { join } from "node:path";

import type { CrossFamilyRefusal } from "../../../common/cross-family.ts";
import {
  ABSENT,
  AT_NEXT_OPENING,
  type PersistenceFamily,
  type PersistenceStatus,
} from "../../../common/persistence.ts";
import { lineageDoubt, readLineageActivation } from "../../disk/lineage-fence.ts";
import { afterOneFileLanding } from "../../saving/one-file-writers.ts";
import { notifyTrashChanged } from "../../world/bin/trash-announcements.ts";
import { planCrossFamilyLocked, plannedWrites } from "./cross-family-planning.ts";
import type {
  CrossFamilyIntent,
  CrossFamilyOutcome,
  LandedMember,
  PlannedCrossFamilyMember,
} from "../../saving/cross-family-types.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { commitPreparedWrites } from "../../disk/landing.ts";
import {
  NOTHING_REPLACED,
  refusalOfLanding,
  type RefusalWords,
  savedStatusOf,
} from "../../saving/landing-answer.ts";
import { type BuiltIntent, dispatchBuiltCrossFamilyIntent } from "../../saving/persistence-dispatcher.ts";
import { unfinishedLandingProblem } from "../../disk/recovery-records.ts";

/** What changes the rows of the world's Bin, by whichever road it lands. */
export const TRASH_LIFECYCLE_FAMILIES: readonly PersistenceFamily[] = [
  "entry-lifecycle",
  "one-file-lifecycle",
  "file-lifecycle",
  "interim-trash",
  "list-item-lifecycle",
];

/**
 * Decides an intent inside the locks, from what the disk holds there: a free file name found here stays free until the
 * landing. It must not write. No intent means that there is nothing to do.
 */
export type BuildCrossFamilyIntent = (root: string) => Promise<BuiltIntent<CrossFamilyIntent>>;

export function persistCrossFamilyIntent(
  root: string,
  intent: CrossFamilyIntent,
  typeToFolder: FolderMap,
): Promise<CrossFamilyOutcome> {
  return persistBuiltCrossFamilyIntent(root, async () => ({ ok: true, intent }), typeToFolder);
}

export function persistBuiltCrossFamilyIntent(
  root: string,
  build: BuildCrossFamilyIntent,
  typeToFolder: FolderMap,
  words?: SaveWords,
): Promise<CrossFamilyOutcome> {
  return dispatchBuiltCrossFamilyIntent(
    root,
    () => build(root),
    typeToFolder,
    () => persistBuiltCrossFamilyIntentLocked(root, build, typeToFolder, words),
  );
}

/** For a caller that holds the world's lock and then the asset manifest's, and has routed the save. */
export async function persistBuiltCrossFamilyIntentLocked(
  root: string,
  build: BuildCrossFamilyIntent,
  typeToFolder: FolderMap,
  words: SaveWords = WORDS,
): Promise<CrossFamilyOutcome> {
  const refusal = (await historyRefusal(root)) ?? (await unfinishedLandingRefusal(root, words));
  if (refusal) return refusal;

  const built = await build(root);
  if (!built.ok) return built;
  if (!built.intent) return { ok: true, status: "saved", results: [] };

  const planning = await planCrossFamilyLocked(root, built.intent, typeToFolder);
  if (!planning.ok) return planning;
  const { members } = planning.plan;
  const writes = members.flatMap(plannedWrites);
  const landing = await commitPreparedWrites(root, writes);
  if (landing.outcome !== "landed") {
    return {
      ok: false,
      ...refusalOfLanding(landing, writes.length, words),
      ...(landing.outcome === "interrupted" && { touchedPaths: landing.touchedPaths }),
    };
  }

  await afterOneFileLanding(root, landing.touchedPaths);
  await pruneEmptyFolders(root, members);
  if (members.some(({ family }) => TRASH_LIFECYCLE_FAMILIES.includes(family))) notifyTrashChanged("world");

  return {
    ok: true,
    ...savedStatusOf(landing, words.recordLeft),
    results: crossFamilyMemberResults(members),
  };
}

// ---- Refusals ----------------------------------------------------------------------------------------------

/** An ordinary save never writes a world that keeps a history, whoever called it. */
async function historyRefusal(root: string): Promise<CrossFamilyRefusal | null> {
  const activation = await readLineageActivation(root);
  if (activation.state === "not-activated") return null;
  return refuse(
    "lineage-active-fenced",
    `this change was not saved: ${lineageDoubt(activation)}, and this action has no tracked save route in this build. Nothing was written.`,
  );
}

async function unfinishedLandingRefusal(
  root: string,
  { what }: SaveWords,
): Promise<CrossFamilyRefusal | null> {
  const problem = await unfinishedLandingProblem(root, what);
  return problem === null ? null : refuse("recovery-pending", problem);
}

/** How a save speaks of what it changes. */
export interface SaveWords extends RefusalWords {
  what: "files" | "entries";
  /** Follows the reason why the landing's own record is still there. */
  recordLeft: string;
}

const WORDS: SaveWords = {
  what: "files",
  notBegun: NOTHING_REPLACED,
  changed: (message) => `${message}. Nothing was removed or written.`,
  taken: (relativePath) =>
    `${relativePath} was created by something else just before this change could publish it. Nothing was written.`,
  interrupted: (replaced) =>
    `${replaced}; nothing is reported as saved. Tavro recorded the WHOLE change and will finish it ${AT_NEXT_OPENING}.`,
  recordLeft:
    "Every file was written and verified; only Tavro's own note about the change could not be removed.",
};

function refuse(status: PersistenceStatus, error: string): CrossFamilyRefusal {
  return { ok: false, status, error };
}

// ---- After the landing -------------------------------------------------------------------------------------

/** A folder that something appeared in since the planning stays, with what is in it. */
export async function pruneEmptyFolders(
  root: string,
  members: readonly PlannedCrossFamilyMember[],
): Promise<void> {
  for (const member of members) {
    const folders = "foldersToPrune" in member ? (member.foldersToPrune ?? []) : [];
    for (const folder of folders) await rmdir(join(root, folder)).catch(() => {});
  }
}

/** One for each member, in order. Every engine that lands a plan answers with these. */
export function crossFamilyMemberResults(members: readonly PlannedCrossFamilyMember[]): LandedMember[] {
  return members.map((member) => {
    const { family, relativePath, proposedByteHash: token, currentByteHash } = member;
    const result = { family, relativePath, token, created: currentByteHash === ABSENT };
    switch (member.family) {
      case "entry":
        return { ...result, identity: member.prepared.identity };
      case "reidentify":
        return { ...result, identity: member.identity };
      case "entry-rename":
        return { ...result, identity: member.identity, renamedFrom: member.fromPath };
      case "singleton":
        return { ...result, bytes: member.proposedBytes };
      case "one-file":
      case "opaque":
      case "asset-manifest":
        return result;
      case "entry-lifecycle":
      case "one-file-lifecycle":
      case "authoring-removal":
      case "file-lifecycle":
      case "interim-trash":
      case "list-item-lifecycle": {
        const { report, writes } = member;
        const { lifecycle, restored } = report;
        const paths = writes.map((write) => write.relativePath);
        return {
          ...result,
          ...(lifecycle && { lifecycle: { ...lifecycle, paths } }),
          ...(restored && { restored }),
        };
      }
    }
  });
}
