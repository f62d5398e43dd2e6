import { useState } from "react";
import { useParams, useSearchParams } from "react-router";

import { useEntryModeStore, useUnsavedEntriesStore } from "../../store/editing-stores.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { useEntry } from "../../store/world-store.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { HistoryButton } from "../../entries/history-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { EntryPictureDrop } from "../../editing/assets/entry-picture-drop.tsx";
import { dispatchEditor } from "./dispatch-editor.tsx";
import { EntryPageActions } from "../../editing/entry-page-actions.tsx";
import { EntryRecoveryBanner } from "../../editing/form/entry-recovery-banner.tsx";
import { EntryPageReveal } from "../../editing/read-view/entry-page-reveal.tsx";
import { EntryReadView } from "../../editing/read-view/entry-read-view.tsx";
import { useTurnedPage } from "./turned-page.ts";

/** One entry of the world, for reading or for writing. */
export function EntryPage() {
  const { id = "" } = useParams();
  const [search] = useSearchParams();
  const found = useEntry(id, search.get("type") ?? undefined);
  const entry = useEntryWhileEdited(id, found);
  const mode = useEntryModeStore((state) => state.mode);
  const isDirty = useUnsavedEntriesStore(({ dirty }) => entry !== undefined && dirty.has(rowKey(entry)));

  // Unsaved work stays on screen, whoever turned the page. A file that cannot be understood could not be saved.
  const isReadable = entry?.parseErrors.length === 0;
  const shown = isDirty ? "edit" : isReadable ? mode : "read";
  useTurnedPage(entry, shown);

  if (!entry) return <EntryMissing id={id} />;
  return (
    <>
      <EntryRecoveryBanner entry={entry} />
      <EntryPageReveal entryId={entry.entry.id} mode={shown}>
        {shown === "edit" ? (
          dispatchEditor(entry)
        ) : (
          <>
            <EntryReadView
              entry={entry}
              actions={
                isReadable && (
                  <EntryPageActions mode="read">
                    <HistoryButton id={entry.entry.id} type={entry.type} />
                  </EntryPageActions>
                )
              }
            />
            {isReadable && <EntryPictureDrop entry={entry} />}
          </>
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
