/*
 * Saving entries: reads an intent from an untrusted request, plans it, sends it down the road the world's history
 * allows, and answers in words the interface can act on.
 *
 * Operations whose names end in `Locked` are for a caller inside the world's transaction. The others take it
 * themselves, through the dispatcher, and would wait for themselves forever inside one.
 */
import {
  ABSENT,
  type ByteToken,
  type EntryIntentMember,
  type EntryIntentRequest,
  type EntryIntentResult,
  UNREAD,
} from "../../common/persistence.ts";
import { hasText, isMapping } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { EntryMutationPlanError, plannedEntryPath, planEntryMutations } from "./entry-mutation-plan.ts";
import { persistEntryMutationLocked } from "./ordinary-entry-save.ts";
import { dispatchEntryIntent } from "../saving/persistence-dispatcher.ts";
import type {
  DescribablePersistenceResult,
  EntryMutationPlan,
  EntryPersistenceOutcome,
} from "../disk/persistence-types.ts";
import { readEntryFile } from "../disk/world-file-access.ts";

/** The plan comes back with the outcome, so that a caller who compares or records it need not plan again. */
export interface PlannedEntrySave {
  plan: EntryMutationPlan;
  outcome: EntryPersistenceOutcome;
}

export async function persistEntryIntent(
  root: string,
  request: EntryIntentRequest,
  typeToFolder: FolderMap,
): Promise<EntryIntentResult> {
  let outcome: EntryPersistenceOutcome;
  try {
    ({ outcome } = await planAndPersistEntryIntent(root, request, typeToFolder));
  } catch (error) {
    if (!(error instanceof EntryMutationPlanError)) throw error;
    return { ok: false, status: "invalid-intent", error: error.message };
  }
  if (outcome.status === "saved" || outcome.status === "saved-cleanup-pending") {
    return {
      ok: true,
      status: outcome.status,
      results: outcome.results.map((result) => ({ ...result })),
      touchedPaths: [...outcome.touchedPaths],
      ...(outcome.notice && { notice: outcome.notice }),
    };
  }
  return { ok: false, status: outcome.status, error: describePersistenceFailure(outcome) };
}

/** Throws `EntryMutationPlanError` before anything is prepared or written. */
export function planAndPersistEntryIntent(
  root: string,
  request: EntryIntentRequest,
  typeToFolder: FolderMap,
): Promise<PlannedEntrySave> {
  return dispatchEntryIntent(root, request, typeToFolder, {
    planLocked: () => planEntryIntentLocked(root, request, typeToFolder),
    ordinaryLocked: (plan) => persistEntryMutationLocked(root, plan),
  });
}

export async function planEntryIntentLocked(
  root: string,
  request: EntryIntentRequest,
  typeToFolder: FolderMap,
): Promise<EntryMutationPlan> {
  const { intent, subsystem, members } = request;
  const mutations = [];
  for (const member of members) {
    const expectedByteHash =
      member.expectedByteHash ?? (await currentToken(root, member, typeToFolder, members.length));
    mutations.push({ ...member, expectedByteHash });
  }
  return planEntryMutations({ intent, subsystem, mutations }, typeToFolder);
}

/**
 * The token of what is there now, for an old single save that brought none: it overwrites blindly. An intent of
 * several entries may not, since it would be all-or-nothing about bytes that nobody compared.
 */
export async function currentToken(
  root: string,
  member: Pick<EntryIntentMember, "type" | "id">,
  typeToFolder: FolderMap,
  memberCount: number,
): Promise<ByteToken> {
  if (memberCount > 1) {
    throw new EntryMutationPlanError(
      "invalid-expected-bytes",
      `Nothing was saved: Tavro does not know which version of '${member.type}/${member.id}' was changed. Read the world again, then make your change once more.`,
    );
  }
  const text = await readEntryFile(root, plannedEntryPath(member.type, member.id, typeToFolder));
  return text === null ? ABSENT : entryByteHash(text);
}

// ---- The request -------------------------------------------------------------------------------------------

/**
 * Checks shape only; planning owns the meaning. Members keep the known fields alone, so nothing that only the core
 * may ask for (the bytes of an earlier version) can arrive this way.
 */
export function readEntryIntentRequest(raw: unknown): EntryIntentRequest | { error: string } {
  if (!isMapping(raw)) return { error: "no intent was described" };
  const { intent, subsystem, members } = raw;
  if (!hasText(intent)) return { error: "every intent states the user action it serves" };
  if (!hasText(subsystem)) return { error: "every intent names the subsystem acting" };
  if (!Array.isArray(members) || members.length === 0)
    return { error: "an intent carries at least one Entry" };

  const read: EntryIntentMember[] = [];
  for (const [index, member] of (members as unknown[]).entries()) {
    const answer = readMember(member);
    if (typeof answer === "string") return { error: `member ${index} ${answer}` };
    read.push(answer);
  }
  return { intent, subsystem, members: read };
}

function readMember(raw: unknown): EntryIntentMember | string {
  if (!isMapping(raw)) return "is not an Entry";
  const { type, id, frontmatter, body, expectedByteHash, derivation, causedByIndex } = raw;
  if (typeof type !== "string" || typeof id !== "string") return "names no type and id";
  if (!isMapping(frontmatter) || Array.isArray(frontmatter)) return "carries no frontmatter";
  if (typeof body !== "string") return "carries no body";
  if (expectedByteHash !== undefined && typeof expectedByteHash !== "string") {
    return "carries an invalid expected-bytes token";
  }
  if (derivation !== "authored" && derivation !== "generated") return "states no derivation";
  if (causedByIndex !== undefined && !Number.isInteger(causedByIndex)) return "names an invalid cause";
  return {
    type,
    id,
    frontmatter,
    body,
    derivation,
    ...(expectedByteHash === undefined ? {} : { expectedByteHash }),
    ...(causedByIndex === undefined ? {} : { causedByIndex: causedByIndex as number }),
  };
}

// ---- The answer --------------------------------------------------------------------------------------------

/** One sentence for the user; empty for a save that succeeded. Callers branch on the status, never on this. */
export function describePersistenceFailure(result: DescribablePersistenceResult): string {
  switch (result.status) {
    case "editor-stale": {
      const unread = result.stale.filter(({ expected }) => expected === UNREAD);
      if (unread.length > 0) {
        const names = unread.map(({ relativePath }) => relativePath).join(", ");
        return `Tavro could not read ${names} before, so nothing was written over what it says. Read the world again, then make your change once more.`;
      }
      const paths = result.stale.map(({ relativePath }) => relativePath).join(", ");
      // A save through the history does not always know which of its files it was.
      const where = paths && ` (${paths})`;
      return `This entry changed on disk since you opened it${where}. Your edit has not been lost. Reload to see the current version, then reapply it.`;
    }
    case "target-conflict":
    case "invalid-intent":
    case "write-failed":
    case "recovery-pending":
    case "lineage-active-fenced":
    case "lineage-refused":
    case "unreadable-target":
    case "interrupted-recoverable":
      return result.detail;
    case "saved":
    case "saved-cleanup-pending":
      return "";
    case "unchanged":
    case "target-exists":
    case "unpreparable":
    case "identity-changed":
    case "system-writer-fenced":
    case "identity-occupied":
    case "trash-damaged":
    case "type-missing":
      return `the save did not complete (${result.status})`;
    default:
      return result satisfies never;
  }
}
