/*
 * Shows the entry that the address names, on its reading or its writing side. The entry is looked
 * up by id and passed through the hook for entries under edit; then the mode is worked out from
 * the address, the entry's state, what the reader's filter hides and the last choice kept in a
 * store. A missing entry gets a page of its own, and a document goes on to its desk unless its
 * details are asked for. The mode shown is noted back in the store, where the next decision reads
 * it.
 */
import { useEffect, useMemo } from "react";
import { Navigate, useLocation, useParams, useSearchParams } from "react-router";

import { EntryPictureDrop } from "../../editing/assets/entry-picture-drop.tsx";
import { PictureMakerProvider } from "../../editing/assets/picture-maker-slot.ts";
import { EntryPageActions } from "../../editing/entry-page-actions.tsx";
import { EntryRecoveryBanner } from "../../editing/form/entry-recovery-banner.tsx";
import { useEntryWhileEdited } from "../../editing/form/use-entry-while-edited.ts";
import { WrongCharactersNotice } from "../../editing/form/wrong-characters-notice.tsx";
import { EntryPageReveal } from "../../editing/read-view/entry-page-reveal.tsx";
import { EntryReadView } from "../../editing/read-view/entry-read-view.tsx";
import { DedicatedReadPanels } from "../../editors/read-panels.tsx";
import { HistoryButton } from "../../entries/history-button.tsx";
import { EntryAiMenu } from "../../ai/entry-ai-menu.tsx";
import { DocumentReadingOffer } from "../../ai/extraction/document-reading-offer.tsx";
import { drawPictureMaker } from "../../ai/picture-maker/picture-maker.tsx";
import { HiddenDocumentDetails } from "../../documents/desk/document-details.tsx";
import { LanguageLinks } from "../../languages/language-links.tsx";
import { MapReadPanel } from "../../maps/map-read-panel.tsx";
import { useEntryModeStore, useUnsavedEntriesStore, type EntryMode } from "../../store/editing-stores.ts";
import { deskRoute } from "../../store/entry-route.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { holdsSecret } from "../../store/rules/holds-secret.ts";
import { useReader, useShownEntry } from "../../store/use-visible-entries.ts";
import { useEntry } from "../../store/world-store.ts";
import { dispatchEditor } from "./dispatch-editor.tsx";
import { EntryMissing } from "./entry-missing.tsx";
import { useTurnedPage } from "./turned-page.ts";

/** One entry of the world, for reading or for writing. */
export function EntryPage() {
  const { id = "" } = useParams();
  const [search] = useSearchParams();
  const location = useLocation();
  const found = useEntry(id, search.get("type") ?? undefined);
  const entry = useEntryWhileEdited(id, found);
  // A file that cannot be understood could not be saved.
  const isReadable = entry?.parseErrors.length === 0;
  // False for a document that cannot be parsed, which therefore stays on this page in read mode
  // and is not sent to the desk.
  const isDocument = isReadable && entry.type === "document";
  // "Level up…" and its like lead to a question that only the page for reading asks.
  const isAsked = search.has("class") || search.has("level");
  // Details of a document have only the editing side. A file with parse errors, or an address with
  // `class` or `level`, is held to reading. Anything else passes undefined and follows the store.
  const shown = useShownMode(entry, isDocument ? "edit" : isReadable && !isAsked ? undefined : "read");
  useTurnedPage(entry, shown);
  useEffect(() => {
    // Put into the store as well, so the page does not jump to the form when the question leaves
    // the address.
    if (isAsked) useEntryModeStore.getState().setMode("read");
  }, [isAsked]);

  // The returns stand below all hooks, since React needs the same hooks in the same order at each
  // drawing.
  if (!entry) return <EntryMissing id={id} />;
  // `replace` keeps this address out of the history; otherwise Back would lead here and straight
  // on to the desk again.
  if (isDocument && !search.has("details"))
    return <Navigate replace to={deskRoute(id)} state={location.state as unknown} />;
  return (
    <PictureMakerProvider value={drawPictureMaker}>
      <EntryRecoveryBanner entry={entry} />
      {isReadable && <WrongCharactersNotice entry={entry} />}
      <EntryPageReveal entryId={entry.entry.id} mode={shown}>
        {shown === "edit" ? (
          dispatchEditor(entry)
        ) : isDocument ? (
          <HiddenDocumentDetails />
        ) : (
          <ReadMode entry={entry} isReadable={isReadable} />
        )}
      </EntryPageReveal>
    </PictureMakerProvider>
  );
}

/**
 * `only` is for an entry that has no other side. A form shows its entry whole, so where the filter keeps something of it, it
 * opens once Edit was pressed there, and not because another entry was written in before.
 */
function useShownMode(entry: LoadedEntry | undefined, only: EntryMode | undefined): EntryMode {
  const isDirty = useUnsavedEntriesStore(({ dirty }) => entry !== undefined && dirty.has(rowKey(entry)));
  const reader = useReader();
  const hides = useMemo(
    // The details of a document are without its text.
    () =>
      entry !== undefined && holdsSecret(entry.type === "document" ? { ...entry, body: "" } : entry, reader),
    [entry, reader],
  );
  // The threshold is part of the key. When the filter changes, the same entry counts as another
  // page, and an Edit pressed before no longer opens it.
  const page = entry && `${reader.threshold} ${rowKey(entry)}`;
  const shown = useEntryModeStore(({ mode, last }) => {
    // Unsaved work stays on screen, whoever turned the page.
    if (isDirty) return "edit";
    // With a note in `last`, only this same page, last shown for editing, counts as meant. Without
    // one, the mode itself decides. Coming from an entry in edit mode to one with a secret,
    // `last.page` differs, so it opens for reading although `mode` is still "edit".
    const isMeant = last ? last.page === page && last.shown === "edit" : mode === "edit";
    return hides && !isMeant ? "read" : (only ?? mode);
  });
  // Noted after drawing, so the choice above still sees the page that was shown before.
  useEffect(() => {
    if (page !== undefined) useEntryModeStore.getState().noteShown(page, shown);
  }, [page, shown]);
  return shown;
}

/**
 * For an entry that cannot be parsed, the map, the panels, the actions and the picture drop fall
 * away; the read view and the offers for its file remain.
 */
function ReadMode({ entry, isReadable }: { entry: LoadedEntry; isReadable: boolean }) {
  const shown = useShownEntry(entry);
  return (
    <>
      <EntryReadView
        entry={shown}
        figure={isReadable && entry.type === "map" && <MapReadPanel row={shown} />}
        panels={
          isReadable && (
            <>
              <DedicatedReadPanels entry={entry} />
              <LanguageLinks row={entry} />
            </>
          )
        }
        fileOffers={<DocumentReadingOffer entry={shown} />}
        actions={
          isReadable && (
            <EntryPageActions mode="read">
              <HistoryButton id={entry.entry.id} type={entry.type} />
              <EntryAiMenu row={shown} />
            </EntryPageActions>
          )
        }
      />
      {isReadable && <EntryPictureDrop entry={entry} />}
    </>
  );
}
