/*
 * Draws an entry's markdown as a page for one reader, without what lies above their spoiler
 * threshold. EntryBody cuts an overlong text and passes it to Page, where readParts turns it into
 * parts and blocks; Block picks the elements, and Line and Piece draw the words, calling each
 * other for nested marks. Hiding happens in two stages: in the raw text before it is parsed, and
 * again where links, pictures and code are drawn. Pictures are numbered while the text is read,
 * because a click reports a place among all the pictures of the page.
 */
import { Fragment, useMemo, useState, type MouseEvent, type ReactNode } from "react";

import { worldAssetUrlFor } from "../../common/asset-url.ts";
import { withTagsInWords } from "../../common/campaign/audience-tags.ts";
import type { Audience } from "../../common/campaign/audiences.ts";
import { withoutComments } from "../../common/markdown-comments.ts";
import { definitionsIn } from "../../common/markdown-reader.ts";
import { withLinksHidden } from "../../common/page-links.ts";
import { bridge } from "../bridge/devadidov.ts";
import { confirmDialog } from "../services/dialogs.tsx";
import { entryAddress } from "../store/entry-address.ts";
import { splitSpoilerBlocks, stripSpoilerBlocks } from "../store/rules/spoilers.ts";
import { leadsToHidden, type Reader, withHiddenUnnamed } from "../store/rules/visible-entries.ts";
import { parseWikiLink } from "../store/rules/wiki-links.ts";
import { useReader } from "../store/use-visible-entries.ts";
import {
  inlinePieces,
  markdownBlocksAndTables,
  type InlinePiece,
  type MarkdownBlock,
  type MarkdownTable,
} from "./entry-body-blocks.ts";
import { classifyAddress, findShownEntry, pictureAtPath, pictureOf } from "./entry-body-links.ts";
import { drawList } from "./entry-body-list.tsx";
import { HiddenLink, isEnlargeable, PictureLine, type PictureItem } from "./entry-body-pictures.tsx";
import { Button } from "../widgets/button.tsx";
import { classNames } from "../widgets/class-names.ts";
import { hasEndlessWord } from "../widgets/endless-words.ts";
import { humanizeLabel } from "../widgets/labels.ts";

export interface EntryBodyProps {
  /** Markdown. */
  text: string;
  /** The first paragraph opens the page with a large letter. */
  lead?: boolean | undefined;
  /** Shows the page's pictures large, beginning with this one. */
  onEnlargePicture?: ((index: number) => void) | undefined;
  className?: string | undefined;
}

/** In letters: more than the longest novel. A text may come from anybody, and a larger one would hold up the window. */
const LONGEST_AT_ONCE = 2_500_000;

/** An entry's text as a page. What the reader chose not to see is not in it. */
export function EntryBody({ text, ...rest }: EntryBodyProps) {
  // The count belongs to the mounted component and not to the text: another text in the same place
  // keeps the portions already opened, unless the caller changes the key.
  const [portions, setPortions] = useState(1);
  // A text of 6,000,000 letters shows 2,500,000, then 5,000,000; at three portions the limit is
  // 7,500,000, so the whole text is drawn and the button goes.
  const shown = portions * LONGEST_AT_ONCE;
  return (
    <>
      <Page {...rest} text={text.length > shown ? text.slice(0, shown) : text} />
      {text.length > shown && (
        <Button size="small" onClick={() => setPortions(portions + 1)}>
          This text is very long. Show more
        </Button>
      )}
    </>
  );
}

function Page({ text, lead, onEnlargePicture, className }: EntryBodyProps) {
  const reader = useReader();
  // Reading a long text is costly, so it is done again only for another text or reader. This helps
  // only as long as useReader gives the same object between renders.
  const parts = useMemo(() => readParts(text, reader), [text, reader]);
  // React would write false into a data attribute as a word, so below it becomes undefined and the
  // attribute is left out.
  const isEndless = useMemo(() => hasEndlessWord(text), [text]);
  return (
    <div
      className={classNames("hvk-prose hvk-entry-body", className)}
      data-endless-word={isEndless || undefined}
    >
      {parts.map(({ level, blocks }, place) => {
        // The large letter goes to the first paragraph of the first part. A paragraph of pictures
        // alone has the kind "pictures" by now and is passed over; where the part has no
        // paragraph, findIndex gives -1 and no block matches.
        const drawn = blocks.map((block, index) => (
          <Block
            key={index}
            block={block}
            isLead={Boolean(lead) && place === 0 && index === blocks.findIndex(({ kind }) => kind === "p")}
            reader={reader}
            onEnlargePicture={onEnlargePicture}
          />
        ));
        return level === null ? (
          <Fragment key={place}>{drawn}</Fragment>
        ) : (
          <section
            key={place}
            className="hvk-entry-body__spoiler"
            data-spoiler={level}
            aria-label={`Spoiler: ${humanizeLabel(level)}`}
          >
            <p className="hvk-eyebrow">{humanizeLabel(level)}</p>
            {drawn}
          </section>
        );
      })}
    </div>
  );
}

