/*
 * Who holds which identity in the open world, kept from the last full scan. To prove a save by reading ten thousand files
 * would take longer than the save.
 *
 * The answer must always be the one that a scan would give now. So every landing is folded in as it ends; folders are
 * watched for what other programs change; and before each use the stamps of all places that matter are compared, which
 * finds what a watch missed. Whatever is not plainly as it was leads to a new scan.
 *
 * Proofs and landings run inside the world's lock. Reports of a watch come at any time, and therefore only note what
 * to look at.
 */
import { realpath } from "node:fs/promises";
import { join, posix, resolve } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";

import type {
  IdentityHolder,
  MigrationObjectKind,
  ObjectIdentityRecord,
  ScanProblem,
} from "../../../common/identity.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { type LandingObserver, setLandingObserver } from "../../disk/landing-observer.ts";
import { TRASH_DIR } from "../../formats/tombstone-record.ts";
import { currentWorldEpoch, onWorldChanged } from "../world-lease.ts";
import {
  collisionsAmong,
  type IdentityOccupancy,
  readReservations,
  scanOccupancy,
  trashProblem,
  type UidReservation,
} from "./identity-occupancy.ts";
import { identityFamilyOf } from "./identity-families.ts";
import { openIdentityMemory } from "./identity-memory.ts";
import { inspectIdentityPath } from "./identity-scan.ts";
import { setIdentityWriteListener } from "../../disk/identity-write-signal.ts";
import {
  firstDifference,
  type FolderWatch,
  type FolderWatcher,
  foldersToWatch,
  MANIFEST_RELATIVE_PATH,
  stampOf,
  takeFingerprint,
  takeTrashFingerprint,
  touchesIdentity,
  watchFolder,
} from "./occupancy-places.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

/** To read more files again than these takes longer than a new scan is worth avoiding. */
export const MAX_DIRTY_PATHS = 256;

interface OccupancyIndexState {
  root: string;
  realRoot: string;
  folderToType: FolderMap;
  /** World, folders and opening that the index is true for. */
  key: string;
  status: "building" | "valid" | "invalidated";
  invalidatedBecause?: string;
  /**
   * Of each object, by its path; null for one without a valid identity. There may be tens of thousands, so neither map
   * holds more than texts for each.
   */
  uids: Map<string, string | null>;
  /** The identities that files have lost since the world was opened, by their paths. */
  former: Map<string, string>;
  /** The path of the object with an identity; a list only where several share it. */
  holders: Map<string, string | readonly string[]>;
  reserved: ReadonlyMap<string, UidReservation>;
  scanProblems: readonly ScanProblem[];
  fingerprint: Map<string, string>;
  watches: FolderWatch[];
  /** The first folder that cannot be watched. */
  unwatched: string | null;
  /** Objects that a watch reported and nobody has read again yet. */
  dirty: Set<string>;
}

let current: OccupancyIndexState | null = null;
let underWay: { key: string; build: Promise<OccupancyIndexState> } | null = null;
/** A build that began without the world's lock. It is outdated once something lands in the meantime. */
let ahead: { key: string; root: string; end: Promise<void>; isOutdated: boolean } | null = null;
let watcher: FolderWatcher = watchFolder;
let isObservingWorlds = false;

const stats = { warmHits: 0, builds: 0, invalidations: [] as string[], pathsReinspected: 0 };

export function occupancyIndexStats() {
  return { ...stats, invalidations: [...stats.invalidations], status: current?.status ?? ("none" as const) };
}

/** For tests, which decide what a watch gets to see. */
export function setFolderWatcher(next: FolderWatcher = watchFolder): void {
  watcher = next;
}

// ---- The proof's question ----------------------------------------------------------------------------------

