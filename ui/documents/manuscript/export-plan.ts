/** Decides what an export of a document holds, and what it leaves out for being above the chosen spoiler level. */
import { counted } from "../../../common/display-words.ts";
import { withoutPicturesIn } from "../../../common/hidden-pictures.ts";
import { withoutComments } from "../../../common/markdown-comments.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { isNamedByFile } from "../../editing/assets/asset-entries.ts";
import { assetKindOf, isImageKind, isUnseenPhoto } from "../../editing/assets/asset-kinds.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { fileIdOf, type LoadedEntry } from "../../store/loaded-entry.ts";
import { unwrapSpoilerBlocks, type SpoilerThreshold } from "../../store/rules/spoilers.ts";
import {
  HIDDEN_ENTRY,
  hiddenFiles,
  isEntryHidden,
  leadsToHidden,
} from "../../store/rules/visible-entries.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { bookOf, chaptersOf, copiesOf, isScreenplay, partsOf } from "../books.ts";
import type { NameOf } from "../link-names.ts";
import { scriptToProse } from "../screenplay/script-and-prose.ts";
import { hidesPassages, shownBody } from "../shown-body.ts";
import { textForStrangers } from "../text-for-strangers.ts";

export interface ExportSource {
  /** As it stands on the desk, saved or not. */
  document: LoadedEntry;
  /** Every entry of the world. */
  entries: readonly LoadedEntry[];
}

export interface ExportPlan {
  /** These three hold only the text that may leave. */
  document: LoadedEntry;
  book: LoadedEntry | undefined;
  chapters: LoadedEntry[];
  nameOf: NameOf;
  isPicture: (id: string) => boolean;
  /** What is to be exported is itself above the level. */
  isRefused: boolean;
  /** A sentence for each kind of thing that is held back. */
  leftOut: string[];
}

function documentsOf({ document, entries }: ExportSource): LoadedEntry[] {
  return [
    document,
    ...entries.filter((row) => row.type === "document" && row.entry.id !== document.entry.id),
  ];
}

/** The book that can be exported from this desk: the document itself when it has chapters. */
export function exportableBook(source: ExportSource): LoadedEntry | undefined {
  const { document } = source;
  if (isScreenplay(document)) return undefined;
  const documents = documentsOf(source);
  return chaptersOf(document, documents).length > 0 ? document : bookOf(document, documents);
}

export function planExport(
  source: ExportSource,
  scope: "document" | "book",
  threshold: SpoilerThreshold,
): ExportPlan {
  const { document, entries } = source;
  const isHidden = (row: LoadedEntry | undefined) => row !== undefined && isEntryHidden(row, threshold);
  const book = scope === "book" ? exportableBook(source) : undefined;
  const documents = documentsOf(source);
  // The chapters of a hidden part stay behind with it.
  const parts = book
    ? partsOf(
        book,
        documents.filter((row) => !isHidden(row)),
      ).map((part) => part.document)
    : [];
  const hiddenChapters = book ? partsOf(book, documents).length - parts.length : 0;

  let hidesSomething = false;
  const cleared = (row: LoadedEntry): LoadedEntry => {
    const shown = shownBody(row, threshold);
    const isScript = isScreenplay(row);
    // Alone, a screenplay prints all its words. In a book it is prose, where a comment is none.
    const { text, hidBytes } =
      threshold === "all"
        ? { text: isScript && !book ? shown : withoutComments(shown), hidBytes: false }
        : textForStrangers(shown, threshold);
    hidesSomething ||= hidBytes || hidesPassages(row, threshold);
    const body = unwrapSpoilerBlocks(withoutPicturesIn(text, hiddenFiles(entries, threshold)));
    return { ...row, body: isScript && book ? scriptToProse(body) : body };
  };
  const head = cleared(book ?? document);
  const chapters = parts.map(cleared);
  const isPicture = (id: string) => {
    const { type, entry } = findEntryById(entries, id) ?? {};
    const path = textOrEmpty(entry?.["file_path"]);
    return type === "asset" && (isImageKind(assetKindOf(entry?.["kind"], path)) || isUnseenPhoto(path));
  };
  const nameOf: NameOf = (id) => {
    const row = findEntryById(entries, id);
    // Whoever wrote beside a picture saw no name there, and that of a camera's file is no part of a story.
    if (row && isPicture(id) && isNamedByFile(row)) return "";
    return leadsToHidden({ entries, threshold })(id) ? HIDDEN_ENTRY : row?.entry.name || undefined;
  };
  const links = [head, ...chapters].flatMap(({ body }) => extractWikiLinks(body));
  const named = new Set(links.filter(({ id, display }) => !display && !isPicture(id)).map(({ id }) => id));
  const hidden = [...named].filter((id) => nameOf(id) === HIDDEN_ENTRY).length;
  const missing = [...named].filter((id) => !nameOf(id)).length;

  const leftOut: string[] = [];
  const copies = parts.flatMap((part) => copiesOf(part, documents));
  if (copies.length > 0)
    leftOut.push(
      `${counted(copies.length, "copy of a chapter is", "copies of chapters are")} left out (${copies.map(fileIdOf).join(", ")}).`,
    );
  if (hiddenChapters > 0) leftOut.push(`${counted(hiddenChapters, "chapter is", "chapters are")} left out.`);
  if (hidesSomething) leftOut.push("Hidden passages are left out.");
  if (links.some(({ id }) => isPicture(id))) leftOut.push("Pictures are left out.");
  if (hidden > 0)
    leftOut.push(`Links to ${counted(hidden, "hidden entry", "hidden entries")} read “${HIDDEN_ENTRY}”.`);
  if (missing > 0)
    leftOut.push(
      `Links to ${counted(missing, "missing entry", "missing entries")} print the file name in place of the name.`,
    );

  return {
    document: head,
    book: book && head,
    chapters,
    nameOf,
    isPicture,
    isRefused: isHidden(book ?? document),
    leftOut,
  };
}
