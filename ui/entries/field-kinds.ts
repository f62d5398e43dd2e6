/**
 * One row for each kind of field: what people call it, and how its values are read from text, checked, shown as words and
 * put in order. Its control is in `ui/editing/form/schema-field-widget.tsx`; what its definition may hold stands in
 * `common/schemas.ts`. `field-values.ts` asks this table for everything else.
 */
import { slugify } from "../../common/new-ids.ts";
import type { CalendarDefinition } from "../../common/calendars.ts";
import type { AnyLinkField, SchemaFieldDef, SchemaFieldType } from "../../common/schemas.ts";
import { isFiniteNumber, isText, isTextList } from "../../common/unknown-values.ts";
import type { AnswerSpec } from "../../common/world-builder/question.ts";
import { ownCalendarOf, resolveDateValue } from "../store/rules/calendar.ts";
import { isBlank, isYes, linkedId, tableRowsOf, textOf } from "../store/rules/stored-shapes.ts";
import { asText } from "../store/rules/stored-values.ts";
import { parseWikiLink, wikiLink } from "../store/rules/wiki-links.ts";
import type { IconName } from "../widgets/icon.tsx";
import { optionIn, optionLabel } from "../widgets/labels.ts";
import { numberIn } from "../widgets/typed-number.ts";

/** These hold what no line of text can say. They have controls and places of their own everywhere. */
type StructuredType = "image_asset" | "relationship_list" | "classes" | "data_table";
export type ValueField = Exclude<SchemaFieldDef, { type: StructuredType }>;

/** The id of the entry that a text calls by its name: it need not be the slug of the name. */
export type IdOfEntryNamed = (name: string, field: AnyLinkField) => string | undefined;

/** How a screen shows values: they are in the order of what one reads. */
export interface Reading {
  calendar: CalendarDefinition;
  /** What an entry is called, by its id. */
  nameOf: (id: string) => string;
}

interface FieldKind {
  label: string;
  icon: IconName;
  /** A rule stands above it in the menu that adds a field. */
  opensGroup?: true;
  /** Whether the control can show the value; without it, any text and any list of texts. */
  canShow?: (value: unknown) => boolean;
  /** What the file holds, as the AI is told and held to; without it, anything. */
  stored?: [fits: (value: unknown) => boolean, words: string];
}

/** Each function gets one value; a field of several asks it for each. */
export interface ValueKind<Field extends ValueField> extends FieldKind {
  /** In the data table. The width is the narrowest, in pixels: columns share what room is left. */
  column: { words: string; width: number };
  isList?: true;
  /** What a text without spaces around it means to the field; undefined when it cannot take it. */
  read(text: string, field: Field, idOfEntryNamed?: IdOfEntryNamed): unknown;
  /** What a person has to type, where any text will not do. */
  typed?: string;
  /** As a reader sees it; without it, as it is written. */
  words?(value: unknown, field: Field): string;
  /** Its place in the order; without it, that of its words. */
  place?(value: unknown, field: Field, reading: Reading): string | number;
  /** How the World Builder asks for it; without it, never. */
  question?: AnswerSpec["type"];
}

const asWritten = (text: string) => text;

const TEXT: Pick<ValueKind<ValueField>, "read" | "stored"> = { read: asWritten, stored: [isText, "text"] };
const TEXTS: Pick<ValueKind<ValueField>, "read" | "stored" | "isList"> = {
  read: asWritten,
  stored: [isTextList, "a list of texts"],
  isList: true,
};
const LINKS: Pick<ValueKind<AnyLinkField>, "read" | "typed" | "place"> = {
  read(text, field, idOfEntryNamed) {
    if (parseWikiLink(text)) return text;
    const id = idOfEntryNamed?.(text, field) ?? slugify(text);
    return id === "" ? undefined : wikiLink(id);
  },
  typed: "the name of an entry",
  place: (value, _field, { nameOf }) => nameOf(linkedId(asText(value))),
};

