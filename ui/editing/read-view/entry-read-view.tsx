/*
 * Draws one entry as a page to read, or a short notice when the reader's spoiler threshold hides
 * it. EntryReadView makes that choice first, so for a hidden entry the hooks that gather text,
 * links and pictures do not run. For a shown entry, useReadPage derives what is needed from the
 * stores and ReadPage lays it out, with actions, facts, tags and links in the rail and text and
 * pictures in the article. Pressed pictures are looked up in the rendered article through refs,
 * not in the data.
 */
import { useMemo, useRef, type ReactNode } from "react";

import { markdownBlocks } from "../../entries/entry-body-blocks.ts";
import { EntryBody, TextAsWritten } from "../../entries/entry-body.tsx";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { useEventTypesStore } from "../../store/event-types-store.ts";
import { useEditorRecoveryStore } from "../../store/kept-drafts.ts";
import { rowKey } from "../../store/loaded-entry.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { useRelationshipTypesStore } from "../../store/relationship-types-store.ts";
import { storedGraphLists } from "../../store/rules/graphs/entry-graph.ts";
import { HIDDEN_ENTRY, isEntryHidden, type ShownEntry } from "../../store/rules/visible-entries.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useReader, useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { EntryTypeLabel } from "../../widgets/entry-type-label.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Page, SplitPage } from "../../widgets/page.tsx";
import { SpreadsheetOffer } from "../file-offers/spreadsheet-offer.tsx";
import { textsOf } from "../../store/rules/stored-shapes.ts";
import { CanonIssuesPanel } from "../warnings/canon-issues-panel.tsx";
import { AssetFile } from "./asset-file.tsx";
import { HiddenBySpoilerFilter } from "./field-value.tsx";
import { HeroPicture } from "./hero-picture.tsx";
import { LinksRail, MentionedIn } from "./links-rail.tsx";
import { PictureGallery } from "./picture-gallery.tsx";
import { usePictureViewer } from "./picture-viewer.tsx";
import { ProvenanceSection } from "./provenance-section.tsx";
import { readFields } from "./read-fields.ts";
import { ReadInfobox } from "./read-infobox.tsx";
import { ReadLongTexts } from "./read-long-texts.tsx";
import { pagePictures } from "./read-pictures.ts";
import { ReadRelationships } from "./read-relationships.tsx";
import { ReadTables } from "./read-tables.tsx";
import { readingText } from "./reading-text.ts";
import { readRelationshipRows } from "./relationship-rows.ts";
import { StubBanner } from "./stub-banner.tsx";
import { startEditing } from "../start-editing.ts";
import { UnreadableFile } from "./unreadable-file.tsx";

export interface EntryReadViewProps {
  entry: ShownEntry;
  /** What can be done with the page: the first thing in its rail. */
  actions: ReactNode;
  /** What the entry is a picture of, such as a map. It stands above the text, in place of the first picture. */
  figure?: ReactNode;
  /** What only entries of its type have, under the text. */
  panels?: ReactNode;
  /** What features above offer to make of the file that it stands for. */
  fileOffers?: ReactNode;
}

/** An entry as a page to read: its text set like a book, its facts and links beside it. */
export function EntryReadView(props: EntryReadViewProps) {
  // The hook is called on each render, before the early return, so the order of hooks is the same
  // whichever page is drawn.
  const isHidden = isEntryHidden(props.entry, useSpoilerThreshold());
  // The hidden page takes only the entry and the actions out of these props. The figure, panels
  // and file offers could give away what the entry holds, so they are not drawn.
  if (isHidden) return <HiddenPage {...props} />;
  // Another entry is another page, which begins at its top.
  return <ReadPage key={rowKey(props.entry)} {...props} />;
}

/** Whoever gets here by an address or the way back learns the type, and can still write here. */
function HiddenPage({ entry: row, actions }: EntryReadViewProps) {
  // A type may have no schema here; the label is then made from the type's own key.
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, row.type));
  return (
    <Page data-testid="entry-read">
      <SplitPage rail={actions}>
        <article className="read-page">
          <EntryTypeLabel type={row.type} label={schema?.name ?? humanizeLabel(row.type)} />
          <h1 className="hvk-title hvk-title--large">{HIDDEN_ENTRY}</h1>
          <p className="hvk-text">
            <HiddenBySpoilerFilter />
          </p>
          <p className="hvk-note">Choose how much you see under Settings › World, “Show up to”.</p>
        </article>
      </SplitPage>
    </Page>
  );
}