/** Who holds which identity now. The caller holds the world's lock, or the answer is old before it is used. */
export async function occupancyForProof(root: string, folderToType: FolderMap): Promise<IdentityOccupancy> {
  observeWorlds();
  if (ahead?.key === keyOf(root, folderToType)) await ahead.end;
  await drainEvents();
  const key = keyOf(root, folderToType);
  const kept = current;
  if (kept?.status === "valid" && kept.key === key && (await isStillTrue(kept))) {
    stats.warmHits += 1;
    return viewOf(kept);
  }
  if (underWay?.key !== key) {
    disposeOccupancyIndex(current ? (current.invalidatedBecause ?? "stale") : "first use");
    underWay = { key, build: build(root, folderToType, key) };
  }
  const mine = underWay;
  let built: OccupancyIndexState;
  try {
    built = await mine.build;
  } finally {
    if (underWay === mine) underWay = null;
  }
  if (kept?.root === built.root) noteLostIdentities(built, kept);
  // The world may have been closed meanwhile: then this answers one proof and is not kept.
  if (built.status === "valid" && keyOf(root, folderToType) === key) current = built;
  else closeWatches(built);
  return viewOf(built);
}

/**
 * Reads what the first proof will ask, and holds up no save or recovery for that: the caller needs no lock. The proof then
 * judges what was found here like every index that was kept.
 */
export async function lookAheadAtOccupancy(root: string, folderToType: FolderMap): Promise<void> {
  observeWorlds();
  const key = keyOf(root, folderToType);
  const look = async () => {
    const built = await build(root, folderToType, key);
    const isWanted = !mine.isOutdated && ahead === mine && current === null;
    if (isWanted && built.status === "valid" && keyOf(root, folderToType) === key) current = built;
    else closeWatches(built);
  };
  const mine = { key, root: resolve(root), end: Promise.resolve(), isOutdated: false };
  ahead = mine;
  // The proof meets the same failure, and tells of it.
  mine.end = look()
    .catch(() => undefined)
    .finally(() => {
      if (ahead === mine) ahead = null;
    });
  await mine.end;
}

/** More objects are not read while a person waits for a moment. */
const MANY_OBJECTS = 10_000;

/** A look ahead that has not ended while the browser started is at a large world too. */
export function isKnownAsLarge(root: string): boolean {
  const place = resolve(root);
  return ahead?.root === place || (current?.root === place && current.uids.size > MANY_OBJECTS);
}

function noteLostIdentities(index: OccupancyIndexState, before: OccupancyIndexState): void {
  for (const [path, uid] of index.uids) {
    const former = uid === null && (before.uids.get(path) ?? before.former.get(path));
    if (former) index.former.set(path, former);
  }
}

function observeWorlds(): void {
  if (isObservingWorlds) return;
  isObservingWorlds = true;
  onWorldChanged(() => disposeOccupancyIndex("the open world changed"));
}

/** Lets the reports that the system holds ready come in. The first turn may have begun before the last of them. */
async function drainEvents(): Promise<void> {
  await nextTurn();
  await nextTurn();
}

function keyOf(root: string, folderToType: FolderMap): string {
  const folders = Object.entries(folderToType).sort(([a], [b]) => byCodeUnits(a, b));
  return JSON.stringify([resolve(root), folders, currentWorldEpoch()]);
}

async function isStillTrue(index: OccupancyIndexState): Promise<boolean> {
  if ((await realRootOf(index.root)) !== index.realRoot) {
    invalidate(index, "the world folder now resolves somewhere else");
    return false;
  }
  await settleReportedChanges(index);
  const moved = firstDifference(index.fingerprint, takeFingerprint(index.root, index.folderToType));
  if (moved !== null) invalidate(index, `${moved} changed outside Tavro's own saving`);
  return index.status === "valid";
}

/** Mostly our own saves come back as reports, and then agree with what was folded in. */
async function settleReportedChanges(index: OccupancyIndexState): Promise<void> {
  const reported = [...index.dirty];
  index.dirty.clear();
  for (const path of reported) {
    if (index.status !== "valid") return;
    stats.pathsReinspected += 1;
    const found = await inspectIdentityPath(index.root, path, index.folderToType);
    if (found.kind === "not-member") continue;
    const now = found.kind === "record" ? uidOf(found.record) : undefined;
    if (index.uids.get(path) !== now) {
      invalidate(index, `${path} changed its identity outside Tavro's own saving`);
    }
  }
}