/** One line of such a text, inside something else. */
export function EntryBodyLine({ text }: { text: string }) {
  // Of the steps in readParts only the hiding of links is done here. Comments, audience tags and
  // spoiler blocks are not read, so the text should be a line without them.
  const reader = useReader();
  return <Line text={withHiddenLinks(text, reader)} reader={reader} />;
}

/** A text that is shown as it is written. */
export const TextAsWritten = ({ text }: { text: string }) => withHiddenUnnamed(text, useReader());

/** An address names what it leads to as well as a link does, and the words of both can. */
const withHiddenLinks = (text: string, reader: Reader): string =>
  withLinksHidden(text, leadsToHidden(reader), (id) => `[[${id}]]`);

/**
 * The parsed blocks, and one kind that only readParts makes: a paragraph of nothing but files. Its
 * firstPicture is the number of enlargeable pictures that come before it on the page.
 */
type PageBlock =
  | MarkdownBlock
  | MarkdownTable
  | { kind: "pictures"; items: PictureItem[]; firstPicture: number };

interface PagePart {
  /** Of a spoiler; null for prose. */
  level: string | null;
  blocks: PageBlock[];
}

/** Which player or group is meant, only a campaign knows. */
const PASSAGE_FOR: Readonly<Record<Audience["kind"], string>> = {
  dm: "For you alone:",
  everyone: "For everyone:",
  party: "For the party:",
  group: "For one group:",
  player: "For one player:",
};

/**
 * The order of the steps matters: what the reader may not see has to be gone before the text is
 * split and parsed, since later steps copy addresses from one part to another.
 */
function readParts(text: string, reader: Reader): PagePart[] {
  // Runs on through all parts, so blocks must be read in the order of the page. In the text
  // "[[dusk]]", then "[[dawn]] [[notes]] [[dusk]]", the first line begins at 0 and the second at
  // 1; notes is no image and adds nothing, which leaves the count at 3.
  let pictures = 0;
  const readBlock = (block: MarkdownBlock | MarkdownTable): PageBlock => {
    const items = block.kind === "p" ? pictureItemsOf(block.text, reader) : null;
    if (!items) return block;
    const firstPicture = pictures;
    pictures += items.filter(isEnlargeable).length;
    return { kind: "pictures", items, firstPicture };
  };
  // Comments go first, so that a tag inside one does not put its words on the page.
  const told = withTagsInWords(withoutComments(text), ({ kind }) => `**${PASSAGE_FOR[kind]}** `);
  // Passages above the threshold are cut before the definitions are gathered below, so an address
  // that stands only in such a passage is not carried into the others.
  const parts = splitSpoilerBlocks(withHiddenLinks(stripSpoilerBlocks(told, reader.threshold), reader));
  // A link's address can stand in another part.
  const addresses = parts.flatMap(({ markdown }) => definitionsIn(markdown)).join("\n");
  // Parts are parsed one by one, so "[the pier][1]" would not find a "[1]" that stands below a
  // spoiler. The definitions of all shown parts are therefore put before each, with an empty line
  // to keep them apart from its first paragraph.
  return parts.map((part) => ({
    level: part.kind === "spoiler" ? part.level : null,
    blocks: markdownBlocksAndTables(`${addresses}\n\n${part.markdown}`).map(readBlock),
  }));
}

