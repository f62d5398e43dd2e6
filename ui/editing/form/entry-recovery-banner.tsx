/*
 * Looks up, as an entry's form opens, whether a draft is kept under its key, and then offers it
 * back or settles it without asking. The outer component waits for an open world and starts the
 * inner one afresh for each key. The inner one marks the key as waiting in the recovery store
 * until the lookup or the person's choice has settled the matter. Restoring goes through that
 * store as a request; discarding deletes the kept draft.
 */
import { useLayoutEffect, useState } from "react";

import { entryIndexOf } from "../../store/entry-index.ts";
import {
  discardKeptDraft,
  loadKeptDraft,
  recoveryDraftKey,
  useEditorRecoveryStore,
  type RecoveryDraft,
} from "../../store/kept-drafts.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { startEditingAfter } from "../start-editing.ts";
import { keptChanges } from "./entry-edit.ts";
import { keepForItsReturn, renamedElsewhere, takeToNewName } from "./renamed-elsewhere.ts";
import { describeSaveTime } from "./save-time.ts";

/** Offers back what was typed when Tavro ended without saving it. */
export function EntryRecoveryBanner({ entry }: { entry: LoadedEntry }) {
  const world = useWorldStore((state) => state.path);
  if (world === null) return null;
  const key = recoveryDraftKey(world, entry.type, entry.entry.id);
  // Another world, type or id gives another key and so a new component. Without it, the state
  // fixed at the first render, `openedAs` above all, would still belong to the entry shown before.
  return <KeptDraftBanner key={key} {...{ world, entry }} draftKey={key} />;
}

interface KeptDraftBannerProps {
  world: string;
  draftKey: string;
  entry: LoadedEntry;
}

function KeptDraftBanner({ world, draftKey, entry }: KeptDraftBannerProps) {
  const [draft, setDraft] = useState<RecoveryDraft | null>(null);
  // Only what was kept before this page was opened is offered: what is typed from now on is on screen.
  const [openedAs] = useState(entry);
  // A layout effect runs before the browser paints, so the key is already waiting when the form
  // first appears.
  useLayoutEffect(() => {
    const { setWaiting } = useEditorRecoveryStore.getState();
    let isCurrent = true;
    // Until it is known what was kept, nothing may be typed: the first letter would be kept in its place.
    setWaiting(draftKey, true);
    void loadKeptDraft(draftKey).then(async (kept) => {
      // The lookup may end after the form has closed; its answer then neither sets state nor
      // touches what is kept.
      if (!isCurrent) return;
      // Leaves the key waiting on purpose: only `decide`, or closing the form, ends the wait from
      // here.
      if (kept && keptChanges(kept, openedAs)) return setDraft(kept);
      const { byType } = entryIndexOf(useWorldStore.getState().entries);
      // Reached when the draft holds no changes to offer for this entry. It is deleted only if it
      // neither moves to a new name nor is kept for its return.
      const renamed = kept && renamedElsewhere(kept, openedAs, byType.get(openedAs.type));
      if (renamed) await takeToNewName({ world, key: draftKey }, kept, renamed);
      else if (kept && !(await keepForItsReturn({ world, key: draftKey }, kept, openedAs)))
        void discardKeptDraft(draftKey);
      setWaiting(draftKey, false);
    });
    return () => {
      isCurrent = false;
      setWaiting(draftKey, false);
    };
  }, [world, draftKey, openedAs]);

  if (!draft) return null;
  const decide = () => {
    useEditorRecoveryStore.getState().setWaiting(draftKey, false);
    setDraft(null);
  };
  const restore = () =>
    startEditingAfter(() => {
      // The request goes out while the key still waits, and `decide` follows in the same callback,
      // so the banner stays until that callback has run.
      useEditorRecoveryStore.getState().requestRestore(draftKey, openedAs);
      decide();
    });
  const discard = () => {
    void discardKeptDraft(draftKey);
    decide();
  };
  return (
    <SeverityNotice
      severity="warn"
      variant="banner"
      live
      data-testid="entry-recovery"
      actions={
        <>
          <Button look="quiet" onClick={discard}>
            Discard them
          </Button>
          <Button look="primary" onClick={restore}>
            Restore changes
          </Button>
        </>
      }
    >
      <b>Tavro kept changes you had not saved</b>
      {` to this entry, ${describeSaveTime(draft.savedAt)}. Restore them to carry on editing, or discard them.`}
    </SeverityNotice>
  );
}
