/** Finds in an author's world all that the entries of an export need in another one. */
import { join } from "node:path";

import { readPlainText } from "../../base/plain-files.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { EnumList } from "../../../common/one-file.ts";
import { isSupportId } from "../../../common/packs/vocabulary.ts";
import type { RelationshipType } from "../../../common/relationships.ts";
import type { Schema } from "../../../common/schemas.ts";
import { hasText } from "../../../common/unknown-values.ts";
import type { EventTypeConfig } from "../../../common/world-settings.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import { DEFAULT_ACTIVE_CALENDAR_ID } from "../../formats/calendar-names.ts";
import { listEnumLists } from "../../formats/pick-list-format.ts";
import {
  builtInRelationshipTypes,
  parseRelationshipTypesYaml,
} from "../../formats/relationship-type-format.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import { listCalendars } from "../../schemas/calendars.ts";
import { listRelationshipEdges } from "../../schemas/relationship-edges.ts";
import { enumListsUsedBy } from "../../schemas/preset-apply.ts";
import { readActiveCalendarChoice } from "../../singletons/active-calendar.ts";
import { readEventTypesWithBytes } from "../../singletons/event-types.ts";
import { AUTHOR_PACK_QUESTIONS_RELPATH, packQuestionsShapeProblem } from "./question-file.ts";
import {
  CannotCarryError,
  undefinedTypeProblem,
  writePackSupport,
  type WrittenSupport,
} from "./support-writing.ts";

/**
 * An entry's `type` is looked up as a schema's `id`, and its `id` as either end of a relationship.
 * An event's own kind is a different value, kept in `frontmatter["type"]`.
 */
export interface ShippedEntry {
  type: string;
  id: string;
  frontmatter: FrontMatter;
}

/** Never call it while holding the world's lock: listing calendars may install the built-in ones. */
export async function collectPackSupport(
  root: string,
  entries: readonly ShippedEntry[],
  worldSchemas: readonly Schema[],
  pickListIds: readonly string[],
): Promise<WrittenSupport | { problem: string }> {
  try {
    // This comes first, so that an entry type the world does not define ends the export before
    // anything is read from disk.
    const schemas = typesUsed(entries, worldSchemas);
    // The calendar is looked for only when a date is present, so a world without calendars can
    // still export undated entries.
    const hasDates = entries.some(({ type, frontmatter }) => entryHasDate(frontmatter, schemas.get(type)));
    return writePackSupport({
      schemas: [...schemas.values()],
      calendar: hasDates ? await calendarOfDates(root) : null,
      eventTypes: await eventTypesUsed(root, entries),
      relationshipTypes: await relationshipTypesUsed(root, entries),
      pickLists: await pickListsNeeded(root, pickListIds, [...schemas.values()]),
      questions: await authorQuestions(root),
    });
  } catch (error) {
    // Only what the pack cannot carry becomes an answer for the caller. Other errors, such as a
    // failed disk read, go on up.
    if (error instanceof CannotCarryError) return { problem: error.message };
    throw error;
  }
}

/**
 * Sorted, so the order of the entries does not matter: entries of types event, character, event
 * give character, then event.
 */
function typesUsed(entries: readonly ShippedEntry[], schemas: readonly Schema[]): Map<string, Schema> {
  const used = [...new Set(entries.map(({ type }) => type))].toSorted();
  return new Map(
    used.map((type) => {
      const schema = schemas.find(({ id }) => id === type);
      if (!schema) throw new CannotCarryError(undefinedTypeProblem(type));
      return [type, schema];
    }),
  );
}

/**
 * Only fields that the schema declares as dates count. A number passes by its type, so the year 0
 * is a date too.
 */
function entryHasDate(frontmatter: FrontMatter, schema: Schema | undefined): boolean {
  // A day that nobody put in quotes is read as a moment, and is a date all the same.
  const isDate = (value: unknown) => typeof value === "number" || hasText(value) || value instanceof Date;
  return schema?.fields.some(({ id, type }) => type === "date" && isDate(frontmatter[id])) ?? false;
}

