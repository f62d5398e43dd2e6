import { decodeUriSafely } from "../../../../common/decoded-uri.ts";
import { counted } from "../../../../common/display-words.ts";
import type { MigrationFile } from "../../../../common/documents/migration.ts";
import { isMapping, isText, mapStringsDeep } from "../../../../common/unknown-values.ts";
import { loadFrontMatter } from "../../../../common/yaml.ts";
import {
  collectTags,
  isExternalLink,
  lastPathSegment,
  migrationItemToken,
  splitFrontMatter,
  stripExtension,
} from "../../../store/rules/migration-text.ts";
import { stripSpoilerBlocks } from "../../../store/rules/spoilers.ts";
import { humanizeLabel } from "../../../widgets/labels.ts";
import type { Conversion } from "../import-parse.ts";
import { firstFew } from "../review/import-notices.ts";
import { propertyValues } from "../review/property-values.ts";
import {
  namesPicture,
  pathFinder,
  rewriteAllLinks,
  textFiles,
  webPicture,
  type ExportMedia,
  type TextFile,
} from "./export-files.ts";
import { hiddenBlock, parseImportedNote } from "./imported-note.ts";

const HOUSEKEEPING =
  /^(?:cssclass(?:es)?|publish|permalink|position|obsidianUIMode|obsidianEditingMode|banner_(?:x|y|lock)|dg-.*)$/i;
