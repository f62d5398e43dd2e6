import { bridge } from "../../bridge/devadidov.ts";
import {
  allKeptDrafts,
  loadKeptDraft,
  moveKeptDrafts,
  tellUnreadable,
  type RecoveryDraft,
} from "../../store/kept-drafts.ts";
import { entryKey, type LoadedEntry } from "../../store/loaded-entry.ts";

/**
 * The window keeps unsaved work, and how a person left some screens, under the folder of their world. When the folder was
 * moved or renamed, this takes it all along. But the folder can also be on a drive that is not connected, and the world
 * that was opened a copy of it: then what was typed is in both. A world that is still in its folder keeps everything, unless
 * the person has chosen that it lives in the other one now.
 */
export async function takeKeptWorkAlong(
  from: string,
  to: string,
  { isChosen = false }: { isChosen?: boolean } = {},
): Promise<void> {
  try {
    const left = isChosen ? "away" : await bridge().recentFoldersWhereabouts(from);
    if (left === "here" || left === "unknown") return;
    const mayComeBack = left === "away";
    await moveKeptDrafts(from, to, { mayComeBack });
    moveStoredKeys(from, to, { mayComeBack });
    (await import("../../collab/propose/sent-changes.ts")).moveSentChanges(from, to);
    await (await import("../../collab/propose/draft-store.ts")).moveProposal(from, to, { mayComeBack });
  } catch (error) {
    // It stayed behind, and the next start looks for it again.
    tellUnreadable(error);
  }
}

/** Each is called `halvek.something:<folder>`. */
function moveStoredKeys(from: string, to: string, { mayComeBack }: { mayComeBack: boolean }): void {
  for (const key of Object.keys(localStorage).filter((one) => one.endsWith(`:${from}`))) {
    const nextKey = key.slice(0, -from.length) + to;
    if (localStorage.getItem(nextKey) !== null) continue;
    localStorage.setItem(nextKey, localStorage.getItem(key)!);
    if (!mayComeBack) localStorage.removeItem(key);
  }
}

/**
 * Most worlds have no identity of their own, and are known by their entries: what was being written in a folder that is
 * gone, about an entry that is here, belongs here now.
 */
export async function findWorkOfLostFolders(
  world: string,
  rows: ReadonlyMap<string, LoadedEntry>,
): Promise<void> {
  const looked = new Set([world]);
  for (const { world: folder, key, type, id } of await allKeptDrafts()) {
    const row = looked.has(folder) ? undefined : rows.get(entryKey(type, id));
    const draft = row && (await loadKeptDraft(key));
    if (!row || !draft || draft.copiedTo === world || !isOfSameEntry(draft, row)) continue;
    looked.add(folder);
    await takeKeptWorkAlong(folder, world);
  }
}

function isOfSameEntry({ entry, loadedAs }: RecoveryDraft, row: LoadedEntry): boolean {
  const uid = row.entry["object_uid"];
  return uid === undefined ? loadedAs === row.byteHash : entry["object_uid"] === uid;
}
