/**
 * Decides a whole import from what the disk holds at this moment; nothing of the preview is believed. The caller holds
 * the world's lock and the asset manifest's, so a name that is free here is still free when it lands. Writes nothing.
 */
import { join } from "node:path";

import { groupBy } from "../../../common/groups.ts";
import type { PackImportAction, PackImportEntryResult } from "../../../common/packs/import.ts";
import type { InstalledPackEntry, InstalledPackRecord } from "../../../common/packs/installed.ts";
import type { PackSupportChoices } from "../../../common/packs/support.ts";
import { ABSENT, type ByteToken } from "../../../common/persistence.ts";
import { inPortions } from "../../base/in-portions.ts";
import { isValidObjectUid } from "../../disk/object-uid.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import { entrySlotOccupancy } from "../../disk/world-file-access.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import { canonicalPackContentHash } from "../../formats/pack-content-hash.ts";
import { withFreeIdentitiesLocked } from "../../history/saves/free-identities.ts";
import type { CrossFamilyIntent, CrossFamilyMember } from "../../saving/cross-family-types.ts";
import type { ArchiveEntry, LoadedArchive } from "../format/archive.ts";
import { type IncomingEdges, planIncomingEdges } from "../landing/incoming-edges.ts";
import { planIncomingPictures } from "../landing/incoming-pictures.ts";
import { supportMembers } from "../landing/incoming-support.ts";
import {
  AUTHORED,
  FOLLOWS_FROM_FIRST,
  type IdentityOfMember,
  installedPackTitle,
  landingFrontMatter,
  newEdgeMember,
  NO_PACK_IDENTITY,
  packKeyOf,
  packOriginOf,
  recordMember,
  sharedIdentities,
} from "../landing/pack-members.ts";
import { idMeantBy, readerOfNames, renameCandidates, zipUnderNames } from "../landing/names-in-world.ts";
import { type ClassifiedEntry, classifyArchive } from "./classification.ts";

/** What makes an import an install: the world will remember the pack, and can update it. */
export interface PackInstallContext {
  packUid: string;
  version: string;
  artifactSha256: string;
  installedAt: string;
}

/**
 * The action matters only for entries that the world already holds in a different form; new and
 * equal entries are treated alike under every action. Without install it is a plain import, which
 * writes no record.
 */
export interface PackImportRequest {
  action: PackImportAction;
  supportChoices?: PackSupportChoices | undefined;
  install?: PackInstallContext;
}

export interface PackImportDecision {
  /** Null when there is nothing to write. */
  intent: CrossFamilyIntent | null;
  entries: PackImportEntryResult[];
  imagePaths: string[];
  edges: IncomingEdges;
  /** Null until the save was planned, and always for a plain import. */
  installRecord: () => InstalledPackRecord | null;
}

export class PackImportPlanError extends Error {
  override readonly name = "PackImportPlanError";
}

/**
 * Failed is left out of the statuses because a decision cannot know it; failedRows sets it once
 * the save was refused.
 */
interface PlacedEntry extends ClassifiedEntry {
  status: Exclude<PackImportEntryResult["status"], "failed">;
  /** In the world. */
  id: string;
  /** What its file must hold now; absent when the entry is not written. */
  expected?: ByteToken;
}

/**
 * Each step needs the one before: placements give the names, the names steer the pictures, and the
 * moved pictures complete the rewriting of the entries. Members come last, since their text must
 * already use the ids and paths of this world.
 */
