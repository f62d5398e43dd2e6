/** What a new file name changes in the world: computed from what is loaded, without changing anything. */
import type { RelationshipEdge } from "../../../common/relationships.ts";
import { retargetFields, retargetReferences } from "../../../common/entry-references.ts";
import { following, type ReferenceCount, type RenameContext } from "../../../common/renames/references.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";

/**
 * The renamed entry is in `renamed` and not among `edits`. `edgeEdits` and `entryTypeEdits` stay
 * empty when an entry of another type has the same file name, and also when `toId` equals
 * `fromId`.
 */
export interface EntryRenamePlan {
  type: string;
  fromId: string;
  toId: string;
  /** The entry under its new id and path, with its links to itself rewritten. */
  renamed: LoadedEntry;
  selfLinks: number;
  edits: { before: LoadedEntry; after: LoadedEntry; links: number }[];
  edgeEdits: { before: RelationshipEdge; after: RelationshipEdge }[];
  entryTypeEdits: { before: Schema; after: Schema; /** How many of its fields change. */ fields: number }[];
  leftAlone: LeftAloneItem[];
  /** The other entries that have the old file name. */
  clashes: { type: string; name: string }[];
}

/** References that stay as they are: they could mean another entry of that file name, or their file is damaged. */
export interface LeftAloneItem {
  kind: "entry" | "relationship" | "entry-type";
  type: string;
  id: string;
  name: string;
  links: number;
}

/**
 * Entries go through `entryRewriter`, which counts separately what follows the name and what
 * stays. Relationships and entry types are matched by the bare id alone, so one clash moves all
 * their matches to `leftAlone`.
 */
export function planEntryRename(
  entry: LoadedEntry,
  toId: string,
  entries: readonly LoadedEntry[],
  schemas: readonly Schema[],
  edges: readonly RelationshipEdge[],
): EntryRenamePlan {
  const { type } = entry;
  const fromId = entry.entry.id;
  const clashing = entries.filter((row) => row.entry.id === fromId && row.type !== type);
  const rename: RenameContext = {
    fromId,
    toId,
    renamedType: type,
    clashTypes: clashing.map((row) => row.type),
  };
  const rewrite = entryRewriter(schemas, rename);
  const leftAlone: LeftAloneItem[] = [];
  // Zero counts are dropped here, so callers can pass on what the rewriter counted without testing
  // it first.
  const noteLeftAlone = ({ type: ofType, entry: { id, name } }: LoadedEntry, links: number) => {
    if (links > 0) leftAlone.push({ kind: "entry", type: ofType, id, name: name || id, links });
  };

  const own = rewrite(entry);
  noteLeftAlone(entry, own.leftAlone);
  // Keeps the slash: "people/odo.md" gives "people/", and with `toId` "odin" the path becomes
  // "people/odin.md". Without a slash, -1 + 1 makes the folder empty.
  const folder = entry.relativePath.slice(0, entry.relativePath.lastIndexOf("/") + 1);
  const renamed: LoadedEntry = {
    ...own.row,
    relativePath: `${folder}${toId}.md`,
    entry: { ...own.row.entry, id: toId },
  };

  const edits: EntryRenamePlan["edits"] = [];
  for (const before of entries) {
    // The entry was rewritten above. Type and id are both compared, because an entry of another
    // type with the same id must still be searched for links.
    if (before.type === type && before.entry.id === fromId) continue;
    const { row: after, rewritten: links, leftAlone: left } = rewrite(before);
    // A file that cannot be read cannot be written either, and must not hold up all the others.
    const isReadable = before.parseErrors.length === 0;
    if (isReadable && after !== before) edits.push({ before, after, links });
    // For an unreadable file, the links that would have followed count as left alone too: 2 that
    // would follow and 1 that would not are listed as 3.
    noteLeftAlone(before, isReadable ? left : left + links);
  }

  const isClash = clashing.length > 0;
  // A file that another program renamed may get back the name by which the entry is known.
  const isKnownByIt = toId === fromId;
  const edgeEdits: EntryRenamePlan["edgeEdits"] = [];
  for (const before of isKnownByIt ? [] : edges) {
    const { id, type: ofType, from_entry_id: from, to_entry_id: to } = before;
    // A relationship of the entry with itself counts as 2 links, and `follow` then changes both of
    // its ends.
    const links = [from, to].filter((end) => end === fromId).length;
    if (links === 0) continue;
    if (isClash) {
      leftAlone.push({ kind: "relationship", type: ofType, id, name: `${from} → ${to}`, links });
      continue;
    }
    const follow = (end: string) => (end === fromId ? toId : end);
    edgeEdits.push({ before, after: { ...before, from_entry_id: follow(from), to_entry_id: follow(to) } });
  }

  const entryTypeEdits: EntryRenamePlan["entryTypeEdits"] = [];
  for (const before of isKnownByIt ? [] : schemas) {
    const { fields, changed } = withAllowedEntry(before.fields, fromId, toId);
    if (changed === 0) continue;
    const { id, name } = before;
    if (isClash) leftAlone.push({ kind: "entry-type", type: id, id, name, links: changed });
    else entryTypeEdits.push({ before, after: { ...before, fields }, fields: changed });
  }

  const order = new Intl.Collator();
  return {
    type,
    fromId,
    toId,
    renamed,
    selfLinks: own.rewritten,
    edits: edits.toSorted((one, other) => order.compare(nameOf(one.before), nameOf(other.before))),
    edgeEdits,
    entryTypeEdits,
    leftAlone: leftAlone.toSorted((one, other) => order.compare(one.name, other.name)),
    clashes: clashing.map((row) => ({ type: row.type, name: nameOf(row) })),
  };
}