/** Folders that tell nothing of what lies in them. */
const FOR_ANYTHING = /(?:notes?|lore)$/i;
const PLUG_IN_CODE = /```\s*(?:dataview|meta-bind|leaflet|statblock)|`(?:=\s?this\.|INPUT\[|VIEW\[)/;

export function convertObsidian(files: readonly MigrationFile[], media: ExportMedia): Conversion {
  const notes = textFiles(files, ".md", ".markdown", ".txt").map(readNote);
  const findNote = pathFinder(notes.map(({ path }) => path.replace(/\.\w+$/, "")));

  function linkTo(written: string, from: string, display: string | undefined): string {
    const [target = "", ...part] = written.split("#").map((piece) => piece.trim());
    if (target === "") return display || part.join(" ").replace(/^\^/, "");
    const note = target.replace(/\.(?:md|markdown|txt)$/i, "");
    const index = findNote(note, from) ?? findNote(decodeUriSafely(note), from);
    if (index === undefined) return media.token(target, from, display) ?? media.absent(target, display);
    // The sentence must read as it did, also where the note's heading gives the entry another name.
    const words = display || lastPathSegment(decodeUriSafely(note));
    return migrationItemToken(index, words === notes[index]!.name ? "" : words);
  }

  const convert = (text: string, from: string): string =>
    rewriteAllLinks(withCommentsHidden(withCalloutsTitled(text)), {
      // In a table, the bar of a link is written with a backslash before it.
      wiki: ({ target, display, embed }) =>
        linkTo(target.replace(/\\$/, ""), from, embed ? captionOf(display) : display),
      markdown({ destination, text: words, embed }) {
        if (!isExternalLink(destination)) return linkTo(destination, from, embed ? captionOf(words) : words);
        return embed ? webPicture(media, destination, captionOf(words)) : null;
      },
    });

  const convertValue = (text: string, from: string): string =>
    namesPicture(text) && !isExternalLink(text) && !/[[\n]/.test(text)
      ? (media.token(text, from) ?? media.absent(text))
      : convert(text, from);

  const items = notes.map(({ path, name, fileName, properties, body: written }) => {
    const body = convert(written, path);
    const fields = new Map<string, unknown>();
    const droppedKeys: string[] = [];
    for (const [key, value] of Object.entries(properties)) {
      if (HOUSEKEEPING.test(key)) droppedKeys.push(key);
      else
        fields.set(
          key,
          mapStringsDeep(withBareLinks(value), (text) => convertValue(text, path)),
        );
    }
    const valuesOf = (keys: RegExp) =>
      [...fields].flatMap(([key, value]) => (keys.test(key) ? propertyValues(value) : []));
    const tags = [
      ...valuesOf(/^tags?$/i)
        .flatMap((tag) => tag.split(/\s#/))
        .map((tag) => tag.trim().replace(/^#/, "")),
      // Where a link leads within the note, as in `[Location](#location)`, is no tag.
      ...(body.includes("#")
        ? collectTags(stripSpoilerBlocks(body, "public").replaceAll(/\]\((?:[^()]|\([^()]*\))*\)/g, "]"))
        : []),
    ];
    const aliases = [...valuesOf(/^alias(?:es)?$/i), ...(fileName === name ? [] : [fileName])];
    const folders = path.split("/").slice(0, -1).toReversed();
    const typeWords = [
      ...valuesOf(/^(?:type|note.?type|kind|category)$/i),
      // A guard among the NPCs is tagged "city" for where they serve.
      ...folders.filter((folder) => !FOR_ANYTHING.test(folder)),
      ...tags.flatMap((tag) => tag.split("/").toReversed()),
      ...folders,
    ];
    for (const key of fields.keys()) if (/^(?:tags?|alias(?:es)?)$/i.test(key)) fields.delete(key);
    if (tags.length > 0) fields.set("tags", [...new Set(tags)]);
    if (aliases.length > 0) fields.set("aliases", [...new Set(aliases)]);
    return { sourcePath: path, name, typeWords, fields, body, droppedKeys, isPrivate: false };
  });

  const unread = notes.filter((note) => note.hasUnreadProperties).map(({ fileName }) => fileName);
  const withCode = notes.filter(({ body }) => PLUG_IN_CODE.test(body)).length;
  const notices = [
    unread.length > 0 &&
      `The properties of ${counted(unread.length, "note")} could not be read and are kept as text (${firstFew(unread)}).`,
    withCode > 0 &&
      `${counted(withCode, "note holds", "notes hold")} code for Obsidian plug-ins. It is kept as it was written, but does not run in Tavro.`,
  ];
  return { items, notices: notices.filter((notice) => notice !== false) };
}

function readNote({ path, text }: TextFile) {
  const { yaml, body: below } = splitFrontMatter(text.replaceAll("\r\n", "\n"));
  const found = yaml === null ? {} : readProperties(yaml);
  const [properties, rest] = found === "prose" ? [{}, text] : [found, below];
  const fileName = stripExtension(lastPathSegment(path));
  const note = parseImportedNote(path, rest);
  // A heading with code, a link or a comment in it names nothing, and stays in the text.
  const isTitle = !/`|<%|\{\{|\[\[|\]\(|%%/.test(note.title);
  const body = isTitle || note.title === "`=this.file.name`" ? note.body : `# ${note.title}\n\n${note.body}`;
  return {
    path,
    fileName,
    name: isTitle ? note.title : fileName,
    properties: properties ?? {},
    hasUnreadProperties: properties === null,
    body: properties === null ? `~~~yaml\n${yaml}\n~~~\n\n${body}` : body,
  };
}

/** Null when they cannot be read. `prose` stands between two rules, the first of which happens to begin the note. */
function readProperties(yaml: string): Record<string, unknown> | "prose" | null {
  try {
    const value = loadFrontMatter(yaml) ?? (yaml.trim() === "" ? {} : "");
    if (typeof value === "string") return "prose";
    // A few lines that refer to each other can stand for millions of values, or for themselves.
    let room = yaml.length + 100;
    const fits = (inner: unknown): boolean =>
      (room -= 1) > 0 && (typeof inner !== "object" || inner === null || Object.values(inner).every(fits));
    return isMapping(value) && fits(value) ? value : null;
  } catch {
    // A private comment is none in code, where unread properties are kept.
    return yaml.includes("%%") ? "prose" : null;
  }
}

/** Where nobody put quotation marks around a link, its brackets are read as a list in a list. */
function withBareLinks(value: unknown): unknown {
  if (!Array.isArray(value)) return value;
  const [words] = value;
  const isLink = value.length === 1 && Array.isArray(words) && words.length > 0 && words.every(isText);
  return isLink ? `[[${words.join(", ")}]]` : value.map(withBareLinks);
}

/** After the bar of a picture may stand its size, which is no caption. */
const captionOf = (display = ""): string =>
  display
    .split("|")
    .filter((part) => !/^\s*\d+(?:x\d+)?\s*$/.test(part))
    .join(" ");

const CODE_OR_CALLOUT =
  /^(```|~~~)[^]*?^\1|^([> \t]*>[ \t]?)\[!([^\]|\n]+)(?:\|[^\]\n]*)?\][+-]?(.*)(\n(?=[ \t]*>))?/gm;

/** A callout is a quotation whose first line names its kind, and perhaps a title. */
const withCalloutsTitled = (text: string): string =>
  text.replace(
    CODE_OR_CALLOUT,
    (found, _fence, quote: string | undefined, kind: string, given: string, goesOn: string | undefined) => {
      if (quote === undefined) return found;
      const title = given.replaceAll("**", "").trim() || humanizeLabel(kind);
      return `${quote}**${title}**${goesOn ? `\n${quote.trimEnd()}\n` : ""}`;
    },
  );

const CODE_COMMENT_OR_GAP = /^(```|~~~)[^]*?^\1|`[^`\n]+`|%%([^]*?)(?:%%|(?![^]))|\n\n/gm;

/** No text may hold this character. It marks a line that leaves nothing behind, since an empty one would end the table. */
const NO_LINE = "\uFDD3";

/**
 * A private comment in a sentence or a table moves below it, so that it stays whole. One on a line of its own stays where
 * it is: it may head what follows.
 */
function withCommentsHidden(text: string): string {
  if (!text.includes("%%")) return text;
  const waiting: string[] = [];
  const blocks = () =>
    waiting
      .splice(0)
      .map((comment) => `\n\n${hiddenBlock(comment)}`)
      .join("");
  const hide = (found: string, _fence: unknown, comment: string | undefined, start: number): string => {
    if (comment === undefined) return found === "\n\n" ? blocks() + found : found;
    if (comment.trim() !== "") waiting.push(comment);
    const next = /^[ \t]*(?:\n(.*)|$)/.exec(text.slice(start + found.length));
    if (!next || (start > 0 && text[start - 1] !== "\n")) return "";
    const lineBefore = start < 2 ? "" : text.slice(text.lastIndexOf("\n", start - 2) + 1, start - 1);
    const lineAfter = next[1] ?? "";
    if (lineBefore.includes("|") && lineAfter.includes("|")) return NO_LINE;
    const [gapBefore, gapAfter] = [lineBefore, lineAfter].map((line) => (line.trim() === "" ? "" : "\n"));
    return gapBefore + blocks().trimStart() + gapAfter;
  };
  const rest = text.replace(CODE_COMMENT_OR_GAP, hide) + blocks();
  return rest.replace(new RegExp(`${NO_LINE}[ \\t]*\n?`, "g"), "");
}
