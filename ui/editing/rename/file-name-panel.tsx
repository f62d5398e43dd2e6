/*
 * Shows the button that opens the rename dialog, the reason when that button is disabled, and the
 * notice that a finished rename leaves behind. The entry's type and id form one key, which looks
 * up both its unsaved changes and its notice. After a rename the notice is stored under the new
 * key and the route is replaced, so the notice appears once the panel is rendered for the new id.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import { useEntryModeStore, useNoticeStore, useUnsavedEntriesStore } from "../../store/editing-stores.ts";
import { entryKey } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useEntry } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { entryRoute } from "../../store/entry-route.ts";
import { whyFileNameStays } from "./new-file-name.ts";
import { RenameDialog } from "./rename-dialog.tsx";
import { doneNotice } from "./rename-words.ts";

/** Stands below an entry's file name, which nothing else can change. */
export function FileNamePanel({ id, type }: { id: string; type?: string | undefined }) {
  const entry = useEntry(id, type);
  // A key is needed even without an entry, because the hooks below must run in the same order on
  // each render, before the early return.
  const key = entry ? entryKey(entry.type, id) : "";
  const isDirty = useUnsavedEntriesStore(({ dirty }) => dirty.has(key));
  const notice = useNoticeStore((state) => (state.notice?.key === key ? state.notice.text : null));
  const schemas = useSchemasStore((state) => state.schemas);
  const navigate = useNavigate();
  const [isOpen, setOpen] = useState(false);
  if (!entry) return null;

  const whyItStays = whyFileNameStays(entry);
  // A lasting reason goes before the unsaved changes, since saving would not lift it. With
  // neither, this is `false` and no paragraph is drawn.
  const why = whyItStays ?? (isDirty && "Save your changes first, then change the file name.");
  return (
    <div className="editing-file-name">
      <Button
        size="small"
        disabled={isDirty || whyItStays !== null}
        data-testid="file-name-change"
        onClick={() => {
          useNoticeStore.getState().clear();
          setOpen(true);
        }}
      >
        Change file name…
      </Button>
      {why && <p className="hvk-note">{why}</p>}
      {notice && (
        <p className="hvk-note" role="status" data-testid="file-name-notice">
          {notice}
        </p>
      )}
      {isOpen && (
        <RenameDialog
          entry={entry}
          typeName={schemaOf(schemas, entry.type)?.name.toLowerCase() ?? "entry"}
          onDismiss={() => setOpen(false)}
          onRenamed={(toId, outcome) => {
            setOpen(false);
            // Filed under `toId`, not the current `key`: the panel only shows a notice whose key
            // matches its own entry.
            useNoticeStore.getState().show(entryKey(entry.type, toId), doneNotice(outcome));
            // Its form stays, also where the filter hides something of it.
            useEntryModeStore.getState().setMode("edit");
            // At once: under its old address the entry is gone.
            void navigate(entryRoute(toId, entry.type), {
              replace: true,
              state: { create: true },
              flushSync: true,
            });
          }}
        />
      )}
    </div>
  );
}
