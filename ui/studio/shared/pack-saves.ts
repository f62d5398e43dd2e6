/** The studio's ways to change a pack: its entries, its members and its manifest. */
import { counted } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { PackManifest } from "../../../common/packs/manifest.ts";
import { packWorldId } from "../../../common/packs/vocabulary.ts";
import { type EntryFactsChange, factFor } from "../../../common/studio/entry-facts.ts";
import { entryFactsKey, type PackEntryRef, type PackSummary } from "../../../common/studio/registry.ts";
import type { WritingSource, WritingState } from "../../../common/studio/writing.ts";
import { textsOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { ownFilesOfCopy } from "../../maps/copied-map.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { type EntryRecord, fileIdOf, type LoadedEntry } from "../../store/loaded-entry.ts";
import { changeNewest } from "../../store/newest-rows.ts";
import {
  changePacksInTurn,
  DELETED_PACKS,
  entryHasText,
  markPackEntriesWriting,
  readPackContext,
} from "../../store/pack-entries.ts";
import { usePackRegistryStore } from "../../store/pack-registry-store.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import type { NewEntry } from "../../store/world-state.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { packDisplayName } from "../../widgets/labels.ts";
import { type EntryContent, membersIn } from "./studio-entries.ts";

export const ENTRY_LEFT_PACK = "The entry is no longer in the pack.";

export const packTitleOf = (pack: PackSummary): string =>
  pack.manifest?.pack_title.trim() || packDisplayName(pack.pack_id);

export const worldEntries = (): readonly LoadedEntry[] => useWorldStore.getState().entries;

export const entryNow = (type: string, fileId: string): LoadedEntry | undefined =>
  entryIndexOf(worldEntries())
    .byType.get(type)
    ?.find((row) => fileIdOf(row) === fileId);

export const isWritten = ({ type, entry, body }: LoadedEntry): boolean =>
  entryHasText(schemaOf(useSchemasStore.getState().schemas, type)?.fields ?? [], entry, body);

/**
 * An entry of a type that the pack does not allow would stop its export, and would be missing from a pack of pick lists,
 * which allows none. Within `changePacksInTurn`.
 */
export async function allowTypes(packId: string, types: readonly string[]): Promise<void> {
  const manifest = await bridge().packManifestRead(packId);
  const allowed = manifest?.entry_type_allowlist ?? [];
  const added = [...new Set(types)].filter((type) => type !== "asset" && !allowed.includes(type));
  if (manifest && added.length > 0)
    await bridge().packManifestWrite({ ...manifest, entry_type_allowlist: [...allowed, ...added] }, packId);
}

export function addEntriesToPack(packId: string, items: readonly NewEntry[], intent: string): Promise<void> {
  return changePacksInTurn(async () => {
    const added: NewEntry[] = [];
    // In turn: each looks for a file name that is free.
    for (const { base, ...item } of items)
      added.push({ ...item, base: { ...base, ...(await ownFilesOfCopy(item.type, base, base.id)) } });
    await allowTypes(
      packId,
      items.map(({ type }) => type),
    );
    const pack = await readPackContext(packId);
    await useWorldStore.getState().createEntriesInPack(added, { ...pack, intent });
  });
}

/** In every pack that has the entry, or its AI text would go to the Marketplace unreviewed with another one. */
export async function markAsDraft(packId: string, key: string): Promise<void> {
  await markPackEntriesWriting(packId, [key], "draft");
  for (const { pack_id, entry_ids } of await bridge().packRegistryList())
    if (pack_id !== packId && entry_ids.some((ref) => entryFactsKey(ref) === key))
      await markPackEntriesWriting(pack_id, [key], "draft");
}

/** An AI draft that nobody has reviewed, whichever pack it was written for, waits for its review in this one too. */
async function takeOverDrafts(packId: string, refs: readonly PackEntryRef[]): Promise<void> {
  const keys = refs.map(entryFactsKey);
  const packs = await bridge().packRegistryList();
  for (const holder of [...packs.map(({ pack_id }) => pack_id), DELETED_PACKS]) {
    const facts = await bridge().entryFactsRead(holder);
    const drafts = keys.filter((key) => factFor(facts, key).writing === "draft");
    await markPackEntriesWriting(packId, drafts, "draft", ["empty"]);
  }
}

/** Makes entries that the world has already part of a pack. */
export async function listInPack(packId: string, refs: readonly PackEntryRef[]): Promise<void> {
  await takeOverDrafts(packId, refs);
  await changePacksInTurn(async () => {
    await allowTypes(
      packId,
      refs.map(({ type }) => type),
    );
    const { members } = await readPackContext(packId);
    await usePackRegistryStore.getState().setMembership(packId, [...members, ...refs]);
  });
}

export async function removeFromPack(packId: string, leaving: readonly PackEntryRef[]): Promise<void> {
  // An entry that carries the pack's stamp would ship even when the pack no longer lists it.
  const unstamp = ({ pack_origin: origin, world }: FrontMatter) => {
    const stamps = [
      ...(textsOf(origin, "pack_id").pack_id === packId ? ["pack_origin"] : []),
      ...(world === packWorldId(packId) ? ["world"] : []),
    ];
    return stamps.length > 0 ? Object.fromEntries(stamps.map((key) => [key, undefined])) : null;
  };
  const rows = membersIn(worldEntries(), leaving);
  const intent = `Roviviz Arezor: take ${counted(rows.length, "entry", "entries")} out of pack ${packId}`;
  await changeNewest(rows, unstamp, intent);
  const keys = new Set(leaving.map(entryFactsKey));
  await changePacksInTurn(async () => {
    const { members } = await readPackContext(packId);
    await usePackRegistryStore.getState().setMembership(
      packId,
      members.filter((member) => !keys.has(entryFactsKey(member))),
    );
  });
}

export async function saveMember(
  packId: string,
  row: LoadedEntry,
  { frontmatter, body }: EntryContent,
  producedBy: "human" | "ai",
): Promise<void> {
  const world = useWorldStore.getState();
  const fields = { ...frontmatter, id: row.entry.id };
  // A person's own edit also tells the entries that it links to.
  if (producedBy === "human")
    return world.updateEntry({ ...row, entry: { ...fields, entry_type: row.type } as EntryRecord, body });
  const options = { packId, registryToken: "", alreadyMember: true, producedBy };
  await world.createEntryInPack(row.type, fields, body, options);
}

export async function changeManifest(
  packId: string,
  change: (manifest: PackManifest) => PackManifest,
): Promise<void> {
  await changePacksInTurn(async () => {
    const manifest = await bridge().packManifestRead(packId);
    if (!manifest) throw new Error("This pack has no manifest.");
    await bridge().packManifestWrite(change(manifest), packId);
  });
  await usePackRegistryStore.getState().refresh();
}

/** Saves the pack's sources, and names those in use in its credits. Credits that were written by hand stay. */
export async function changeSources(
  packId: string,
  change: (sources: WritingSource[]) => WritingSource[],
): Promise<WritingState> {
  // A draft run may have added to them since the screen read them.
  const before = (await bridge().writingRead(packId)).sources;
  const sources = change(before);
  const state = await bridge().writingSaveSources(sources, packId);
  const ours = new Set([...before, ...sources].map(({ title }) => title));
  const credits = sources.filter((one) => one.on && one.licence !== "");
  await changeManifest(packId, (manifest) => ({
    ...manifest,
    sources_summary: [
      ...manifest.sources_summary.filter(({ title }) => !ours.has(title)),
      ...credits.map(({ title, licence }) => ({ title, license: licence })),
    ],
  }));
  return state;
}

/** For what follows a save that has landed, and must not turn it into a failure. */
export const warnOfFacts = (error: unknown): void =>
  console.warn("[devadidov] the pack's entry facts were not changed:", error);

export async function tryFactsChange(packId: string, change: EntryFactsChange): Promise<void> {
  await bridge().entryFactsUpdate(change, packId).catch(warnOfFacts);
}
