/**
 * What a player receives is never the world with parts hidden. It is a new, smaller document, built for one audience,
 * from which everything that they may not see is absent.
 */
import { ADDRESS } from "../../../common/address-links.ts";
import { textForAudience, withoutPassages } from "../../../common/campaign/audience-tags.ts";
import { capabilityFrom, DM, visibilityReaches } from "../../../common/campaign/audiences.ts";
import type { SharedEntry, SharedMedia, SharedText } from "../../../common/campaign/shared-payload.ts";
import { isHandle } from "../../../common/campaign/hosted/wire-values.ts";
import { withoutDefinitions } from "../../../common/markdown-reader.ts";
import { pageLinksAsWikiLinks, withLinksClosed } from "../../../common/page-links.ts";
import { withoutItemsOfOthers } from "../../../common/shown-fields.ts";
import { spoilerVisible } from "../../../common/spoiler-levels.ts";
import { isMapping, ownValue, recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { PICTURE } from "../../entries/entry-picture.ts";
import { fieldVisible, unwrapSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { withDateAsText } from "../../store/rules/stored-values.ts";
import { wasHidden } from "../../store/rules/visible-entries.ts";
import { extractWikiLinks, type WikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { isReached, reachOf, type Viewer } from "./object-reach.ts";
import type { ProjectionRequest } from "./projection-registry.ts";
import {
  closedAmongNamed,
  type Requirement,
  singlesIn,
  type Source,
  type SourceEntry,
  type SourceMedia,
  type SourceText,
} from "./share-source.ts";

type References = Pick<Source, "references">;

export const meets = (requirement: Requirement, viewer: Viewer): boolean =>
  isReached(reachOf(requirement, viewer));

const SPOILER_MARK = /\[\s*spoiler\s*:\s*([^\s\]\\]*)/gi;
/** Pictures have no words of their own. None goes on where the next begins, or each would be looked for to the end. */
const PICTURES = new RegExp(
  String.raw`!\[\[(?:(?!!\[\[)[^\]])*\]\]|!\[(?:(?:(?!!\[)[^\]])*|(?:\\.|\[[^[\]]*\]|[^[\]\\])*)\]${ADDRESS}|<img\b(?:(?!<img\b|\n[ \t]*\n)[^>])*>`,
  "gi",
);
/** A link that leads anywhere but to the web names a file or an entry. */
const LINK_INTO_THE_WORLD = new RegExp(String.raw`(?<!!)\[([^[\]]*)\](?!\(https?:\/\/)${ADDRESS}`, "gi");

/** The passages that this reader may read. A spoiler mark counts wherever it stands in its line. */
export function passagesFor(markdown: string, { audience, roster, threshold }: Viewer): string {
  const tagged = textForAudience(markdown, audience, roster, threshold).text;
  return withoutPassages(tagged, (line) => {
    const levels = [...line.matchAll(SPOILER_MARK)].map(([, level = ""]) => level.toLowerCase());
    return levels.every((level) => spoilerVisible(level, threshold)) ? [line] : null;
  }).text;
}

/** A heading that has nothing under it any more would tell that something was withheld. */
function withoutBareHeadings(text: string): string {
  const kept: string[] = [];
  let isCode = false;
  let below: "nothing" | "words" | number = "nothing";
  for (const line of text.split("\n").toReversed()) {
    if (/^\s*(?:```|~~~)/.test(line)) isCode = !isCode;
    const level = isCode ? undefined : /^ {0,3}(#{1,6})(?:\s|$)/.exec(line)?.[1]!.length;
    if (level !== undefined && (below === "nothing" || (below !== "words" && below <= level))) continue;
    if (line.trim() !== "") below = level ?? "words";
    kept.push(line);
  }
  return kept.toReversed().join("\n");
}

/** After the last sentence, or at the head of a paragraph, a heading or an item. */
const SENTENCE_BEGINS = /(?:^|\n\s*\n|\n[ \t]*(?:[#*+-]+|\d+[.)])[ \t]|[.!?…][”"’')*_]*\s)[\s>#*_+\-“"‘'(]*$/;

/** The words that the writer chose for a link are theirs to share, unless they only spell out what it leads to. */
function linkInWords({ id, display }: WikiLink, { references }: References, viewer: Viewer): string {
  const meant = references.get(id) ?? [];
  if (meant.length > 0 && meant.every(({ requirement }) => meets(requirement, viewer)))
    return display ?? meant[0]!.label;
  // Nothing tells any more which words would be its name.
  if (meant.length === 0 && wasHidden(id, viewer.threshold)) return "something";
  const names = [id, ...meant.flatMap(({ texts }) => texts)];
  if (display !== undefined && !names.some((name) => display.toLowerCase().includes(name.toLowerCase())))
    return display;
  return meant[0]?.entryType === "character" ? "someone" : "something";
}

/** Where a picture is not drawn, its name stands for it. */
type DrawPicture = (path: string, name: string) => string;

/** Who may not see a picture is not told of it either. Null for a link to anything else. */
function pictureFor(
  { id, display }: WikiLink,
  { references }: References,
  viewer: Viewer,
  draw: DrawPicture,
): string | null {
  const meant = references.get(id) ?? [];
  const [picture] = meant;
  if (!picture || meant.some(({ entryType }) => entryType !== "asset")) return null;
  if (!meant.every(({ requirement }) => meets(requirement, viewer))) return "";
  const path = textOrEmpty(picture.fields["file_path"]);
  return PICTURE.test(path) ? draw(path, display ?? picture.label) : null;
}

/**
 * Any text of the world or the campaign as it may leave this computer. `reader` chooses the passages, and is more than
 * the viewer only for an entry that is theirs; other entries are always named as the viewer knows them.
 */
export function proseForAudience(
  markdown: string,
  source: References,
  viewer: Viewer,
  reader = viewer,
  draw: DrawPicture = (_path, name) => name,
): string {
  const told = passagesFor(markdown, reader).replaceAll(PICTURES, "");
  const linked = withLinksClosed(unwrapSpoilerBlocks(told), (id) => source.references.has(id));
  const text = withoutDefinitions(pageLinksAsWikiLinks(linked));
  let isCut = told.length < markdown.length;
  let spoken = "";
  let from = 0;
  for (const link of extractWikiLinks(text)) {
    spoken += text.slice(from, link.start);
    const words = pictureFor(link, source, viewer, draw) ?? linkInWords(link, source, viewer);
    isCut ||= words === "";
    const isMasked = words === "someone" || words === "something";
    spoken += isMasked && SENTENCE_BEGINS.test(spoken.slice(-40)) ? `S${words.slice(1)}` : words;
    from = link.end;
  }
  spoken = (spoken + text.slice(from)).replaceAll(LINK_INTO_THE_WORLD, "$1");
  return (isCut ? withoutBareHeadings(spoken) : spoken).trim();
}

const isSentenceWithLinks = (value: unknown) =>
  typeof value === "string" && wikiLinkTarget(value) === null && extractWikiLinks(value).length > 0;

/**
 * A value that has changed since its parts were judged is left out whole. Whoever holds the entry reads a sentence that
 * names somebody unknown all the same, without the name.
 */
function partsFor(
  value: unknown,
  requires: readonly (readonly Requirement[])[],
  viewer: Viewer,
  isWhole: boolean,
): unknown {
  if (singlesIn(value).length !== requires.length) return undefined;
  let at = 0;
  return inEachPart(value, (single) => {
    const isTold = requires[at++]!.every((requirement) => meets(requirement, viewer));
    return isTold || (isWhole && isSentenceWithLinks(single)) ? single : undefined;
  });
}

/** What comes out undefined is left out, and so is a list or a group of which nothing is left. */
function inEachPart(value: unknown, change: (single: unknown) => unknown): unknown {
  const inPart = (part: unknown) => inEachPart(part, change);
  if (Array.isArray(value)) {
    const items = value.map(inPart).filter((item) => item !== undefined);
    return items.length > 0 ? items : undefined;
  }
  if (!isMapping(value)) return change(value);
  const pairs = Object.entries(value)
    .map((pair) => pair.map(inPart))
    .filter((pair) => !pair.includes(undefined));
  return pairs.length > 0 ? Object.fromEntries(pairs) : undefined;
}

/** The file of the picture that stands for an entry: its hero picture, else its first one. */
function pictureOf({ fields, pictureField = "" }: SourceEntry, { references }: References): string {
  const meant = references.get(wikiLinkTarget(ownValue(fields, pictureField)) ?? "") ?? [];
  const hero = meant.find(({ entryType }) => entryType === "asset");
  return textOrEmpty(hero?.fields["file_path"]) || textOrEmpty(recordsIn(fields["images"])[0]?.["path"]);
}

const NO_REFERENCES: References = { references: new Map() };

export function projectEntry(
  entry: SourceEntry,
  request: ProjectionRequest,
  source: References = NO_REFERENCES,
): SharedEntry | null {
  const reach = reachOf(entry, request);
  if (!isReached(reach)) return null;
  const { audience, roster, registry } = request;
  // An owner reads past every spoiler level, but not what is marked for the game master or for somebody else.
  const reader: Viewer =
    reach === "granted" ? request : { audience: reach === "whole" ? DM : audience, roster, threshold: "all" };

  function prepared(value: unknown): unknown {
    if (typeof value !== "string" || value === "") return withDateAsText(value);
    // What only programs read could name something that is kept back.
    return isHandle(value) ? undefined : proseForAudience(value, source, request, reader) || undefined;
  }

  const fields = [...entry.fieldVisibility].flatMap(([field, visibility]) => {
    const isShown = reach === "whole" || fieldVisible(entry.fields, field, reader.threshold);
    if (!isShown || !visibilityReaches(visibility, audience, roster)) return [];
    const stored = ownValue(entry.fields, field);
    const requires = entry.listItemRequires.get(field);
    const told = {
      entry_type: entry.fields["entry_type"],
      [field]: requires ? partsFor(stored, requires, request, reach === "whole") : stored,
    };
    // Whoever holds this entry whole does not hold those that it names.
    const closed = closedAmongNamed(told, source, request.threshold);
    const value = inEachPart(withoutItemsOfOthers(told, closed)[field], prepared);
    return value === undefined ? [] : [[field, value] as const];
  });
  const picture = reach === "whole" ? pictureOf(entry, source) : "";
  const pictures = new Set<string>();
  const body = proseForAudience(entry.body ?? "", source, request, reader, (path, name) => {
    const uid = registry.uidFor("asset", path, audience);
    pictures.add(uid);
    return `![${name.replace(/[[\]]/g, "")}](${uid})`;
  });
  return {
    projectionUid: registry.uidFor("entry", entry.uid, audience),
    fields: Object.fromEntries(fields),
    ...(body !== "" && { body }),
    ...(capabilityFrom(entry.visibility, audience, roster) === "edit" && { capability: "edit" }),
    ...(reach === "whole" && { complete: true }),
    ...(picture !== "" && { artProjectionUid: registry.uidFor("asset", picture, audience) }),
    ...(pictures.size > 0 && { pictures: [...pictures] }),
  };
}

export function projectText(
  item: SourceText,
  request: ProjectionRequest,
  source: References,
): SharedText | null {
  const { audience, roster, registry } = request;
  const text = visibilityReaches(item.visibility, audience, roster)
    ? proseForAudience(item.text, source, request)
    : "";
  return text === "" ? null : { projectionUid: registry.uidFor("text", item.uid, audience), text };
}

export function projectMedia(
  item: SourceMedia,
  request: ProjectionRequest,
  source: References,
): SharedMedia | null {
  const { audience, roster, registry } = request;
  if (!visibilityReaches(item.visibility, audience, roster)) return null;
  const caption = proseForAudience(item.caption ?? "", source, request);
  return {
    projectionUid: registry.uidFor("media", item.uid, audience),
    mediaKind: item.mediaKind,
    ...(item.durationMs !== undefined && { durationMs: item.durationMs }),
    ...(caption !== "" && { caption }),
  };
}
