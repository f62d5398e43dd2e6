/**
 * The steps that a sync takes with and without history, in their order:
 *
 * 1. Compare the three sides, and fetch what arrives.
 * 2. Give each thing one name on both sides (`settled-names.ts`), and compare again. From here on, a path is a thing.
 * 3. Put this computer's side of every conflict into the device Bin, and whatever else may be its last copy.
 * 4. Send this computer's changes. A failure from here on leaves the account ahead of the world, never behind.
 * 5. Bring the arrivals into the world: `plain-sync.ts` or `history-sync.ts`.
 * 6. Write the base. Until then the old one stands, and the next sync finds what was done equal and plans the rest again.
 *
 * A stop is a failure like any other, and as safe. Step 5 is never stopped.
 */
import { randomBytes } from "node:crypto";

import type { SyncProgress, SyncSummary } from "../../common/sync/sync-results.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { labelOfCopies } from "../world/bin/copies-label.ts";
import { type CopyKeeper, keepCopies } from "../world/bin/kept-copies.ts";
import {
  type AccountFile,
  type AccountRow,
  type FetchedFile,
  PATHS_A_REQUEST,
  type PersonalSyncRemote,
  ROWS_A_REQUEST,
} from "./account-copy.ts";
import { type SyncBase, syncBaseOf, type SyncMarks, type Twins } from "./sync-base.ts";
import {
  baseAfterSync,
  baseForPlanning,
  type FileHashes,
  isSyncablePath,
  planSync,
  type SyncAction,
  type SyncPlan,
  takesAccountFile,
} from "./sync-plan.ts";
import { changedAt, WITNESS_PATH, possiblyUnseenPaths, stillWatched } from "./unseen-texts.ts";
import {
  canBeNamedHere,
  fileForAccount,
  isTakenOnDisk,
  listWorldFiles,
  PICTURE_FILE,
  readSyncable,
  resolveInside,
} from "./world-listing.ts";

export interface SyncSetting extends CopyKeeper {
  root: string;
  worldName: string;
  accountId: string;
  remote: PersonalSyncRemote;
  stop: AbortSignal;
  onProgress: (progress: SyncProgress) => void;
}

/** A sync under way. */
export interface SyncRun extends SyncSetting {
  worldUid: string;
  store: SyncBase;
  local: Map<string, string>;
  /** With this computer's hash in the place of its twin's. */
  account: Map<string, string>;
  /** As the account listed them. */
  listed: Map<string, string>;
  removed: FileHashes;
  /** When that was, by this computer's clock. */
  listedAt: number;
  /** What tells the account's copy from others; null while it holds nothing that does. */
  witness: string | null;
  /** The copy that the last sync was with was deleted since. */
  isNewCopy: boolean;
  /** The world's folder came back from a backup, in which no text is newer than this. 0 otherwise. */
  backupUntil: number;
  twins: Twins;
  /** As the last sync left them; after `findUnseen`, as they are to be remembered once the copies are kept. */
  marks: SyncMarks;
  areMarksNew: boolean;
  /** Entries that have just got the names that they have there. */
  renamed: Set<string>;
  /** No conflicts by the plan, and yet their copies are kept. */
  unseen: readonly string[];
  /** Those of them that were written without having seen what is here, and so show nothing of it on purpose. */
  unaware: readonly string[];
  /** What the plan was made against. */
  base: Map<string, string>;
  plan: SyncPlan;
  /** The account's bytes, for each path that the plan takes from it and that is not left alone. */
  arrived: Map<string, FetchedFile>;
  /**
   * The reason, by path; empty where nobody need be told. Such a path keeps its base value, so the next sync decides
   * about it anew.
   */
  leftAlone: Map<string, string>;
}

/** In the base: both sides had it, and both have written in it since. */
export const CHANGED = "";

export function changedMeanwhile(path: string): string {
  return `${path} changed on this computer during the sync, so it waits for the next one.`;
}

export interface Route {
  takesPart?: (path: string) => boolean;
  /** Whether a file that leaves is gone before another one takes its name in other letter case. */
  makesWay?: boolean;
  /** Whether what arrives is written as it is, with the identity that it has there. */
  keepsBytes?: boolean;
}