const nameOf = ({ entry: { id, name } }: LoadedEntry): string => name || id;

type RewrittenEntry = ReferenceCount & { row: LoadedEntry };

/** Rewrites entries and unsaved drafts of them alike. */
export function entryRewriter(
  schemas: readonly Schema[],
  rename: RenameContext,
): (row: LoadedEntry) => RewrittenEntry {
  // Fields are found by entry type and then by field id. A type without a schema yields undefined,
  // which is passed on as it is.
  const fieldsByType = new Map(
    schemas.map(({ id, fields }) => [id, new Map(fields.map((field) => [field.id, field]))]),
  );
  return (row) => {
    const count: ReferenceCount = { rewritten: 0, leftAlone: 0 };
    // Nothing in this function adds to `count` itself; it is handed to `following`. It must
    // therefore be spread into the result only after both retarget calls have run.
    const retargeting = following(rename, count);
    const entry = retargetFields(row.entry, fieldsByType.get(row.type), retargeting);
    const body = retargetReferences(row.body, null, retargeting);
    // Unchanged rows come back as the same object. Callers rely on that identity, not on the
    // counts, to decide whether an entry needs to be written.
    const isSame = entry === row.entry && body === row.body;
    return { ...count, row: isSame ? row : { ...row, entry, body } };
  };
}

/**
 * Calls itself for the columns of a data table. The array returned is new even when nothing
 * matched, so callers have to look at `changed`.
 */
function withAllowedEntry(
  fields: readonly SchemaFieldDef[],
  fromId: string,
  toId: string,
): { fields: SchemaFieldDef[]; changed: number } {
  let changed = 0;
  const after = fields.map((field): SchemaFieldDef => {
    if (field.type === "data_table") {
      const columns = withAllowedEntry(field.columns, fromId, toId);
      // Adds the columns that changed and not the table: a table with two matching link columns
      // counts as 2.
      changed += columns.changed;
      return columns.changed > 0 ? { ...field, columns: columns.fields } : field;
    }
    if (field.type !== "link" && field.type !== "link_list") return field;
    if (!field.allowed_entries?.includes(fromId)) return field;
    changed += 1;
    // Order is kept: with "odo" renamed to "odin", ["odo", "mill"] becomes ["odin", "mill"]. The
    // field counts once, however many of its ids match.
    const allowed = field.allowed_entries.map((id) => (id === fromId ? toId : id));
    return { ...field, allowed_entries: allowed };
  });
  return { fields: after, changed };
}