function viewOf(index: OccupancyIndexState): IdentityOccupancy {
  const { uids, former, holders, folderToType, reserved, scanProblems } = index;
  const holdersOf = (uid: string): IdentityHolder[] =>
    pathsOf(holders.get(uid))
      .toSorted(byCodeUnits)
      .map((relativePath) => ({ relativePath, kind: kindAt(relativePath, folderToType) }));
  const shared = new Map<string, IdentityHolder[]>();
  let identified = 0;
  for (const [uid, paths] of holders) {
    identified += typeof paths === "string" ? 1 : paths.length;
    if (typeof paths !== "string") shared.set(uid, holdersOf(uid));
  }
  return {
    report: {
      totalObjects: uids.size,
      identified,
      collisions: collisionsAmong(shared),
      scanProblems: [...scanProblems],
    },
    get withoutIdentity() {
      return [...uids].flatMap(([path, uid]) => (typeof uid === "string" ? [] : path));
    },
    formerlyAt: (path) => former.get(path),
    holdersOf,
    reservedBy: (uid) => reserved.get(uid),
  };
}

function pathsOf(holders: string | readonly string[] = []): readonly string[] {
  return typeof holders === "string" ? [holders] : holders;
}

/** Every path of the index is an object's, and of the one kind that lies there. */
function kindAt(path: string, folderToType: FolderMap): MigrationObjectKind {
  // The index separates folders by `/` alone, so a backslash is part of a name.
  return identityFamilyOf(path.replaceAll("\\", "_"), folderToType)!.kind;
}

// ---- Building ----------------------------------------------------------------------------------------------

async function build(root: string, folderToType: FolderMap, key: string): Promise<OccupancyIndexState> {
  stats.builds += 1;
  const index: OccupancyIndexState = {
    root: resolve(root),
    realRoot: await realRootOf(root),
    folderToType: { ...folderToType },
    key,
    status: "building",
    uids: new Map(),
    former: new Map(),
    holders: new Map(),
    reserved: new Map(),
    scanProblems: [],
    fingerprint: new Map(),
    watches: [],
    unwatched: null,
    dirty: new Set(),
  };
  try {
    // First of all, so that what changes during the scan is reported.
    for (const folder of foldersToWatch(root, folderToType)) watchOne(index, folder);
    index.fingerprint = takeFingerprint(root, folderToType);
    const memory = await openIdentityMemory(root);
    const { records, scanProblems, reserved } = await scanOccupancy(root, folderToType, memory);
    void memory?.keep();
    for (const record of records) addRecord(index, record);
    index.scanProblems = scanProblems;
    index.reserved = reserved;
  } catch (error) {
    closeWatches(index);
    throw error;
  }
  if (index.status === "building") {
    if (index.unwatched === null && index.watches.length > 0) index.status = "valid";
    else {
      const folder = nameOf(index.unwatched ?? "");
      invalidate(index, `no file watcher is available for ${folder}, so outside changes cannot be seen`);
    }
  }
  return index;
}

async function realRootOf(root: string): Promise<string> {
  return realpath(root).catch(() => resolve(root));
}

function uidOf({ state, objectUid }: ObjectIdentityRecord): string | null {
  return state === "identified" ? (objectUid as string) : null;
}

function addRecord({ uids, holders }: OccupancyIndexState, record: ObjectIdentityRecord): void {
  const { relativePath } = record;
  const uid = uidOf(record);
  uids.set(relativePath, uid);
  if (typeof uid !== "string") return;
  const others = pathsOf(holders.get(uid));
  holders.set(uid, others.length === 0 ? relativePath : [...others, relativePath]);
}

function removeRecord({ uids, holders }: OccupancyIndexState, relativePath: string): void {
  const uid = uids.get(relativePath);
  uids.delete(relativePath);
  if (typeof uid !== "string") return;
  const [first, ...others] = pathsOf(holders.get(uid)).filter((path) => path !== relativePath);
  if (first === undefined) holders.delete(uid);
  else holders.set(uid, others.length === 0 ? first : [first, ...others]);
}

// ---- Watching ----------------------------------------------------------------------------------------------

function nameOf(folder: string): string {
  return folder === "" ? "the world folder" : folder;
}

function watchOne(index: OccupancyIndexState, folder: string): void {
  if (index.status === "invalidated") return;
  try {
    const watch = watcher(
      join(index.root, folder),
      (name, event) => onWatchEvent(index, folder, name, event),
      (error) => invalidate(index, `the file watcher on ${nameOf(folder)} failed (${messageOf(error)})`),
    );
    index.watches.push(watch);
  } catch {
    // Every proof then reads the world anew.
    index.unwatched ??= folder;
  }
}

