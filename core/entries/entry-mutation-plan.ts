/*
 * From what a caller asked to what each entry's file will hold. All of it is pure: the ordinary engine and the one
 * that records a world's history both plan and serialise here, so they write the same bytes for the same intent.
 */
import { ABSENT } from "../../common/persistence.ts";
import { longNameProblem } from "../../common/markdown-text.ts";
import { isFilledText } from "../../common/unknown-values.ts";
import { OBJECT_UID_FIELD, type ObjectIdentityFields } from "../disk/object-uid.ts";
import { isContentToken } from "../disk/byte-token.ts";
import {
  buildRelativePath,
  type FolderMap,
  serializeMarkdown,
  splitRelativePath,
} from "../formats/entry-file-format.ts";
import { keepComments } from "../formats/commented-front-matter.ts";
import { IGNORED_DIRECTORY_NAMES } from "../disk/markdown-files.ts";
import type { CoreEntryMember } from "../saving/cross-family-types.ts";

/** The entries cannot be saved as asked; nothing was read for writing. */
export class EntryMutationPlanError extends Error {
  override name = "EntryMutationPlanError";
}

export interface EntryMutation extends CoreEntryMember {
  relativePath: string;
}

export function planEntryMutations(
  members: readonly CoreEntryMember[],
  typeToFolder: FolderMap,
): EntryMutation[] {
  const targets = new Set<string>();
  return members.map((member, index): EntryMutation => {
    const { type, id, frontmatter, expected } = member;
    if (!isFilledText(type))
      throw new EntryMutationPlanError(`mutation ${index}: an Entry mutation needs a type`);
    if (!isFilledText(id))
      throw new EntryMutationPlanError(`mutation ${index}: an Entry mutation needs an id`);
    const key = `${type}/${id}`;
    if (targets.has(key)) {
      throw new EntryMutationPlanError(
        `'${key}' appears twice in one intent; coalesce it to a single final after-state`,
      );
    }
    targets.add(key);
    // Written all the same, the entry could not be read again.
    const badName = longNameProblem(frontmatter);
    if (badName) throw new EntryMutationPlanError(`'${key}': ${badName}. Nothing was saved.`);
    if (expected !== ABSENT && !isContentToken(expected)) {
      throw new EntryMutationPlanError(
        `'${key}': expectedByteHash must be sha256 hex or the literal 'absent'`,
      );
    }
    return { ...member, relativePath: plannedEntryPath(type, id, typeToFolder) };
  });
}

export function plannedEntryPath(type: string, id: string, typeToFolder: FolderMap): string {
  let relativePath: string;
  try {
    relativePath = buildRelativePath(type, id, typeToFolder);
  } catch (error) {
    throw new EntryMutationPlanError((error as Error).message);
  }
  if (isWhereEntriesAreRead(relativePath)) return relativePath;
  throw new EntryMutationPlanError(
    `'${type}/${id}' would be stored as "${relativePath}", where Tavro looks for no entries; its entry type needs a plain folder name`,
  );
}

/** An entry type may name any folder, but an entry saved where none is looked for would seem lost. */
function isWhereEntriesAreRead(relativePath: string): boolean {
  // A way out of the world is refused by whoever touches the disk.
  if (/^\/|(?:^|[/\\])\.\.(?:[/\\]|$)/.test(relativePath)) return true;
  const place = splitRelativePath(relativePath);
  if (!place || IGNORED_DIRECTORY_NAMES.has(place.folder)) return false;
  return !place.folder.startsWith(".") && !place.id.startsWith(".");
}

/**
 * The exact text an entry's file will hold. The identity is what the disk decided; one that came with the request
 * may belong to the entry it was copied from, so it is dropped. `current` is the text that the entry has now, or null:
 * the comments that a person wrote into its front matter stay.
 */
export function finaliseBytes(
  mutation: Pick<CoreEntryMember, "frontmatter" | "body">,
  identityFields: ObjectIdentityFields,
  current: string | null,
): { frontmatter: Record<string, unknown>; bytes: string } {
  const { [OBJECT_UID_FIELD]: _incoming, ...content } = mutation.frontmatter;
  const frontmatter = { ...content, ...identityFields };
  const written = serializeMarkdown(frontmatter, mutation.body);
  return { frontmatter, bytes: current === null ? written : keepComments(current, written) };
}
