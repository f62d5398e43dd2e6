// What every recorded save starts from: whose history this is, and the revision state caught up with its journal.
// The caller holds the world's lock.

import { messageOf } from "../../../common/unknown-values.ts";
import { unfinishedLandingProblem } from "../../disk/recovery-records.ts";
import { loadManifest } from "../../world/world-manifest.ts";
import {
  isTrustedJournal,
  type JournalReadResult,
  openSetsOf,
  readJournal,
} from "../journal/change-journal.ts";
import { catchUpFromJournal } from "../journal/revision-catch-up.ts";
import { freshState, readRevisionState, type RevisionState } from "../journal/revision-state.ts";
import {
  DAMAGED_JOURNAL,
  INTERRUPTED_CHANGE,
  refusal,
  type TrackedSaveRefusal,
} from "./tracked-save-types.ts";

/** The world's own identity names its history; no caller does. */
export async function worldLineage(
  root: string,
): Promise<{ ok: true; worldUid: string } | { ok: false; detail: string }> {
  const load = await loadManifest(root);
  if (load.state === "valid") return { ok: true, worldUid: load.manifest.world_uid };
  const detail =
    load.state === "absent"
      ? "this world has no manifest, so it has no lineage namespace. Ordinary saves are unaffected, but tracked authoring cannot begin here"
      : `the world manifest cannot be trusted (${load.state}), so its lineage cannot be named`;
  return { ok: false, detail };
}

export interface SettledHistory {
  journal: JournalReadResult;
  state: RevisionState;
}

/** Refuses while anything is left of an earlier save. */
export async function settledHistory(
  root: string,
  worldUid: string,
): Promise<SettledHistory | TrackedSaveRefusal> {
  const unfinished = await unfinishedLandingProblem(root);
  if (unfinished !== null) return refusal("recovery-pending", unfinished);
  try {
    const journal = await readJournal(root, worldUid);
    if (!isTrustedJournal(journal)) return refusal("lineage-unhealthy", DAMAGED_JOURNAL);
    if (openSetsOf(journal).length > 0) return refusal("interrupted-change", INTERRUPTED_CHANGE);
    return { journal, state: await currentTrackedState(root, worldUid, journal) };
  } catch (error) {
    return refusal("lineage-unhealthy", messageOf(error));
  }
}

/** The state that a save begins from, once nothing is left of an earlier one. */
export async function settledState(root: string): Promise<RevisionState | TrackedSaveRefusal> {
  const lineage = await worldLineage(root);
  if (!lineage.ok) return refusal("collaboration-ineligible", lineage.detail);
  const history = await settledHistory(root, lineage.worldUid);
  return "status" in history ? history : history.state;
}

/** Writes nothing in a world without history: the state's file alone would make it one that has. */
export async function currentTrackedState(
  root: string,
  worldUid: string,
  justRead?: JournalReadResult,
): Promise<RevisionState> {
  const journal = justRead ?? (await readJournal(root, worldUid));
  if (journal.format_version === null && (await readRevisionState(root, worldUid)) === null) {
    return freshState(worldUid);
  }
  return (await catchUpFromJournal(root, worldUid)).state;
}
