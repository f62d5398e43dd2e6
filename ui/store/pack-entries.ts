/** What the world's own saves know of the packs that are authored in it. */
import type { FrontMatter } from "../../common/entries.ts";
import type { ByteToken } from "../../common/persistence.ts";
import type { WritingStatus } from "../../common/studio/entry-facts.ts";
import {
  entryFactsKey,
  type PackEntryRef,
  type PackRegistryAction,
  type PackRegistryRow,
} from "../../common/studio/registry.ts";
import { hasText, ownValue } from "../../common/unknown-values.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { bridge } from "../bridge/devadidov.ts";
import { STUB_BODY } from "./entry-index.ts";
import { fetchSingletonWithToken } from "./singleton-reads.ts";
import type { ForeignMember } from "./world-state.ts";

const changes = createKeyedQueue();

/** Each change of the packs builds on the registry, or the manifest, that the one before it saved. Not re-entrant. */
export const changePacksInTurn = <Result>(change: () => Promise<Result>): Promise<Result> =>
  changes.run("packs", change);

export interface PackContext {
  packId: string;
  /** A registry that changed since refuses the whole save. */
  registryToken: ByteToken;
  members: readonly PackEntryRef[];
}

const readRegistry = () => fetchSingletonWithToken<PackRegistryRow[]>("pack-registry");

/** `notDone` ends the sentence that is thrown for a pack which the registry does not list. */
export async function readPackContext(packId: string, notDone = "nothing was written"): Promise<PackContext> {
  const { items, token } = await readRegistry();
  const row = items.find(({ pack_id }) => pack_id === packId);
  if (!row) throw new Error(`pack "${packId}" is not in the registry, so ${notDone}`);
  return { packId, registryToken: token, members: row.entry_ids };
}

export function packRegistryMember(
  action: PackRegistryAction,
  expected: ByteToken,
  causedByIndex: number,
): ForeignMember {
  return {
    family: "singleton",
    action: { family: "pack-registry", action },
    expected,
    derivation: "generated",
    causedByIndex,
  };
}

/** Entries by the pack that lists them. */
export type PackListings = Record<string, PackEntryRef[]>;

export interface PackRegistryRemoval {
  member: ForeignMember;
  /** Where some of them were listed, for their way back. */
  listingsOf: (refs: readonly PackEntryRef[]) => PackListings;
}

/** Takes entries that leave the world out of every pack; null when none lists them. */
export async function packRegistryRemoval(
  refs: readonly PackEntryRef[],
  causedByIndex: number,
): Promise<PackRegistryRemoval | null> {
  const { items, token } = await readRegistry();
  const leaving = new Set(refs.map(entryFactsKey));
  const packsOf = new Map<string, string[]>();
  for (const { pack_id, entry_ids } of items) {
    for (const key of entry_ids.map(entryFactsKey)) {
      if (leaving.has(key)) packsOf.set(key, [...(packsOf.get(key) ?? []), pack_id]);
    }
  }
  if (packsOf.size === 0) return null;
  return {
    member: packRegistryMember({ kind: "remove-entries", refs }, token, causedByIndex),
    listingsOf(some) {
      const listings: PackListings = {};
      for (const ref of some) {
        for (const packId of packsOf.get(entryFactsKey(ref)) ?? []) (listings[packId] ??= []).push(ref);
      }
      return listings;
    },
  };
}

/** The change that lists entries again which came back; null when the pack has them, or is gone by now. */
export async function packReturnMember(
  packId: string,
  refs: readonly PackEntryRef[],
): Promise<ForeignMember | null> {
  const { items, token } = await readRegistry();
  const pack = items.find(({ pack_id }) => pack_id === packId);
  const listed = new Set(pack?.entry_ids.map(entryFactsKey));
  const missing = refs.filter((ref) => !listed.has(entryFactsKey(ref)));
  if (!pack || missing.length === 0) return null;
  const action = {
    kind: "set-membership",
    pack_id: packId,
    entry_ids: [...pack.entry_ids, ...missing],
  } as const;
  return {
    family: "singleton",
    action: { family: "pack-registry", action },
    expected: token,
    derivation: "authored",
  };
}

const PROSE_FIELD_TYPES: ReadonlySet<string> = new Set(["text", "long_text"]);
const NAMING_FIELDS: ReadonlySet<string> = new Set(["id", "name", "title"]);

/** What stands in an entry that was made for its name alone is nobody's text. */
export const isWrittenBody = (body: string): boolean => hasText(body) && body.trim() !== STUB_BODY.trim();

/** Whether anybody has written about the entry. Its name alone is not that. */
export function entryHasText(
  fields: readonly { id: string; type: string }[],
  frontmatter: FrontMatter,
  body: string,
): boolean {
  return (
    isWrittenBody(body) ||
    fields.some(
      ({ id, type }) =>
        PROSE_FIELD_TYPES.has(type) && !NAMING_FIELDS.has(id) && hasText(ownValue(frontmatter, id)),
    )
  );
}

/** The drafts of deleted packs are noted with the world itself, whose author files need no id. */
export const DELETED_PACKS = undefined;

/** Its entries stay in the world, and in another pack an AI draft must not pass for written. */
export async function keepingDraftMarks(leavingPack: string, remove: () => Promise<void>): Promise<void> {
  const { entries } = await bridge().entryFactsRead(leavingPack);
  const drafts = Object.keys(entries).filter((key) => entries[key]!.writing === "draft");
  const mark = () => markPackEntriesWriting(DELETED_PACKS, drafts, "draft");
  await mark();
  await remove();
  // The pack of an older world takes along what is noted at the root.
  await mark().catch((error: unknown) => console.warn("[devadidov] drafts lost their marks:", error));
}

export async function markPackEntriesWriting(
  packId: string | undefined,
  keys: readonly string[],
  writing: WritingStatus,
  onlyIf?: readonly WritingStatus[],
): Promise<void> {
  if (keys.length > 0)
    await bridge().entryFactsUpdate({ kind: "set", keys, writing, ...(onlyIf && { onlyIf }) }, packId);
}