/** The files of a paragraph that consists of nothing else; null for any other. */
function pictureItemsOf(text: string, reader: Reader): PictureItem[] | null {
  // Collects until a piece turns up that is no file. One word, a broken link or a link to a
  // character makes the whole paragraph ordinary, and Piece then draws its pictures in the line.
  const items: PictureItem[] = [];
  for (const piece of inlinePieces(text)) {
    // Blanks between the links do not count as words.
    if (piece.kind === "text" && piece.text.trim() === "") continue;
    // The piece comes without its brackets, and parseWikiLink is given them back.
    const link = piece.kind === "wiki" ? parseWikiLink(`[[${piece.text}]]`) : null;
    const row = link && findShownEntry(link.id, reader);
    const target = piece.kind === "picture" ? pictureAtPath(piece, reader) : row && pictureOf(row, reader);
    // Files that are no images pass as well; PictureLine shows those as links to their entries.
    if (!target?.isAsset) return null;
    // A picture named by its path has no link, so its id and caption stay undefined.
    items.push({ id: link?.id, caption: link?.display, target });
  }
  // A paragraph without pieces, or with blanks alone, stays a paragraph and does not become an
  // empty line of pictures.
  return items.length > 0 ? items : null;
}

interface BlockProps {
  block: PageBlock;
  isLead: boolean;
  reader: Reader;
  onEnlargePicture: ((index: number) => void) | undefined;
}

function Block({ block, isLead, reader, onEnlargePicture }: BlockProps): ReactNode {
  const testId = `entry-read-body-${block.kind}`;
  switch (block.kind) {
    case "h1":
    case "h2":
    case "h3":
    case "h4": {
      // JSX takes a name in small letters for a literal tag, so the kind needs a capitalised
      // variable to serve as the element.
      const Heading = block.kind;
      return (
        <Heading className="hvk-prose-h2" data-testid={testId}>
          <Line text={block.text} reader={reader} />
        </Heading>
      );
    }
    case "p":
      return (
        // A large first letter is for prose, not for code.
        <p
          className={isLead && !block.text.startsWith("`") ? "hvk-prose-lead" : undefined}
          data-testid={testId}
        >
          <Line text={block.text} reader={reader} />
        </p>
      );
    case "blockquote":
      return (
        <blockquote data-testid={testId}>
          <Line text={block.text} reader={reader} />
        </blockquote>
      );
    case "ul":
    case "ol":
      // The test id goes to the outer list alone; drawList gives the inner ones only a key.
      return drawList(block, (text) => <Line text={text} reader={reader} />, { "data-testid": testId });
    case "hr":
      return <hr data-testid={testId} />;
    case "table":
      return <TextTable rows={block.rows} reader={reader} />;
    case "pictures":
      return (
        <PictureLine items={block.items} firstPicture={block.firstPicture} onEnlarge={onEnlargePicture} />
      );
    default:
      // Fails to compile when a kind is added to PageBlock without a case here.
      return block satisfies never;
  }
}

/**
 * The first row is the head and the others are the body; without rows the head is empty. Cells are
 * read as lines, so links and marks work in them.
 */
