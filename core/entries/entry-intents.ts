/** Saves of entries alone, in the words of their callers. Underneath, each is an intent like every other. */
import {
  ABSENT,
  AT_NEXT_OPENING,
  type ByteToken,
  type EntryIntentMember,
  type EntryIntentRequest,
  type EntryIntentResult,
} from "../../common/persistence.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import type { CoreEntryMember } from "../saving/cross-family-types.ts";
import { persistBuiltCrossFamilyIntent, type SaveWords } from "./cross-family/cross-family-landing.ts";
import { EntryMutationPlanError, plannedEntryPath } from "./entry-mutation-plan.ts";
import { changedSinceOpened } from "./prepare-entries.ts";

export const ENTRY_WORDS: SaveWords = {
  what: "entries",
  notBegun:
    "No file was replaced: the save failed while preparing the new bytes, so every entry still holds exactly what it held before.",
  notRecorded:
    "No file was replaced: Tavro could not record what it was about to do, and it will not start a change it could not finish safely.",
  // The message that comes along is dropped: the sentence is built from the path alone, wrapped in
  // a list because the helper takes several.
  changed: (_message, relativePath) => changedSinceOpened([relativePath]),
  taken: (relativePath) =>
    `${relativePath}: something else created this file just before the save could, so saving now would overwrite it. Nothing was written.`,
  interrupted: (replaced) =>
    `${replaced}; nothing was rolled back. Tavro recorded what this save was doing and will finish it ${AT_NEXT_OPENING}.`,
  recordLeft:
    "Your entries were written and verified; only Tavro's own note about the save could not be removed, and it will be cleared when the interrupted save is resolved.",
};

/**
 * Turns the request into members of the "entry" family, leaves the saving to the shared landing,
 * and puts its outcome back into the terms of entries. Members without a token get one from
 * currentToken first.
 */
export async function persistEntryIntent(
  root: string,
  { intent, subsystem, members }: EntryIntentRequest,
  typeToFolder: FolderMap,
): Promise<EntryIntentResult> {
  // Passed on as a function, so current tokens are read when the landing asks for the intent, not
  // before it is called.
  const build = async () => {
    const entries: CoreEntryMember[] = [];
    for (const { expectedByteHash, ...member } of members) {
      // Only a missing token is looked up. ABSENT is the text 'absent', not null, so it is kept as
      // the caller's own claim. The count is that of the whole request: one member without a token
      // among three refuses all three.
      const expected = expectedByteHash ?? (await currentToken(root, member, typeToFolder, members.length));
      entries.push({ family: "entry", ...member, expected });
    }
    return { ok: true, intent: { intent, subsystem, members: entries } } as const;
  };
  try {
    const outcome = await persistBuiltCrossFamilyIntent(root, build, typeToFolder, ENTRY_WORDS);
    if (!outcome.ok) {
      const { status, error } = outcome;
      return { ok: false, status: status === "target-exists" ? "target-conflict" : status, error };
    }
    const { status, notice } = outcome;
    const results = outcome.results.map(({ relativePath, token, identity, created }, index) => {
      // Results carry no type or id, so they are matched to the request by position. They must
      // come in the order of the members, or a path would be reported for the wrong entry.
      const { type, id } = members[index]!;
      return {
        type,
        id,
        relativePath,
        byteHash: token,
        identity: identity ?? { state: "absent" },
        created,
      } as const;
    });
    const touchedPaths = results.map(({ relativePath }) => relativePath);
    return { ok: true, status, results, touchedPaths, ...(notice && { notice }) };
  } catch (error) {
    // Only a plan that cannot be saved becomes an answer; a failing disk, for one, still reaches
    // the caller as an exception.
    if (!(error instanceof EntryMutationPlanError)) throw error;
    return { ok: false, status: "invalid-intent", error: error.message };
  }
}

/**
 * The token of what is there now, for an old single save that brought none: it overwrites blindly. An intent of
 * several entries may not, since it would be all-or-nothing about bytes that nobody compared.
 */
async function currentToken(
  root: string,
  { type, id }: Pick<EntryIntentMember, "type" | "id">,
  typeToFolder: FolderMap,
  memberCount: number,
): Promise<ByteToken> {
  if (memberCount > 1) {
    throw new EntryMutationPlanError(
      `Nothing was saved: Tavro does not know which version of '${type}/${id}' was changed. Read the world again, then make your change once more.`,
    );
  }
  // A type or id that gives no usable path throws a plan error here, before the disk is touched.
  const text = await readEntryFile(root, plannedEntryPath(type, id, typeToFolder));
  // Null means that there is no file, so the save expects none. An empty text is not null and gets
  // a hash like any other.
  return text === null ? ABSENT : entryByteHash(text);
}
