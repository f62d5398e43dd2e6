// The ordinary save of objects that are stored one to a file. One user action is one intent: every target is read and
// compared before anything is prepared, everything is prepared before anything is written, and all of it lands or
// none does.
//
// Operations whose names end in `Locked` are for a caller inside the world's transaction; the others enter it through
// the dispatcher.

import { readdir } from "node:fs/promises";
import path from "node:path";
import type {
  OneFileIntentMember,
  OneFileIntentOutcome,
  OneFileIntentRequest,
  OneFileIntentResult,
  OneFileListing,
  OneFileObjectAddress,
  OneFileObjectKind,
} from "../../common/one-file.ts";
import { ABSENT, AT_NEXT_OPENING, UNREAD } from "../../common/persistence.ts";
import type {
  ByteToken,
  IntentDerivation,
  IntentOrigin,
  PersistenceStatus,
  ProducedBy,
} from "../../common/persistence.ts";
import { hasText, isMapping, messageOf, shown } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { commitPreparedWrites } from "../disk/landing.ts";
import { dispatchOneFileIntent } from "./persistence-dispatcher.ts";
import type { LandingOutcome } from "../disk/persistence-types.ts";
import { unfinishedLandingProblem } from "../disk/recovery-records.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { ordinaryPersistenceAllowed } from "../disk/lineage-fence.ts";
import { isSystemWriterId, systemWriteAllowed } from "../disk/system-writers.ts";
import { existingRecordIdentity, OBJECT_UID_FIELD } from "../disk/object-uid.ts";
import { giveUsualNames } from "./usual-file-names.ts";
import { isOneFileObjectKind, oneFileObjectPath } from "../formats/one-file-address.ts";
import {
  afterOneFileLanding,
  InvalidOneFileMemberError,
  isOneFileWriter,
  ONE_FILE_WRITER_KIND,
  prepareOneFileMember,
} from "./one-file-writers.ts";
import { readPriorBytes } from "../disk/prior-bytes.ts";
import { NOTHING_REPLACED, refusalOfLanding, type RefusalWords, savedStatusOf } from "./landing-answer.ts";
import { causeOfRefusal, withRefusalCause } from "./refusal-cause.ts";

export interface PreparedOneFileMember {
  address: OneFileObjectAddress;
  relativePath: string;
  candidateBytes: string;
  candidateByteHash: ByteToken;
  /** What was found on disk, so the landing can prove it is still there. */
  expectedCurrentByteHash: ByteToken;
  operation: "create" | "update";
  derivation: IntentDerivation;
  causedByIndex?: number;
  producedBy?: ProducedBy;
}

export interface OneFileMutationPlan {
  intent: string;
  subsystem: string;
  origin: IntentOrigin;
  members: PreparedOneFileMember[];
}

export interface PlannedOneFileSave {
  /** Null for a save refused before all its members were prepared, and for one that the history recorded. */
  plan: OneFileMutationPlan | null;
  outcome: OneFileIntentOutcome;
}

type Refusal = Extract<OneFileIntentOutcome, { ok: false }>;

/** Thrown to family writers whose callers expect a throw. */
export class OneFileIntentRefused extends Error {
  override name = "OneFileIntentRefused";
  readonly status: PersistenceStatus;

  constructor(status: PersistenceStatus, message: string) {
    super(message);
    this.status = status;
  }
}

export function refusalCause(outcome: OneFileIntentOutcome): unknown {
  return causeOfRefusal(outcome);
}

function refuse(status: PersistenceStatus, error: string, member?: number, cause?: unknown): Refusal {
  return withRefusalCause({ ok: false, status, error, ...(member !== undefined && { member }) }, cause);
}

// ---- Saving ------------------------------------------------------------------------------------------------

export async function planAndPersistOneFileIntent(
  root: string,
  request: OneFileIntentRequest,
): Promise<PlannedOneFileSave> {
  const problem = oneFileIntentProblems(request);
  if (problem) return { plan: null, outcome: refuse("invalid-intent", problem.error, problem.member) };
  return dispatchOneFileIntent(root, request, () => planAndPersistOneFileIntentLocked(root, request));
}

