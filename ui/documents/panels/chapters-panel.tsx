/*
 * Shows where a document stands in a book, from two sides. If it belongs to a book, the navigation
 * links to that book and to the chapters before and after; if it has chapters itself, they are
 * listed with their word counts. Both can appear at once, and with neither nothing is rendered.
 * Relations and sums are worked out from the list of documents on each render, and the links are
 * plain hash addresses.
 */
import { deskRoute } from "../../store/entry-route.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { Icon } from "../../widgets/icon.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { bookOf, chaptersOf, nameOfDocument, partsOf } from "../books.ts";
import { wordCountText, wordsOfDocument } from "../word-count.ts";

interface ChaptersProps {
  document: AnyEntry;
  documents: readonly AnyEntry[];
}

const addressOf = ({ entry }: AnyEntry) => `#${deskRoute(entry.id)}`;

export function ChaptersPanel({ document, documents }: ChaptersProps) {
  const book = bookOf(document, documents);
  const chapters = chaptersOf(document, documents);
  // A head's own words plus those of its parts: 1,000 in a chapter with parts of 300 and 200 give
  // 1,500. Without parts the sum stays at its starting value, the head's own count.
  const wordsOfAll = (head: AnyEntry) =>
    partsOf(head, documents).reduce(
      (sum, part) => sum + wordsOfDocument(part.document),
      wordsOfDocument(head),
    );
  return (
    <>
      {book && <ChapterNavigation document={document} book={book} documents={documents} />}
      {chapters.length > 0 && (
        <nav className="hvk-stack hvk-stack--tight" aria-label="Chapters">
          <h2 className="hvk-eyebrow">Chapters</h2>
          {chapters.map((chapter, index) => (
            <a
              key={chapter.entry.id}
              className="hvk-outline"
              href={addressOf(chapter)}
              title={`${nameOfDocument(chapter)}: ${wordCountText(wordsOfAll(chapter))}`}
            >
              <span className="hvk-count">{index + 1}</span>
              <span className="hvk-clip">{nameOfDocument(chapter)}</span>
              <span className="hvk-count hvk-end">{wordsOfAll(chapter).toLocaleString("en-GB")}</span>
            </a>
          ))}
          <p className="hvk-note">{`${wordCountText(wordsOfAll(document))} in the whole book`}</p>
        </nav>
      )}
    </>
  );
}

function ChapterNavigation({ document, book, documents }: ChaptersProps & { book: AnyEntry }) {
  const chapters = chaptersOf(book, documents);
  // Gives -1 if the book does not list this document among its chapters. The text then says "Part
  // of", and the previous and next links are left out.
  const index = chapters.findIndex(({ entry }) => entry.id === document.entry.id);
  // Reading past either end gives undefined, which shows as "First chapter" or "Last chapter". At
  // index 0 of three chapters, previous is chapters[-1], so undefined, and next is chapters[1].
  const [previous, next] = [chapters[index - 1], chapters[index + 1]];
  return (
    <nav className="hvk-stack" aria-label="Its book">
      <p>
        {index < 0 ? "Part of " : `Chapter ${index + 1} of ${chapters.length} in `}
        <br />
        <a className="hvk-entry-link" data-entry-type="document" href={addressOf(book)}>
          {nameOfDocument(book)}
        </a>
      </p>
      {index >= 0 && (
        <div className="hvk-actions">
          {previous ? (
            <LinkButton
              size="small"
              icon="chevron-left"
              href={addressOf(previous)}
              title={nameOfDocument(previous)}
            >
              Previous
            </LinkButton>
          ) : (
            <span className="hvk-note">First chapter</span>
          )}
          {next ? (
            <LinkButton size="small" href={addressOf(next)} title={nameOfDocument(next)}>
              Next
              <Icon name="chevron-right" />
            </LinkButton>
          ) : (
            <span className="hvk-note">Last chapter</span>
          )}
        </div>
      )}
    </nav>
  );
}