function TextTable({ rows: [head = [], ...rows], reader }: { rows: string[][]; reader: Reader }): ReactNode {
  return (
    <div className="hvk-entry-body__table">
      <table className="hvk-table" data-testid="entry-read-body-table">
        <thead>
          <tr>
            {head.map((cell, index) => (
              <th key={index} scope="col">
                <Line text={cell} reader={reader} />
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((cells, row) => (
            <tr key={row}>
              {cells.map((cell, index) => (
                <td key={index}>
                  <Line text={cell} reader={reader} />
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * Bold, italic and struck pieces come back here from Piece with their inner text, which is how
 * marks can stand inside each other.
 */
function Line({ text, reader }: { text: string; reader: Reader }): ReactNode {
  return inlinePieces(text).map((piece, index) => <Piece key={index} piece={piece} reader={reader} />);
}

function Piece({ piece, reader }: { piece: InlinePiece; reader: Reader }): ReactNode {
  switch (piece.kind) {
    case "text":
      // A tag is shown as it is written.
      return piece.text.includes("<") ? withHiddenUnnamed(piece.text, reader) : piece.text;
    case "bold":
      return (
        <strong>
          <Line text={piece.text} reader={reader} />
        </strong>
      );
    case "italic":
      return (
        <em>
          <Line text={piece.text} reader={reader} />
        </em>
      );
    case "struck":
      return (
        <s>
          <Line text={piece.text} reader={reader} />
        </s>
      );
    case "code":
      // Nothing inside code becomes a link that could be masked by itself, so hidden names are
      // taken out of the words.
      return <code className="hvk-code">{withHiddenUnnamed(piece.text, reader)}</code>;
    case "note":
      return <sup>{piece.text}</sup>;
    case "route":
      return <a href={`#${piece.route}`}>{withHiddenUnnamed(piece.text, reader)}</a>;
    case "link":
      return <AddressLink href={piece.href}>{withHiddenUnnamed(piece.text, reader)}</AddressLink>;
    case "wiki":
      return <WikiLink text={piece.text} reader={reader} />;
    case "picture": {
      const target = pictureAtPath(piece, reader);
      if (!target) return piece.text;
      if (!target.visible) return <HiddenLink />;
      const address = worldAssetUrlFor(target.filePath);
      return <img className="hvk-entry-body__inline-picture" src={address} alt={piece.text} loading="lazy" />;
    }
    default:
      return piece satisfies never;
  }
}

function WikiLink({ text, reader }: { text: string; reader: Reader }): ReactNode {
  const link = parseWikiLink(`[[${text}]]`);
  // What cannot be read as a link is shown as it was written, brackets included.
  if (!link) return `[[${text}]]`;
  const { id, display } = link;
  // Has to come before the broken link below, which prints the id and the writer's words for it.
  if (leadsToHidden(reader)(id)) return <HiddenLink />;
  const row = findShownEntry(id, reader);
  if (!row) {
    return (
      <a
        className="hvk-entry-link hvk-entry-link--broken"
        href={`#${entryAddress(id)}`}
        title={`Broken link: "${id}" does not resolve to an entry`}
        data-testid={`entry-read-body-broken-${id}`}
        data-broken="true"
      >
        ⚠ {display ?? id}
      </a>
    );
  }
  const target = pictureOf(row, reader);
  // The row is asked too, besides the check by id above, before its name, caption or file is used.
  if (!target.visible) return <HiddenLink />;
  if (target.isAsset && target.isImage) {
    // Inside a line a picture has no frame or button. The writer's words win over the asset's
    // caption as title, and an empty caption becomes undefined, so that no empty title is set.
    return (
      <img
        className="hvk-entry-body__inline-picture"
        data-picture={id}
        data-caption={display}
        src={worldAssetUrlFor(target.filePath)}
        alt={target.altText || (display ?? target.name)}
        title={display ?? (target.assetCaption || undefined)}
        loading="lazy"
      />
    );
  }
  // Also for an asset that is no image, such as a PDF: the link opens its entry and not the file.
  return (
    <a
      className="hvk-entry-link"
      href={`#${entryAddress(id)}`}
      data-entry-type={row.type}
      data-testid={`entry-read-body-link-${id}`}
      data-broken="false"
    >
      {display ?? target.name}
    </a>
  );
}

/**
 * "#the-cause" gives its words alone, while "#/entries/hesper" has a slash after the sign and goes
 * on to be classified.
 */
function AddressLink({ href, children }: { href: string; children: ReactNode }): ReactNode {
  // The heading of this page that it names is before the reader, and nothing was kept from them.
  if (/^#(?!\/)/.test(href)) return children;
  const address = classifyAddress(href);
  switch (address.kind) {
    // The address of a hidden entry does not come this far: withHiddenLinks has already rewritten
    // it as a wiki link, which WikiLink masks.
    case "entry":
      return (
        <a className="hvk-entry-link" href={`#${entryAddress(address.id)}`} data-testid="entry-link-in-app">
          {children}
        </a>
      );
    case "web":
      return <WebLink url={address.url}>{children}</WebLink>;
    case "blocked":
      return (
        <span
          title="Tavro opens only web addresses that begin with http or https."
          data-testid="entry-link-blocked"
        >
          {children} <small className="hvk-note">(link not opened)</small>
        </span>
      );
    default:
      return address satisfies never;
  }
}

/** A website opens in the person's own browser, and only after they said yes. */
function WebLink({ url, children }: { url: string; children: ReactNode }) {
  async function open(event: MouseEvent): Promise<void> {
    // Must run before the first await. Once the handler has given way, the browser would already
    // have followed the address.
    event.preventDefault();
    const opens = await confirmDialog(`This link leads out of Tavro, to:\n\n${url}`, {
      title: "Open this website in your browser?",
      okLabel: "Open the website",
      cancelLabel: "Stay here",
    });
    if (opens) await bridge().openWebLink(url);
  }
  // The href stays although a click does not follow it: without one the keyboard could not reach
  // the element, and Enter would not raise the click that asks the question.
  return (
    <a
      href={url}
      title={url}
      rel="noreferrer noopener"
      data-testid="entry-link-web"
      onClick={(event) => void open(event)}
      // The middle button would open a window of our own.
      onAuxClick={(event) => event.preventDefault()}
    >
      {children}
    </a>
  );
}
