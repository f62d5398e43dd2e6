// Objects that are stored one to a file: what an intent over them must be, what each file will hold, and the lists of them
// that a page gets. Every target is read and compared before anything is prepared. Nothing here writes.

import { readdir } from "node:fs/promises";
import path from "node:path";
import type {
  OneFileIntentMember,
  OneFileIntentOutcome,
  OneFileListing,
  OneFileObjectAddress,
  OneFileObjectKind,
} from "../../common/one-file.ts";
import { ABSENT, type ByteToken, type PersistenceStatus, UNREAD } from "../../common/persistence.ts";
import { messageOf, shown } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { existingRecordIdentity, OBJECT_UID_FIELD } from "../disk/object-uid.ts";
import { giveUsualNames } from "./usual-file-names.ts";
import { isOneFileObjectKind, oneFileObjectPath } from "../formats/one-file-address.ts";
import {
  InvalidOneFileMemberError,
  isOneFileWriter,
  ONE_FILE_WRITER_KIND,
  prepareOneFileMember,
} from "./one-file-writers.ts";
import { readPriorBytes } from "../disk/prior-bytes.ts";
import { withRefusalCause } from "./refusal-cause.ts";

export interface PreparedOneFileMember {
  address: OneFileObjectAddress;
  relativePath: string;
  candidateBytes: string;
  candidateByteHash: ByteToken;
  /** What was found on disk, so the landing can prove it is still there. */
  expectedCurrentByteHash: ByteToken;
}

type Refusal = Extract<OneFileIntentOutcome, { ok: false }>;

function refuse(status: PersistenceStatus, error: string, member?: number, cause?: unknown): Refusal {
  return withRefusalCause({ ok: false, status, error, ...(member !== undefined && { member }) }, cause);
}

// ---- Planning ----------------------------------------------------------------------------------------------

/**
 * Reads, compares and prepares every member; writes nothing. The caller holds the world's lock and has found no
 * unfinished landing.
 */
export async function planOneFileMembersLocked(
  root: string,
  wanted: readonly OneFileIntentMember[],
): Promise<{ ok: true; members: PreparedOneFileMember[] } | Refusal> {
  const targets: CurrentTarget[] = [];
  for (const [index, member] of wanted.entries()) {
    const target = await readTarget(root, member, index);
    if ("ok" in target) return target;
    targets.push(target);
  }

  const members: PreparedOneFileMember[] = [];
  for (const [index, member] of wanted.entries()) {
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
  const { writer, address, data } = member;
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
  };
}

/** The identity an object's text carries; undefined for a legacy object without one. */
export function identityInBytes(kind: OneFileObjectKind, bytes: string): unknown {
  if (kind === "vocabulary") return parseMarkdownUncached(bytes).data[OBJECT_UID_FIELD];
  const identity = existingRecordIdentity(bytes);
  return identity.present ? identity.value : undefined;
}

// ---- Requests ----------------------------------------------------------------------------------------------

/** What is wrong with the targets, before anything is read. */
export function oneFileTargetsProblem(
  members: readonly Pick<OneFileIntentMember, "writer" | "address">[],
): { error: string; position: number } | null {
  const named = new Set<string>();
  for (const [position, member] of members.entries()) {
    const problem = targetProblem(member, named);
    if (problem) return { error: problem, position };
  }
  return null;
}

function targetProblem(
  { writer, address }: Pick<OneFileIntentMember, "writer" | "address">,
  named: Set<string>,
): string | null {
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
