/** A text of the model's, with its links to entries as badges. It is only ever drawn as text: no markup in it acts. */
import { Fragment, memo, type ReactNode, useState } from "react";

import { slugify } from "../../common/new-ids.ts";
import { hasText } from "../../common/unknown-values.ts";
import { HiddenBySpoilerFilter } from "../editing/read-view/field-value.tsx";
import { StubCreateDialog } from "../editing/rich-text/stub-create-dialog.tsx";
import { findEntryById } from "../store/entry-index.ts";
import { entryRoute } from "../store/entry-route.ts";
import { isEntryHidden, shownEntry, type Reader, type ShownEntry } from "../store/rules/visible-entries.ts";
import { extractWikiLinks, type WikiLink } from "../store/rules/wiki-links.ts";
import { useReader } from "../store/use-visible-entries.ts";
import { EntryTypeChip } from "../widgets/entry-type-chip.tsx";
import { Menu } from "../widgets/menu.tsx";
import { Tooltip } from "../widgets/tooltip.tsx";
import { useTypeName } from "./type-name.ts";

type CreatePlaceholder = (id: string, display?: string) => void;

/**
 * Without `createPlaceholder`, as in the compact form, the menu of a broken link still opens but
 * its one line is disabled.
 */
interface LinkedWorld extends Reader {
  createPlaceholder?: CreatePlaceholder | undefined;
}

/** Compact, it is one run of text. In full it is a block, and a link to nothing can be given its entry. */
export function MarkdownPreview({ value, compact = false }: { value: string; compact?: boolean }) {
  const { entries, threshold } = useReader();
  const [wanted, setWanted] = useState<{ id: string; name: string } | null>(null);
  // Two or more line breaks in a row part paragraphs, and a single one stays inside its paragraph:
  // "a\n\n\nb\nc" gives "a" and "b\nc". An empty value gives one empty paragraph.
  const paragraphs = value.trim().split(/(?:\r?\n){2,}/);

  // Entries and threshold go down as separate props because `memo` compares prop by prop. A world
  // object built here would be new at each render, and every paragraph would be drawn again.
  if (compact) {
    return (
      <span className="ai-text" data-testid="markdown-preview-compact">
        {paragraphs.map((paragraph, place) => (
          <span key={place}>
            <LinkedParagraph paragraph={paragraph} entries={entries} threshold={threshold} />
          </span>
        ))}
      </span>
    );
  }
  // A link without words of its own proposes its id as the name of the new entry.
  const createPlaceholder: CreatePlaceholder = (id, name = id) => setWanted({ id, name });
  const close = () => setWanted(null);
  return (
    <div className="ai-text ai-text--block" data-testid="markdown-preview">
      {paragraphs.map((paragraph, place) => (
        <p key={place}>{renderWikiLinkedText(paragraph, { entries, threshold, createPlaceholder })}</p>
      ))}
      {wanted && (
        <StubCreateDialog
          initialName={wanted.name}
          // What is no plain file name does not get to choose one.
          pinnedSlug={slugify(wanted.id) === wanted.id ? wanted.id : undefined}
          onDismiss={close}
          onCreated={close}
        />
      )}
    </div>
  );
}

/** While an answer grows, only its last paragraph is drawn again. */
const LinkedParagraph = memo(({ paragraph, ...world }: { paragraph: string } & LinkedWorld) =>
  renderWikiLinkedText(paragraph, world),
);

/** Holds a link's place while the marks around it are read. */
const LINK_MARK = "\uFFFC";
/**
 * The capturing group makes `split` keep the matches, so plain text lands at even places and
 * emphasis at odd ones: "a **b** c" becomes "a ", "**b**", " c". A single star must touch its
 * words on the inside, which leaves "2 * 3 * 4" alone, and no emphasis crosses a line break.
 */
const EMPHASIS = /(\*\*[^*\n]+\*\*|\*[^*\s][^*\n]*(?<!\s)\*)/;

/**
 * Links are cut out before the marks are read and put back afterwards, so a star inside a link is
 * not taken for emphasis, and a link within bold words stays one link.
 */
