/**
 * Turns a person's answers into the one save that moves a pack to another version. The caller holds the world's lock and
 * the asset manifest's. Writes nothing.
 *
 * What the person deleted comes back only when they ask, and what they edited is replaced only when they say so. An
 * addition never lands on another file. A removal goes to the Bin. And every baseline moves on to the new version, also
 * where the world keeps its own, so that the difference shows again at the next update.
 */
import { join, posix } from "node:path";

import {
  drawingPathForPaint,
  isMapDrawingPath,
  isMapPaintPath,
  mapFilesOf,
} from "../../../common/maps/map-paths.ts";
import {
  heldByOthers,
  type InstalledPackEntry,
  type InstalledPackRecord,
  knownEntriesOf,
  type UninstallEntry,
} from "../../../common/packs/installed.ts";
import type {
  EntryDisposition,
  EntryUpdateClass,
  PackUpdateDispositions,
  PackUpdateOutcome,
} from "../../../common/packs/update.ts";
import { ABSENT, type ByteToken } from "../../../common/persistence.ts";
import { hasText, ownValue } from "../../../common/unknown-values.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { isValidObjectUid } from "../../disk/object-uid.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import { entrySlotOccupancy } from "../../disk/world-file-access.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import { withFreeIdentitiesLocked } from "../../history/saves/free-identities.ts";
import type { CrossFamilyIntent, CrossFamilyMember } from "../../saving/cross-family-types.ts";
import { parseInstalledPacksStrict, recordsAmong } from "../../singletons/installed-packs.ts";
import { PICTURES_PREFIX } from "../format/archive.ts";
import { pictureName } from "../format/picture-paths.ts";
import { slotPath } from "../install/tracked-entries.ts";
import { shownAssets } from "../install/uninstall-plan.ts";
import { planIncomingEdges } from "../landing/incoming-edges.ts";
import {
  type IncomingPictures,
  PictureDestinationError,
  planIncomingPictures,
} from "../landing/incoming-pictures.ts";
import { supportMembers } from "../landing/incoming-support.ts";
import { readerOfNames, renameCandidates, zipUnderNames } from "../landing/names-in-world.ts";
import {
  FOLLOWS_FROM_FIRST as cause,
  installedPackTitle,
  landingFrontMatter,
  newEdgeMember,
  recordMember,
  sharedIdentities,
} from "../landing/pack-members.ts";
import { compareEntries, comparePictures, worldIdsByArchiveId } from "./three-way.ts";
import {
  contentHashOf,
  type IncomingEntry,
  type LocalFacts,
  readLocalFacts,
  type UpdateTarget,
} from "./update-facts.ts";

/** Nothing was written, and `outcome` says why. */
export class PackUpdateRefusal extends Error {
  override readonly name = "PackUpdateRefusal";
  readonly outcome: PackUpdateOutcome;

  constructor(outcome: PackUpdateOutcome) {
    super(outcome.kind);
    this.outcome = outcome;
  }
}

export interface AnsweredUpdate {
  target: UpdateTarget;
  /** Of the facts that the person was shown. */
  fingerprint: string;
  dispositions: PackUpdateDispositions;
  moment: Date;
}

export interface PackUpdateDecision {
  intent: CrossFamilyIntent;
  /** Null until the save was planned. */
  record: () => InstalledPackRecord | null;
}