export async function decidePackImportLocked(
  root: string,
  archive: LoadedArchive,
  { action, supportChoices = {}, install }: PackImportRequest,
): Promise<PackImportDecision> {
  const origin = packOriginOf(archive.manifest);
  if (!origin) throw new PackImportPlanError(NO_PACK_IDENTITY);
  const packId = origin.pack_id;
  const cause = install ? FOLLOWS_FROM_FIRST : AUTHORED;

  const found = await placeEntries(root, await classifyArchive(root, archive), action, packId);
  const names = found.map(({ incoming: { entry_type, entry_id }, id }) => ({ entry_type, entry_id, id }));
  const pictures = await planIncomingPictures(
    root,
    { ...archive, zip: zipUnderNames(archive.zip, names) },
    archive.image_paths.map((archivePath) => ({ archivePath, mayReplace: false })),
    { packId, cause, moment: new Date().toISOString(), writer: "pack asset" },
  );
  const asCalledHere = readerOfNames(archive, names, pictures.moved);
  // memberOfEntry is keyed by these very objects, and ofThePack holds the same ones. Copying them
  // once more in between would make identityAfter miss its member.
  const placed = found.map((entry) => ({ ...entry, incoming: asCalledHere(entry.incoming) }));
  // An entry skipped by action stays the world's own, so the record does not track it; a
  // content-equal one is tracked although it is not written.
  const ofThePack = placed.filter(({ status }) => status !== "skipped-by-action");
  // A relationship names its ends by id alone, while two types can share an id, so all candidates
  // stay together. A skipped entry keeps its place without an id: a skipped character ada and a
  // landed asset ada give [undefined, "ada"], which still shows that the name had two meanings.
  const ends = groupBy(
    placed.map(({ incoming: { entry_type, entry_id }, status, id }) => {
      return { entry_type, entry_id, id: status === "skipped-by-action" ? undefined : id };
    }),
    ({ entry_id }) => entry_id,
  );
  const edges = await planIncomingEdges(root, archive.relationships, (id) => idMeantBy(ends.get(id) ?? []));

  const identityFor = await sharedIdentities(root, archive);
  // Filled by the loop below, but already captured by the record's callback. That callback must
  // not run before the loop is done, or written entries would be recorded with their old identity
  // or none.
  const memberOfEntry = new Map<PlacedEntry, number>();
  const record =
    install &&
    recordMember("add", await readPriorBytes(join(root, singletonPath("installed-packs"))), (identityOf) =>
      installRecordOf(archive, install, ofThePack, (entry) =>
        identityAfter(entry, memberOfEntry, identityOf),
      ),
    );
  // The record takes position 0 when there is one, so the first written entry is member 1 in an
  // install and member 0 in a plain import.
  const entryMembers: CrossFamilyMember[] = record ? [record.member] : [];
  for (const entry of placed) {
    const { incoming, id, expected } = entry;
    if (expected === undefined) continue;
    const { entry_type: type, body } = incoming;
    const frontmatter = landingFrontMatter(incoming.frontmatter, id, origin, pictures.assetUids);
    memberOfEntry.set(entry, entryMembers.length);
    const content = { frontmatter, body, ...identityFor(incoming) };
    entryMembers.push({ family: "entry", type, id, ...content, expected, ...cause });
  }
  // Entries lead the list because memberOfEntry counts positions from its start; pictures or edges
  // put ahead of them would shift those positions.
  const members = [
    ...(await withFreeIdentitiesLocked(root, entryMembers, archive.folders.folderToType)),
    ...pictures.members,
    ...edges.toAdd.map((edge) => newEdgeMember(edge, cause)),
    ...pictures.manifestMembers,
    ...(await supportMembers(root, archive, supportChoices, cause)).members,
  ];
  const words = install
    ? { intent: `install pack ${install.packUid}@${install.version}`, subsystem: "pack:install" }
    : { intent: `import pack ${packId}`, subsystem: "pack:import-entries" };
  return {
    intent: members.length > 0 ? { ...words, members } : null,
    entries: placed.map(({ incoming: { entry_id, entry_type }, status, id }) =>
      status === "renamed"
        ? { entry_id, entry_type, status, written_as: id }
        : { entry_id, entry_type, status },
    ),
    imagePaths: pictures.paths,
    edges,
    installRecord: () => record?.planned() ?? null,
  };
}

async function placeEntries(
  root: string,
  classified: readonly ClassifiedEntry[],
  action: PackImportAction,
  packId: string,
): Promise<PlacedEntry[]> {
  // An entry that the world does not know can still find its path occupied, so each new one is
  // checked on disk. A single occupied path refuses the whole import, before any placement is
  // chosen.
  const newOnes = classified.filter(({ existing }) => !existing);
  await inPortions(newOnes, async ({ incoming }) => {
    // Such as a file that calls itself by another id.
    if ((await entrySlotOccupancy(root, incoming.archive_path)) === "free") return;
    throw new PackImportPlanError(
      `the destination for '${incoming.entry_id}' is occupied, so nothing was overwritten. Re-import to classify it against the current world.`,
    );
  });

  // Starts with the paths of all archive entries, so a renamed ada cannot take the place of an
  // entry that the pack itself calls ada-from-river-folk.
  const takenPaths = new Set(classified.map(({ incoming }) => incoming.archive_path));
  const placed: PlacedEntry[] = [];
  for (const entry of classified) {
    const { incoming, existing, conflict } = entry;
    // The world's id wins over the pack's, so an entry renamed by an earlier import is met again
    // under its new name.
    const asItself = { ...entry, id: existing?.id ?? incoming.entry_id };
    if (!existing) placed.push({ ...asItself, status: "written", expected: ABSENT });
    else if (conflict.classification === "content-equal")
      placed.push({ ...asItself, status: "skipped-content-equal" });
    else if (action === "skip-all") placed.push({ ...asItself, status: "skipped-by-action" });
    else if (action === "overwrite-all")
      placed.push({ ...asItself, status: "written", expected: existing.byteHash });
    else {
      const id = await freeIdBeside(root, incoming, packId, takenPaths);
      placed.push({ ...entry, id, status: "renamed", expected: ABSENT });
    }
  }
  return placed;
}