function renderWikiLinkedText(paragraph: string, world: LinkedWorld): ReactNode[] {
  // A mark already present in the text would be taken for a link's place and shift the links after
  // it.
  const text = paragraph.replaceAll(LINK_MARK, "");
  const links = extractWikiLinks(text);
  // The added end piece supplies the text after the last link, so n links give n + 1 pieces with n
  // marks between them. Headings then become bold, unless they contain a star, and list signs
  // become bullets before a leading star could be read as emphasis.
  const marked = [...links, { start: text.length }]
    .map(({ start }, place) => text.slice(links[place - 1]?.end ?? 0, start))
    .join(LINK_MARK)
    .replace(/^#{1,6} +([^*\n]+)$/gm, "**$1**")
    .replace(/^( *)[-*] +/gm, "$1• ");

  // Counts across all runs of the paragraph, not per run. It is right only while the runs are
  // drawn once each and from left to right, as the `map` below does.
  let linksDrawn = 0;
  const withLinks = (run: string) =>
    run.split(LINK_MARK).map((words, place) => {
      // The first piece stands before any mark. Each later piece follows exactly one, so it takes
      // the next link and draws it ahead of its words.
      const link = place === 0 ? undefined : links[linksDrawn++];
      return (
        <Fragment key={place}>
          {link && drawLink(link, world)}
          {words}
        </Fragment>
      );
    });
  return marked.split(EMPHASIS).map((run, place) => {
    if (place % 2 === 0) return <Fragment key={place}>{withLinks(run)}</Fragment>;
    // Has to be asked before the single star, since "**b**" starts with one too. Two characters
    // come off each end here, one in the case below.
    if (run.startsWith("**")) return <strong key={place}>{withLinks(run.slice(2, -2))}</strong>;
    return <em key={place}>{withLinks(run.slice(1, -1))}</em>;
  });
}

function drawLink({ id, display }: WikiLink, world: LinkedWorld): ReactNode {
  const { entries, threshold, createPlaceholder } = world;
  const row = findEntryById(entries, id);
  if (!row)
    return <BrokenWikiLinkBadge id={id} display={display ?? id} createPlaceholder={createPlaceholder} />;
  // Decided before a badge is built, so neither the entry's name nor the link's own words are
  // drawn for a hidden entry. It is also kept apart from a broken link, which would offer to
  // create an entry that exists.
  if (isEntryHidden(row, threshold)) return <HiddenBySpoilerFilter />;
  return <WikiLinkBadge row={shownEntry(row, world)} display={display ?? row.entry.name} />;
}

function WikiLinkBadge({ row, display }: { row: ShownEntry; display: string }) {
  const typeName = useTypeName();
  const { id, name, tags, spoiler_level: level } = row.entry;
  // Only the first tag is previewed, and it is held as unknown until `hasText` has passed it.
  const tag: unknown = Array.isArray(tags) ? tags[0] : undefined;
  const preview = (
    <span className="ai-link-preview" data-testid={`wiki-link-preview-${id}`}>
      <EntryTypeChip type={row.type} label={typeName(row.type)} />
      {name}
      {hasText(tag) && <span>#{tag}</span>}
      {hasText(level) && level !== "public" && <span>spoiler: {level}</span>}
    </span>
  );
  return (
    <Tooltip text={preview}>
      <a
        className="hvk-link-badge"
        href={`#${entryRoute(id, row.type)}`}
        data-entry-type={row.type}
        data-wiki-resolved="true"
        data-testid={`wiki-link-badge-${id}`}
      >
        {display}
      </a>
    </Tooltip>
  );
}

function BrokenWikiLinkBadge(
  props: { id: string; display: string } & Pick<LinkedWorld, "createPlaceholder">,
) {
  const { id, display, createPlaceholder } = props;
  return (
    <Menu
      heading={`Broken link: ${id}`}
      data-testid={`wiki-link-broken-menu-${id}`}
      trigger={
        <button
          type="button"
          className="hvk-link-badge hvk-link-badge--broken"
          title={`Broken link: "${id}" does not resolve to an entry`}
          data-wiki-broken="true"
          data-testid={`wiki-link-broken-${id}`}
        >
          ⚠ {display}
        </button>
      }
      lines={[
        {
          label: createPlaceholder ? "Create a placeholder here" : "Create a placeholder",
          disabled: !createPlaceholder,
          // `drawLink` has filled in the id where the link had no words. Turning that back into
          // undefined leaves the choice of name to the default in `MarkdownPreview`.
          onSelect: () => createPlaceholder?.(id, display === id ? undefined : display),
          "data-testid": `wiki-link-broken-menu-create-${id}`,
        },
      ]}
    />
  );
}