export async function persistOneFileIntent(
  root: string,
  request: OneFileIntentRequest,
): Promise<OneFileIntentOutcome> {
  return (await planAndPersistOneFileIntent(root, request)).outcome;
}

/** Throws the family's own error where that is what refused the save. */
export async function saveOneFileObjects(
  root: string,
  request: OneFileIntentRequest,
): Promise<OneFileIntentResult[]> {
  const outcome = await persistOneFileIntent(root, request);
  if (outcome.ok) return outcome.results;
  throw refusalCause(outcome) ?? new OneFileIntentRefused(outcome.status, outcome.error);
}

/** One object as a person saved it. Without `expected` the save does not notice that the file changed since it was read. */
export async function saveOneFileObject(
  root: string,
  save: Pick<OneFileIntentRequest, "intent" | "subsystem"> &
    Pick<OneFileIntentMember, "writer" | "address" | "data"> & { expected: ByteToken | undefined },
): Promise<void> {
  const { intent, subsystem, expected, ...object } = save;
  const member = { ...object, ...(expected !== undefined && { expected }), derivation: "authored" } as const;
  await saveOneFileObjects(root, { intent, subsystem, members: [member] });
}

export async function planAndPersistOneFileIntentLocked(
  root: string,
  request: OneFileIntentRequest,
): Promise<PlannedOneFileSave> {
  const refusal = await refusalBeforeReading(root, request.origin);
  if (refusal) return { plan: null, outcome: refusal };

  const planned = await planOneFileMembersLocked(root, request);
  if (!planned.ok) return { plan: null, outcome: planned };

  const { members } = planned;
  const plan: OneFileMutationPlan = {
    intent: request.intent,
    subsystem: request.subsystem,
    origin: request.origin ?? { kind: "user" },
    members,
  };
  const landing = await commitPreparedWrites(
    root,
    members.map((member) => ({
      relativePath: member.relativePath,
      currentByteHash: member.expectedCurrentByteHash,
      proposedBytes: member.candidateBytes,
      proposedByteHash: member.candidateByteHash,
    })),
  );
  if (landing.outcome === "landed") await afterOneFileLanding(root, request.members);
  return { plan, outcome: outcomeOfLanding(landing, members) };
}

async function refusalBeforeReading(root: string, origin: IntentOrigin | undefined): Promise<Refusal | null> {
  if (origin?.kind === "system" && isSystemWriterId(origin.writer)) {
    const permission = await systemWriteAllowed(root, origin.writer);
    if (!permission.allowed) return refuse("system-writer-fenced", permission.reason);
  }
  const permission = await ordinaryPersistenceAllowed(root);
  if (!permission.allowed) return refuse(permission.status, permission.message);

  const problem = await unfinishedLandingProblem(root);
  return problem === null ? null : refuse("recovery-pending", problem);
}

const REFUSAL_WORDS: RefusalWords = {
  notBegun: NOTHING_REPLACED,
  changed: (message) => `${message}. Nothing was written.`,
  taken: (relativePath) =>
    `${relativePath} was created by something else just before this save could publish it. Nothing was written.`,
  interrupted: (replaced) =>
    `${replaced}; Tavro recorded what this save was doing and will finish it ${AT_NEXT_OPENING}.`,
};
const RECORD_LEFT =
  "Every object was written and verified; only Tavro's own note about the save could not be removed.";

function outcomeOfLanding(landing: LandingOutcome, members: PreparedOneFileMember[]): OneFileIntentOutcome {
  if (landing.outcome !== "landed") {
    return { ok: false, ...refusalOfLanding(landing, members.length, REFUSAL_WORDS) };
  }
  const results = members.map(({ address, relativePath, candidateByteHash, operation }) => ({
    kind: address.kind,
    ...(address.scope !== undefined && { scope: address.scope }),
    id: address.id,
    relativePath,
    token: candidateByteHash,
    created: operation === "create",
  }));
  return { ok: true, ...savedStatusOf(landing, RECORD_LEFT), results };
}