const MAX_RENAME_SUFFIX = 1000;

/**
 * Reserves the first candidate that is free both on disk and within this import, so calls must
 * follow one another. The type's folder is part of the path: a place and an asset can both become
 * harbour-from-river-folk.
 */
async function freeIdBeside(root: string, entry: ArchiveEntry, packId: string, takenPaths: Set<string>) {
  for (const id of renameCandidates(entry.entry_id, packId, MAX_RENAME_SUFFIX)) {
    const path = `${entry.type_folder}/${id}.md`;
    if (takenPaths.has(path) || (await entrySlotOccupancy(root, path)) !== "free") continue;
    takenPaths.add(path);
    return id;
  }
  throw new PackImportPlanError(
    `every rename destination for '${entry.entry_id}' up to '-${MAX_RENAME_SUFFIX}' is already occupied`,
  );
}

function identityAfter(
  entry: PlacedEntry,
  memberOfEntry: ReadonlyMap<PlacedEntry, number>,
  identityOf: IdentityOfMember,
): unknown {
  const member = memberOfEntry.get(entry);
  // Without a member the entry was not written, so the identity already in its file counts. A null
  // there becomes undefined, which installRecordOf leaves out rather than refuses.
  return member === undefined ? (entry.existing?.frontmatter["object_uid"] ?? undefined) : identityOf(member);
}

/** An equal entry is not written, and may call the pack's others by the names that an earlier import gave them. */
function baselineOf({ status, incoming, existing }: PlacedEntry): string {
  if (status !== "skipped-content-equal" || !existing) {
    return canonicalPackContentHash(incoming.frontmatter, incoming.body);
  }
  // A name that only reading supplied must not enter the hash, so it is taken out unless the
  // pack's entry has one too.
  const { name: _filledInByReading, ...unnamed } = existing.frontmatter;
  const isNamed = "name" in incoming.frontmatter;
  return canonicalPackContentHash(isNamed ? existing.frontmatter : unnamed, existing.body);
}

function installRecordOf(
  archive: LoadedArchive,
  install: PackInstallContext,
  tracked: readonly PlacedEntry[],
  identityOf: (entry: PlacedEntry) => unknown,
): InstalledPackRecord {
  const entries = tracked.flatMap((entry): InstalledPackEntry[] => {
    const { incoming, id } = entry;
    const [key, identity] = [packKeyOf(incoming), identityOf(entry)];
    // An entry without key or identity is dropped instead of failing the install; the shorter list
    // then turns update_lineage_supported off.
    if (key === null || identity === undefined) return [];
    if (!isValidObjectUid(identity)) {
      throw new Error(
        `'${id}' carries an object_uid that is not a well-formed identity, so its install lineage cannot be recorded`,
      );
    }
    const { entry_type } = incoming;
    return [{ key, entry_type, entry_id: id, object_uid: identity, baseline: baselineOf(entry) }];
  });
  // Updates count as supported only when no tracked entry was dropped, as with 3 tracked and 3
  // recorded, and every archive entry has a key. The second test also covers entries skipped by
  // action, which are not in tracked.
  return {
    pack_uid: install.packUid,
    installed_version: install.version,
    artifact_sha256: install.artifactSha256,
    installed_at: install.installedAt,
    update_lineage_supported:
      entries.length === tracked.length && archive.entries.every((entry) => packKeyOf(entry) !== null),
    entries,
    ...installedPackTitle(archive.manifest),
  };
}
