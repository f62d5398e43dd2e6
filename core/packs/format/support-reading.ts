/** Proves an archive's support files against its manifest, before a single entry of it is read. */
import type { UncheckedManifest } from "../../../common/packs/manifest.ts";
import {
  isSupportId,
  PACK_FORMAT_WITH_PICK_LISTS,
  PACK_FORMAT_WITH_SUPPORT,
  PACK_FORMAT_WITH_TYPE_CATALOGUES,
} from "../../../common/packs/vocabulary.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { isContentToken } from "../../disk/byte-token.ts";
import { CALENDARS_DIRNAME } from "../../formats/calendar-names.ts";
import { SCHEMAS_FOLDER_NAME } from "../../formats/entry-types/built-in-schemas.ts";
import { ENUM_LISTS_FOLDER_NAME } from "../../formats/pick-list-format.ts";
import { RELATIONSHIPS_FOLDER_NAME } from "../../formats/relationship-names.ts";
import { asDisksCompare, isSafeRelativePath, type PackZip, UntrustedPackError } from "./pack-zip.ts";
import { readPackQuestions, WORLD_BUILDER_DIRNAME } from "./question-file.ts";
import {
  CALENDAR_FILES,
  type CatalogueFormat,
  EVENT_TYPES_FILE,
  type Fingerprinted,
  type ListedFile,
  type PackSupport,
  PICK_LIST_FILES,
  RELATIONSHIP_TYPES_FILE,
  SCHEMA_FILES,
  SUPPORT_DIRNAME,
  type SupportObject,
  type SupportObjectFormat,
} from "./support-files.ts";

/**
 * One sentence for two checks in `readPackSupport`: the pack that has no list at all, and the pack
 * whose list leaves a file out.
 */
const UNLISTED_TYPES = "This pack carries entry types or calendars its manifest does not list.";

/** 0 when the manifest does not say. */
export function packFormatOf(manifest: UncheckedManifest): number {
  const format = manifest["halvek_schema_version"];
  // Nothing is converted, so a format written as text, such as "4", counts as 0 too.
  return typeof format === "number" ? format : 0;
}

/** Null when the archive carries no support files. Throws `UntrustedPackError`. */
export async function readPackSupport(
  zip: PackZip,
  manifest: UncheckedManifest,
): Promise<PackSupport | null> {
  const format = packFormatOf(manifest);
  const { supporting } = manifest;
  const typeFolders = [SCHEMAS_FOLDER_NAME, CALENDARS_DIRNAME];
  // Either condition is enough. A list under too low a format is not read, and the files that it
  // names then count as unlisted. Only an absent key means no list: null goes on and is refused
  // below as unreadable.
  if (format < PACK_FORMAT_WITH_SUPPORT || supporting === undefined) {
    // Nothing is allowed here, so one file in any of these folders refuses the pack. The folders
    // beyond `typeFolders` are named because the later steps that deal with them are not reached
    // from this branch.
    const folders = [...typeFolders, SUPPORT_DIRNAME, ENUM_LISTS_FOLDER_NAME, WORLD_BUILDER_DIRNAME];
    requireOnly([], zip, folders, UNLISTED_TYPES);
    return null;
  }

  // Anything that is no mapping becomes an empty one. `schemas` is then undefined, which the next
  // check refuses.
  const listing = isMapping(supporting) ? supporting : {};
  const { schemas: types, calendar: listedCalendar } = listing;
  // Both keys must be there. `schemas` may be an empty list and `calendar` may be null, but an
  // absent calendar is refused, since undefined is neither null nor a row.
  if (!isListOfFiles(types) || (listedCalendar !== null && !isListedFile(listedCalendar))) {
    refuse("This pack's list of entry types and calendars cannot be read.");
  }
  // As a list of none or one, the calendar goes through the same path and fingerprint checks as
  // the types.
  const calendars = listedCalendar ? [listedCalendar] : [];
  const listed = [...pathsOf(SCHEMA_FILES, types), ...pathsOf(CALENDAR_FILES, calendars)];
  // Stray files are looked for by name alone, before any type or calendar is unpacked.
  requireOnly(listed, zip, typeFolders, UNLISTED_TYPES);
  const schemas = await readObjects(zip, SCHEMA_FILES, types, hasUsableFolder);
  const [calendar = null] = await readObjects(zip, CALENDAR_FILES, calendars);
  const catalogues = await readTypeCatalogues(zip, listing, format);
  const enums = await readPickLists(zip, listing["enums"], format);
  // The result is not kept. The call is awaited so that an error in the questions ends the reading
  // before anything is returned.
  await readPackQuestions(zip, listing, format);
  return { schemas, calendar, ...catalogues, enums };
}

/** Pictures land unread. With a type in their folder, one called `x.md` would become an entry that nobody has checked. */
const FOLDERS_OF_NO_TYPE = new Set(["images", RELATIONSHIPS_FOLDER_NAME]);

/** The folder of a type is where its entries will be written, today and by every later save. */
function hasUsableFolder({ folder }: Schema): boolean {
  // One plain folder at the top of the world: `_schemas`, `.git` and `a/b` all fail the pattern.
  // The set is asked with the name as disks compare it, so `Images` is caught as well as `images`.
  return (
    isSafeRelativePath(folder) && !/^[._]|\//.test(folder) && !FOLDERS_OF_NO_TYPE.has(asDisksCompare(folder))
  );
}

/**
 * Reads the rows one after another and stops at the first that fails. It does not notice files
 * that no row names, so callers run `requireOnly` over the folder first.
 */
