/*
 * Turns JSON records into entries with fields and Markdown text. Each file is flattened into
 * records of a known kind; articles and histories become items, while images and secrets are
 * looked up by id when a text or a field refers to them. An entry's position in `entries` is the
 * number its links carry, so `items` must keep that order and may only grow at its end. Converting
 * the articles also fills `used`, which the later loop over the secrets needs to tell which of
 * them still lack a place.
 */
import { counted } from "../../../../common/display-words.ts";
import type { MigrationFile } from "../../../../common/documents/migration.ts";
import { groupBy } from "../../../../common/groups.ts";
import { isMapping, recordsIn, textOrEmpty } from "../../../../common/unknown-values.ts";
import { migrationItemToken, migrationNameToken, rewriteLinks } from "../../../store/rules/migration-text.ts";
import { asText } from "../../../store/rules/stored-values.ts";
import { humanizeLabel } from "../../../widgets/labels.ts";
import type { Conversion } from "../import-parse.ts";
import { firstFew } from "../review/import-notices.ts";
import { bbcodeToMarkdown, type BbcodeReferences } from "./bbcode.ts";
import { textFiles, webPicture, type ExportMedia } from "./export-files.ts";
import { hiddenBlock } from "./imported-note.ts";

type Fields = Record<string, unknown>;
/**
 * Many records can share one `path`, since a single file may hold a whole list. The title is
 * trimmed and never empty.
 */
interface ExportRecord {
  path: string;
  id: string;
  title: string;
  /** "article" for every template of one, else what the export calls it, in lower case. */
  kind: string;
  fields: Fields;
}

/** Read for what they say about the entry, and so neither kept as a field nor reported as left out. */
const UNDERSTOOD = new Set([
  "id",
  "title",
  "entityClass",
  "templateType",
  "state",
  "content",
  "year",
  "month",
  "day",
]);
/**
 * Case matters here: `isDraft` is dropped, but `island` is kept, because a capital must follow the
 * prefix.
 */
const HOUSEKEEPING =
  /^(?:(?:display|show|allow|is)[A-Z].*|.*(?:URL|Url|Css|Id)|css.*|url|slug|icon|author|world|success|likes|views|fans|comments|wordcount|position|editor|template|subscribergroups|(?:creation|update|publication|notification)Date|coverSource|coverIsMap|passcode|metaTitle|metaDescription|article(?:Next|Previous))$/;
/**
 * Tested against the class in lower case, and the matched beginning itself becomes the kind:
 * "Image" gives "image", while "Person" matches nothing and counts as an article.
 */
const NO_ARTICLE =
  /^(?:history|secret|category|image|map|marker|manuscript|world|timeline|era|user|block|variable|chronicle)/;

