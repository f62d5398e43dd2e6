/** The rows of a pack's contents, and what can be done with them. */
import { type ArtworkPair, waitsForApproval } from "../../../../common/studio/artwork.ts";
import {
  cleanCategory,
  type EntryFact,
  type EntryFacts,
  factFor,
} from "../../../../common/studio/entry-facts.ts";
import { entryFactsKey, type PackEntryRef } from "../../../../common/studio/registry.ts";
import type { WritingProposal } from "../../../../common/studio/writing.ts";
import { uniqueBy } from "../../../ai/extraction/name-keys.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import { countedEntries } from "../../../packs/pack-words.ts";
import { copiedFields, type LoadedEntry } from "../../../store/loaded-entry.ts";
import { changePacksInTurn, readPackContext } from "../../../store/pack-entries.ts";
import { schemaOf, useSchemasStore } from "../../../store/schemas-store.ts";
import { useWorldStore } from "../../../store/world-store.ts";
import {
  addEntriesToPack,
  allowTypes,
  removeFromPack,
  tryFactsChange,
  worldEntries,
} from "../../shared/pack-saves.ts";
import { keysInUse, memberKeyOf, nameOfRow, plannedIdMaker } from "../../shared/studio-entries.ts";

/**
 * One line of the contents: the reference from the pack, the stored facts on writing and category,
 * and what is worked out from the loaded world.
 */
export interface ContentsRow extends PackEntryRef, EntryFact {
  key: string;
  name: string;
  /** Absent when the pack lists an entry that the world does not have. */
  row: LoadedEntry | undefined;
  /**
   * A single word for all artwork of the entry, even if it has several pictures.
   */
  artwork: "none" | "waiting" | "approved";
  /**
   * Counts pending writing proposals only; settled ones are left out.
   */
  suggestions: number;
}

/**
 * Compares digits as numbers, so "Room 2" comes before "Room 10".
 */
const byName = new Intl.Collator(undefined, { numeric: true });

/**
 * Indexes entries, artwork and proposals by key first, then looks each member up, so the lists are
 * not searched again for every row. The pack's own member list decides which rows exist.
 */
export function packContentsRows(
  members: readonly PackEntryRef[],
  entries: readonly LoadedEntry[],
  known: { facts: EntryFacts; pairs: readonly ArtworkPair[]; proposals: readonly WritingProposal[] },
): ContentsRow[] {
  // Filled by memberKeyOf but read with entryFactsKey, so the two must give the same key for the
  // same entry.
  const loaded = new Map(entries.map((row) => [memberKeyOf(row), row]));
  const keyOf = (of: { entry_type: string; entry_id: string }) =>
    entryFactsKey({ type: of.entry_type, id: of.entry_id });
  const approved = new Set(known.pairs.filter(({ status }) => status === "approved").map(keyOf));
  const waiting = new Set(known.pairs.filter(waitsForApproval).map(keyOf));
  const pending = new Map<string, number>();
  // Two pending proposals for one entry give 2; an entry without any is not in the map and shows
  // 0.
  for (const key of known.proposals.filter(({ status }) => status === "pending").map(keyOf))
    pending.set(key, (pending.get(key) ?? 0) + 1);
  return members
    .map((member): ContentsRow => {
      const key = entryFactsKey(member);
      const row = loaded.get(key);
      // Waiting wins: an entry with one approved picture and one still waiting shows "waiting", so
      // the open decision stays visible.
      const artwork = waiting.has(key) ? "waiting" : approved.has(key) ? "approved" : "none";
      return {
        ...member,
        ...factFor(known.facts, key),
        key,
        row,
        name: row ? nameOfRow(row) : member.id,
        artwork,
        suggestions: pending.get(key) ?? 0,
      };
    })
    .toSorted((one, other) => byName.compare(one.name, other.name));
}

export async function addEntry(
  packId: string,
  type: string,
  name: string,
  category: string,
): Promise<PackEntryRef> {
  const id = plannedIdMaker(keysInUse(worldEntries()))(name);
  // The types are allowed first and the token is read after that, so it reflects the registry as
  // that step left it.
  await changePacksInTurn(async () => {
    await allowTypes(packId, [type]);
    const { registryToken } = await readPackContext(packId);
    const options = { packId, registryToken, alreadyMember: false, producedBy: "human" } as const;
    await useWorldStore.getState().createEntryInPack(type, { id, name }, "", options);
  });
  // Comes after the creation, so a failed creation leaves no category behind for an id that does
  // not exist. An empty category is skipped.
  if (category) await tryFactsChange(packId, { kind: "set", keys: [entryFactsKey({ type, id })], category });
  return { type, id };
}