/**
 * The row names in withheld the fields that the reader may not see. OtherNames and Tags put a
 * notice in the place of such a field, and a withheld body keeps the page from being called blank.
 */
function ReadPage({ entry: row, actions, figure, panels, fileOffers }: EntryReadViewProps) {
  const { schema, fields, pictures, relationships, text, opensLarge } = useReadPage(row);
  // The viewer goes through the whole article, while body, hero and gallery mark the parts in
  // which a press is counted. Each part numbers its pictures from 0, so enlarge needs the part as
  // well as the index: 0 in the gallery is another picture than 0 in the body.
  const article = useRef<HTMLElement>(null);
  const body = useRef<HTMLDivElement>(null);
  const hero = useRef<HTMLDivElement>(null);
  const gallery = useRef<HTMLDivElement>(null);
  const { viewer, enlarge } = usePictureViewer(article);
  const { longTexts, tables, facts } = fields;
  // An entry with parse errors gets UnreadableFile in place of its text. It must not count as
  // blank too, since missing text then says nothing about what was written.
  const isUnreadable = row.parseErrors.length > 0;
  // A dialogue says all in its graph.
  const hasGraph = storedGraphLists(row.entry["graph"]).nodes.length > 0;
  // True only when there is nothing to read and the body is not being kept from the reader;
  // otherwise a page with a hidden text would claim that nothing was written. Text of mere spaces
  // and line breaks counts as empty. A figure and the asset type are ruled out later, where the
  // notice is drawn.
  const isBlank =
    !isUnreadable &&
    !hasGraph &&
    text.trim() === "" &&
    !row.withheld?.includes("body") &&
    longTexts.length === 0 &&
    tables.length === 0;

  // HeroPicture is keyed by its path because it remembers the shape of its image, or that it
  // failed to load. Without the key, a new picture on the same page would inherit that failure and
  // never be tried.
  return (
    <Page data-testid="entry-read">
      <SplitPage
        rail={
          <>
            {actions}
            {facts.map(({ title, rows }) => (
              <section key={title}>
                {title && <h2 className="hvk-eyebrow">{title}</h2>}
                <ReadInfobox rows={rows} />
              </section>
            ))}
            <Tags row={row} />
            <CanonIssuesPanel entryId={row.entry.id} entryType={row.type} isReading />
            <ReadRelationships rows={relationships} />
            <LinksRail entry={row} />
            <MentionedIn entry={row} />
          </>
        }
      >
        <article ref={article} className="read-page">
          <EntryTypeLabel type={row.type} label={schema?.name ?? humanizeLabel(row.type)} />
          <h1 className="hvk-title hvk-title--large">{row.entry.name}</h1>
          <OtherNames row={row} />
          <StubBanner entry={row} />
          {figure}
          {pictures.hero && !figure && (
            <div ref={hero} className="read-contents">
              <HeroPicture
                key={pictures.hero.path}
                picture={pictures.hero}
                isWhole={row.type === "asset"}
                onEnlarge={() => enlarge(hero.current, 0)}
              />
            </div>
          )}
          {row.type === "asset" && <AssetFile entry={row} />}
          <div ref={body}>
            {isUnreadable ? (
              <UnreadableFile entry={row} />
            ) : (
              <EntryBody
                text={text}
                lead={opensLarge}
                onEnlargePicture={(index) => enlarge(body.current, index)}
              />
            )}
          </div>
          {isBlank && !figure && row.type !== "asset" && <NothingWritten />}
          <ReadLongTexts rows={longTexts} />
          <ReadTables tables={tables} />
          {panels}
          <div ref={gallery}>
            <PictureGallery
              pictures={pictures.others}
              onEnlarge={(index) => enlarge(gallery.current, index)}
            />
          </div>
          <SpreadsheetOffer entry={row} />
          {fileOffers}
          <ProvenanceSection entry={row} />
        </article>
        {viewer}
      </SplitPage>
    </Page>
  );
}