export function convertWorldAnvil(files: readonly MigrationFile[], media: ExportMedia): Conversion {
  const unreadable: string[] = [];
  const records = textFiles(files, ".json").flatMap(({ path, text }) => {
    try {
      // `JSON.parse` throws on a leading byte order mark, so it is cut off first. A file that
      // still fails is only noted, and the others go on.
      return recordsOf(path, JSON.parse(text.replace(/^\uFEFF/, "")));
    } catch {
      unreadable.push(path);
      return [];
    }
  });
  const entries = records.filter(({ kind }) => kind === "article" || kind === "history");
  const placeOf = new Map(entries.map(({ id }, index) => [id, index]));
  const byId = (wanted: string) =>
    new Map(records.filter(({ kind }) => kind === wanted).map((record) => [record.id, record]));
  const [secrets, images] = [byId("secret"), byId("image")];
  const used = new Set<ExportRecord>();

  function picture(image: Fields): string {
    const [url, title] = [textOrEmpty(image["url"]), textOrEmpty(image["title"])];
    // A space would end the address of a Markdown picture. Without a web address, only the title
    // is left, as plain text.
    return /^https?:/.test(url) ? webPicture(media, url.replaceAll(" ", "%20"), title) : title;
  }

  const references: BbcodeReferences = {
    mention(id, words) {
      const index = placeOf.get(id);
      // Without words there is nothing to name, so the empty value goes back and a field made of
      // it is left out.
      if (index === undefined) return words && migrationNameToken(words);
      return migrationItemToken(index, words === entries[index]!.title ? "" : words);
    },
    picture(id) {
      const image = images.get(id);
      if (image) {
        used.add(image);
        return picture(image.fields);
      }
      media.missing.add(`Picture ${id}`);
      return `Picture ${id}`;
    },
    secret(id) {
      const secret = secrets.get(id);
      // Marked here, so that a secret shown within a text does not become an entry of its own as
      // well.
      if (secret) used.add(secret);
      return secret && textOrEmpty(secret.fields["content"]);
    },
  };
  // Double brackets become tokens before the BBCode is read, since its tags are written with
  // brackets too.
  const markdownOf = (text: string) =>
    bbcodeToMarkdown(rewriteLinks(text, { wiki: ({ target }) => migrationNameToken(target) }), references);

  // Strings are converted at any depth, but anything else deeper than 8 levels becomes undefined,
  // which bounds the recursion. The class of an object decides what it turns into; one without a
  // class or a `url` is converted key by key.
  function valueOf(value: unknown, depth = 0): unknown {
    if (typeof value === "string") return markdownOf(value);
    if (depth > 8) return undefined;
    if (Array.isArray(value)) return value.map((one) => valueOf(one, depth + 1)).filter(isFilled);
    if (!isMapping(value)) return value;
    const [id, kind] = [asText(value["id"] ?? ""), textOrEmpty(value["entityClass"])];
    if (kind === "Image" || (kind === "" && "url" in value)) return picture(value);
    // Takes the same way as a secret quoted in a text, so both are looked up and marked alike.
    if (kind === "Secret") return markdownOf(`[secret:${id}]`);
    if (kind === "Category") return value["title"];
    if (kind !== "") return references.mention(id, textOrEmpty(value["title"]));
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, valueOf(inner, depth + 1)]));
  }

  const items = entries.map(({ path, title, kind, fields: all }) => {
    const content = textOrEmpty(all["content"]);
    const sections = [markdownOf(content)];
    const fields = new Map<string, unknown>();
    const droppedKeys: string[] = [];
    // The body starts with the content, and further sections follow in the order of the keys. A
    // text of 201 characters, or one with a line break, gets a section under a heading; a single
    // line of 200 stays a field.
    for (const [key, stored] of Object.entries(all)) {
      if (UNDERSTOOD.has(key) || !isFilled(stored)) continue;
      if (HOUSEKEEPING.test(key) || (key === "cover" && all["coverSource"] === "World")) {
        droppedKeys.push(key);
        continue;
      }
      // A secret quoted in the content is already part of the first section and would otherwise
      // appear twice.
      const isQuoted = (one: Fields) => content.includes(`[secret:${asText(one["id"])}`);
      const value = valueOf(key === "secrets" ? recordsIn(stored).filter((one) => !isQuoted(one)) : stored);
      // Checked again because converting can leave nothing: a list of empty strings is filled
      // before and empty after.
      if (!isFilled(value)) continue;
      // Under no heading: even an empty one would tell readers which entries have secrets.
      if (key === "secrets") sections.push([value].flat().map(asText).join("\n\n"));
      // The author's notes to themselves are never shown to readers there.
      else if (key === "scrapbook") sections.push(hiddenBlock(asText(value)));
      else if (key !== "tags" && typeof value === "string" && (value.length > 200 || value.includes("\n")))
        sections.push(`## ${headingOf(key)}\n\n${value}`);
      else fields.set(key, value);
    }
    const date = [all["year"], all["month"], all["day"]].filter(isFilled).map(asText);
    // Year "1042", month "3" and day "7" give "1042-03-07"; a year alone stays "1042".
    if (date.length > 0)
      fields.set("date", date.map((part, index) => part.padStart(index === 0 ? 1 : 2, "0")).join("-"));
    const category = isMapping(all["category"]) ? all["category"]["title"] : "";
    return {
      sourcePath: path,
      name: title,
      typeWords:
        kind === "history" ? ["event"] : [all["templateType"], all["entityClass"], category].map(textOrEmpty),
      fields,
      body: sections.filter(Boolean).join("\n\n"),
      droppedKeys,
      isPrivate: all["state"] === "private",
    };
  });

  // A secret that no article quotes was written all the same.
  for (const secret of secrets.values()) {
    // Asked anew on each round, since a secret converted earlier in this loop may have quoted this
    // one.
    if (used.has(secret)) continue;
    used.add(secret);
    const body = markdownOf(textOrEmpty(secret.fields["content"]));
    items.push({
      sourcePath: secret.path,
      name: secret.title,
      typeWords: [],
      fields: new Map(),
      body,
      droppedKeys: [],
      isPrivate: true,
    });
  }

  const others = records.filter((record) => !["article", "history", "secret", "image"].includes(record.kind));
  // The plural is built from the kind: "category" becomes "categories", and "map" becomes "maps".
  const kinds = [...groupBy(others, ({ kind }) => kind)].map(([kind, all]) =>
    counted(all.length, kind, `${kind.replace(/y$/, "ie")}s`),
  );
  const notices = [
    kinds.length > 0 && `Articles, histories and secrets become entries. Left out: ${kinds.join(", ")}.`,
    unreadable.length > 0 &&
      `${counted(unreadable.length, "file is", "files are")} damaged and could not be read (${firstFew(unreadable)}).`,
  ];
  return {
    items,
    notices: notices.filter((notice) => notice !== false),
    alsoUsed: [...used].map(({ path }) => path),
  };
}

/** One record a file is usual; a single JSON file holds a list, or lists under names. */
function recordsOf(path: string, json: unknown): ExportRecord[] {
  const isRecord = (value: unknown): value is Fields =>
    isMapping(value) && "id" in value && typeof value["title"] === "string";
  // A world may have an id and a title of its own, yet it must be opened for the lists in it, not
  // taken as one article. Its plain values are flattened along with them and then fall out at
  // `isRecord`.
  const isWorld =
    isMapping(json) &&
    Array.isArray(json["articles"]) &&
    (json["entityClass"] ?? "World") === "World" &&
    !path.includes("/");
  const found =
    isRecord(json) && !isWorld ? [json] : isMapping(json) ? Object.values(json).flat() : recordsIn(json);
  return found.filter(isRecord).map((fields) => {
    const entityClass = textOrEmpty(fields["entityClass"]).toLowerCase();
    // In a folder named `articles`, the place outweighs the class: whatever lies there is an
    // article.
    const kind = /(?:^|\/)articles\//.test(path) ? undefined : NO_ARTICLE.exec(entityClass)?.[0];
    const title = textOrEmpty(fields["title"]).trim() || "Untitled";
    return { path, id: asText(fields["id"]), title, kind: kind ?? "article", fields };
  });
}

/**
 * Zero counts as filled, so a year 0 is kept, whereas `false` is treated like an empty value.
 */
const isFilled = (value: unknown): boolean =>
  value !== null &&
  value !== undefined &&
  value !== "" &&
  value !== false &&
  !(Array.isArray(value) && value.length === 0);

const headingOf = (key: string): string => (/^side(?:panel|bar)/i.test(key) ? "Sidebar" : humanizeLabel(key));
