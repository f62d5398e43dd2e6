/** Turns entry types, a calendar and lists into the support files of an archive, with the manifest's list of them. */
import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { EnumList } from "../../../common/one-file.ts";
import {
  isSupportId,
  PACK_FORMAT_WITH_PICK_LISTS,
  PACK_FORMAT_WITH_SUPPORT,
  PACK_FORMAT_WITH_TYPE_CATALOGUES,
  PACK_FORMAT_WITH_WORLD_BUILDER,
} from "../../../common/packs/vocabulary.ts";
import type { RelationshipType } from "../../../common/relationships.ts";
import type { Schema } from "../../../common/schemas.ts";
import type { EventTypeConfig } from "../../../common/world-settings.ts";
import { packQuestionsFingerprint, WORLD_BUILDER_QUESTIONS_PATH } from "./question-file.ts";
import {
  CALENDAR_FILES,
  type CatalogueFormat,
  EVENT_TYPES_FILE,
  type ListedFile,
  type PackSupportManifest,
  PICK_LIST_FILES,
  RELATIONSHIP_TYPES_FILE,
  SCHEMA_FILES,
  type SupportFormat,
  type SupportObject,
  type SupportObjectFormat,
} from "./support-files.ts";

export interface SupportContent {
  schemas?: readonly Schema[];
  calendar?: CalendarDefinition | null;
  eventTypes?: readonly EventTypeConfig[];
  relationshipTypes?: readonly RelationshipType[];
  pickLists?: readonly EnumList[];
  /** The text of the World Builder question file. */
  questions?: string | null;
}

export interface SupportFile {
  path: string;
  text: string;
}

export interface WrittenSupport {
  /**
   * In the order they were carried: types, calendar, event types, relationship types, pick lists,
   * questions.
   */
  files: SupportFile[];
  manifest: PackSupportManifest;
  /** The lowest pack format that can carry all of it. */
  format: number;
}

/** Something of the author's world cannot go into a pack. The message is a sentence for the author. */
export class CannotCarryError extends Error {
  /**
   * Without this the error would bear the inherited name `Error`.
   */
  override readonly name = "CannotCarryError";
}

export function undefinedTypeProblem(type: string): string {
  return `Entry type '${type}' has no readable definition in this world, so the pack cannot carry it.`;
}

/** Throws `CannotCarryError`. */
export function writePackSupport(content: SupportContent): WrittenSupport {
  const files: SupportFile[] = [];

  /** The fingerprint is of what reads back from the very text that ships, so every reader finds the same. */
  function carry<Value>(format: SupportFormat<Value>, path: string, value: Value, problem: string) {
    const text = format.write(value);
    const readBack = format.read(text);
    // Text that cannot be read back stops the whole export, and nothing is returned. The file is
    // added only after this check.
    if (!readBack) throw new CannotCarryError(problem);
    files.push({ path, text });
    return { fingerprint: readBack.fingerprint };
  }
  function carryObjects<Value extends SupportObject>(
    format: SupportObjectFormat<Value>,
    values: readonly Value[],
    problem: (id: string) => string,
  ): ListedFile[] {
    // Sorted by id into a new array, so the same content gives the same rows and files in whatever
    // order it came. The caller's list stays as it was.
    return values
      .toSorted((a, b) => (a.id < b.id ? -1 : 1))
      .map((value) => {
        const { id } = value;
        // Checked before `pathOf` makes a file path out of the id. The reader holds listed ids to
        // the same test, so a pack with such an id would be refused there.
        if (!isSupportId(id)) throw new CannotCarryError(problem(id));
        return { id, ...carry(format, format.pathOf(id), value, problem(id)) };
      });
  }
  function carryTypes<Row>(format: CatalogueFormat<Row>, rows: readonly Row[] = []) {
    const problem = `This world's ${format.label} cannot be carried in a pack.`;
    // No rows means no file and null, not a file with an empty list. The copy turns the readonly
    // rows into an array that the format accepts.
    return rows.length > 0 ? carry(format, format.path, [...rows], problem) : null;
  }

  const schemas = carryObjects(SCHEMA_FILES, content.schemas ?? [], undefinedTypeProblem);
  const [calendar = null] = carryObjects(
    CALENDAR_FILES,
    content.calendar ? [content.calendar] : [],
    () => "This world's active calendar cannot be carried in a pack.",
  );
  // `files` is the same array that `carry` fills, so files carried after this point are in the
  // result too.
  const written: WrittenSupport = {
    files,
    manifest: { schemas, calendar },
    format: PACK_FORMAT_WITH_SUPPORT,
  };
  // Sets the format without comparing it to the one before, so the calls below must stay in rising
  // order of format. With event types and pick lists, the format goes to 3 and then to 4; the
  // other way round, the pack would claim 3 and its pick lists would be refused on reading.
  const list = (format: number, keys: Partial<PackSupportManifest>) => {
    Object.assign(written.manifest, keys);
    written.format = format;
  };

  const event_types = carryTypes(EVENT_TYPES_FILE, content.eventTypes);
  const relationship_types = carryTypes(RELATIONSHIP_TYPES_FILE, content.relationshipTypes);
  if (event_types || relationship_types) {
    // Both keys are written when either has rows. The other is null, which the reader takes as not
    // listed.
    list(PACK_FORMAT_WITH_TYPE_CATALOGUES, { event_types, relationship_types });
  }
  const pickListProblem = (id: string) => `Pick list '${id}' cannot be carried in a pack.`;
  const enums = carryObjects(PICK_LIST_FILES, content.pickLists ?? [], pickListProblem);
  // Without pick lists the key stays out of the manifest and the format is not raised.
  if (enums.length > 0) list(PACK_FORMAT_WITH_PICK_LISTS, { enums });
  const { questions } = content;
  // An empty text is still carried as a file; null and undefined are not.
  if (typeof questions === "string") {
    // The text ships as it was given. It does not pass through `carry`, so no reading back can
    // refuse it here.
    files.push({ path: WORLD_BUILDER_QUESTIONS_PATH, text: questions });
    list(PACK_FORMAT_WITH_WORLD_BUILDER, {
      world_builder: { fingerprint: packQuestionsFingerprint(questions) },
    });
  }
  return written;
}
