/**
 * What is wrong with one entry, by the rules of its type and what else the world holds. It reports and refuses nothing:
 * a value of an unexpected shape is passed over by every rule but the one that is about its shape.
 */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isFilledText, isMapping, listOrNone } from "../../../common/unknown-values.ts";
import { organisationProblems } from "./faction-timeline.ts";
import { extractWikiLinks, frontmatterLinkIds } from "./wiki-links.ts";
import { checkDateField, ownCalendarOf, resolveDateValue, unreadableOwnDateMessage } from "./calendar.ts";
import type { ClassContext } from "./classes/class-data.ts";
import { evaluateClasses } from "./classes/class-evaluation.ts";
import type { ClassProblemKind } from "./classes/class-evaluation.ts";
import { dateFieldsOf, withDatesOf } from "./dated-items.ts";
import type { EntryWarning, ReportFinding, WarningSeverity } from "./entry-warning.ts";
import type { DeclaredVariable } from "./graphs/expression-checks.ts";
import { checkGraphExpressions, checkGraphStructure } from "./graphs/graph-entry-rules.ts";
import { checkPlanner } from "./graphs/planner-rules.ts";
import { checkQuest, checkQuestExpressions } from "./graphs/quest-rules.ts";
import { checkPickListFields, checkSchemaFields, type IdToType } from "./schema-field-rules.ts";
import { withoutCode } from "./migration-text.ts";
import { SPOILER_LEVELS } from "./spoilers.ts";
import { asText } from "./stored-values.ts";

/**
 * Only `has` is asked of it, so a Set or a Map keyed by id will do.
 */
type KnownIds = Pick<ReadonlySet<string>, "has">;

/** What the rules may know beside the entry. Without it, the rules that need it are left out. */
export interface EntryValidationOptions {
  /** The id that the file's name gives. */
  filenameId?: string;
  /**
   * Without it no date order and no faction timeline is checked, even where a field's own schema
   * names a calendar.
   */
  calendar?: CalendarDefinition;
  eventTypeIds?: ReadonlySet<string>;
  /** Of every entry of the world. */
  knownIds?: KnownIds;
  body?: string;
  schema?: Schema;
  idToType?: IdToType;
  variables?: ReadonlyMap<string, DeclaredVariable>;
  classContext?: ClassContext;
  /** The world's folder. With the two below, missing files are told of. */
  doverodizRoot?: string;
  /**
   * Asked only together with `doverodizRoot` and `joinPath`; if one of the three is absent, no
   * file is looked for.
   */
  fileExistsSync?: (path: string) => boolean;
  joinPath?: (folder: string, path: string) => string;
  /** Where the pictures should lie that are not found by their identity either. */
  lostPictures?: Pick<ReadonlyMap<string, string>, "get">;
}

/**
 * Counted after trimming, in UTF-16 units; a name of exactly 200 still passes.
 */
export const MAX_ALIAS_LENGTH = 200;

/**
 * Runs the rules one after another over a single list, so warnings come out in the order of the
 * calls. Most rules write through `report`, which adds the entry's id and type; the date fields
 * and the faction timeline put whole warnings into the same list.
 */
