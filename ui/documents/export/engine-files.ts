/** The entries of a bundle as data that a game engine reads without a markdown parser. */
import type { Token, Tokens } from "marked";
import Papa from "papaparse";

import type { BundleEntry, BundleFile } from "../../../common/documents/export-bundle.ts";
import { mapStringsDeep, ownValue, textOrEmpty } from "../../../common/unknown-values.ts";
import { characters } from "../../entries/entry-body-characters.ts";
import { readMarkdown, type Footnote, type FootnoteMark } from "../../entries/markdown-reader.ts";
import { unwrapSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { linkWords, NO_NAMES, withLinksAs, type NameOf } from "../link-names.ts";
import { picturePathsOf, type Bundle } from "./build-bundle.ts";
import { linkedIds } from "./hidden-links.ts";

/**
 * One entry as it stands in the JSON file, and the source of one row in a table. What has no place
 * of its own here goes into fields under its frontmatter key.
 */
export interface EngineEntryRecord {
  id: string;
  name: string;
  type: string;
  spoilerLevel: string;
  world: string | null;
  body: string;
  /**
   * Left empty when pictures were not asked for; the property itself stays, so the shape of a
   * record does not depend on the choices.
   */
  images: string[];
  links: string[];
  fields: Record<string, unknown>;
}

/**
 * With neither json nor csv on, the other two choices have no effect.
 */
export interface EngineChoices {
  json: boolean;
  csv: boolean;
  /** Texts without markdown, and links as names. */
  plain: boolean;
  pictures: boolean;
}

/** What only the author or Tavro has a use for. */
export const HOUSEKEEPING_KEYS: ReadonlySet<string> = new Set(
  "object_uid pack_origin updated stub needs_followup designer_notes spoiler_reveal field_spoilers images".split(
    " ",
  ),
);
/**
 * These already have a property of their own in the record, so they are kept out of fields.
 */
const OWN_PLACE_KEYS: ReadonlySet<string> = new Set(["id", "name", "entry_type", "spoiler_level", "world"]);

/**
 * Turns one row into a record. A missing name falls back to the id, a spoiler level that is not
 * text to "public", and a world that is not text to null.
 */
export function engineEntryRecord(
  row: BundleEntry,
  type: string,
  { plain, pictures }: Pick<EngineChoices, "plain" | "pictures">,
  nameOf: NameOf = NO_NAMES,
): EngineEntryRecord {
  const { frontmatter, body } = row;
  const { id, name, spoiler_level: level, world } = frontmatter;
  // Used for the body and for the strings nested in a field's value, so a note inside a list of
  // rooms is cleaned the same way as the body.
  const written = (text: string) => (plain ? plainText(text, nameOf) : text);
  // Only null and undefined are dropped as empty; false, 0, an empty text and an empty list stay
  // in.
  const fields = Object.entries(frontmatter)
    .filter(([key]) => !HOUSEKEEPING_KEYS.has(key) && !OWN_PLACE_KEYS.has(key))
    .filter(([, value]) => value !== undefined && value !== null)
    .map(([key, value]) => [key, mapStringsDeep(value, written)] as const);
  return {
    id: asText(id ?? ""),
    name: asText(name ?? id ?? ""),
    type,
    spoilerLevel: typeof level === "string" ? level : "public",
    world: typeof world === "string" ? world : null,
    body: written(body),
    images: pictures ? picturePathsOf(frontmatter) : [],
    links: linkedIds(row).toSorted(),
    fields: Object.fromEntries(fields),
  };
}

/** `pause` is called between entries, with the share that is done. */
export async function engineFiles(
  { entries, includedEntries }: Bundle,
  choices: EngineChoices,
  pause: (done: number) => Promise<void>,
): Promise<BundleFile[]> {
  // Leaves before the first pause, so without engine files no progress is reported from here.
  if (!choices.json && !choices.csv) return [];
  // Only what travels is called by its name. A picture can have the id of the person it shows, and a link means the person.
  const names = new Map<unknown, string>();
  // The two lists run in parallel: the same index must mean the same entry. An asset takes an id
  // only if it is still free, while another type overwrites it. With asset "moll.png" and
  // character "Moll" both under "moll", either order ends in "Moll".
  for (const [index, { frontmatter }] of entries.entries()) {
    const id = frontmatter["id"];
    if (includedEntries[index]!.type !== "asset" || !names.has(id))
      names.set(id, textOrEmpty(frontmatter["name"]));
  }
  const records: EngineEntryRecord[] = [];
  for (const [index, entry] of entries.entries()) {
    // Runs at index 0, 100, 200 and so on. For 250 entries the shares are 0, 0.4 and 0.8; 1 is not
    // reported.
    if (index % 100 === 0) await pause(index / entries.length);
    // An empty name is passed on as undefined, so that the link counts as having no name rather
    // than turning into nothing.
    records.push(
      engineEntryRecord(entry, includedEntries[index]!.type, choices, (id) => names.get(id) || undefined),
    );
  }
  const json = () => ({
    relativePath: "engine/world.json",
    content: JSON.stringify({ entries: records }, null, 2),
  });
  // One table per type that occurs. Both builders are functions, so the text of a format that was
  // not chosen is never made.
  const tables = () =>
    [...new Set(records.map(({ type }) => type))].map((type) => ({
      relativePath: `engine/tables/${type}.csv`,
      content: tableOf(records.filter((record) => record.type === type)),
    }));
  return [...(choices.json ? [json()] : []), ...(choices.csv ? tables() : [])];
}

const TABLE_COLUMNS = ["id", "name", "spoilerLevel", "world", "body", "images", "links"] as const;
/** What a spreadsheet would run. A signed number or a list's dash is left as it is. */
const FORMULA = /^(?:[=@\t\r]|[+-](?![\d.,]+$|\s+\p{L}+[\s.,]))/u;

/**
 * The columns are the fixed ones and then the field keys in the order they first turn up across
 * the records. Head and rows are both built from the same keys, which keeps them aligned.
 */
function tableOf(records: readonly EngineEntryRecord[]): string {
  const keys = [...new Set(records.flatMap(({ fields }) => Object.keys(fields)))];
  // Lists and objects become JSON text, so the images cell reads ["img/quay.png"]. Dates are
  // passed through for the CSV writer to format.
  const cell = (value: unknown) =>
    typeof value === "object" && value !== null && !(value instanceof Date) ? JSON.stringify(value) : value;
  // A field called like a fixed column gets a prefix, for instance "fields.links". Two columns
  // with one header would collide when the table is read by header.
  const head = keys.map((key) => (TABLE_COLUMNS.some((column) => column === key) ? `fields.${key}` : key));
  const data = records.map((record) =>
    [
      ...TABLE_COLUMNS.map((column) => record[column]),
      ...keys.map((key) => ownValue(record.fields, key)),
    ].map(cell),
  );
  // A cell that matches the pattern gets an apostrophe in front: "=1+1" becomes "'=1+1", and so
  // would "-2+3", while "-5" and "- Lamp oil" stay.
  return Papa.unparse({ fields: [...TABLE_COLUMNS, ...head], data }, { escapeFormulae: FORMULA });
}

/**
 * Spoiler blocks and links are resolved first, while their notation is still intact; the markdown
 * reader then meets plain words in their place.
 */
function plainText(markdown: string, nameOf: NameOf): string {
  const text = withLinksAs(unwrapSpoilerBlocks(markdown), (link) => linkWords(link, nameOf));
  // Most fields are a few bare words, and "1. May" among them is no list.
  return /[*_`~<[\\#\n]/.test(text) ? wordsOfBlocks(readMarkdown(text)) : text;
}

/**
 * Blocks without words are dropped before joining, as they would otherwise leave doubled gaps.
 */
function wordsOfBlocks(tokens: readonly Token[], between = "\n\n"): string {
  return tokens
    .map((token) => wordsOf(token).trim())
    .filter((words) => words !== "")
    .join(between);
}

/**
 * Walks the token tree from the outside in. Tokens with children give the words of those children,
 * leaves give their text, and a token with neither gives nothing.
 */
function wordsOf(token: Token): string {
  const inner = "tokens" in token ? token.tokens : undefined;
  switch (token.type) {
    case "list":
      // Items are set one line apart, whereas blocks at the top level are parted by a blank line.
      return wordsOfBlocks((token as Tokens.List).items, "\n");
    case "list_item":
    case "blockquote":
      return wordsOfBlocks(inner ?? [], "\n");
    case "table": {
      const { header, rows } = token as Tokens.Table;
      const line = (cells: Tokens.TableCell[]) =>
        cells.map((cell) => cell.tokens.map(wordsOf).join("")).join("\t");
      // Cells are parted by tabs and rows by line breaks, with the header as the first row.
      return [header, ...rows].map(line).join("\n");
    }
    case "footnote":
      return `[${(token as Footnote).number}] ${wordsOfBlocks(inner ?? [], "\n")}`;
    case "footnoteMark": {
      const { note, label } = token as FootnoteMark;
      // A mark whose note is missing shows its label, as it has no number.
      return `[${note?.number ?? label}]`;
    }
    case "br":
      return "\n";
    case "html":
      return token.raw.replace(/<[^<>]*>/g, "");
    case "code":
    case "codespan":
      return String(token.text);
    default:
      return inner ? inner.map(wordsOf).join("") : "text" in token ? characters(String(token.text)) : "";
  }
}
