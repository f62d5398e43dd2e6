/**
 * The plan takes a file that differs from the base for a change made to the base. The account cannot promise that: its
 * tables have no conditional write, so the last of two devices that send at once wins, and a deleted copy is filled
 * again by whichever device comes first, however far behind. This finds the files that may be replaced by somebody who
 * never saw them, so that a copy of each is kept.
 */
import type { PersonalSyncRemote } from "./account-copy.ts";
import type { SyncMarks } from "./sync-base.ts";
import { isBinPath, type SyncPlan } from "./sync-plan.ts";

/**
 * The row of a file that never was. It goes into each copy with the first files, with another hash each time, and so tells a
 * new copy from the one before it.
 */
export const WITNESS_PATH = ".copy";

/** The longest that a look at the rows and the sending after it can take, and a little for clocks that differ. */
const AT_ONCE_MS = 5 * 60_000;

interface Comparison {
  remote: PersonalSyncRemote;
  worldUid: string;
  plan: SyncPlan;
  local: ReadonlyMap<string, string>;
  /** As the last sync left them. */
  marks: SyncMarks;
  isNewCopy: boolean;
  /** When the account was listed, by this computer's clock. */
  listedAt: number;
}

export async function possiblyUnseenPaths(comparison: Comparison): Promise<string[]> {
  const { remote, worldUid, plan, local, marks, isNewCopy, listedAt } = comparison;
  const replaced = plan.actions
    .filter(({ kind, path }) => kind === "pull" && local.has(path))
    .map(({ path }) => path)
    .filter((path) => !isBinPath(path));
  if (isNewCopy) return replaced;

  const sentLately = replaced.filter((path) => marks.sent.has(path));
  const rows = await remote.lookAtRows(worldUid, sentLately);
  // Whatever the clock of the other device says, it sent the row before we saw it.
  const cameWellAfterOurs = (path: string) =>
    Math.min(Date.parse(rows.get(path)?.sentAt ?? ""), listedAt) >
    (marks.sent.get(path)?.at ?? 0) + AT_ONCE_MS;
  return sentLately.filter((path) => !cameWellAfterOurs(path));
}

/** What the next sync must still watch, of the earlier sendings: not those that stood their time or have been kept. */
export function stillWatched(
  { sent }: SyncMarks,
  kept: readonly string[],
  listedAt: number,
): SyncMarks["sent"] {
  const watched: SyncMarks["sent"] = new Map();
  for (const [path, sending] of sent) if (listedAt <= sending.at + AT_ONCE_MS) watched.set(path, sending);
  for (const path of kept) watched.delete(path);
  return watched;
}

/** NaN, which is neither earlier nor later, for a text that does not say it. */
export function changedAt(file: Buffer | undefined): number {
  return Date.parse(/^updated: *['"]?([^'"\r\n]*)/m.exec(file?.toString() ?? "")?.[1] ?? "");
}