/** In the order in which they are offered. */
export const FIELD_KINDS: {
  readonly [T in SchemaFieldType]: T extends StructuredType
    ? FieldKind
    : ValueKind<Extract<ValueField, { type: T }>>;
} = {
  text: {
    ...TEXT,
    label: "Text",
    icon: "type",
    column: { words: "text", width: 168 },
    question: "short-text",
  },
  long_text: {
    ...TEXT,
    label: "Long text",
    icon: "text-quote",
    column: { words: "long text", width: 288 },
    question: "long-text",
  },
  number: {
    label: "Number",
    icon: "hash",
    column: { words: "number", width: 104 },
    read: numberIn,
    typed: "a number",
    stored: [isFiniteNumber, "a number"],
    words(value, { prefix = "", suffix = "", decimal_places: places }) {
      if (!isFiniteNumber(value)) return asText(value);
      // More places than the browser can write would throw.
      const isWritable = places !== undefined && Number.isInteger(places) && places >= 0 && places <= 100;
      return `${prefix}${isWritable ? value.toFixed(places) : value}${suffix}`;
    },
    place: (value) => (Number.isFinite(Number(value)) ? Number(value) : asText(value)),
    question: "number",
  },
  boolean: {
    label: "Yes or no",
    icon: "toggle-left",
    column: { words: "yes or no", width: 104 },
    read(text) {
      if (/^(yes|true|1|y)$/i.test(text)) return true;
      return /^(no|false|0|n)$/i.test(text) ? false : undefined;
    },
    typed: "yes or no",
    // An empty box would hide the words of a text field that had this name before.
    canShow: (value) => isBlank(value) || isYes(value) || /^false$/i.test(textOf(value) ?? ""),
    stored: [(value) => typeof value === "boolean", "true or false"],
    words: (value) => (isYes(value) ? "Yes" : "No"),
    place: (value) => Number(isYes(value)),
    question: "yes-no",
  },
  date: {
    ...TEXT,
    label: "Date",
    icon: "calendar",
    column: { words: "date", width: 168 },
    // A day written by hand without quotes comes as a point in time.
    canShow: (value) => value instanceof Date || textOf(value) !== null,
    place(value, field, { calendar }) {
      const date = resolveDateValue(value, ownCalendarOf(field) ?? calendar);
      return date.state === "resolved" ? date.minDays : asText(value);
    },
    question: "date",
  },
  choice: {
    label: "Choice",
    icon: "list-checks",
    opensGroup: true,
    column: { words: "choice", width: 144 },
    read: (text, { options }) => optionIn(options, text) ?? text,
    words: (value) => optionLabel(asText(value)),
    place(value, { options }) {
      // The options stand in an order that means something: small, medium, large.
      const place = options.indexOf(asText(value));
      return place < 0 ? asText(value) : place;
    },
    question: "single-choice",
  },
  enum: {
    ...TEXT,
    label: "One from a pick list",
    icon: "list",
    column: { words: "pick list", width: 144 },
  },
  enum_list: {
    ...TEXTS,
    label: "Several from a pick list",
    icon: "list-plus",
    column: { words: "pick list", width: 232 },
  },
  tags: {
    ...TEXTS,
    label: "Tags",
    icon: "tags",
    canShow: () => true,
    column: { words: "tags", width: 232 },
    question: "short-text",
  },
  link: {
    ...LINKS,
    label: "Link to an entry",
    icon: "link",
    opensGroup: true,
    column: { words: "link", width: 168 },
    stored: [isText, "text"],
    question: "entry",
  },
  link_list: {
    ...LINKS,
    label: "Links to entries",
    icon: "link-2",
    column: { words: "links", width: 232 },
    isList: true,
    stored: [Array.isArray, "a list"],
    question: "entries",
  },
  relationship_list: {
    label: "Relationships",
    icon: "handshake",
    // The rows of a table are records, too.
    canShow: (value) => tableRowsOf(value)?.every((row) => "target" in row) === true,
    stored: [Array.isArray, "a list"],
  },
  image_asset: { label: "Picture", icon: "image", opensGroup: true },
  data_table: { label: "Table", icon: "table-2", canShow: (value) => tableRowsOf(value) !== null },
  classes: { label: "Classes", icon: "medal", canShow: () => true, stored: [Array.isArray, "a list"] },
};

export const OFFERED_TYPES = Object.keys(FIELD_KINDS) as SchemaFieldType[];
