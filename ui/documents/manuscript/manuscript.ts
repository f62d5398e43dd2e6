/** What a prose export holds, whatever file it becomes. */
import { firstFree } from "../../../common/new-ids.ts";
import { pageLinksAsWikiLinks, withLinksClosed } from "../../../common/page-links.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { nameOfDocument } from "../books.ts";
import { linkWords, withLinksAs, type NameOf } from "../link-names.ts";

export interface Manuscript {
  title: string;
  byline: string;
  titlePage: boolean;
  chapters: { title: string; markdown: string }[];
}

export interface ManuscriptOptions {
  scope: "document" | "book";
  nameOf: NameOf;
  isPicture?: (id: string) => boolean;
  byline: string;
  titlePage: boolean;
}

const PARAGRAPH_ENDS = /(?:\r?\n){2,}/;

function showsOnlyPictures(paragraph: string, isPicture: (id: string) => boolean): boolean {
  const links = extractWikiLinks(paragraph);
  return (
    links.length > 0 &&
    links.every(({ id }) => isPicture(id)) &&
    withLinksAs(paragraph, () => "", links).trim() === ""
  );
}

/** The text with its links as words, and without the paragraphs that only show pictures. */
export function resolveExportLinks(
  body: string,
  nameOf: NameOf,
  isPicture: (id: string) => boolean = () => false,
): string {
  return pageLinksAsWikiLinks(withLinksClosed(body, (id) => typeof nameOf(id) === "string"))
    .split(PARAGRAPH_ENDS)
    .filter((paragraph) => !showsOnlyPictures(paragraph, isPicture))
    .map((paragraph) => withLinksAs(paragraph, (link) => linkWords(link, nameOf)))
    .join("\n\n");
}

export function buildManuscript(
  document: LoadedEntry,
  book: LoadedEntry | undefined,
  chapters: readonly LoadedEntry[],
  { scope, nameOf, isPicture, byline, titlePage }: ManuscriptOptions,
): Manuscript {
  const chapterOf = (row: LoadedEntry) => ({
    title: nameOfDocument(row),
    markdown: resolveExportLinks(row.body, nameOf, isPicture),
  });
  const front = { byline: byline.trim(), titlePage };
  if (scope === "document" || !book)
    return { title: nameOfDocument(document), ...front, chapters: [chapterOf(document)] };
  const { title, markdown } = chapterOf(book);
  const opening = markdown.trim() === "" ? [] : [{ title, markdown: markdown.trim() }];
  return { title, ...front, chapters: [...opening, ...chapters.map(chapterOf)] };
}

/** A single piece under its own name needs no heading beside its title. */
export function hasChapterTitles({ title, chapters }: Manuscript): boolean {
  return chapters.length !== 1 || chapters[0]!.title !== title;
}

/** What stands at the top of each page before its number, so that a loose sheet finds its way back. */
export function runningHead({ title, byline }: Manuscript): string {
  return byline === "" ? `${title} / ` : `${byline} / ${title} / `;
}

const FOOTNOTE_LABEL_OR_CODE = /(?<![`~])(`{3,}(?!`)|~{3,}(?!~))[^]*?\1|`[^`\n]*`|\[\^([^\s[\]]+)\]/g;

/** In one file, a mark leads to the first note of its label, which may be another chapter's. So each has labels of its own. */
function withOwnFootnotes(texts: readonly string[]): string[] {
  const taken = new Set<string>();
  return texts.map((text) => {
    const own = new Map<string, string>();
    for (const { 2: label } of text.matchAll(FOOTNOTE_LABEL_OR_CODE)) if (label) own.set(label, label);
    for (const label of own.keys()) {
      if (taken.has(label))
        own.set(
          label,
          firstFree(label, (free) => taken.has(free) || own.has(free)),
        );
    }
    for (const label of own.values()) taken.add(label);
    return text.replace(FOOTNOTE_LABEL_OR_CODE, (found, _fence, label?: string) =>
      label ? `[^${own.get(label)}]` : found,
    );
  });
}

export function manuscriptMarkdown(manuscript: Manuscript): string {
  const { title, byline, titlePage, chapters } = manuscript;
  const texts = withOwnFootnotes(chapters.map(({ markdown }) => markdown));
  const isTitled = hasChapterTitles(manuscript);
  const parts = [
    ...(titlePage ? [`# ${title}`, byline] : []),
    ...chapters.flatMap((chapter, index) => [
      isTitled ? `# ${chapter.title}` : "",
      texts[index]!.replace(/^\s*\n/, "").trimEnd(),
    ]),
  ];
  return `${parts.filter((part) => part !== "").join("\n\n")}\n`;
}