// ---- Planning ----------------------------------------------------------------------------------------------

/**
 * Reads, compares and prepares every member; writes nothing. The caller holds the world's lock and has found no
 * unfinished landing.
 */
export async function planOneFileMembersLocked(
  root: string,
  request: Pick<OneFileIntentRequest, "members">,
): Promise<{ ok: true; members: PreparedOneFileMember[] } | Refusal> {
  const targets: CurrentTarget[] = [];
  for (const [index, member] of request.members.entries()) {
    const target = await readTarget(root, member, index);
    if ("ok" in target) return target;
    targets.push(target);
  }

  const members: PreparedOneFileMember[] = [];
  for (const [index, member] of request.members.entries()) {
    const prepared = await prepareMember(root, member, targets[index] as CurrentTarget, index);
    if ("ok" in prepared) return prepared;
    members.push(prepared);
  }
  return { ok: true, members };
}

interface CurrentTarget {
  relativePath: string;
  text: string | null;
  token: ByteToken;
}

async function readTarget(
  root: string,
  member: OneFileIntentMember,
  index: number,
): Promise<CurrentTarget | Refusal> {
  const relativePath = oneFileObjectPath(member.address);
  let text: string | null;
  try {
    text = await readPriorBytes(path.join(root, relativePath));
  } catch (error) {
    return refuse(
      "unreadable-target",
      `Tavro could not read ${relativePath} (${messageOf(error)}), so it cannot prove what this save would overwrite. Nothing was written.`,
      index,
      error,
    );
  }
  const token = text === null ? ABSENT : entryByteHash(text);
  const expected = member.expected ?? token;
  if (expected === token) return { relativePath, text, token };
  if (expected === ABSENT) {
    return refuse(
      "target-exists",
      `${relativePath} already exists, so this cannot be created there without overwriting another object. Nothing was written.`,
      index,
    );
  }
  const why =
    text === null
      ? "was deleted after this edit was prepared, so saving now would resurrect it. Nothing was written. Reload to see the current state."
      : "changed on disk since this edit was based on it. Nothing was written. Reload to see the current version, then reapply the change.";
  return refuse("editor-stale", `${relativePath} ${why}`, index);
}

async function prepareMember(
  root: string,
  member: OneFileIntentMember,
  target: CurrentTarget,
  index: number,
): Promise<PreparedOneFileMember | Refusal> {
  const { writer, address, data, derivation, causedByIndex, producedBy } = member;
  const { relativePath, text, token } = target;
  let candidateBytes: string;
  try {
    candidateBytes = await prepareOneFileMember(writer, { root, address, data, prior: text });
  } catch (error) {
    const status = error instanceof InvalidOneFileMemberError ? "invalid-intent" : "unpreparable";
    const problem = messageOf(error).replace(/\. Nothing was saved\.$/, "");
    return refuse(status, `${relativePath}: ${problem}. Nothing was written.`, index, error);
  }
  // References to the object would otherwise point at something else.
  const identityOf = (bytes: string): string => JSON.stringify(identityInBytes(address.kind, bytes) ?? null);
  if (text !== null && identityOf(text) !== identityOf(candidateBytes)) {
    return refuse(
      "identity-changed",
      `${relativePath}: this save would change the object's identity. Nothing was written.`,
      index,
    );
  }
  return {
    address,
    relativePath,
    candidateBytes,
    candidateByteHash: entryByteHash(candidateBytes),
    expectedCurrentByteHash: token,
    operation: text === null ? "create" : "update",
    derivation,
    ...(causedByIndex !== undefined && { causedByIndex }),
    ...(producedBy !== undefined && { producedBy }),
  };
}

/** The identity an object's text carries; undefined for a legacy object without one. */
export function identityInBytes(kind: OneFileObjectKind, bytes: string): unknown {
  if (kind === "vocabulary") return parseMarkdownUncached(bytes).data[OBJECT_UID_FIELD];
  const identity = existingRecordIdentity(bytes);
  return identity.present ? identity.value : undefined;
}

