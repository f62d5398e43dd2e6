import { useState, type ReactNode } from "react";
import { useParams, useSearchParams } from "react-router";

import { useEntryModeStore, useUnsavedEntriesStore } from "../store/editing-stores.ts";
import { rowKey, type LoadedEntry } from "../store/loaded-entry.ts";
import { useEntry } from "../store/world-store.ts";
import { EmptyState } from "../widgets/empty-state.tsx";
import { Page, SplitPage } from "../widgets/page.tsx";
import { dispatchEditor } from "./dispatch-editor.tsx";
import { EntryPageActions } from "./entry-page-actions.tsx";
import { EntryRecoveryBanner } from "./form/entry-recovery-banner.tsx";

/** One entry of the world, for reading or for writing. */
export function EntryPage() {
  const { id = "" } = useParams();
  const [search] = useSearchParams();
  const found = useEntry(id, search.get("type") ?? undefined);
  const entry = useEntryWhileEdited(id, found);
  const mode = useEntryModeStore((state) => state.mode);
  const isDirty = useUnsavedEntriesStore(({ dirty }) => entry !== undefined && dirty.has(rowKey(entry)));

  if (!entry) return <EntryMissing id={id} />;
  return (
    <>
      <EntryRecoveryBanner entry={entry} />
      {/* Unsaved work stays on screen, whoever turned the page. */}
      {mode === "edit" || isDirty ? (
        dispatchEditor(entry)
      ) : (
        <EntryReadView entry={entry} actions={<EntryPageActions mode="read" />} />
      )}
    </>
  );
}

function EntryReadView({ entry, actions }: { entry: LoadedEntry; actions: ReactNode }) {
  return (
    <Page>
      <SplitPage rail={actions}>
        <h1 className="hvk-title hvk-title--large">{entry.entry.name}</h1>
        <p className="hvk-prose">{entry.body}</p>
      </SplitPage>
    </Page>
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
