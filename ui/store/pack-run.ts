/** Where an AI drafting run meets the world: what is there already, writing one entry into the pack, and the run's log. */
import type { FrontMatter } from "../../common/entries.ts";
import type { ReviewQueueEntry, RunLogInput, RunStatus } from "../../common/studio/drafting.ts";
import type { PackEntryRef } from "../../common/studio/registry.ts";
import { isFilledText, isText, listOrNone } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { fileIdOf, type LoadedEntry } from "./loaded-entry.ts";
import { changePacksInTurn, readPackContext } from "./pack-entries.ts";
import { useWorldStore } from "./world-store.ts";

export interface PlannedEntry {
  entry_type: string;
  entry_id: string;
  name?: string | undefined;
}

/**
 * The id is that of the file, which may differ from the id stated in the entry. `via` tells which
 * comparison found it.
 */
export interface PlannedEntryMatch extends PackEntryRef {
  via: "id" | "name" | "alias";
}

/** Case, accents and punctuation do not tell two names apart. */
export function foldName(name: string): string {
  // NFD parts a letter from its accent, so the accent can be dropped. Apostrophes vanish without a
  // gap, while any other run of signs becomes one space: "O'Brien’s Café" gives "obriens cafe",
  // "Mill-on-Weir" gives "mill on weir". A name of signs alone gives "".
  return name
    .normalize("NFD")
    .replaceAll(/[\u0300-\u036f'’]/g, "")
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, " ")
    .trim();
}

/**
 * An id counts before any name: all rows of the type are searched for it first. Names and aliases
 * are then compared row by row, so an earlier row's alias wins over a later row's name. Null when
 * nothing fits.
 */
export function matchPlannedEntry(
  planned: PlannedEntry,
  entries: readonly LoadedEntry[],
): PlannedEntryMatch | null {
  const { entry_type: type, entry_id } = planned;
  const rows = entries.filter((row) => row.type === type);
  const sameId = rows.find((row) => row.entry.id === entry_id || fileIdOf(row) === entry_id);
  if (sameId) return { type, id: fileIdOf(sameId), via: "id" };

  const wanted = foldName(planned.name ?? "");
  // Without this, a plan that has no name would match the first entry whose name folds to nothing.
  if (wanted === "") return null;
  const isWanted = (name: unknown) => isText(name) && foldName(name) === wanted;
  for (const row of rows) {
    if (isWanted(row.entry.name)) return { type, id: fileIdOf(row), via: "name" };
    if (listOrNone(row.entry["aliases"]).some(isWanted)) return { type, id: fileIdOf(row), via: "alias" };
  }
  return null;
}

export function writePackRunEntry(
  record: FrontMatter,
  planned: PlannedEntry,
  packId: string,
  packVersion: string,
): Promise<PackEntryRef> {
  const { entry_type: type, entry_id: id } = planned;
  // The body is handed over on its own, and the type comes from the plan, so neither may end up
  // among the written fields.
  const { body, entry_type: _fromFolder, ...written } = record;
  const name = isFilledText(record["name"]) ? record["name"] : (planned.name ?? id);
  const fields = { ...written, name, pack_origin: { pack_id: packId, pack_version: packVersion } };
  // Noted before the wait for a turn. By the time the turn comes another world may be open, and
  // the check inside compares with this path.
  const { path } = useWorldStore.getState();

  // The registry is read within the turn, so its token belongs to what the change before saved. Do
  // not call this from inside another `changePacksInTurn`: it would wait for itself.
  return changePacksInTurn(async () => {
    const { registryToken, members } = await readPackContext(packId, `"${id}" was not written`);
    const world = useWorldStore.getState();
    if (world.path !== path) throw new Error(`Another world was opened, so "${name}" was not written.`);
    const alreadyMember = members.some((member) => member.type === type && member.id === id);
    // The one that waits for its text may be called otherwise than its file.
    const waiting = world.entries.find((row) => row.type === type && fileIdOf(row) === id);
    // The id comes after the spread, so it replaces one that the record brought along. For a file
    // "fen-ford" that states "ford", "ford" stays.
    const asCalled = { ...fields, id: waiting?.entry.id ?? id };
    await world.createEntryInPack(type, asCalled, isText(body) ? body : "", {
      packId,
      registryToken,
      alreadyMember,
      producedBy: "ai",
    });
    return { type, id };
  });
}

/** Never fails: the run is what matters, not its log. */
export async function appendPackRunLog(
  rows: readonly Pick<ReviewQueueEntry, "stage" | "usage_log">[],
  packId: string,
  status: RunStatus,
): Promise<void> {
  // One total for each pair of stage and model, over all rows, also those whose entry was never
  // written.
  const stages = new Map<string, RunLogInput["per_stage_usage"][number]>();
  for (const { stage, model, usage } of rows.flatMap(({ usage_log = [] }) => usage_log)) {
    const key = `${stage} ${model}`;
    const total = stages.get(key) ?? {
      stage,
      model,
      call_count: 0,
      input_tokens: 0,
      output_tokens: 0,
      cache_read_tokens: 0,
      cache_creation_tokens: 0,
    };
    total.call_count += 1;
    total.input_tokens += usage.input_tokens;
    total.output_tokens += usage.output_tokens;
    total.cache_read_tokens += usage.cache_read_tokens;
    total.cache_creation_tokens += usage.cache_creation_tokens;
    stages.set(key, total);
  }
  // A run that failed before it used any model leaves no log. With another status it is logged
  // even without usage.
  if (status === "errored" && stages.size === 0) return;
  try {
    await bridge().runLogAppend(packId, {
      timestamp: new Date().toISOString(),
      pack_id: packId,
      status,
      entries_generated: rows.filter(({ stage }) => stage === "written").length,
      per_stage_usage: [...stages.values()],
    });
  } catch (error) {
    console.warn("[devadidov] authorPackRun: run-log append failed:", error);
  }
}
