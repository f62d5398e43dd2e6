/** The studio's ways to change a pack: its entries, its members and its manifest. */
import type { PackManifest } from "../../../common/packs/manifest.ts";
import type { EntryFactsChange } from "../../../common/studio/entry-facts.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import type { WritingSource, WritingState } from "../../../common/studio/writing.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { fileIdOf, type LoadedEntry } from "../../store/loaded-entry.ts";
import { entryHasText, readPackContext } from "../../store/pack-entries.ts";
import { usePackRegistryStore } from "../../store/pack-registry-store.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import type { NewEntry } from "../../store/world-state.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { packDisplayName } from "../../widgets/labels.ts";
import type { EntryContent } from "./studio-entries.ts";

export const ENTRY_LEFT_PACK = "The entry is no longer in the pack.";

export const packTitleOf = (pack: PackSummary): string =>
  pack.manifest?.pack_title.trim() || packDisplayName(pack.pack_id);

export const worldEntries = (): readonly LoadedEntry[] => useDoverodizStore.getState().entries;

export const entryNow = (type: string, fileId: string): LoadedEntry | undefined =>
  entryIndexOf(worldEntries())
    .byType.get(type)
    ?.find((row) => fileIdOf(row) === fileId);

export const isWritten = ({ type, entry, body }: LoadedEntry): boolean =>
  entryHasText(schemaOf(useSchemasStore.getState().schemas, type)?.fields ?? [], entry, body);

/** For work that outlives its screen: a pack of the same id in another world must get none of it. */
export function markOpenWorld(): () => boolean {
  const { path } = useDoverodizStore.getState();
  return () => useDoverodizStore.getState().path === path;
}

export async function addEntriesToPack(
  packId: string,
  items: readonly NewEntry[],
  intent: string,
): Promise<void> {
  const pack = await readPackContext(packId);
  await useDoverodizStore.getState().createEntriesInPack(items, { ...pack, intent });
}

export async function saveMember(
  packId: string,
  row: LoadedEntry,
  { frontmatter, body }: EntryContent,
  producedBy: "human" | "ai",
): Promise<void> {
  const options = { packId, registryToken: "", alreadyMember: true, producedBy };
  await useDoverodizStore
    .getState()
    .createEntryInPack(row.type, { ...frontmatter, id: row.entry.id }, body, options);
}

export async function changeManifest(
  packId: string,
  change: (manifest: PackManifest) => PackManifest,
): Promise<void> {
  const manifest = await bridge().packManifestRead(packId);
  if (!manifest) throw new Error("This pack has no manifest.");
  await bridge().packManifestWrite(change(manifest), packId);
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
export async function tryFactsChange(packId: string, change: EntryFactsChange): Promise<void> {
  await bridge()
    .entryFactsUpdate(change, packId)
    .catch((error: unknown) => console.warn("[devadidov] the pack's entry facts were not changed:", error));
}