export async function moveEntriesToBin(packId: string, chosen: readonly ContentsRow[]): Promise<string> {
  // Entries missing from the world cannot be binned and are not counted: five chosen with one
  // missing reports four.
  const rows = chosen.flatMap(({ row }) => row ?? []);
  const count = countedEntries(rows.length);
  await useWorldStore.getState().trashEntries(rows, `Roviviz Arezor: move ${count} of ${packId} to the Bin`);
  // A draft keeps its mark, or it would come back from the Bin fit to publish.
  const keys = chosen.filter(({ row, writing }) => row && writing !== "draft").map(({ key }) => key);
  // Facts are forgotten only after the entries were moved, so a failed move keeps them.
  if (keys.length > 0) await tryFactsChange(packId, { kind: "forget", keys });
  return `${count} moved to the Bin. Restore from the Bin to bring ${rows.length === 1 ? "it" : "them"} back.`;
}

export async function duplicateEntries(packId: string, chosen: readonly ContentsRow[]): Promise<string> {
  const newId = plannedIdMaker(keysInUse(worldEntries()));
  const { schemas } = useSchemasStore.getState();
  // Chosen entries that the world lacks are passed over without an error.
  const copies = chosen.flatMap(({ row, name, category, writing }) => {
    if (!row) return [];
    // Picture fields differ by type and come from the schema. Without a schema, just the two fixed
    // names below are dropped.
    const pictures =
      schemaOf(schemas, row.type)
        ?.fields.filter(({ type }) => type === "image_asset")
        .map(({ id }) => id) ?? [];
    const fields = Object.entries(copiedFields(row.entry)).filter(
      ([key]) => !["images", "hero_image", ...pictures].includes(key),
    );
    // The new id and name stand after the spread so that they replace any taken from the source.
    // "Old Mill" becomes "Old Mill copy".
    const base = { ...Object.fromEntries(fields), id: newId(`${name} copy`), name: `${name} copy` };
    // Nobody has reviewed the copy.
    return {
      type: row.type,
      base,
      body: row.body,
      category,
      writing: writing === "reviewed" ? ("written" as const) : writing,
    };
  });
  await addEntriesToPack(
    packId,
    copies,
    `Roviviz Arezor: duplicate ${countedEntries(copies.length)} in pack ${packId}`,
  );
  const factOf = (copy: EntryFact) => `${copy.writing} ${copy.category}`;
  // One update for each pair of writing status and category. Three copies, two written under
  // "Gods" and one draft under "Places", take two updates instead of three.
  for (const alike of uniqueBy(copies, factOf)) {
    const keys = copies
      .filter((copy) => factOf(copy) === factOf(alike))
      .map(({ type, base }) => entryFactsKey({ type, id: base.id }));
    // An empty copy sends only its category and no writing status.
    await tryFactsChange(packId, {
      kind: "set",
      keys,
      category: alike.category,
      ...(alike.writing !== "empty" && { writing: alike.writing }),
    });
  }
  return `${countedEntries(copies.length)} duplicated. Artwork was not copied.`;
}

/** Answers the category as it is stored: one that exists in other letter case wins. */
export async function addCategory(packId: string, name: string): Promise<string> {
  // The returned list is searched without regard to letter case: typing "gods" where "Gods" is
  // stored answers "Gods". If nothing matches, the trimmed input is returned.
  const { categories } = await bridge().entryFactsUpdate({ kind: "add-category", name }, packId);
  return (
    categories.find((known) => known.toLowerCase() === cleanCategory(name)?.toLowerCase()) ?? name.trim()
  );
}

export async function takeOutOfPack(packId: string, chosen: readonly ContentsRow[]): Promise<string> {
  // Unlike the Bin, this needs only type and id, so entries missing from the world can be taken
  // out too, and they count in the message.
  await removeFromPack(packId, chosen);
  return `${countedEntries(chosen.length)} taken out of the pack. Nothing left your world.`;
}