export async function decidePackUpdateLocked(
  root: string,
  update: AnsweredUpdate,
): Promise<PackUpdateDecision> {
  const { dispositions, moment } = update;
  const { registryText, facts, others } = await readAgain(root, update);
  const { placed, removals } = await decideEntries(root, update.target, facts, others, dispositions);
  const target = await withRegionsOfWorld(update.target, facts, placed);
  const { packUid, version, archive } = target;
  const pictures = await decidePictures(root, { ...update, target }, facts);
  const { kept, writes } = withNamesOfWorld(placed, target, facts, pictures);
  const worldIds = new Map([...kept, ...writes].map(({ key, entry_id }) => [key, entry_id]));
  const edges = await planIncomingEdges(root, archive.relationships, worldIdsByArchiveId(target, worldIds));

  const record = recordMember("replace", registryText, (identityOf) => {
    const written = writes.map(({ key, entry_type, entry_id, incoming }, index): InstalledPackEntry => {
      // The writes follow the record, which is the first member.
      const object_uid = identityOf(index + 1);
      if (isValidObjectUid(object_uid))
        return { key, entry_type, entry_id, object_uid, baseline: incoming.contentHash };
      throw new Error(`'${entry_id}' has no well-formed object_uid, so its pack lineage cannot be recorded`);
    });
    const { compare } = new Intl.Collator();
    const forgotten = [...knownEntriesOf(facts.record).values()]
      .filter(({ key }) => !worldIds.has(key))
      .map(({ key, entry_type, entry_id, object_uid }) => ({
        key,
        entry_type,
        entry_id,
        ...(object_uid !== undefined && { object_uid }),
      }));
    return {
      pack_uid: packUid,
      installed_version: version,
      artifact_sha256: target.sha256,
      installed_at: moment.toISOString(),
      update_lineage_supported: true,
      entries: [...kept, ...written].toSorted((a, b) => compare(a.key, b.key)),
      images: [...target.pictures]
        .map(([file, baseline]) => ({ file, baseline }))
        .toSorted((a, b) => compare(a.file, b.file)),
      ...installedPackTitle(archive.manifest),
      ...(forgotten.length > 0 && { forgotten }),
    };
  });
  const origin = { pack_id: packUid, pack_version: version };
  const identityFor = await sharedIdentities(root, archive);
  const entries = writes.map(({ entry_type: type, entry_id: id, incoming, expected }): CrossFamilyMember => {
    const frontmatter = landingFrontMatter(incoming.frontmatter, id, origin, pictures.assetUids);
    const content = { frontmatter, body: incoming.body, ...identityFor(incoming) };
    return { family: "entry", type, id, ...content, expected, ...cause };
  });
  const members = [
    record.member,
    ...(await withFreeIdentitiesLocked(root, entries, archive.folders.folderToType)),
    ...removals,
    ...pictures.members,
    ...pictures.manifestMembers,
    ...edges.toAdd.map((edge) => newEdgeMember(edge, cause)),
    ...(await supportMembers(root, archive, dispositions.support ?? {}, cause, target.broughtSupport))
      .members,
  ];
  const intent = `update pack ${packUid} ${facts.record.installed_version} → ${version}`;
  return { intent: { intent, subsystem: "pack:update", members }, record: record.planned };
}

/** Nothing that was read outside the lock is believed. */
async function readAgain(root: string, { target, fingerprint }: AnsweredUpdate) {
  const registryText = await readPriorBytes(join(root, singletonPath("installed-packs")));
  const rows = parseInstalledPacksStrict(registryText ?? "");
  if (!rows) {
    const message =
      "the installed-packs registry could not be read, so it is never rewritten over. Nothing was written.";
    throw new PackUpdateRefusal({ kind: "update-failed", message, restored: true });
  }
  const installed = recordsAmong(rows);
  const record = installed.find((row) => row.pack_uid === target.packUid);
  if (!record) throw new PackUpdateRefusal({ kind: "not-installed" });
  const facts = await readLocalFacts(root, record, target);
  if (facts.kind !== "read") throw new PackUpdateRefusal(facts);
  if (facts.fingerprint !== fingerprint) throw new PackUpdateRefusal({ kind: "world-changed-since-preview" });
  return { registryText, facts, others: heldByOthers(installed, target.packUid) };
}

// ---- Entries -----------------------------------------------------------------------------------------------

type Effect =
  /** The world's copy stays as it is, and stays the pack's. */
  | "keep"
  /** The pack's copy is written at the entry's place: over it, or where it was deleted. */
  | "write"
  /** The pack's copy lands at a free name and is the pack's from now on. */
  | "add"
  | "bin"
  /** Nothing is written, and the pack's record forgets the entry. */
  | "forget";

const EFFECTS: Record<EntryUpdateClass, { unanswered: Effect } & Partial<Record<EntryDisposition, Effect>>> =
  {
    unchanged: { unanswered: "keep" },
    converged: { unanswered: "keep" },
    "local-only-change": { unanswered: "keep", "take-update": "write" },
    "safe-update": { unanswered: "write", "keep-mine": "keep" },
    conflict: { unanswered: "keep", "take-update": "write", "keep-both": "add" },
    "new-upstream": { unanswered: "add", "keep-mine": "forget" },
    "removed-upstream": { unanswered: "bin", "keep-mine": "forget" },
    "removal-conflict": { unanswered: "forget", "take-update": "bin" },
    "locally-deleted": { unanswered: "forget", "take-update": "write" },
  };

interface EntryWrite extends Pick<InstalledPackEntry, "key" | "entry_type" | "entry_id"> {
  incoming: IncomingEntry;
  expected: ByteToken;
}

