import { useEffect, useMemo, useState } from "react";

import { messageOf } from "../../../common/unknown-values.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import {
  applyEntryRename,
  buildRenamePreview,
  type EntryRenameOutcome,
  type EntryRenamePreview,
} from "./entry-rename.ts";
import { type NewFileNameCheck, validateNewFileName } from "./new-file-name.ts";

/** Nobody wants to see the world searched at every letter. */
const PAUSE_IN_TYPING_MS = 200;

export interface RenameForm {
  check: NewFileNameCheck;
  /** For the name as it is typed now and the world as it is loaded now; null until it is there. */
  preview: EntryRenamePreview | null;
  /** Why the last attempt changed nothing. */
  failure: string | null;
  isApplying: boolean;
  /** Null when nothing was changed. */
  apply(): Promise<Extract<EntryRenameOutcome, { ok: true }> | null>;
}

export function useRename(entry: LoadedEntry, name: string, typeName: string): RenameForm {
  const entries = useWorldStore((world) => world.entries);
  const check = useMemo(
    () => validateNewFileName(entry, name, entries, typeName),
    [entry, name, entries, typeName],
  );
  const [found, setFound] = useState<EntryRenamePreview | null>(null);
  const [failed, setFailed] = useState<{ name: string; message: string } | null>(null);
  const [isApplying, setApplying] = useState(false);
  const preview =
    found?.entry === entry && found.plan.toId === name && found.entries === entries ? found : null;
  const isWanted = check.ok && !isApplying && preview === null;

  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    const pause = setTimeout(() => {
      buildRenamePreview(entry, name).then(
        (answer) => isCurrent && setFound(answer),
        (error: unknown) => isCurrent && setFailed({ name, message: messageOf(error) }),
      );
    }, PAUSE_IN_TYPING_MS);
    return () => {
      isCurrent = false;
      clearTimeout(pause);
    };
  }, [entry, name, entries, isWanted]);

  return {
    check,
    preview,
    failure: failed?.name === name ? failed.message : null,
    isApplying,
    async apply() {
      if (!preview || isApplying) return null;
      setApplying(true);
      setFailed(null);
      const outcome = await applyEntryRename(preview, typeName);
      if (outcome.ok) return outcome;
      setFailed({ name, message: outcome.message });
      // What another program changed is in the next preview only when it has been read.
      await useWorldStore.getState().reload();
      setApplying(false);
      return null;
    },
  };
}