async function readObjects<Value extends SupportObject>(
  zip: PackZip,
  { label, pathOf, read }: SupportObjectFormat<Value>,
  rows: readonly ListedFile[],
  isUsable: (value: Value) => boolean = () => true,
): Promise<Fingerprinted<Value>[]> {
  // An id that is listed twice still names one file.
  const objects = new Map<string, Fingerprinted<Value>>();
  for (const { id, fingerprint } of rows) {
    // A repeated id takes the object that was already read, but its row still goes through the
    // checks below. Two rows for one id therefore pass only when both carry the right fingerprint.
    const found = objects.get(id) ?? (zip.has(pathOf(id)) ? read(await zip.text(pathOf(id))) : null);
    if (!found || !isUsable(found.value))
      refuse(`${label} '${id}' in this pack is missing or cannot be read.`);
    // The id inside the file must be the one it is listed under: a file listed as `boat` that
    // defines `ship` is refused even when the fingerprint fits.
    if (found.value.id !== id || found.fingerprint !== fingerprint) {
      refuse(`${label} '${id}' in this pack does not match its fingerprint.`);
    }
    objects.set(id, found);
  }
  return [...objects.values()];
}

async function readTypeCatalogues(
  zip: PackZip,
  listing: UncheckedManifest,
  format: number,
): Promise<Pick<PackSupport, "eventTypes" | "relationshipTypes">> {
  // Keyed by path, so that the keys serve as the allowed names and `rowsOf` can look up what each
  // file must match.
  const fingerprints = new Map<string, string>();
  for (const { listedAs, path } of [EVENT_TYPES_FILE, RELATIONSHIP_TYPES_FILE]) {
    const row = listing[listedAs] ?? null;
    // Null and an absent key mean the same: this catalogue is not in the pack. The writer puts
    // null for one when only the other is carried.
    if (row === null) continue;
    const fingerprint = isMapping(row) ? row["fingerprint"] : null;
    if (!isContentToken(fingerprint))
      refuse("This pack's list of event and relationship types cannot be read.");
    fingerprints.set(path, fingerprint);
  }
  const unlisted = "This pack carries event or relationship types its manifest does not list.";
  // Runs with an empty list as well, so a catalogue file that the manifest keeps silent about
  // refuses the pack.
  requireOnly([...fingerprints.keys()], zip, [SUPPORT_DIRNAME], unlisted);
  if (fingerprints.size > 0 && format < PACK_FORMAT_WITH_TYPE_CATALOGUES) {
    refuse("Event and relationship types ride only in pack format 3 or later.");
  }

  // Null says that the catalogue was not listed. One that is listed but missing, unreadable or
  // changed throws instead.
  async function rowsOf<Row>({ label, path, read }: CatalogueFormat<Row>): Promise<Row[] | null> {
    if (!fingerprints.has(path)) return null;
    const found = zip.has(path) ? read(await zip.text(path)) : null;
    if (!found) refuse(`The ${label} in this pack are missing or cannot be read.`);
    if (found.fingerprint !== fingerprints.get(path)) {
      refuse(`The ${label} in this pack do not match their fingerprint.`);
    }
    return found.value;
  }
  return {
    eventTypes: await rowsOf(EVENT_TYPES_FILE),
    relationshipTypes: await rowsOf(RELATIONSHIP_TYPES_FILE),
  };
}

function readPickLists(zip: PackZip, listed: unknown, format: number): Promise<PackSupport["enums"]> {
  // Only an absent key stands for no pick lists. Null is no array and is refused by the next
  // check.
  const rows = listed === undefined ? [] : listed;
  // Unlike entry types, pick lists may not repeat an id: `a`, `b`, `a` gives a set of 2 for 3 rows
  // and is refused. The shape is checked first because `map` needs an array.
  if (!isListOfFiles(rows) || new Set(rows.map(({ id }) => id)).size < rows.length) {
    refuse("This pack's list of pick lists cannot be read.");
  }
  // An empty list passes in any format, as there is nothing to carry.
  if (rows.length > 0 && format < PACK_FORMAT_WITH_PICK_LISTS) {
    refuse("Pick lists ride only in pack format 4 or later.");
  }
  const unlisted = "This pack carries pick lists its manifest does not list.";
  requireOnly(pathsOf(PICK_LIST_FILES, rows), zip, [ENUM_LISTS_FOLDER_NAME], unlisted);
  return readObjects(zip, PICK_LIST_FILES, rows);
}

/**
 * Looks in one direction only: files that are there but not listed. A listed file that is not
 * there is noticed when it is read.
 */
function requireOnly(listed: readonly string[], zip: PackZip, folders: readonly string[], sentence: string) {
  const allowed = new Set(listed);
  // The slash keeps a folder from matching a longer name that starts alike, as `images` would
  // match `images-old/a.png`.
  const isInFolders = (name: string) => folders.some((folder) => name.startsWith(`${folder}/`));
  if (zip.names.some((name) => isInFolders(name) && !allowed.has(name))) refuse(sentence);
}

function pathsOf({ pathOf }: { pathOf: (id: string) => string }, rows: readonly ListedFile[]): string[] {
  return rows.map(({ id }) => pathOf(id));
}

function isListedFile(row: unknown): row is ListedFile {
  return isMapping(row) && isSupportId(row["id"]) && isText(row["fingerprint"]);
}

function isListOfFiles(rows: unknown): rows is ListedFile[] {
  return Array.isArray(rows) && rows.every(isListedFile);
}

/**
 * The return type `never` lets the compiler treat values as checked after a call, so `types` is a
 * list of files once its check has passed.
 */
function refuse(sentence: string): never {
  throw new UntrustedPackError(sentence);
}