export function validateEntry(entry: FrontMatter, options: EntryValidationOptions = {}): EntryWarning[] {
  const warnings: EntryWarning[] = [];
  const entryId = asText(entry["id"] ?? "(unknown)");
  const entryType = asText(entry["entry_type"] ?? "");
  const report: ReportFinding = (field, rule, message, severity = "warning") => {
    warnings.push({ entryId, entryType, field, message, severity, rule });
  };
  const { calendar, eventTypeIds, knownIds, body = "", schema, idToType, variables, classContext } = options;

  checkIdentity(entry, options.filenameId, report);
  checkAliases(entry["aliases"], report);
  if (entryType === "event" && isBlank(entry["date_start"])) {
    report("date_start", "event-date-required", "Events need a start date.");
  }
  // Nothing may be filtered out here: `checkDateOrder` pairs the dates by their place in this
  // list, and a dropped one would shift every pair after it. A calendar of the field's own goes
  // before the world's, but only when the world has one.
  const dates = dateFieldsOf(entryType, entry).map(({ field, value }) => {
    const described = schema?.fields.find(({ id }) => id === field);
    const own = ownCalendarOf(described);
    return {
      field,
      value,
      name: described?.name,
      calendar: calendar && (own ?? calendar),
      messageFor: own && unreadableOwnDateMessage,
    };
  });
  for (const date of dates)
    checkDateField(entry, date.field, date.value, date.calendar, warnings, date.messageFor);
  checkDateOrder(dates, report);
  if (entryType === "event" && eventTypeIds) checkEventType(entry, eventTypeIds, report);
  if (entryType === "faction" && calendar) {
    // One row goes in and the first comes out. The schema, if there is one, is passed along so
    // that dates are found by it too.
    const [faction] = withDatesOf(calendar, [{ type: entryType, entry }], schema ? [schema] : []);
    for (const problem of organisationProblems(faction!.entry, calendar))
      warnings.push({ entryId, entryType, ...problem });
  }
  if (knownIds) checkLinks(entry, body, knownIds, report);
  if (schema) checkSchemaFields(entry, schema, idToType, report);
  if (entryType === "quest") checkQuest(entry, report);
  const hasGraph = entryType === "quest" || entryType === "dialogue";
  // Expressions can only be judged against the declared variables, while the structure of a graph
  // is checked without them.
  if (variables) {
    if (entryType === "quest") checkQuestExpressions(entry, variables, report);
    if (hasGraph) checkGraphExpressions(entry["graph"], variables, report);
  }
  if (hasGraph) checkGraphStructure(entry["graph"], report);
  checkFiles(entry, options, report);
  if (entryType === "narrative-planner") checkPlanner(entry["graph"], body, report);
  // Pick lists need both the schema, which says which fields there are, and the lists that come
  // with the classes.
  if (classContext) {
    checkClasses(entry, classContext, report);
    if (schema) checkPickListFields(entry, schema, classContext.enumLists, report);
  }
  return warnings;
}

/**
 * Zero, false and a text of spaces are not blank.
 */
function isBlank(value: unknown): boolean {
  return value === undefined || value === null || value === "";
}

/**
 * A version 4 UUID in lower case: the third group begins with 4, the fourth with 8, 9, a or b. The
 * same identifier in capitals does not match.
 */
const OBJECT_UID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/;

function checkIdentity(entry: FrontMatter, filenameId: string | undefined, report: ReportFinding): void {
  const { id, name, object_uid, spoiler_level } = entry;
  if (!isFilledText(id)) {
    const message = "This entry has no file name in its details. Add one so other entries can link to it.";
    // A missing id is told of alone; the comparison with the file name is made only for an id that
    // has text.
    report("id", "required-field", message);
  } else if (filenameId !== undefined && filenameId.normalize() !== id.normalize()) {
    // Both sides are normalized first, so an "é" stored as one character equals an "e" with a
    // combining accent. A difference in case still counts.
    const message = `The name this entry gives itself ("${id}") does not match its file name ("${filenameId}"). Rename one so they match.`;
    report("id", "id-mismatch", message);
  }
  if (!isFilledText(name)) report("name", "required-field", "This entry needs a name.");
  // Undefined and null mean that there is no identity to judge; an empty string goes on to the
  // pattern.
  if (object_uid !== undefined && object_uid !== null && !OBJECT_UID.test(asText(object_uid))) {
    const message =
      "The entry's identity line is present but is not a valid identifier. Tavro has left it exactly as written rather than replacing it, because a bad identity can mean two entries are claiming to be the same object. Restore the original value or remove the field.";
    report("object_uid", "object-uid-malformed", message);
  }
  // Only the boolean counts: the text "true" marks no placeholder.
  if (entry["needs_followup"] === true) {
    const message = "Placeholder awaiting content; fill in details or clear the flag when complete.";
    report("needs_followup", "needs-followup", message, "info");
  }
  // Only an absent level is passed over; null is reported like any other unknown value.
  if (spoiler_level !== undefined && !SPOILER_LEVELS.some((level) => level === spoiler_level)) {
    const message = `Spoiler level "${asText(spoiler_level)}" is not one of: ${SPOILER_LEVELS.join(", ")}.`;
    report("spoiler_level", "spoiler-level", message);
  }
}