export async function compareSides(
  setting: SyncSetting,
  worldUid: string,
  { takesPart = () => true, makesWay = false }: Route,
): Promise<SyncRun> {
  const { root, remote } = setting;
  const store = syncBaseOf(setting, worldUid);
  const askAccount = async () => {
    await remote.upsertWorld(worldUid, setting.worldName);
    return remote.listHashes(worldUid);
  };
  const listedAt = Date.now();
  const backupUntil = await store.backupUntil();
  const tooLarge = new Set<string>();
  const [remembered, sending, arriving, marks, onDisk, copy] = await Promise.all([
    store.read(),
    store.readSending(),
    store.readArriving(),
    store.readMarks(),
    listWorldFiles(root, setting.stop, tooLarge),
    askAccount(),
  ]);
  const witness = copy.removed.get(WITNESS_PATH) ?? null;
  const local = only(onDisk, takesPart);
  const account = new Map(only(copy.live, takesPart));
  const twins = await store.readTwins();
  for (const [path, twin] of twins) {
    if (account.get(path) === twin.account) account.set(path, twin.here);
    else twins.delete(path);
  }
  // An earlier sync never heard whether these arrived. What was written here since is newer, and no conflict with them.
  for (const [path, hash] of sending) if (copy.live.get(path) === hash) remembered.set(path, hash);
  // It may have ended before these were in the world, or after. So nobody knows which text was written in here since, and
  // without a base the later one stays.
  for (const [path, hash] of arriving) {
    const isWrittenIn = local.has(path) && local.get(path) !== remembered.get(path);
    if (isWrittenIn && copy.live.get(path) === hash) remembered.delete(path);
  }
  if (sending.size + arriving.size > 0) await store.write(remembered);
  // In another copy, only a row that says so is a removal. What has none is sent again.
  const lacksRows = [...remembered.keys()].some((path) => !copy.live.has(path) && !copy.removed.has(path));
  const isSameCopy =
    marks.witness !== null &&
    marks.witness === witness &&
    // It may have been deleted while its list was read, and the end of the list with it.
    (!lacksRows || (await remote.lookAtRows(worldUid, [WITNESS_PATH])).has(WITNESS_PATH));
  const base = only(
    baseForPlanning(account, remembered),
    (path) => takesPart(path) && (isSameCopy || account.has(path) || copy.removed.has(path)),
  );
  // The marks know this copy before the base does, and a failure in between would leave it the values of another one.
  if (!isSameCopy && base.size < remembered.size) await store.write(base);

  const { actions, same } = planSync(local, account, base);
  // Many disks find such a file under the new name too, when it was renamed elsewhere by letter case alone.
  const leaving = new Set(
    actions.flatMap(({ kind, path }) => (makesWay && kind === "pull-delete" ? path.toLowerCase() : [])),
  );
  const isMadeWayFor = (path: string) => !base.has(path) && leaving.has(path.toLowerCase());
  const leftAlone = new Map<string, string>();
  for (const path of tooLarge)
    if (takesPart(path)) leftAlone.set(path, `${path} was not sent: it is larger than 6 MB.`);
  for (const path of account.keys()) {
    if (local.has(path) || !isSyncablePath(path)) continue;
    if (!canBeNamedHere(path)) {
      leftAlone.set(
        path,
        `${path} was not brought in: this computer allows no such file name. Rename it on the device that it comes from.`,
      );
    } else if (await isTakenOnDisk(root, path, isMadeWayFor(path))) {
      leftAlone.set(
        path,
        `${path} was left as it is: on this computer it is larger than 6 MB, a link, or a kind of file that does not sync.`,
      );
    }
  }
  const plan = { actions: actions.filter(({ path }) => !leftAlone.has(path)), same };

  const wanted = plan.actions.filter(takesAccountFile).map(({ path }) => path);
  for (const path of wanted) resolveInside(root, path);
  const arrived = await fetchArrivals(setting, worldUid, wanted);
  for (const path of wanted) {
    if (!arrived.has(path))
      leftAlone.set(path, `${path} could not be downloaded from your account this time.`);
  }
  const sides = {
    local,
    account,
    listed: new Map(copy.live),
    removed: copy.removed,
    twins,
    base: new Map(base),
  };
  return {
    ...setting,
    ...sides,
    worldUid,
    store,
    marks,
    areMarksNew: false,
    witness,
    isNewCopy: marks.witness !== null && marks.witness !== witness,
    backupUntil,
    listedAt,
    unseen: [],
    unaware: [],
    renamed: new Set(),
    plan,
    arrived,
    leftAlone,
  };
}