// ---- Requests ----------------------------------------------------------------------------------------------

/** What is wrong with an intent as such, before anything is read. Null when it can be planned. */
export function oneFileIntentProblems(
  request: OneFileIntentRequest,
): { error: string; member?: number } | null {
  const { intent, subsystem, origin, members } = request;
  if (!hasText(intent)) return { error: "every intent states the user action it serves" };
  if (!hasText(subsystem)) return { error: "every intent names the subsystem acting" };
  if (!Array.isArray(members) || members.length === 0)
    return { error: "an intent carries at least one object" };
  const isSystem = origin?.kind === "system";
  if (isSystem && !isSystemWriterId(origin.writer)) {
    return { error: `'${origin.writer}' is not a system writer with a policy` };
  }

  const named = new Set<string>();
  for (const [index, member] of members.entries()) {
    const problem =
      targetProblem(member, named) ??
      tokenProblem(member, members.length) ??
      causeProblem(members, index, isSystem);
    if (problem) return { error: `member ${index}: ${problem}`, member: index };
  }

  if (!isSystem && !members.some((member) => member.derivation === "authored")) {
    return { error: "a user intent has at least one authored member" };
  }
  if (isSystem && !members.every((member) => member.derivation === "automatic-system")) {
    return { error: "a system writer's intent is made only of automatic-system members" };
  }
  return null;
}

function targetProblem({ writer, address }: OneFileIntentMember, named: Set<string>): string | null {
  if (!isOneFileWriter(writer)) return `'${shown(writer)}' is not a one-file writer`;
  const kind: unknown = address.kind;
  if (!isOneFileObjectKind(kind) || ONE_FILE_WRITER_KIND[writer] !== kind) {
    return `the ${writer} writer does not write '${shown(kind)}' objects`;
  }
  let relativePath: string;
  try {
    relativePath = oneFileObjectPath(address);
  } catch (error) {
    return messageOf(error);
  }
  if (named.has(relativePath)) {
    return `${relativePath} is named twice in one intent; one intent has one final state per object`;
  }
  named.add(relativePath);
  return null;
}

function tokenProblem({ expected }: OneFileIntentMember, memberCount: number): string | null {
  if (expected === undefined) {
    return memberCount > 1
      ? "every member of a multi-object intent must carry the token of the bytes it was built from"
      : null;
  }
  return typeof expected === "string" && expected !== "" ? null : "the expected token is not a token";
}

function causeProblem(members: OneFileIntentMember[], index: number, isSystem: boolean): string | null {
  const { derivation, causedByIndex } = members[index] as OneFileIntentMember;
  switch (derivation) {
    case "generated": {
      const isEarlier = Number.isInteger(causedByIndex) && (causedByIndex as number) < index;
      const cause = isEarlier ? members[causedByIndex as number] : undefined;
      return cause?.derivation === "authored"
        ? null
        : "a generated member must name an earlier authored member as its cause";
    }
    case "automatic-system":
      if (!isSystem) return "only a system writer's intent may carry automatic-system members";
      break;
    case "authored":
      break;
    default:
      return `'${String(derivation satisfies never)}' is not a derivation`;
  }
  return causedByIndex === undefined ? null : "only a generated member names a cause";
}

/**
 * An intent as the page may send it: always the user's own. Checks shape only, and carries the known fields alone.
 */
export function readOneFileIntentRequest(raw: unknown): OneFileIntentRequest | { error: string } {
  if (!isMapping(raw)) return { error: "no intent was described" };
  const { intent, subsystem, members } = raw;
  if (typeof intent !== "string" || typeof subsystem !== "string") {
    return { error: "an intent states its action and subsystem" };
  }
  if (!Array.isArray(members)) return { error: "an intent carries its objects" };
  const read: OneFileIntentMember[] = [];
  for (const [index, member] of (members as unknown[]).entries()) {
    const answer = readMember(member);
    if (typeof answer === "string") return { error: `member ${index}${answer}` };
    read.push(answer);
  }
  return { intent, subsystem, members: read };
}