/**
 * Null is no list either and is complained of; only an absent field is let through.
 */
function checkAliases(aliases: unknown, report: ReportFinding): void {
  if (aliases === undefined) return;
  const complain = (message: string): void => report("aliases", "alias-format", message);
  if (!Array.isArray(aliases)) return complain("Other names must be a list of names.");
  const seen = new Set<string>();
  aliases.forEach((alias: unknown, index) => {
    // What is not a string is treated as empty, so a 7 in first place gives "Other name 1 is
    // empty."
    const name = typeof alias === "string" ? alias.trim() : "";
    if (name === "") return complain(`Other name ${index + 1} is empty.`);
    if (name.length > MAX_ALIAS_LENGTH) {
      // Array.from splits by code points, so the cut at 40 cannot halve a surrogate pair such as
      // an emoji.
      const beginning = Array.from(name).slice(0, 40).join("");
      complain(`The other name "${beginning}…" is longer than ${MAX_ALIAS_LENGTH} characters.`);
    }
    // Names are compared trimmed but with their case: "Ann" and " Ann " are the same, "ann" is
    // another. A name that stands three times is reported twice, and one that is too long can be
    // reported for that as well.
    if (seen.has(name)) complain(`The other name "${name}" is listed twice.`);
    seen.add(name);
  });
}

interface DateValue {
  field: string;
  value: unknown;
  name: string | undefined;
  calendar: CalendarDefinition | undefined;
}

/** They come in pairs: when something began, and when it ended. */
function checkDateOrder(dates: readonly DateValue[], report: ReportFinding): void {
  // Places count from 0, so the ends are the odd ones: of four dates, 1 is held against 0 and 3
  // against 2.
  for (const [place, end] of dates.entries()) {
    const start = dates[place - 1];
    // Days are compared only within one calendar, which must be the very same object on both
    // sides.
    if (place % 2 === 0 || !start || !end.calendar || start.calendar !== end.calendar) continue;
    const [from, to] = [start, end].map(({ value }) => resolveDateValue(value, end.calendar!));
    // A vague date covers a range of days, and only ranges that cannot be in order are reported.
    // With a start of 100 to 130, an end of 90 to 120 passes because 120 >= 100, while an end of
    // 60 to 90 is told of. A date that does not resolve is left to the check of its own field.
    if (from?.state !== "resolved" || to?.state !== "resolved" || to.maxDays >= from.minDays) continue;
    const message =
      start.name && end.name
        ? `“${end.name}” is earlier than “${start.name}”.`
        : "The end is earlier than the beginning.";
    report(end.field, "date-order", message);
  }
}

function checkEventType(entry: FrontMatter, eventTypeIds: ReadonlySet<string>, report: ReportFinding): void {
  // A missing type gives no finding here.
  const { type } = entry;
  // A placeholder is told to be one already; its details are still to come.
  if (!isFilledText(type) || eventTypeIds.has(type) || entry["needs_followup"] === true) return;
  const message = `Event type "${type}" is not in your event types list. Pick a type from the list, or add "${type}" on the Event types page.`;
  report("type", "event-type-unknown", message);
}

function checkLinks(entry: FrontMatter, body: string, knownIds: KnownIds, report: ReportFinding): void {
  // The ids are a set, so a broken link is told once for each field, however often it is repeated
  // there; in two fields it gives two warnings.
  function checkField(field: string, ids: ReadonlySet<string>): void {
    for (const id of ids) {
      if (!knownIds.has(id)) report(field, "broken-link", `This links to [[${id}]], which does not exist.`);
    }
  }
  // Broken links are rare, so their fields are only looked for once there is one.
  if ([...frontmatterLinkIds(entry)].some((id) => !knownIds.has(id))) {
    // Each value is wrapped in an object because links are read from a whole mapping; the warning
    // then names the top-level field, however deep the link lies.
    for (const [field, value] of Object.entries(entry)) checkField(field, frontmatterLinkIds({ value }));
  }
  const linkedFrom = (text: string) => new Set(extractWikiLinks(text).map((link) => link.id));
  // What stands in code is an example, and no link.
  if ([...linkedFrom(body)].some((id) => !knownIds.has(id)))
    checkField("body", linkedFrom(withoutCode(body)));
}

