/** The plan of an update or a rollback, for the person to look at. It takes no lock and writes nothing. */
import type { PackUpdatePlan, PackUpdatePreview } from "../../../common/packs/update.ts";
import { isValidPackUid, semverCompare } from "../../../common/packs/vocabulary.ts";
import { shown } from "../../../common/unknown-values.ts";
import { inPortions } from "../../base/in-portions.ts";
import { readInstalledPacks } from "../../singletons/installed-packs.ts";
import { listCachedPacks } from "../cache/cached-packs.ts";
import { plannedSchemas } from "../import/import-preview.ts";
import { readLocalEntry } from "../install/tracked-entries.ts";
import { planIncomingEdges } from "../landing/incoming-edges.ts";
import { planPackSupport } from "../landing/incoming-support.ts";
import { compareEntries, comparePictures, worldIdsByArchiveId } from "./three-way.ts";
import { gather, type UpdateRequest } from "./update-facts.ts";

export async function previewPackUpdate(root: string, request: UpdateRequest): Promise<PackUpdatePreview> {
  const gathered = await gather(root, request, plannedSchemas);
  if (gathered.kind !== "gathered") return gathered;
  const { target, local } = gathered;
  const { archive, typeToFolder } = target;

  const entries = await inPortions(compareEntries(target, local), async ({ item, tracked, incoming }) => {
    if (tracked || !incoming) return item;
    const slot = await readLocalEntry(root, typeToFolder, incoming);
    return { ...item, addition_slot_taken: slot.state !== "absent" };
  });
  // As they will be when the person changes none of the usual answers.
  const worldIds = new Map<string, string>();
  for (const { key, entry_id, incoming_entry_id, classification } of entries) {
    const id = entry_id ?? incoming_entry_id;
    if (id !== null && classification !== "locally-deleted") worldIds.set(key, id);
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
    support: await planPackSupport(root, archive),
    fingerprint: local.fingerprint,
    ...(request.direction && { direction: request.direction }),
  };
  return { kind: "plan", plan };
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
