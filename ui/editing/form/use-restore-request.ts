import { useEffect, useRef } from "react";

import { useEditorRecoveryStore } from "../../store/kept-drafts.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";

/** Calls back once when the person wants the changes that were kept under the key, made to the given version. */
export function useRestoreRequest(draftKey: string, restore: (loadedAs: LoadedEntry) => void): void {
  const latest = useRef(restore);
  useEffect(() => void (latest.current = restore));
  const isWanted = useEditorRecoveryStore(({ restoreRequest }) => restoreRequest?.key === draftKey);
  useEffect(() => {
    const request = isWanted && useEditorRecoveryStore.getState().takeRestoreRequest(draftKey);
    if (request) latest.current(request.loadedAs);
  }, [draftKey, isWanted]);
}
