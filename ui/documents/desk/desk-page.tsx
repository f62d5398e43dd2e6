/*
 * Resolves the id in the address to a document and puts it on the desk, or leads elsewhere when it
 * cannot be written there. The page first settles whether the row exists, is a document and was
 * parsed without errors; then an inner component applies the spoiler filter. Only after both does
 * the desk itself mount, with the recovery banner above it.
 */
import { useEffect, useState } from "react";
import { Navigate, useLocation, useParams } from "react-router";

import { EntryRecoveryBanner } from "../../editing/form/entry-recovery-banner.tsx";
import { useEntryWhileEdited } from "../../editing/form/use-entry-while-edited.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { deskRoute, entryRoute } from "../../store/entry-route.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useEntry } from "../../store/world-store.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Page } from "../../widgets/page.tsx";
import { Desk } from "./desk.tsx";

export function DocumentDeskPage() {
  const { id = "" } = useParams();
  const location = useLocation();
  const document = useEntryWhileEdited(id, useEntry(id, "document"));
  // Looked up without a type, so that an id belonging to another kind of entry leads to that
  // entry's page rather than to "No document called".
  const other = useEntry(id);

  // A file that cannot be understood could not be saved; the entry's own page says what is wrong with it.
  const elsewhere = document ? document.parseErrors.length > 0 && document : other;
  // A sound document makes this false, one with parse errors makes it the document itself, and
  // without a document it is the other entry, if there is one. The redirect replaces the address,
  // so that Back does not return here and get redirected again.
  if (elsewhere)
    return <Navigate replace to={entryRoute(id, elsewhere.type)} state={location.state as unknown} />;
  if (!document) {
    return (
      <Page narrow>
        <div className="hvk-stack">
          <h1 className="hvk-title">{`No document called "${id}"`}</h1>
          <p className="hvk-text">It may have been renamed or moved to the Bin.</p>
          <p>
            <a href="#/documents">Back to Documents</a>
          </p>
        </div>
      </Page>
    );
  }
  // The key remounts everything below when the id changes; otherwise the answer about the spoiler
  // filter would carry over from one document to the next.
  return <DocumentOnDesk key={id} document={document} />;
}

function DocumentOnDesk({ document }: { document: LoadedEntry }) {
  const threshold = useSpoilerThreshold();
  // Asked once: a document that becomes hidden while somebody writes in it stays.
  const [isOpen, setOpen] = useState(() => !isEntryHidden(document, threshold));
  // Whoever was led here to write did not mean the entry that they open next.
  useEffect(() => useEntryModeStore.getState().noteShown(deskRoute(document.entry.id), "edit"), [document]);
  if (!isOpen) {
    return (
      <Page>
        <EmptyState
          icon="eye-off"
          title="The spoiler filter hides this document"
          body="Choose how much you see under Settings › World, “Show up to”."
          action={{ label: "Edit", onClick: () => setOpen(true) }}
        />
      </Page>
    );
  }
  return (
    <>
      <EntryRecoveryBanner entry={document} />
      <Desk saved={document} />
    </>
  );
}