function readMember(raw: unknown): OneFileIntentMember | string {
  if (!isMapping(raw)) return " is not an object";
  const { writer, address, data, expected, derivation, causedByIndex, producedBy } = raw;
  if (typeof writer !== "string" || !isMapping(address)) return " names no writer and address";
  const { kind, id, scope } = address;
  if (typeof kind !== "string" || typeof id !== "string") return " names no writer and address";
  if (scope !== undefined && typeof scope !== "string") return " has an invalid scope";
  if (derivation !== "authored" && derivation !== "generated") return " states no user derivation";
  if (expected !== undefined && typeof expected !== "string") return " carries an invalid token";
  if (causedByIndex !== undefined && typeof causedByIndex !== "number") return " names an invalid cause";
  if (producedBy !== undefined && producedBy !== "human" && producedBy !== "ai") {
    return `: content is produced by 'human' or 'ai', never '${typeof producedBy === "string" ? producedBy : JSON.stringify(producedBy)}'`;
  }
  return {
    // Whether such a writer and kind exist is judged with the rest of the intent.
    writer: writer as OneFileIntentMember["writer"],
    address: { kind: kind as OneFileObjectKind, id, ...(scope !== undefined && { scope }) },
    data,
    derivation,
    ...(expected !== undefined && { expected }),
    ...(causedByIndex !== undefined && { causedByIndex }),
    ...(producedBy !== undefined && { producedBy }),
  };
}

// ---- Listing -----------------------------------------------------------------------------------------------

/**
 * A family's objects, each with the token of the very bytes it was read from. No lock is taken: the list counts only
 * when nothing changed between two readings.
 */
export async function listWithTokens<Item extends { id: string }>(
  root: string,
  kind: OneFileObjectKind,
  list: () => Promise<Item[]>,
  attempts = 5,
): Promise<OneFileListing<Item>> {
  const addressOf = ({ id }: Item): OneFileObjectAddress => ({ kind, id });
  const read = async (): Promise<OneFileListing<Item>> => {
    const items = await list();
    const texts = await Promise.all(items.map((item) => readObjectText(root, addressOf(item))));
    const tokens = items.flatMap((item, index): [string, ByteToken][] => {
      const text = texts[index];
      return typeof text === "string" ? [[item.id, entryByteHash(text)]] : [];
    });
    return { items, tokens: Object.fromEntries(tokens) };
  };
  for (let attempt = 0; attempt < attempts; attempt++) {
    const first = await read();
    const second = await read();
    if (first.items.length !== second.items.length || !sameTokens(first.tokens, second.tokens)) continue;
    const elsewhere = second.items.filter(({ id }) => !Object.hasOwn(second.tokens, id));
    if (await giveUsualNames(root, elsewhere.map(addressOf))) continue;
    for (const id of await namedFilesOf(root, kind)) second.tokens[id] ??= UNREAD;
    return second;
  }
  throw new Error("the folder kept changing while it was read; try again");
}

/** The ids for which there is a file, whatever stands in it. */
async function namedFilesOf(root: string, kind: OneFileObjectKind): Promise<string[]> {
  const folder = path.dirname(oneFileObjectPath({ kind, id: "any" }));
  const names = await readdir(path.join(root, folder)).catch(() => []);
  return names.filter((name) => name.endsWith(".yaml")).map((name) => path.basename(name, ".yaml"));
}

/**
 * Null also for an id that names no file: a file written by hand can hold any id, and one such object must not hide
 * the others. It is shown without a token, so it cannot be saved over.
 */
async function readObjectText(root: string, address: OneFileObjectAddress): Promise<string | null> {
  let relativePath: string;
  try {
    relativePath = oneFileObjectPath(address);
  } catch {
    return null;
  }
  return readEntryFile(root, relativePath);
}

function sameTokens(one: Record<string, ByteToken>, other: Record<string, ByteToken>): boolean {
  const ids = Object.keys(one);
  return ids.length === Object.keys(other).length && ids.every((id) => one[id] === other[id]);
}