async function calendarOfDates(root: string): Promise<CalendarDefinition> {
  const calendars = await listCalendars(root);
  const activeId = await activeCalendarId(root);
  // The setting may name a calendar that does not exist; then the first one listed stands in. Only
  // an empty list stops the export.
  const calendar = calendars.find(({ id }) => id === activeId) ?? calendars[0];
  if (calendar) return calendar;
  throw new CannotCarryError(
    "Some entries have dates, but this world has no calendar, so the pack cannot carry one.",
  );
}

/** What the world's setting names, whether or not there is such a calendar. It corrects nothing. */
export async function activeCalendarId(root: string): Promise<string> {
  const choice = await readActiveCalendarChoice(root);
  return choice.ok ? choice.id : DEFAULT_ACTIVE_CALENDAR_ID;
}

async function eventTypesUsed(root: string, entries: readonly ShippedEntry[]): Promise<EventTypeConfig[]> {
  // An event without a kind puts `undefined` in the set. That matches no row and drops out below.
  const used = new Set(
    entries.filter(({ type }) => type === "event").map((event) => event.frontmatter["type"]),
  );
  if (used.size === 0) return [];
  const { types } = await readEventTypesWithBytes(root);
  // A kind that the world does not define is left out without an error, unlike an entry type. If
  // the events use battle and feast and the world has only battle, only battle is carried.
  return [...used].flatMap((usedId) => types.find(({ id }) => id === usedId) ?? []);
}

async function relationshipTypesUsed(
  root: string,
  entries: readonly ShippedEntry[],
): Promise<RelationshipType[]> {
  const shipped = new Set(entries.map(({ id }) => id));
  // Both ends must be in the pack. A relationship with one end outside it does not make its type
  // needed.
  const needed = new Set(
    (await listRelationshipEdges(root))
      .filter((edge) => shipped.has(edge.from_entry_id) && shipped.has(edge.to_entry_id))
      .map(({ type }) => type),
  );
  if (needed.size === 0) return [];
  const types = await readRelationshipTypesQuietly(root);
  // The set grows while it is walked: a list that lacks an inverse which it names cannot be read.
  for (const neededId of needed) {
    // A set's loop also visits what is added during it, so chains of inverses are followed to
    // their end. If parent names child and child names parent, child is added and visited, parent
    // is already there, and the loop stops at two.
    const inverse = types.find(({ id }) => id === neededId)?.inverse_id;
    if (inverse) needed.add(inverse);
  }
  // Filtering the world's list keeps its order, and a needed id without a definition simply drops
  // out.
  return types.filter(({ id }) => needed.has(id));
}

/** As the screens would show them, without installing the built-in ones in the world. */
function readRelationshipTypesQuietly(root: string): Promise<RelationshipType[]> {
  // A missing file and one that cannot be parsed end alike, with the built-in types.
  return readPlainText(join(root, singletonPath("relationship-types")))
    .then(parseRelationshipTypesYaml)
    .catch(builtInRelationshipTypes);
}

/** Those that the pack names, and those that its types read. A type may read one that this world lacks as well. */
async function pickListsNeeded(
  root: string,
  named: readonly string[],
  types: readonly Schema[],
): Promise<EnumList[]> {
  const read = types.flatMap(enumListsUsedBy);
  const lists = named.length + read.length > 0 ? await listEnumLists(root) : [];
  // Only lists named by the pack must exist; an id of the wrong form counts as missing.
  const missing = named.find((id) => !isSupportId(id) || !lists.some((list) => list.id === id));
  // A list both named and read comes out once, because the filter walks the world's lists.
  if (missing === undefined) return lists.filter(({ id }) => named.includes(id) || read.includes(id));
  throw new CannotCarryError(`Pick list '${missing}' is not in this world, so the pack cannot carry it.`);
}

async function authorQuestions(root: string): Promise<string | null> {
  const text = await readPriorBytes(join(root, AUTHOR_PACK_QUESTIONS_RELPATH)).catch(() => {
    throw new CannotCarryError("This world's World Builder questions for packs cannot be read.");
  });
  // `readPackQuestions` makes the same check when a pack is opened, so a file refused there for
  // its shape is already stopped here. Null means no questions and passes unchecked.
  const problem = text === null ? null : packQuestionsShapeProblem(text);
  if (problem === null) return text;
  throw new CannotCarryError(`${problem} Fix ${AUTHOR_PACK_QUESTIONS_RELPATH} in this world.`);
}
