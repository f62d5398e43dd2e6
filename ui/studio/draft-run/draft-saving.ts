/** Lands a draft in its pack, marked as a draft and with its sources cited. */
import { entryFactsKey, type PackSummary } from "../../../common/studio/registry.ts";
import { recordsIn, shown } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { changePacksInTurn } from "../../store/pack-entries.ts";
import { writePackRunEntry } from "../../store/pack-run.ts";
import { isEmptyValue } from "../../store/rules/stored-values.ts";
import type { Draft, DraftBrief } from "../drafting/entry-pipeline.ts";
import { allowTypes, entryNow, isWritten, markAsDraft } from "../shared/pack-saves.ts";
import { nameOfRow } from "../shared/studio-entries.ts";

export async function saveDraft(pack: PackSummary, planned: DraftBrief, draft: Draft): Promise<void> {
  const key = entryFactsKey({ type: planned.entry_type, id: planned.entry_id });
  const refuseIfWritten = () => {
    const row = entryNow(planned.entry_type, planned.entry_id);
    if (row && isWritten(row))
      throw new Error(`${nameOfRow(row)} has been written meanwhile, and is kept as it is.`);
    return row;
  };
  refuseIfWritten();
  // Before the entry: whenever the run is cut off, no AI text stands unmarked or uncited.
  await markAsDraft(pack.pack_id, key);
  await citeSources(
    pack.pack_id,
    key,
    recordsIn(draft["sources"]).map((source) => shown(source["id"])),
  );
  await changePacksInTurn(() => allowTypes(pack.pack_id, [planned.entry_type]));
  // An entry that only waited for its text keeps whatever its author had filled in.
  const kept = Object.entries(refuseIfWritten()?.entry ?? {}).filter(([, value]) => !isEmptyValue(value));
  const record = { ...draft, ...Object.fromEntries(kept) };
  await writePackRunEntry(record, planned, pack.pack_id, pack.manifest?.pack_version ?? "0.0.0");
}

/** A source joins the pack's list without a licence: under which terms it is used is for a person to say. */
async function citeSources(packId: string, key: string, libraryIds: readonly string[]): Promise<void> {
  if (libraryIds.length === 0) return;
  const [{ sources }, library] = await Promise.all([
    bridge().writingRead(packId),
    bridge().sourceLibraryList(),
  ]);
  const cited = library
    .filter(({ id }) => libraryIds.includes(id))
    .map(({ id, title, author, type }) => ({
      id: id.replaceAll("/", "_").slice(-64),
      title: title.slice(0, 300),
      author: author.slice(0, 300),
      kind: type === "primary" ? "Primary text" : "Retelling",
      licence: "" as const,
      on: true,
    }));
  const added = cited.filter(({ id }) => sources.every((source) => source.id !== id));
  if (added.length > 0) await bridge().writingSaveSources([...sources, ...added], packId);
  if (cited.length > 0) await bridge().writingAddCitations({ [key]: cited.map(({ id }) => id) }, packId);
}