/** All that the page shows, read from the world. */
function useReadPage(row: ShownEntry) {
  useLoaded(useRelationshipEdgesStore);
  useLoaded(useRelationshipTypesStore);
  useLoaded(useAssetManifestStore);
  const reader = useReader();
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, row.type));
  // Each selector takes one value out of its store, and that value is a dependency of a memo
  // below. Pictures and relationships are thus worked out again only when something they are made
  // from was replaced.
  const assets = useAssetManifestStore((state) => state.assets);
  const edges = useRelationshipEdgesStore((state) => state.edges);
  const types = useRelationshipTypesStore((state) => state.types);

  // Only the fields are read from the row with the event type's name in it. Pictures,
  // relationships and text use the row as it was passed in, with the key untouched.
  const named = useWithEventTypeName(row);
  const fields = useMemo(() => readFields(named, schema), [named, schema]);
  const pictures = useMemo(
    () => pagePictures(row, { schema, reader, assets }),
    [row, schema, reader, assets],
  );
  const relationships = useMemo(
    () => readRelationshipRows(row, { entries: reader.entries, edges, types }),
    [row, reader, edges, types],
  );
  const text = useMemo(() => readingText(row), [row]);
  const opensLarge = useMemo(() => isLongEnoughForLargeLetter(text), [text]);
  return { schema, fields, pictures, relationships, text, opensLarge };
}

/** An event stores the key of its type; a reader knows the type by its name. */
function useWithEventTypeName(row: ShownEntry): ShownEntry {
  // Two kinds of type meet here: the row's type says what sort of entry it is, such as event,
  // while the entry's own field of that name holds the key of an event type.
  const { type, entry } = row;
  useLoaded(useEventTypesStore);
  const name = useEventTypesStore(({ types }) => types.find(({ id }) => id === entry["type"])?.name);
  // A row with the key "battle", whose event type is named "Great battle", yields a copy that says
  // "Great battle"; the row itself is not changed. For another sort of entry, an unknown key or a
  // missing field, the same row object comes back, which also keeps the memo of the fields valid.
  return useMemo(
    () => (type === "event" && name && "type" in entry ? { ...row, entry: { ...entry, type: name } } : row),
    [type, entry, name, row],
  );
}

/** Three lines stand beside the large letter. */
function isLongEnoughForLargeLetter(text: string): boolean {
  // Parsing stops at 4000 characters, so a long text costs no more than its beginning. Blocks of
  // other kinds before the first paragraph are passed over. An opening of 160 characters gets the
  // large letter, one of 159 does not, and neither does a text without a paragraph in that
  // stretch.
  const opening = markdownBlocks(text.slice(0, 4000)).find(({ kind }) => kind === "p");
  return opening?.kind === "p" && opening.text.length >= 160;
}

function OtherNames({ row }: { row: ShownEntry }) {
  // An empty list alone does not tell whether there are no other names or whether they are
  // withheld, so both are checked. Withheld names leave a line with the notice; no names at all
  // leave no line.
  const isHidden = row.withheld?.includes("aliases");
  const names = textsOf(row.entry["aliases"]) ?? [];
  if (names.length === 0 && !isHidden) return null;
  return (
    <p className="hvk-subtitle">
      also {isHidden ? <HiddenBySpoilerFilter /> : <TextAsWritten text={names.join(", ")} />}
    </p>
  );
}

/**
 * Follows the same rule as OtherNames: the section goes away only when there are no tags and none
 * are withheld. The items are keyed by their place, because a tag that stands twice in the list
 * would give the same key twice.
 */
function Tags({ row }: { row: ShownEntry }) {
  const isHidden = row.withheld?.includes("tags");
  const tags = textsOf(row.entry["tags"]) ?? [];
  if (tags.length === 0 && !isHidden) return null;
  return (
    <section>
      <h2 className="hvk-eyebrow">Tags</h2>
      {isHidden ? (
        <HiddenBySpoilerFilter />
      ) : (
        <ul className="read-tags">
          {tags.map((tag, index) => (
            <li key={index} className="hvk-tag">
              <TextAsWritten text={tag} />
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

/**
 * ReadPage draws this only for a blank page without a figure that is not an asset, since an asset
 * has its file to show. While even one draft is waiting, the button is left out and the words
 * stand alone.
 */
function NothingWritten() {
  // Something is written, and the banner above offers it.
  const isDraftWaiting = useEditorRecoveryStore(({ waiting }) => waiting.size > 0);
  return (
    <EmptyState
      icon="pencil"
      title="Nothing written yet"
      body="This page is waiting for its first sentence."
      action={isDraftWaiting ? undefined : { label: "Start writing", onClick: startEditing }}
    />
  );
}
