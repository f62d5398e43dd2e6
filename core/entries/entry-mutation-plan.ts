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
import type { EntryMutation, EntryMutationPlan } from "../disk/persistence-types.ts";

export type EntryMutationPlanErrorKind =
  | "empty-intent"
  | "no-intent"
  | "invalid-target"
  | "duplicate-target"
  | "invalid-cause"
  | "invalid-restore"
  | "invalid-expected-bytes"
  | "unknown-type";

/** The intent cannot be planned; nothing was read for writing. */
export class EntryMutationPlanError extends Error {
  override name = "EntryMutationPlanError";
  readonly kind: EntryMutationPlanErrorKind;

  constructor(kind: EntryMutationPlanErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

export interface EntryMutationRequest {
  intent: string;
  subsystem: string;
  mutations: Omit<EntryMutation, "relativePath">[];
}

export function planEntryMutations(
  request: EntryMutationRequest,
  typeToFolder: FolderMap,
): EntryMutationPlan {
  const { intent, subsystem, mutations } = request;
  if (mutations.length === 0) {
    throw new EntryMutationPlanError("empty-intent", "a mutation plan needs at least one Entry mutation");
  }
  if (intent.trim() === "") {
    throw new EntryMutationPlanError("no-intent", "every plan states the user intent it serves");
  }
  const targets = new Set<string>();
  const planned = mutations.map((mutation, index): EntryMutation => {
    const { type, id } = mutation;
    if (!isFilledText(type)) {
      throw new EntryMutationPlanError("invalid-target", `mutation ${index}: an Entry mutation needs a type`);
    }
    if (!isFilledText(id)) {
      throw new EntryMutationPlanError("invalid-target", `mutation ${index}: an Entry mutation needs an id`);
    }
    const key = `${type}/${id}`;
    if (targets.has(key)) {
      throw new EntryMutationPlanError(
        "duplicate-target",
        `'${key}' appears twice in one intent; coalesce it to a single final after-state`,
      );
    }
    targets.add(key);
    // Written all the same, the entry could not be read again.
    const badName = longNameProblem(mutation.frontmatter);
    if (badName)
      throw new EntryMutationPlanError("invalid-target", `'${key}': ${badName}. Nothing was saved.`);
    const badCause = causeProblem(mutations, index);
    if (badCause) throw new EntryMutationPlanError("invalid-cause", `'${key}' ${badCause}`);
    const badRestore = restoreProblem(mutation);
    if (badRestore) throw new EntryMutationPlanError("invalid-restore", `'${key}': ${badRestore}`);
    if (mutation.expectedByteHash !== ABSENT && !isContentToken(mutation.expectedByteHash)) {
      throw new EntryMutationPlanError(
        "invalid-expected-bytes",
        `'${key}': expectedByteHash must be sha256 hex or the literal 'absent'`,
      );
    }
    return { ...mutation, relativePath: plannedEntryPath(type, id, typeToFolder) };
  });
  return { intent, subsystem, mutations: planned };
}

export function plannedEntryPath(type: string, id: string, typeToFolder: FolderMap): string {
  let relativePath: string;
  try {
    relativePath = buildRelativePath(type, id, typeToFolder);
  } catch (error) {
    const kind = Object.hasOwn(typeToFolder, type) ? "invalid-target" : "unknown-type";
    throw new EntryMutationPlanError(kind, (error as Error).message);
  }
  if (isWhereEntriesAreRead(relativePath)) return relativePath;
  throw new EntryMutationPlanError(
    "invalid-target",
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
  mutation: Pick<EntryMutation, "frontmatter" | "body">,
  identityFields: ObjectIdentityFields,
  current: string | null,
): { frontmatter: Record<string, unknown>; bytes: string } {
  const { [OBJECT_UID_FIELD]: _incoming, ...content } = mutation.frontmatter;
  const frontmatter = { ...content, ...identityFields };
  const written = serializeMarkdown(frontmatter, mutation.body);
  return { frontmatter, bytes: current === null ? written : keepComments(current, written) };
}

function causeProblem(mutations: EntryMutationRequest["mutations"], index: number): string | null {
  const { derivation, causedByIndex } = mutations[index]!;
  if (derivation === "authored") {
    return causedByIndex === undefined ? null : "is authored, so it has no causing operation";
  }
  if (causedByIndex === undefined)
    return "is generated, so it must name the authored mutation that caused it";
  if (causedByIndex >= index)
    return `names a cause at index ${causedByIndex}, which is not EARLIER in the set`;
  if (mutations[causedByIndex]?.derivation !== "authored")
    return "names a cause that is not an authored operation";
  return null;
}

function restoreProblem(mutation: EntryMutationRequest["mutations"][number]): string | null {
  const { restoreBytes, producedBy, derivation, expectedByteHash } = mutation;
  if (restoreBytes === undefined) {
    return producedBy === "historical" ? "only a historical restore carries historical content" : null;
  }
  const isSound =
    typeof restoreBytes === "string" &&
    derivation === "authored" &&
    expectedByteHash !== ABSENT &&
    producedBy === "historical";
  if (isSound) return null;
  return "a historical restore is an authored update of a live Entry whose content is the restored version";
}