interface NamedFile {
  field: string;
  path: string;
  /** One with an identity is found by it, wherever its file lies by now. */
  uid?: string;
}

/**
 * Pictures are read from entries of every type, `file_path` only from assets. What has no path in
 * text is left out.
 */
export function filesNamedBy(entry: FrontMatter): NamedFile[] {
  const files: NamedFile[] = [];
  const add = (field: string, path: unknown, uid?: unknown) => {
    // Paths are brought to one form first: "\art\a.png" becomes "art/a.png".
    if (isFilledText(path)) files.push({ field, path: slashed(path), ...(isFilledText(uid) && { uid }) });
  };
  if (entry["entry_type"] === "asset") add("file_path", entry["file_path"]);
  listOrNone(entry["images"]).forEach((image, index) => {
    // By hand, a picture is often written as nothing but its path.
    const { path, asset_uid } = isMapping(image) ? image : { path: image };
    // The index counts skipped items too, so the field points at the picture's real place in the
    // list.
    add(`images[${index}].path`, path, asset_uid);
  });
  return files;
}

/** As the world's pictures are asked for. */
const slashed = (path: string) => path.replaceAll("\\", "/").replace(/^\/+/, "");

function checkFiles(
  entry: FrontMatter,
  { doverodizRoot, fileExistsSync, joinPath, lostPictures }: EntryValidationOptions,
  report: ReportFinding,
): void {
  if (doverodizRoot === undefined || !fileExistsSync || !joinPath) return;
  for (const { field, path, uid } of filesNamedBy(entry)) {
    // A picture with an identity is not judged by its written path. It is looked for only where
    // `lostPictures` gives a place for it, and that place is what the message names; with no such
    // place nothing is reported.
    const place = uid === undefined ? path : lostPictures?.get(uid);
    if (place === undefined || fileExistsSync(joinPath(doverodizRoot, place))) continue;
    report(field, "file-missing", `The file "${place}" is not in the world folder.`);
  }
}

/**
 * Typed over every kind of problem, so a new kind does not compile until it has a rule and a
 * severity here.
 */
const CLASS_RULES: Readonly<Record<ClassProblemKind, readonly [rule: string, severity: WarningSeverity]>> = {
  "class-missing": ["class-reference-broken", "warning"],
  "level-out-of-range": ["class-level-out-of-range", "warning"],
  "orphan-choice": ["class-choice-orphaned", "info"],
  "choice-entry-missing": ["class-choice-entry-missing", "warning"],
  "enum-list-missing": ["class-enum-list-missing", "info"],
  "affect-stat-unknown": ["class-affect-stat-unknown", "info"],
  "affect-stat-calculated": ["class-affect-stat-calculated", "info"],
  "choice-option-missing": ["class-option-entry-missing", "info"],
};

function checkClasses(entry: FrontMatter, context: ClassContext, report: ReportFinding): void {
  // Without a filled list of classes nothing is evaluated, and so leftover class details in other
  // fields are not told of.
  if (listOrNone(entry["classes"]).length === 0) return;
  const { problems, stats } = evaluateClasses(entry, context);
  for (const { kind, detail } of problems) {
    const [rule, severity] = CLASS_RULES[kind];
    report("classes", rule, detail, severity);
  }
  // A stat whose formula fails is reported under `classes`, as there is no field of the entry to
  // point at.
  for (const { def, problem } of stats) {
    if (problem !== null) {
      report("classes", "class-formula-invalid", `“${def.label}” has no value: ${problem}`, "info");
    }
  }
}