/** One that the world will have after the update. */
interface PlacedEntry extends EntryWrite {
  /** Of a world's copy that stays; absent when the pack's is written. */
  kept?: { row: InstalledPackEntry; contentHash: string | undefined; isUnchanged: boolean };
}

async function decideEntries(
  root: string,
  target: UpdateTarget,
  facts: LocalFacts,
  others: ReadonlySet<string>,
  dispositions: PackUpdateDispositions,
) {
  const placed: PlacedEntry[] = [];
  const removals: { entry: UninstallEntry; isAskedFor: boolean; member: CrossFamilyMember }[] = [];
  // The place of a deleted entry is never given to another: the person may want it back.
  const takenPaths = new Set(facts.entries.map(({ local }) => local.relativePath));

  for (const { item, tracked, incoming } of compareEntries(target, facts)) {
    const { key, entry_type, classification } = item;
    const effects = EFFECTS[classification];
    const answer = ownValue(dispositions.entries, key);
    const effect = effects[answer ?? "unanswered"] ?? effects.unanswered;
    const present = tracked?.local.state === "present" ? tracked.local : undefined;
    const expected = present?.token ?? ABSENT;

    const isOfOthers = answer === undefined && tracked !== undefined && others.has(tracked.row.object_uid);
    if (effect === "bin" && tracked && !isOfOthers) {
      const id = tracked.row.entry_id;
      const label = hasText(present?.name) ? present.name : id;
      const trashItem = { key: `pack-update:${entry_type}:${id}`, kind: "entry", label } as const;
      removals.push({
        entry: { entry_type, entry_id: id, relative_path: tracked.local.relativePath },
        isAskedFor: answer !== undefined,
        member: {
          family: "entry-lifecycle",
          action: "trash",
          type: entry_type,
          id,
          trashItem,
          expected,
          ...cause,
        },
      });
    }
    // What the other version does not have cannot be written, whatever was asked for.
    if (!incoming) continue;
    if (effect === "add" || (effect === "write" && tracked?.local.state === "another")) {
      const beside = renameCandidates(incoming.entry_id, target.packUid, MAX_DESTINATION_SUFFIX);
      const candidates = tracked ? beside : [incoming.entry_id, ...beside];
      const entry_id = await chooseFreeSlot(
        root,
        candidates,
        (id) => slotPath(target.typeToFolder, entry_type, id),
        takenPaths,
      );
      placed.push({ key, entry_type, entry_id, incoming, expected: ABSENT });
    } else if (tracked && (effect === "write" || effect === "keep")) {
      const { row } = tracked;
      const isUnchanged = classification === "unchanged";
      const kept = effect === "keep" ? { kept: { row, contentHash: present?.contentHash, isUnchanged } } : {};
      placed.push({ key, entry_type, entry_id: row.entry_id, incoming, expected, ...kept });
    }
  }
  // By their new texts these show only what the pack still has.
  const replaced = placed
    .filter(({ kept, entry_type }) => !kept && entry_type !== "asset")
    .map(({ entry_type, entry_id }) => ({
      entry_type,
      entry_id,
      relative_path: slotPath(target.typeToFolder, entry_type, entry_id),
    }));
  const shown = await shownAssets(root, [...removals.map(({ entry }) => entry), ...replaced]);
  return {
    placed,
    removals: removals.flatMap(({ entry, isAskedFor, member }) =>
      isAskedFor || !shown.has(entry) ? member : [],
    ),
  };
}

/**
 * Only now is it known what all are called. An entry that nobody edited follows a new name, although the new version says
 * the same of it.
 */
function withNamesOfWorld(
  placed: readonly PlacedEntry[],
  { archive, entries }: UpdateTarget,
  { record }: LocalFacts,
  { moved }: IncomingPictures,
): { kept: InstalledPackEntry[]; writes: EntryWrite[] } {
  const worldIds = new Map(
    [...knownEntriesOf(record).values(), ...placed].map(({ key, entry_id }) => [key, entry_id]),
  );
  const names = [...entries].map(([key, entry]) => ({ ...entry, id: worldIds.get(key) ?? entry.entry_id }));
  const asCalledHere = readerOfNames(archive, names, moved);
  const kept: InstalledPackEntry[] = [];
  const writes: EntryWrite[] = [];
  for (const { kept: local, ...entry } of placed) {
    const read = asCalledHere(entry.incoming);
    const incoming = { ...read, contentHash: contentHashOf(read) };
    const wasAlike = local?.isUnchanged || local?.contentHash === entry.incoming.contentHash;
    const isOutdated = wasAlike && entry.incoming.contentHash !== incoming.contentHash;
    if (local && !isOutdated) kept.push(keptRow(local, incoming.contentHash));
    else writes.push({ ...entry, incoming });
  }
  return { kept, writes };
}

