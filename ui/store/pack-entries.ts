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
import { bridge } from "../bridge/devadidov.ts";
import { fetchSingletonWithToken } from "./singleton-reads.ts";
import type { ForeignMember } from "./world-state.ts";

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

/** Takes entries that leave the world out of every pack; null when none lists them. */
export async function packRegistryRemovalMember(
  refs: readonly PackEntryRef[],
  causedByIndex: number,
): Promise<ForeignMember | null> {
  const leaving = new Set(refs.map(entryFactsKey));
  const { items, token } = await readRegistry();
  const isListed = items.some(({ entry_ids }) =>
    entry_ids.some((member) => leaving.has(entryFactsKey(member))),
  );
  return isListed ? packRegistryMember({ kind: "remove-entries", refs }, token, causedByIndex) : null;
}

const PROSE_FIELD_TYPES: ReadonlySet<string> = new Set(["text", "long_text"]);
const NAMING_FIELDS: ReadonlySet<string> = new Set(["id", "name", "title"]);

/** Whether anybody has written about the entry. Its name alone is not that. */
export function entryHasText(
  fields: readonly { id: string; type: string }[],
  frontmatter: FrontMatter,
  body: string,
): boolean {
  return (
    hasText(body) ||
    fields.some(
      ({ id, type }) =>
        PROSE_FIELD_TYPES.has(type) && !NAMING_FIELDS.has(id) && hasText(ownValue(frontmatter, id)),
    )
  );
}

export async function markPackEntriesWriting(
  packId: string,
  keys: readonly string[],
  writing: WritingStatus,
  onlyIf?: readonly WritingStatus[],
): Promise<void> {
  if (keys.length > 0)
    await bridge().entryFactsUpdate({ kind: "set", keys, writing, ...(onlyIf && { onlyIf }) }, packId);
}