/** Once the plan is made for good. */
export async function findUnseen(run: SyncRun): Promise<void> {
  const { marks, witness, isNewCopy, listedAt, arrived } = run;
  run.unseen = await possiblyUnseenPaths(run);
  // What was written after ours was sent knows it, and what is older than the text that ours replaced was brought back.
  run.unaware = run.unseen.filter((path) => {
    const { at, before } = marks.sent.get(path) ?? { at: Infinity, before: 0 };
    const changed = changedAt(arrived.get(path)?.content);
    return isNewCopy || !(changed > at || changed <= before);
  });
  run.marks = { witness, sent: stillWatched(marks, run.unseen, listedAt) };
  run.areMarksNew = witness !== marks.witness || run.marks.sent.size !== marks.sent.size;
}

async function fetchArrivals(
  { remote, onProgress }: SyncSetting,
  worldUid: string,
  paths: readonly string[],
): Promise<Map<string, FetchedFile>> {
  const arrived = new Map<string, FetchedFile>();
  for (const some of transfersOf(paths, (path) => path, PATHS_A_REQUEST)) {
    onProgress({ step: "receiving", done: arrived.size, total: paths.length });
    for (const [path, file] of await remote.fetchFiles(worldUid, some)) arrived.set(path, file);
  }
  return arrived;
}

/** As many files as this, for a picture can be as large as hundreds of texts. */
const A_PICTURE_COUNTS = 10;

/** What goes or comes in one request. Each has only so much time, also where the line is slow. */
function* transfersOf<Item>(
  items: readonly Item[],
  pathOf: (item: Item) => string,
  most: number,
): Generator<Item[]> {
  let transfer: Item[] = [];
  let count = 0;
  for (const item of items) {
    const counts = PICTURE_FILE.test(pathOf(item)) ? A_PICTURE_COUNTS : 1;
    if (count + counts > most) {
      yield transfer;
      transfer = [];
      count = 0;
    }
    transfer.push(item);
    count += counts;
  }
  if (transfer.length > 0) yield transfer;
}

/** Mostly all are kept, and the hashes of a large world need no copy. */
function only<Hashes extends FileHashes>(
  hashes: Hashes,
  isKept: (path: string) => boolean,
): Hashes | Map<string, string> {
  const others = [...hashes.keys()].filter((path) => !isKept(path));
  if (others.length === 0) return hashes;
  const kept = new Map(hashes);
  for (const path of others) kept.delete(path);
  return kept;
}

/** Answers how many copies of conflicts were kept. */
export async function keepConflictCopies(run: SyncRun, now = new Date()): Promise<number> {
  // A file that is left alone is not replaced, and its copies would fill the Bin sync by sync.
  const conflicts = run.plan.actions.flatMap((action) =>
    action.kind === "conflict" && action.hasLocal && !run.leftAlone.has(action.path) ? action.path : [],
  );
  const replaced = [...conflicts, ...run.unseen];
  const label = await labelOfCopies(run.root, replaced, run.local.keys(), { now });
  const read = (path: string) => readSyncable(resolveInside(run.root, path));
  const kept = await keepCopies(run, label, replaced, read, now);
  for (const path of replaced) if (!kept.has(path)) run.leftAlone.set(path, changedMeanwhile(path));
  if (run.areMarksNew) await run.store.writeMarks(run.marks);
  return conflicts.filter((path) => kept.has(path)).length;
}

/** Answers how many rows were sent. Only one request's files are in memory at a time. */
export async function sendOwnChanges(run: SyncRun): Promise<number> {
  const outgoing = run.plan.actions.filter(({ kind }) => kind === "push" || kind === "push-delete");
  if (outgoing.length === 0) return 0;
  let sent = 0;
  try {
    for (const actions of transfersOf(outgoing, ({ path }) => path, ROWS_A_REQUEST)) {
      run.onProgress({ step: "sending", done: sent, total: outgoing.length });
      sent += await sendPortion(run, actions);
    }
  } finally {
    await run.store.writeMarks(run.marks);
  }
  return sent;
}

