import "../styles/editing-form.css";
import { useEffect, useRef, useState } from "react";
import { useParams, useSearchParams } from "react-router";

import { useEntryModeStore, useUnsavedEntriesStore, type EntryMode } from "../store/editing-stores.ts";
import { rowKey, type LoadedEntry } from "../store/loaded-entry.ts";
import { useEntry } from "../store/world-store.ts";
import { EmptyState } from "../widgets/empty-state.tsx";
import { Page } from "../widgets/page.tsx";
import { dispatchEditor } from "./dispatch-editor.tsx";
import { EntryPageActions } from "./entry-page-actions.tsx";
import { EntryRecoveryBanner } from "./form/entry-recovery-banner.tsx";
import { EntryPageReveal } from "./read-view/entry-page-reveal.tsx";
import { EntryReadView } from "./read-view/entry-read-view.tsx";

/** One entry of the world, for reading or for writing. */
export function EntryPage() {
  const { id = "" } = useParams();
  const [search] = useSearchParams();
  const found = useEntry(id, search.get("type") ?? undefined);
  const entry = useEntryWhileEdited(id, found);
  const mode = useEntryModeStore((state) => state.mode);
  const isDirty = useUnsavedEntriesStore(({ dirty }) => entry !== undefined && dirty.has(rowKey(entry)));

  // Unsaved work stays on screen, whoever turned the page.
  const shown = isDirty ? "edit" : mode;
  useCaretInText(entry, shown);

  if (!entry) return <EntryMissing id={id} />;
  return (
    <>
      <EntryRecoveryBanner entry={entry} />
      <EntryPageReveal entryId={entry.entry.id} mode={shown}>
        {shown === "edit" ? (
          dispatchEditor(entry)
        ) : (
          <EntryReadView entry={entry} actions={<EntryPageActions mode="read" />} />
        )}
      </EntryPageReveal>
    </>
  );
}

/** The entry, or its last known version while there are unsaved changes to it: its file may be removed meanwhile. */
function useEntryWhileEdited(id: string, found: LoadedEntry | undefined): LoadedEntry | undefined {
  const [last, setLast] = useState(found);
  if (found && found !== last) setLast(found);
  const isEdited = useUnsavedEntriesStore(({ dirty }) => last !== undefined && dirty.has(rowKey(last)));
  return found ?? (isEdited && last?.entry.id === id ? last : undefined);
}

/**
 * Whoever makes an entry, or turns its page to write, can write at once. An entry with a text that one only comes upon
 * keeps its hands off the keyboard: there, keys mean moving about.
 */
function useCaretInText(entry: LoadedEntry | undefined, shown: EntryMode): void {
  const key = entry && rowKey(entry);
  const isBlank = entry?.body.trim() === "";
  const before = useRef({ key, shown });
  useEffect(() => {
    const hasTurned = before.current.key === key && before.current.shown === "read";
    before.current = { key, shown };
    if (shown !== "edit" || !(hasTurned || isBlank)) return;
    const text = document.querySelector<HTMLElement>(".editing-body [contenteditable=true]");
    // Someone who writes already is left in peace.
    if (!document.activeElement?.closest(".editing-form")) text?.focus({ preventScroll: true });
  }, [key, shown, isBlank]);
}

function EntryMissing({ id }: { id: string }) {
  return (
    <Page>
      <EmptyState
        icon="search"
        title="This entry is not here"
        body={
          <>
            {`No entry of this world has the file name “${id}”. It may have been renamed or moved to the Bin. `}
            <a href="#/browser">Look in the library</a>
          </>
        }
      />
    </Page>
  );
}
