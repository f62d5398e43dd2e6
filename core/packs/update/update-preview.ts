/** The plan of an update or a rollback, for the person to look at. It takes no lock and writes nothing. */
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { knownEntriesOf } from "../../../common/packs/installed.ts";
import type { PackUpdatePlan, PackUpdatePreview } from "../../../common/packs/update.ts";
import { isValidPackUid, semverCompare } from "../../../common/packs/vocabulary.ts";
import { isMapping, shown } from "../../../common/unknown-values.ts";
import { inPortions } from "../../base/in-portions.ts";
import { readEntryFile } from "../../disk/world-file-access.ts";
import { type EntryTombstone, RESERVING_STATES } from "../../formats/tombstone-record.ts";
import { readAllTombstones } from "../../formats/tombstone-store.ts";
import { readInstalledPacks } from "../../singletons/installed-packs.ts";
import { listCachedPacks } from "../cache/cached-packs.ts";
import { entryKey } from "../import/classification.ts";
import { plannedSchemas } from "../import/import-preview.ts";
import { readLocalEntry } from "../install/tracked-entries.ts";
import { planIncomingEdges } from "../landing/incoming-edges.ts";
import { planPackSupport } from "../landing/incoming-support.ts";
import { renameCandidates } from "../landing/names-in-world.ts";
import { compareEntries, comparePictures, worldIdsByArchiveId } from "./three-way.ts";
import { MAX_DESTINATION_SUFFIX } from "./update-decision.ts";
import { gather, type UpdateRequest, type UpdateTarget } from "./update-facts.ts";

export async function previewPackUpdate(root: string, request: UpdateRequest): Promise<PackUpdatePreview> {
  const gathered = await gather(root, request, plannedSchemas);
  if (gathered.kind !== "gathered") return gathered;
  const { target, local } = gathered;
  const { archive, typeToFolder } = target;

  const removals = await removalsByHand(root);
  const trackedPaths = new Set(local.entries.map((entry) => entry.local.relativePath));
  const known = knownEntriesOf(local.record);
  const entries = await inPortions(compareEntries(target, local), async ({ item, tracked, incoming }) => {
    if (tracked || !incoming) return item;
    const isTaken = (await readLocalEntry(root, typeToFolder, incoming)).state !== "absent";
    const before = known.get(item.key) ?? incoming;
    const slot = await readLocalEntry(root, typeToFolder, before);
    const isStillHere =
      slot.state !== "absent" &&
      !trackedPaths.has(slot.relativePath) &&
      (await isOfPack(root, slot.relativePath, target));
    if (isStillHere) return { ...item, addition_slot_taken: isTaken, known_as: "still-here" as const };
    const { entry_type: type, entry_id: id } = incoming;
    // It may have had another name here, beside the person's own.
    const names = [
      ...(slot.state === "absent" ? [before.entry_id] : []),
      ...(isTaken ? [] : [id]),
      ...renameCandidates(id, target.packId, MAX_DESTINATION_SUFFIX),
    ];
    const removal = names.map((name) => removals.get(entryKey(type, name))).find((found) => found);
    const isUnwanted = removal !== undefined && (await wasOfPack(root, removal, target));
    return { ...item, addition_slot_taken: isTaken, ...(isUnwanted && { known_as: "deleted" as const }) };
  });
  // As they will be when the person changes none of the usual answers.
  const worldIds = new Map<string, string>();
  for (const { key, entry_id, incoming_entry_id, classification, ...item } of entries) {
    const id = entry_id ?? incoming_entry_id;
    const isLeftOut = classification === "locally-deleted" || "known_as" in item;
    if (id !== null && !isLeftOut) worldIds.set(key, id);
  }
  const edges = await planIncomingEdges(root, archive.relationships, worldIdsByArchiveId(target, worldIds));

  const plan: PackUpdatePlan = {
    pack_uid: target.packUid,
    from_version: local.record.installed_version,
    to_version: target.version,
    artifact_sha256: target.sha256,
    entries,
    images: comparePictures(target, local),
    relationships: { to_add: edges.toAdd.length },
    support: await planPackSupport(root, archive, target.broughtSupport),
    fingerprint: local.fingerprint,
    ...(request.direction && { direction: request.direction }),
  };
  return { kind: "plan", plan };
}

/**
 * The pack's record forgets an entry that was deleted and left so, and the next update would bring it back as a new one.
 * What an update or an uninstall took out does not count: nobody asked for that entry to go.
 */
async function removalsByHand(root: string): Promise<Map<string, EntryTombstone>> {
  const { records } = await readAllTombstones(root).catch(() => ({ records: [] }));
  return new Map(
    records.flatMap(({ record }) => {
      if (record.family !== "entry" || !RESERVING_STATES.includes(record.state)) return [];
      const isByHand = !record.history[0]?.subsystem.startsWith("pack:");
      return isByHand ? [[entryKey(record.entry_type, record.entry_id), record] as const] : [];
    }),
  );
}

/** Once the Bin has let go of the text, its type and id are all that is left to go by. */
async function wasOfPack(root: string, removal: EntryTombstone, target: UpdateTarget): Promise<boolean> {
  const { payload_path: copy, state } = removal;
  return copy === null || state !== "trashed" || (await isOfPack(root, copy, target)) !== false;
}

/** Null for a file that cannot be read. */
async function isOfPack(root: string, path: string, { packUid, packId }: UpdateTarget) {
  const text = await readEntryFile(root, path).catch(() => null);
  if (text === null) return null;
  const origin = parseMarkdownUncached(text).data["pack_origin"];
  return isMapping(origin) && [packUid, packId].some((id) => id === origin["pack_id"]);
}

/** Towards the highest earlier version on this computer. When that one is damaged, no older one is tried. */
export async function previewPackRollback(
  root: string,
  packUid: string,
  dataFolder: string,
): Promise<PackUpdatePreview> {
  if (!isValidPackUid(packUid)) return { kind: "invalid-request" };
  const record = (await readInstalledPacks(root)).find((row) => row.pack_uid === packUid);
  if (!record) return { kind: "not-installed" };
  const version = (await listCachedPacks(dataFolder))
    .filter((cached) => cached.packUid === packUid)
    .map((cached) => cached.version)
    .filter((cached) => semverCompare(cached, shown(record.installed_version)) < 0)
    .toSorted(semverCompare)
    .at(-1);
  if (version === undefined) return { kind: "no-previous-version" };
  return previewPackUpdate(root, { packUid, version, dataFolder, direction: "rollback" });
}
