/** Compares each entry and picture three ways: its baseline, what the world holds, and what the other version brings. */
import { groupBy } from "../../../common/groups.ts";
import { isAsLanded } from "../../../common/packs/installed.ts";
import {
  classificationBlocks,
  type EntryUpdateClass,
  type ImageUpdateClass,
  type PackUpdateEntryItem,
  type PackUpdateImageItem,
} from "../../../common/packs/update.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { idMeantBy } from "../landing/names-in-world.ts";
import { nameInPack } from "../landing/pack-members.ts";
import {
  type IncomingEntry,
  type LocalFacts,
  pictureBaselinesOf,
  type TrackedEntry,
  type UpdateTarget,
} from "./update-facts.ts";

/** Undefined where that side does not have it. */
type Hash = string | undefined;

export function classifyTrackedEntry(baseline: string, local: Hash, incoming: Hash): EntryUpdateClass {
  if (local === undefined) return "locally-deleted";
  if (incoming === undefined) return local === baseline ? "removed-upstream" : "removal-conflict";
  if (local === baseline) return incoming === baseline ? "unchanged" : "safe-update";
  if (incoming === baseline) return "local-only-change";
  return incoming === local ? "converged" : "conflict";
}

export function classifyPicture(baseline: Hash, local: Hash, incoming: string): ImageUpdateClass {
  if (local === undefined) return "new";
  if (baseline === undefined) return local === incoming ? "identical" : "different";
  if (local === baseline) return incoming === baseline ? "image-unchanged" : "safe-image-update";
  return incoming === baseline || incoming === local ? "image-local-only" : "image-conflict";
}

/** At least one of the two sides is there. */
export interface ComparedEntry {
  item: PackUpdateEntryItem;
  tracked: TrackedEntry | undefined;
  incoming: IncomingEntry | undefined;
}

/** The entries of the record in its order, then those that the other version adds. */
export function compareEntries(target: UpdateTarget, facts: LocalFacts): ComparedEntry[] {
  function compared(key: string, entry_type: string, tracked: TrackedEntry | undefined): ComparedEntry {
    const incoming = target.entries.get(key);
    const local = tracked?.local.state === "present" ? tracked.local : undefined;
    const classification = tracked ? classified(tracked, local?.contentHash, incoming) : "new-upstream";
    const named = hasText(local?.name) ? { name: local.name } : incoming && nameInPack(incoming);
    const item = {
      key,
      entry_type,
      entry_id: tracked?.row.entry_id ?? null,
      incoming_entry_id: incoming?.entry_id ?? null,
      ...named,
      classification,
      blocking: classificationBlocks(classification),
    };
    return { item, tracked, incoming };
  }
  const known = new Set(facts.entries.map(({ row }) => row.key));
  const additions = [...target.entries].filter(([key]) => !known.has(key));
  return [
    ...facts.entries.map((tracked) => compared(tracked.row.key, tracked.row.entry_type, tracked)),
    ...additions.map(([key, { entry_type }]) => compared(key, entry_type, undefined)),
  ];
}

/** New file names are nobody's change, neither in the world's copy nor in how the other version reads here. */
function classified({ row }: TrackedEntry, local: Hash, incoming: IncomingEntry | undefined) {
  const here = local !== undefined && isAsLanded(row, local) ? row.baseline : local;
  const there = incoming?.earlierHash === row.baseline ? row.baseline : incoming?.contentHash;
  return classifyTrackedEntry(row.baseline, here, there);
}

/** A picture that the other version no longer has is neither listed nor removed. */
export function comparePictures(target: UpdateTarget, facts: LocalFacts): PackUpdateImageItem[] {
  const baselines = pictureBaselinesOf(facts.record);
  return [...target.pictures].map(([file, incoming]) => {
    const local = facts.pictures.get(file)?.hash ?? undefined;
    const classification = classifyPicture(baselines.get(file), local, incoming);
    return {
      file,
      classification,
      blocking: classification === "different" || classification === "image-conflict",
    };
  });
}

/** For the ends of a relationship. An id that two entries share names neither: it is never guessed. Portraits do not count. */
export function worldIdsByArchiveId(
  target: UpdateTarget,
  worldIdsByKey: ReadonlyMap<string, string>,
): (archiveId: string) => string | undefined {
  const keys = groupBy(
    [...target.entries].map(([id, { entry_type, entry_id }]) => ({ entry_type, entry_id, id })),
    ({ entry_id }) => entry_id,
  );
  return (archiveId) => worldIdsByKey.get(idMeantBy(keys.get(archiveId) ?? []) ?? "");
}