/** All baselines go by the names of now. */
function keptRow(
  { row, contentHash, isUnchanged }: NonNullable<PlacedEntry["kept"]>,
  baseline: string,
): InstalledPackEntry {
  const { installed_as: _before, followed: _earlier, ...rest } = row;
  const isFollowed = isUnchanged && contentHash !== undefined && contentHash !== baseline;
  return { ...rest, baseline, ...(isFollowed && { followed: contentHash }) };
}

/** The regions of a map's drawing follow too. One that the world has already does so at the next update. */
async function withRegionsOfWorld(
  target: UpdateTarget,
  facts: LocalFacts,
  placed: readonly PlacedEntry[],
): Promise<UpdateTarget> {
  const before = knownEntriesOf(facts.record);
  const after = new Map(placed.map(({ key, entry_id }) => [key, entry_id]));
  const names = [...target.entries].map(([key, { entry_type, entry_id: inArchive }]) => {
    const entry_id = before.get(key)?.entry_id ?? inArchive;
    return { entry_type, entry_id, id: after.get(key) ?? entry_id };
  });
  const zip = zipUnderNames(target.archive.zip, names);
  const pictures = new Map(target.pictures);
  for (const path of target.archive.image_paths.filter(isMapDrawingPath)) {
    const name = pictureName(path);
    const isHere = facts.pictures.get(name)?.hash === pictures.get(name);
    if (!isHere) pictures.set(name, sha256OfBytes(await zip.bytes(path)));
  }
  return { ...target, archive: { ...target.archive, zip }, pictures };
}

export const MAX_DESTINATION_SUFFIX = 50;

async function chooseFreeSlot(
  root: string,
  candidates: readonly string[],
  pathOf: (id: string) => string,
  takenPaths: Set<string>,
): Promise<string> {
  let relativePath = "";
  const unavailable = (message: string) =>
    new PackUpdateRefusal({ kind: "destination-unavailable", relativePath, message });
  for (const id of candidates) {
    relativePath = pathOf(id);
    const slot = takenPaths.has(relativePath) ? "occupied" : await entrySlotOccupancy(root, relativePath);
    if (slot === "unprovable") throw unavailable("the filesystem could not confirm whether this file exists");
    takenPaths.add(relativePath);
    if (slot === "free") return id;
  }
  throw unavailable(
    `every candidate name up to '-${MAX_DESTINATION_SUFFIX}' (${candidates.length} paths in all) was already occupied`,
  );
}

// ---- Pictures ----------------------------------------------------------------------------------------------

async function decidePictures(
  root: string,
  { target, dispositions, moment }: AnsweredUpdate,
  facts: LocalFacts,
): Promise<IncomingPictures> {
  const pictures = comparePictures(target, facts).map(({ file, classification, blocking }) => ({
    file,
    archivePath: PICTURES_PREFIX + file,
    mayReplace: classification !== "new",
    isChosen: blocking && ownValue(dispositions.images, file) === "take-update",
    isSafe: classification === "new" || classification === "safe-image-update",
  }));
  // A map is one picture in several files: the paint of another version does not belong under a drawing that is kept, nor
  // another drawing over paint that is kept.
  const keptMaps = pictures
    .filter(
      ({ file, isChosen, isSafe }) =>
        !isChosen && !isSafe && facts.pictures.get(file)?.hash !== target.pictures.get(file),
    )
    .flatMap(({ archivePath: path }) => {
      if (isMapDrawingPath(path)) return mapFilesOf(path);
      return isMapPaintPath(path) ? mapFilesOf(drawingPathForPaint(path)) : [];
    });
  const requests = pictures.filter(
    ({ archivePath: path, isChosen, isSafe }) =>
      isChosen || (isSafe && !keptMaps.includes(path) && !keptMaps.includes(posix.dirname(path))),
  );
  const how = { packId: target.packId, cause, moment: moment.toISOString(), writer: "pack update" };
  try {
    return await planIncomingPictures(root, target.archive, requests, how);
  } catch (error) {
    if (!(error instanceof PictureDestinationError)) throw error;
    const { relativePath, detail: message } = error;
    throw new PackUpdateRefusal({ kind: "local-content-unreadable", relativePath, message });
  }
}
