/*
 * Gives a tree view the entries it may show and a way to save edits to them. Edits made through
 * one `useEntrySave` run one after another: each reads its entry from the world store when its
 * turn comes, and a refused save is told by `problem` and the answer `false`.
 */
import { useRef, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isStale } from "../../store/newest-rows.ts";
import { useEntriesOfChosenWorld, useVisibleEntriesOfType } from "../../store/use-visible-entries.ts";
import { changedElsewhere } from "../../store/world-saves.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** The entries of one type that the person's choices in the settings let through. */
export function useTreeEntries(type: string): readonly LoadedEntry[] {
  return useEntriesOfChosenWorld(useVisibleEntriesOfType(type));
}

export interface EntrySave {
  /** Edits the entry as it is once all earlier edits have landed. Answers whether it was saved. */
  edit: (type: string, id: string, change: (row: LoadedEntry) => LoadedEntry) => Promise<boolean>;
  isBusy: boolean;
  /** Why the last save was refused. */
  problem: string | null;
}

export function useEntrySave(): EntrySave {
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const last = useRef<Promise<unknown>>(Promise.resolve());

  const edit: EntrySave["edit"] = (type, id, change) => {
    // Queued behind the edit before it, so the second of two quick edits builds on the first one's
    // row instead of overwriting it.
    const saving = last.current.then(async () => {
      setBusy(true);
      setProblem(null);
      try {
        const world = useWorldStore.getState();
        const row = findEntryById(world.entries, id, type);
        if (!row) throw new Error("The entry is no longer in this world.");
        const edited = change(row);
        // A `change` that hands back the same object writes nothing, and the answer is still true.
        if (edited !== row) await world.updateEntry(edited);
        return true;
      } catch (error) {
        // Newer rows are taken in before the queue moves on, so another try starts from them.
        if (isStale(error)) await useWorldStore.getState().takeInChanges();
        const reason = isStale(error) ? new Error(changedElsewhere("One of the entries")) : error;
        setProblem(withReason("Nothing was saved:", reason));
        return false;
      } finally {
        setBusy(false);
      }
    });
    last.current = saving;
    return saving;
  };
  return { edit, isBusy, problem };
}