function onWatchEvent(
  index: OccupancyIndexState,
  folder: string,
  name: string | null,
  event: "rename" | "change",
): void {
  if (index.status === "invalidated") return;
  if (name === null) return invalidate(index, "the file watcher reported a change without a name");
  const path = posix.join(folder, name.replaceAll("\\", "/"));
  switch (touchesIdentity(path, index.folderToType)) {
    case "no":
      return;
    case "structural":
      // Some systems report a folder whenever a file in it changes. Its own watch and its stamp tell more.
      if (event === "change" && path !== MANIFEST_RELATIVE_PATH) return;
      return invalidate(index, `${path} changed outside Tavro's own saving`);
    case "member":
      index.dirty.add(path);
      if (index.dirty.size > MAX_DIRTY_PATHS) {
        invalidate(index, "too many identity files changed at once");
      }
  }
}

// ---- Folding in our own landings ---------------------------------------------------------------------------

export const occupancyLandingEnd: LandingObserver = async (root, relativePaths, end) => {
  outdateLookAhead(root);
  const index = current;
  if (index?.status !== "valid" || index.root !== resolve(root)) return;
  if (end === "interrupted") {
    return invalidate(index, "a save was interrupted; recovery decides what the world holds");
  }
  try {
    await foldIn(
      index,
      relativePaths.map((path) => path.replaceAll("\\", "/")),
    );
  } catch (error) {
    invalidate(index, `the index could not fold in a save (${messageOf(error)})`);
  }
};

/** Takes over what is on disk now, whether the landing landed or was refused. */
async function foldIn(index: OccupancyIndexState, paths: readonly string[]): Promise<void> {
  const { root, folderToType, fingerprint } = index;
  const isInTrash = (path: string) => path.startsWith(`${TRASH_DIR}/`);
  for (const path of paths) {
    if (isInTrash(path)) continue;
    stats.pathsReinspected += 1;
    const found = await inspectIdentityPath(root, path, folderToType);
    if (found.kind === "not-member") continue;
    removeRecord(index, path);
    if (found.kind === "record") addRecord(index, found.record);
  }
  if (paths.some(isInTrash)) {
    for (const place of fingerprint.keys()) {
      if (place === TRASH_DIR || isInTrash(place)) fingerprint.delete(place);
    }
    // Stamped before it is read: what changes in between is noticed at the next proof.
    for (const [place, stamp] of takeTrashFingerprint(root)) fingerprint.set(place, stamp);
    try {
      index.reserved = await readReservations(root);
    } catch (error) {
      index.scanProblems = [...index.scanProblems, trashProblem(error)];
    }
  }
  // Only the folders that this landing moved: what others did elsewhere is still to be found.
  const moved = new Set(paths.filter((path) => !isInTrash(path)).flatMap(foldersAbove));
  for (const folder of moved) if (fingerprint.has(folder)) fingerprint.set(folder, stampOf(root, folder));
}

function foldersAbove(path: string): string[] {
  const segments = path.split("/").slice(0, -1);
  return segments.map((_, index) => segments.slice(0, index + 1).join("/"));
}

// ---- Ending ------------------------------------------------------------------------------------------------

function outdateLookAhead(root: string): void {
  if (ahead?.root === resolve(root)) ahead.isOutdated = true;
}

export function invalidateOccupancyIndex(root: string, reason: string): void {
  outdateLookAhead(root);
  if (current?.root === resolve(root)) invalidate(current, reason);
}

export function disposeOccupancyIndex(reason: string): void {
  if (current?.status !== "invalidated") noteInvalidation(reason);
  if (current) closeWatches(current);
  current = null;
  underWay = null;
  ahead = null;
}

function invalidate(index: OccupancyIndexState, reason: string): void {
  if (index.status === "invalidated") return;
  index.status = "invalidated";
  index.invalidatedBecause = reason;
  closeWatches(index);
  noteInvalidation(reason);
}

function noteInvalidation(reason: string): void {
  stats.invalidations = [...stats.invalidations, reason].slice(-100);
}

function closeWatches({ watches }: OccupancyIndexState): void {
  for (const watch of watches.splice(0)) watch.close();
}

setLandingObserver(occupancyLandingEnd);
setIdentityWriteListener(invalidateOccupancyIndex);
