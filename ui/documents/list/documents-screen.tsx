/*
 * Shows the documents that the spoiler filter lets through as a table of books with their
 * chapters, and offers the ways to begin another one. The rows come from documentRows, and the
 * columns and NameCell only turn their figures into words. A new document or screenplay goes
 * through the naming dialog, and a Fountain script through openFountainScript; both ways end by
 * navigating to the desk of the new entry. Two pieces of state carry this: which kind is being
 * named, and how the opening of a script stands.
 */
import { useMemo, useState, type CSSProperties } from "react";
import { useNavigate } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { whileHoldingLetters } from "../../editing/rich-text/typed-ahead.ts";
import { maskedExcerpt } from "../../entries/entry-excerpt.ts";
import { NewEntryDialog, type NamedEntry } from "../../entries/new-entry-dialog.tsx";
import { deskRoute } from "../../store/entry-route.ts";
import { fileIdOf } from "../../store/loaded-entry.ts";
import { useReader, useShownEntries } from "../../store/use-visible-entries.ts";
import { useWorldStore, useEntriesOfType } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Table, type TableColumn } from "../../widgets/table.tsx";
import { isScreenplay, nameOfDocument } from "../books.ts";
import { wordCountText, wordsOfDocument } from "../word-count.ts";
import { documentRows, type DocumentRow } from "./document-rows.ts";
import { openFountainScript } from "./open-fountain.ts";

/**
 * Kept outside the component, so that the table gets the same array on every render.
 */
const COLUMNS: readonly TableColumn<DocumentRow>[] = [
  { key: "name", head: "Document", cell: (row) => <NameCell row={row} /> },
  {
    key: "kind",
    head: "Kind",
    width: "11rem",
    // Chapters decide before the format does: a screenplay with documents under it is shown as a
    // book. The count takes in every depth, so a book with one chapter that has one scene is a
    // “Book of 2 chapters”.
    cell: ({ document, chapters }) =>
      chapters > 0
        ? `Book of ${counted(chapters, "chapter")}`
        : isScreenplay(document)
          ? "Screenplay"
          : "Prose",
  },
  {
    key: "status",
    head: "Status",
    width: "7rem",
    // An empty status is returned as it is and draws nothing, so no empty chip appears.
    cell: ({ document }) => {
      const status = textOrEmpty(document.entry["status"]);
      return status && <Chip tone={status === "final" ? "ok" : "neutral"}>{humanizeLabel(status)}</Chip>;
    },
  },
  {
    key: "words",
    head: "Words",
    number: true,
    width: "6rem",
    // The locale is fixed, so 12345 reads 12,345 whatever language the system has.
    cell: ({ words }) => words.toLocaleString("en-GB"),
  },
];

export function DocumentsScreen() {
  const navigate = useNavigate();
  // The unfiltered list serves only to tell a world without documents from one whose documents are
  // all hidden, which the empty state words differently.
  const all = useEntriesOfType("document");
  const documents = useShownEntries("document");
  // Building the rows sorts the documents and counts their words, so it is done again only when
  // the shown documents change, not when a dialog opens.
  const rows = useMemo(() => documentRows(documents), [documents]);
  // Null while the dialog is closed. The value is also the last word of the dialog's title, and
  // “screenplay” is written into the entry as its format.
  const [making, setMaking] = useState<"document" | "screenplay" | null>(null);
  // Null at rest, "busy" from the click until the outcome is dealt with, and an object when there
  // is a problem to show.
  const [opening, setOpening] = useState<{ problem: string } | "busy" | null>(null);

  // Only a screenplay gets a format field; a plain document is created without one.
  async function create({ id, name }: NamedEntry): Promise<void> {
    await useWorldStore
      .getState()
      .createEntry("document", { id, name, ...(making === "screenplay" && { format: making }) });
    // Until the desk is there the dialog stays at work, or what is typed meanwhile would make a second document.
    await navigate(deskRoute(id));
  }

  // Setting "busy" first also takes away the notice of an earlier failure. A cancelled choice ends
  // at null and leaves no message.
  async function openScript(): Promise<void> {
    setOpening("busy");
    const outcome = await openFountainScript();
    // What was read as plain text travels in the route state, so that the desk can tell of it.
    if (outcome.kind === "opened")
      await navigate(deskRoute(outcome.id), { state: { readAsText: outcome.readAsText } });
    setOpening(outcome.kind === "failed" ? { problem: outcome.message } : null);
  }

  // Made once and placed at one of two spots: before “New screenplay” when there are documents,
  // after it when there are none.
  const openButton = (
    <Button look="quiet" icon="file-up" busy={opening === "busy"} onClick={() => void openScript()}>
      Open a Fountain script…
    </Button>
  );
  // Summed over the documents and not over the rows, whose figures include their chapters. A book
  // of 5 words with a chapter of 4 would otherwise give 9.
  const words = documents.reduce((sum, document) => sum + wordsOfDocument(document), 0);
  return (
    <Page data-testid="documents">
      <RouteHero
        title="Documents"
        subtitle={
          rows.length > 0 ? `${counted(rows.length, "document")}, ${wordCountText(words)}` : undefined
        }
        actions={
          <>
            {rows.length > 0 && openButton}
            <Button icon="clapperboard" onClick={() => setMaking("screenplay")}>
              New screenplay
            </Button>
            {/* Few people have one when they begin. */}
            {rows.length === 0 && openButton}
            {rows.length > 0 && (
              <Button look="primary" icon="plus" onClick={() => setMaking("document")}>
                New document
              </Button>
            )}
          </>
        }
      />
      {opening !== null && opening !== "busy" && (
        <SeverityNotice severity="danger" live>
          {opening.problem}
        </SeverityNotice>
      )}
      {rows.length > 0 ? (
        <div className="documents-list">
          <Table
            label="Documents"
            columns={COLUMNS}
            rows={rows}
            rowKey={({ document }) => document.entry.id}
            long
          />
        </div>
      ) : (
        <EmptyState
          icon="scroll-text"
          title={all.length > 0 ? "The spoiler filter hides every document" : "No documents yet"}
          body="Write a chapter, a short story or a screenplay with your world at hand."
          action={{ label: "New document", onClick: () => setMaking("document") }}
        />
      )}
      {making && (
        <NewEntryDialog
          type="document"
          title={`New ${making}`}
          onDismiss={() => setMaking(null)}
          onConfirm={(named) => whileHoldingLetters(() => create(named))}
        />
      )}
    </Page>
  );
}

/**
 * The depth goes to the style sheet as a custom property. The file is named only where another
 * document is called the same, as the name alone could not tell the two apart.
 */
function NameCell({ row: { document, depth, isCopy, hasNamesake } }: { row: DocumentRow }) {
  // The excerpt is masked for the current reader, so a summary does not show here what the filter
  // hides.
  const summary = maskedExcerpt(document.entry["summary"], useReader(), 200);
  return (
    <div className="documents-list__name" style={{ "--depth": depth } as CSSProperties}>
      <a href={`#${deskRoute(document.entry.id)}`}>{nameOfDocument(document)}</a>
      {summary && <p className="hvk-note">{summary}</p>}
      {hasNamesake && (
        <p className="hvk-note">{`${isCopy ? "A copy, in" : "In"} the file “${fileIdOf(document)}”`}</p>
      )}
    </div>
  );
}
