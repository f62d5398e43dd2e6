// Who turns a one-file member's payload into the new text of its file, and what must follow once that text has
// landed. Every road a save can take prepares and follows up through this table; what has no row here cannot be
// written at all.

import type { CalendarDefinition } from "../../common/calendars.ts";
import type {
  EnumList,
  OneFileObjectAddress,
  OneFileObjectKind,
  OneFileWriter,
} from "../../common/one-file.ts";
import type { RelationshipEdgeDraft } from "../../common/relationships.ts";
import type { Schema } from "../../common/schemas.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { oneFileAddressOfPath } from "../formats/one-file-address.ts";
import { invalidateVocabularyIndexCache } from "../formats/vocabulary-index-cache.ts";

export interface OneFileMemberToPrepare {
  root: string;
  address: OneFileObjectAddress;
  data: unknown;
  /** The file's text as read under the world's lock; null when there is no file. */
  prior: string | null;
}

/** The payload does not fit its writer: the request is at fault, not the file. */
export class InvalidOneFileMemberError extends Error {
  override name = "InvalidOneFileMemberError";
}

interface WriterRow {
  kind: OneFileObjectKind;
  /**
   * The complete new text of the file, or a throw. It carries the identity and the unknown content of `prior`.
   * A family's preparer is loaded by its first save, since families import the save engine themselves.
   */
  prepare: (member: OneFileMemberToPrepare) => Promise<string>;
  afterLanding?: (root: string, address: OneFileObjectAddress) => Promise<void>;
}

const WRITERS: Record<OneFileWriter, WriterRow> = {
  schema: {
    kind: "schema",
    prepare: async ({ address, data, prior }) => {
      const schema = objectToSave<Schema>(data, address.id);
      return (await import("../formats/entry-types/schema-store.ts")).prepareSchemaBytes(schema, prior);
    },
  },
  "schema-reset-to-bundled": {
    kind: "schema",
    prepare: async ({ root, address: { id }, prior }) => {
      const { activeTemplateBundle, prepareBundledSchemaBytes } =
        await import("../formats/entry-types/schema-store.ts");
      const bundled = await activeTemplateBundle(root, id);
      if (!bundled)
        throw new Error(`this world's game system has no bundled definition of "${id}" to reset to`);
      return prepareBundledSchemaBytes(id, prior, bundled);
    },
  },
  enum_list: {
    kind: "enum_list",
    prepare: async ({ address, data, prior }) => {
      const list = objectToSave<EnumList>(data, address.id);
      return (await import("../formats/pick-list-format.ts")).prepareEnumListBytes(list, prior);
    },
  },
  calendar: {
    kind: "calendar",
    prepare: async ({ address, data, prior }) => {
      const calendar = objectToSave<CalendarDefinition>(data, address.id);
      return (await import("../formats/calendar-format.ts")).prepareCalendarBytes(calendar, prior);
    },
  },
  edge: {
    kind: "edge",
    prepare: async ({ address, data, prior }) => {
      const edge = objectToSave<RelationshipEdgeDraft>(data, address.id);
      return (await import("../formats/relationship-edge-format.ts")).prepareRelationshipEdgeBytes(
        edge,
        prior,
      );
    },
  },
  vocabulary: {
    kind: "vocabulary",
    prepare: async ({ address: { id, scope = "" }, data, prior }) => {
      const { frontmatter, body } = isMapping(data) ? data : {};
      if (!isMapping(frontmatter) || typeof body !== "string") {
        throw new InvalidOneFileMemberError("a vocabulary member carries its frontmatter and body");
      }
      const { prepareVocabularyBytes } = await import("../formats/vocabulary-word-format.ts");
      return prepareVocabularyBytes(scope, id, frontmatter, body, prior);
    },
    afterLanding: async (root, { scope, id }) => invalidateVocabularyIndexCache(root, scope, id),
  },
};

export const ONE_FILE_WRITER_KIND = Object.fromEntries(
  Object.entries(WRITERS).map(([writer, { kind }]) => [writer, kind]),
) as Readonly<Record<OneFileWriter, OneFileObjectKind>>;

export function isOneFileWriter(value: unknown): value is OneFileWriter {
  return typeof value === "string" && Object.hasOwn(WRITERS, value);
}

export async function prepareOneFileMember(
  writer: OneFileWriter,
  member: OneFileMemberToPrepare,
): Promise<string> {
  return WRITERS[writer].prepare(member);
}

/** Runs inside the world's lock, once the files at these world-relative paths are as they were to be, or gone. */
export async function afterOneFileLanding(root: string, relativePaths: readonly string[]): Promise<void> {
  for (const path of relativePaths) {
    const address = oneFileAddressOfPath(path);
    if (address) await WRITERS[address.kind].afterLanding?.(root, address);
  }
}

/** The family's own preparer judges the rest of the object. */
function objectToSave<Payload>(data: unknown, id: string): Payload {
  if (typeof data !== "object" || data === null || Array.isArray(data)) {
    throw new InvalidOneFileMemberError(`'${id}' carries no object to save`);
  }
  const own: unknown = (data as { id?: unknown }).id;
  if (own !== id) {
    throw new InvalidOneFileMemberError(
      `the object's id (${String(own)}) is not the id it is being saved under (${id})`,
    );
  }
  return data as Payload;
}