async function sendPortion(run: SyncRun, actions: readonly SyncAction[]): Promise<number> {
  const rows = await rowsOf(run, actions);
  const overtaken = await overtakenPaths(run, actions, rows);
  const files: AccountFile[] = [];
  for (const { kind, path } of actions) {
    if (overtaken.has(path)) {
      run.leftAlone.set(
        path,
        `${path} changed on another device during the sync, so it waits for the next one.`,
      );
      continue;
    }
    const file = kind === "push" ? await fileForAccount(run.root, path) : removalOf(path, run.base.get(path));
    if (file) files.push(file);
    else run.leftAlone.set(path, changedMeanwhile(path));
    if (!file || file.deleted) continue;
    run.local.set(path, file.hash);
    run.marks.sent.set(path, { at: Date.now(), before: Date.parse(rows.get(path)?.sentAt ?? "") || 0 });
  }
  await send(run, files);
  return files.length;
}

/** Notes what is sent before it is: the line may fail, or Tavro end, after the account has it. */
export async function send(run: SyncRun, files: readonly AccountFile[]): Promise<void> {
  const { remote, worldUid, store } = run;
  const sending = await store.readSending();
  for (const { path, hash, deleted } of files) if (!deleted) sending.set(path, hash);
  await store.writeSending(sending);
  if (run.witness !== null) return remote.putFiles(worldUid, files);
  const row = removalOf(WITNESS_PATH, randomBytes(32).toString("hex"));
  await remote.putFiles(worldUid, [row, ...files]);
  run.witness = run.marks.witness = row.hash;
}

/** Those that another device has sent since the listing, which may be minutes old by now. */
export async function overtakenPaths(
  run: SyncRun,
  files: readonly { path: string }[],
  rows?: ReadonlyMap<string, AccountRow>,
): Promise<Set<string>> {
  const found = rows ?? (await rowsOf(run, files));
  const paths = files.map(({ path }) => path);
  return new Set(paths.filter((path) => found.get(path)?.hash !== run.listed.get(path)));
}

function rowsOf({ remote, worldUid }: SyncRun, files: readonly { path: string }[]) {
  const paths = files.map(({ path }) => path);
  return remote.lookAtRows(worldUid, paths);
}

/** The last moment to stop. What arrives is noted before it is written, for Tavro may end before the base knows it. */
export async function beginToBringIn({ stop, onProgress, store, arrived }: SyncRun): Promise<void> {
  stop.throwIfAborted();
  onProgress({ step: "saving" });
  const texts = [...arrived].filter(([path]) => path.endsWith(".md"));
  await store.writeArriving(new Map(texts.map(([path, { content }]) => [path, sha256OfBytes(content)])));
}

export function removalOf(path: string, hash = ""): AccountFile {
  return { path, hash, content: null, encoding: "utf8", deleted: true };
}

/** `undone`: further paths whose action did not happen. */
export function nextBase(run: SyncRun, undone: Iterable<string> = []): Map<string, string> {
  const next = baseAfterSync(run.local, run.account, run.plan);
  for (const path of [...run.leftAlone.keys(), ...undone]) {
    const before = run.base.get(path);
    if (before === undefined) next.delete(path);
    else next.set(path, before);
  }
  return next;
}

export function summaryOf(
  run: SyncRun,
  counts: Pick<SyncSummary, "pushed" | "pulled" | "deleted">,
): SyncSummary {
  const conflicts = run.plan.actions.flatMap((action) =>
    action.kind === "conflict" && !run.leftAlone.has(action.path) ? action : [],
  );
  const returned = conflicts.filter(({ hasLocal }) => !hasLocal).length;
  const unsure = conflicts.flatMap(({ path }) => (run.base.has(path) ? [] : path));
  const skipped = [...run.leftAlone].flatMap(([path, reason]) => (reason ? { path, reason } : []));
  const kept = run.unseen.length;
  const { same } = run.plan;
  const renamed = [...run.renamed].filter((path) => run.account.get(path) === run.local.get(path));
  return {
    ok: true,
    ...counts,
    pulled: counts.pulled + renamed.length,
    conflicts: conflicts.map(({ path }) => path),
    ...(returned > 0 && { returned }),
    ...(unsure.length > 0 && { unsure }),
    same,
    ...(kept > 0 && { kept }),
    ...(skipped.length > 0 && { skipped }),
  };
}
