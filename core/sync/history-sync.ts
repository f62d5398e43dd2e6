/**
 * The sync of a world with history: all arrivals land as one recorded change, or none does. The world's Bin travels as
 * recorded removals and restores, never as files.
 */
import { posix } from "node:path";

import type { CrossFamilyRefusal } from "../../common/cross-family.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import type { EntryMove } from "../../common/renames/entry-move.ts";
import type { RenameContext } from "../../common/renames/references.ts";
import { planWorldFiles, readWorldFiles } from "../../common/renames/world-files.ts";
import type { PersonalSyncResult, SyncSummary } from "../../common/sync/sync-results.ts";
import { messageOf, textOrEmpty } from "../../common/unknown-values.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { readEntryFile, readEntryFileStrictly } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { persistBuiltCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import { caseInsensitiveSibling } from "../entries/entry-rename-planning.ts";
import { followEntryRename } from "../entries/entry-rename-follow-up.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";
import { oneFileAddressOfPath } from "../formats/one-file-address.ts";
import { readAllTombstones } from "../formats/tombstone-store.ts";
import { PERSONAL_SYNC_SUBSYSTEM } from "../history/activity/activity-words.ts";
import { readJournal } from "../history/journal/change-journal.ts";
import { getEntityRevision, readRevisionState } from "../history/journal/revision-state.ts";
import { assetsWithHistory } from "../history/saves/asset-facts.ts";
import { objectTarget, singletonContent } from "../history/saves/revision-targets.ts";
import { identifyNewcomersLocked } from "../identity/newcomers.ts";
import type {
  CrossFamilyIntent,
  CrossFamilyMember,
  LandedMember,
  MemberOf,
} from "../saving/cross-family-types.ts";
import { prepareOneFileMember } from "../saving/one-file-writers.ts";
import type { BuiltIntent } from "../saving/persistence-dispatcher.ts";
import { causeOfRefusal, ChangedOutside } from "../saving/refusal-cause.ts";
import { saveSingleton } from "../saving/singleton-save.ts";
import { folderMapsOf } from "../schemas/schema-folder-maps.ts";
import { readRegistryIndex } from "../singletons/pack-registry.ts";
import { planSingletonAction, SETTINGS_FILES } from "../singletons/settings-files.ts";
import { listSingletonWithToken } from "../singletons/singleton-listing.ts";
import { lifecycleCompletenessProblem } from "../world/bin/entry-bin-completeness.ts";
import { isUndeletable } from "../world/bin/one-file-bin.ts";
import { occupancyForProof } from "../world/occupancy/occupancy-index.ts";
import type { AccountFile } from "./account-copy.ts";
import {
  classifyIncoming,
  type IncomingChange,
  type IncomingVerdict,
  type RecordedArrival,
  renamedEntry,
} from "./incoming-changes.ts";
import { joinFiles, rememberJoined } from "./joined-files.ts";
import { keepHiding } from "./kept-hiding.ts";
import { arrivingMoves, tellOfMoves, typesWithEntry } from "./moved-entries.ts";
import { keepCalendarInUse, keepNeededTypes } from "./needed-types.ts";
import {
  isPicture,
  type KnownPictures,
  picturesToRename,
  readPictureList,
  takePictureList,
  withPictureRows,
} from "./picture-list.ts";
import { isBinPath, type SyncAction } from "./sync-plan.ts";
import {
  beginToBringIn,
  compareSides,
  keepConflictCopies,
  nextBase,
  overtakenPaths,
  removalOf,
  send,
  sendOwnChanges,
  summaryOf,
  type SyncRun,
  type SyncSetting,
} from "./sync-steps.ts";
import { fileForAccount, identityOf, readSyncable, resolveInside } from "./world-listing.ts";

const PERSONAL_SYNC_INTENT = "Synced from your phone";

/** `earlier` is what the rounds before this one did. */
export async function syncHistoryWorld(
  setting: SyncSetting,
  worldUid: string,
  earlier?: SyncSummary,
): Promise<PersonalSyncResult> {
  const { root } = setting;
  // What another program added would get one identity here and another one on the computer that it is sent to.
  await withWorldTransaction(root, () => identifyNewcomersLocked(root));
  const run = await compareSides(setting, worldUid, { takesPart: (path) => !isBinPath(path) });
  const { folderToType, typeToFolder } = folderMapsOf(await listSchemaFolders(root));
  keepNeededTypes(run, typeToFolder);
  await keepCalendarInUse(run);
  await joinFiles(run);
  await keepHiding(run);
  const known = await knownPictures(run);
  const classified = await withRecordablePictures(run, known, await classifyArrivals(run, folderToType));
  const recorded = await withoutIncompleteRemovals(run, classified, typeToFolder);
  const conflictCopies = await keepConflictCopies(run);
  const pushed = await sendOwnChanges(run);

  const members = recorded.map(({ member }) => member);
  if (members.length > 0) beginToBringIn(run);
  const landing =
    members.length > 0
      ? await persistBuiltCrossFamilyIntent(
          root,
          async () =>
            syncIntentLocked(root, await withFreeIdentitiesLocked(run, members, folderToType), known),
          typeToFolder,
        )
      : null;
  // The next opening of the world finishes an interrupted one.
  if (landing?.ok || landing?.status === "interrupted-recoverable") tellOfMoves(run, renamesAmong(recorded));
  if (landing && !landing.ok) {
    const arrivals = recorded.flatMap(({ path, from }) => (from === undefined ? path : [path, from]));
    await run.store.write(nextBase(run, arrivals));
    return {
      ok: false,
      reason: "failed",
      message: refusalMessage(landing, {
        pushed: pushed + (earlier?.pushed ?? 0),
        conflictCopies,
        isFirstRound: !earlier,
      }),
    };
  }
  for (const member of members) {
    if (member.family === "entry-rename") await followRename(setting, member, typeToFolder);
  }
  await settle(run, recorded, landing?.results ?? []);
  const deleted = members.filter(isRemoval).length;
  const arrivals = recorded.filter(({ path, member }) => isRemoval(member) || run.arrived.has(path));
  const counted = summaryOf(run, { pushed, pulled: arrivals.length - deleted, deleted });
  // A file is shown by the name of its entry, which lies elsewhere after a rename.
  const placeNow = new Map(arrivals.map(({ path, from }) => [from, path]));
  const round = { ...counted, conflicts: counted.conflicts.map((path) => placeNow.get(path) ?? path) };
  const summary = earlier ? inBoth(earlier, round) : round;
  const isNewTypeOrCalendar = ({ path }: RecordedArrival) =>
    ["schema", "calendar"].includes(oneFileAddressOfPath(path)?.kind ?? "") && !run.local.has(path);
  const isNameTaken = ({ from }: RecordedArrival) => from !== undefined && run.account.has(from);
  // Entries that came with their type were left alone, as nothing here knew their folder yet, and so was a calendar that
  // leaves for a new one, and what takes the name that another entry had until now. Settings that were sent with the old
  // name of an entry have followed it, and go out once more.
  const needsAnotherRound = (arrival: RecordedArrival) =>
    isNameTaken(arrival) ||
    arrival.member.family === "entry-rename" ||
    (run.leftAlone.size > 0 && isNewTypeOrCalendar(arrival));
  if (!recorded.some(needsAnotherRound)) return summary;
  return syncHistoryWorld(setting, worldUid, summary);
}

function inBoth(first: SyncSummary, second: SyncSummary): SyncSummary {
  const kept = (first.kept ?? 0) + (second.kept ?? 0);
  const returned = (first.returned ?? 0) + (second.returned ?? 0);
  return {
    ...second,
    pushed: first.pushed + second.pushed,
    pulled: first.pulled + second.pulled,
    deleted: first.deleted + second.deleted,
    conflicts: [...new Set([...first.conflicts, ...second.conflicts])],
    ...(returned > 0 && { returned }),
    ...(kept > 0 && { kept }),
  };
}

function renamesAmong(recorded: readonly RecordedArrival[]): EntryMove[] {
  return recorded.flatMap(({ path, from, member }) =>
    member.family === "entry-rename" && from !== undefined
      ? { objectUid: textOrEmpty(member.frontmatter["object_uid"]), fromPath: from, toPath: path }
      : [],
  );
}

/** The files that name the entry and came from no computer that knew its new name. */
async function followRename(
  { root, dataFolder }: SyncSetting,
  { type, fromId, toId, frontmatter }: MemberOf<"entry-rename">,
  typeToFolder: FolderMap,
): Promise<void> {
  const clashTypes = await typesWithEntry(root, fromId, typeToFolder);
  const renamed = { type, fromId, toId, ambiguous: clashTypes.length > 0 };
  const { failed } = await withWorldTransaction(root, () => followEntryRename(root, renamed, dataFolder));
  for (const { what, reason } of failed) warnOfOldName(what, reason);
  const context = { fromId, toId, renamedType: type, clashTypes };
  await followInSettings(root, context, frontmatter["object_uid"]).catch((error: unknown) =>
    warnOfOldName("the world's settings", messageOf(error)),
  );
}

async function followInSettings(root: string, rename: RenameContext, objectUid: unknown): Promise<void> {
  const files = await readWorldFiles((family) => {
    // Of these files, only the pack registry has no reader in the table.
    const { read = readRegistryIndex, parseStrict } = SETTINGS_FILES[family];
    return listSingletonWithToken(root, family, () => read(root), parseStrict);
  });
  for (const { family, action, expected } of planWorldFiles(files, rename, objectUid).changes) {
    await saveSingleton(root, {
      family,
      intent: PERSONAL_SYNC_INTENT,
      subsystem: PERSONAL_SYNC_SUBSYSTEM,
      expected,
      prepare: planSingletonAction(root, action),
    }).catch((error: unknown) => warnOfOldName(family, messageOf(error)));
  }
}

function warnOfOldName(what: string, reason: string): void {
  console.warn(`[devadidov] ${what} kept an old file name: ${reason}`);
}

function isRemoval(member: CrossFamilyMember): boolean {
  return "action" in member && member.action === "trash";
}

async function classifyArrivals(run: SyncRun, folderToType: FolderMap): Promise<RecordedArrival[]> {
  const changes = run.plan.actions.flatMap((action) => changeOf(run, action) ?? []);
  if (changes.length === 0) return [];
  // What cannot come back, because its place is taken or it comes back already, would have the whole landing refused.
  const arriving = new Set(changes.map(({ path }) => path));
  const records = (await readAllTombstones(run.root)).records;
  let bin = records.filter(
    ({ record }) => record.state === "trashed" && !run.local.has(record.original_path),
  );
  const moves = await arrivingMoves(run);
  const recorded = await arrivingRenames(run, moves, folderToType);
  const { waiting, makingWay } = takenNames(run, moves);
  // Not removed there, as others that make way are.
  const swapped = moves.find(({ fromPath, toPath }) => run.local.has(toPath) && makingWay.has(fromPath));
  const aside = swapped && (await renamedAside(run, swapped, folderToType));
  if (aside) recorded.push(aside);
  const renamed = new Set(recorded.flatMap(({ path, from }) => [path, from]));
  for (const path of waiting) run.leftAlone.set(path, "");
  for (const path of await replacedEntries(run, changes, folderToType)) makingWay.add(path);
  const changedHere = new Set(
    changes.flatMap(({ path, localHash }) => (localHash === undefined ? [] : path.toLowerCase())),
  );
  for (const change of changes) {
    const { path, localHash } = change;
    if (renamed.has(path) || run.leftAlone.has(path)) continue;
    if (localHash === undefined && changedHere.has(path.toLowerCase())) {
      // To the landing both are one file, and it would refuse them and all others. This one comes with the next sync.
      run.leftAlone.set(path, "");
      continue;
    }
    const free = bin.filter(({ record: { original_path: place } }) => place === path || !arriving.has(place));
    const makesWay = makingWay.has(path) && localHash !== undefined;
    const step = makesWay ? ({ kind: "remove", path, localHash } as const) : change;
    const verdict = await withoutRefused(run.root, classifyIncoming(step, folderToType, free));
    if ("skip" in verdict) {
      run.leftAlone.set(verdict.path, verdict.skip);
      continue;
    }
    recorded.push(makesWay ? { ...verdict, from: path } : verdict);
    const restored = verdict.restore && bin.find(({ token }) => token === verdict.member.expected);
    if (restored) bin = bin.filter(({ record }) => record.original_path !== restored.record.original_path);
  }
  return recorded;
}

/** As a removal and a new entry, it would be cut off from its history and from what others propose for it. */
async function arrivingRenames(
  { root, local, arrived, leftAlone }: SyncRun,
  moves: readonly EntryMove[],
  folderToType: FolderMap,
): Promise<RecordedArrival[]> {
  const renames: RecordedArrival[] = [];
  for (const { fromPath, toPath } of moves) {
    if (local.has(toPath) || renames.some(({ path }) => path === toPath)) continue;
    const left = { kind: "remove", path: fromPath, localHash: local.get(fromPath)! } as const;
    const arriving = { path: toPath, content: arrived.get(toPath)!.content };
    const rename = renamedEntry(left, arriving, folderToType);
    if (!rename && toPath.toLowerCase() === fromPath.toLowerCase()) {
      // As a removal and a new entry they would be one file to the landing, which refuses them and all others.
      leftAlone.set(fromPath, "");
      leftAlone.set(
        toPath,
        `${toPath} was not brought in: it is ${fromPath} here, and Tavro cannot change the letter case of this name. Give the file its old name on the device that it comes from.`,
      );
    }
    // Where letter case tells no files apart, the new name may be taken.
    if (!rename || (await caseInsensitiveSibling(resolveInside(root, toPath), fromPath))) continue;
    renames.push(rename);
  }
  return renames;
}

/**
 * An entry that takes the name of another one must not be written over it: whoever may read the old one would find the
 * other's words there. So the old one leaves first, and the other is renamed in the next round.
 */
function takenNames({ local }: SyncRun, moves: readonly EntryMove[]) {
  const toTaken = moves.filter(({ toPath }) => local.has(toPath));
  const waiting = new Set(toTaken.map(({ fromPath }) => fromPath));
  // Those that swapped their names would wait for each other.
  if (toTaken.every(({ toPath }) => waiting.has(toPath))) waiting.delete(toTaken[0]?.toPath ?? "");
  const makingWay = new Set(toTaken.flatMap(({ toPath }) => (waiting.has(toPath) ? [] : toPath)));
  return { waiting, makingWay };
}

/**
 * Of entries that swapped their names, one gets a third name until the next round. Null where Tavro would not rename it: then
 * it goes to the Bin, and arrives as a new one.
 */
async function renamedAside(
  { root, worldUid, remote, local }: SyncRun,
  { objectUid, fromPath }: EntryMove,
  folderToType: FolderMap,
): Promise<RecordedArrival | null> {
  const localHash = local.get(fromPath)!;
  const path = posix.join(posix.dirname(fromPath), `${objectUid}.md`);
  const text = (await readEntryFile(root, fromPath)) ?? "";
  const content = Buffer.from(text.replace(/^id:.*$/m, `id: ${objectUid}`));
  const aside = renamedEntry({ kind: "remove", path: fromPath, localHash }, { path, content }, folderToType);
  // Else the next round would take it for a new entry of this computer, and send it.
  if (aside) await remote.putFiles(worldUid, [removalOf(path, localHash)]);
  return aside;
}

/** Entries whose names belong to others there by now. They make way for the same reason. */
async function replacedEntries(
  { root, leftAlone }: SyncRun,
  changes: readonly IncomingChange[],
  folderToType: FolderMap,
): Promise<string[]> {
  const replaced = new Map<string, string>();
  for (const change of changes) {
    const { path, localHash } = change;
    const uid = change.kind === "upsert" && localHash !== undefined && identityOf(path, change.content);
    if (!uid) continue;
    const uidHere = identityOf(path, await readSyncable(resolveInside(root, path)));
    if (uidHere === null || uidHere === uid) continue;
    const verdict = classifyIncoming(change, folderToType, []);
    if ("member" in verdict && verdict.member.family === "entry") replaced.set(path, uidHere);
  }
  if (replaced.size === 0) return [];
  const { holdersOf } = await withWorldTransaction(root, () => occupancyForProof(root, folderToType));
  for (const [path, uidHere] of replaced) {
    // Another program copied a file, and nothing can be recorded until the person has said which is the original.
    if (holdersOf(uidHere).length > 1) leftAlone.set(path, "");
  }
  return [...replaced.keys()];
}

/** One object that cannot be saved as it is would have the whole landing refused, at this sync and at every later one. */
async function withoutRefused(root: string, verdict: IncomingVerdict): Promise<IncomingVerdict> {
  if ("skip" in verdict) return verdict;
  const { path, member } = verdict;
  if (member.family === "one-file-lifecycle" && isRemoval(member) && member.address) {
    return isUndeletable(member.address)
      ? { path, skip: `${path} is a part of every world, so it was not removed here.` }
      : verdict;
  }
  const unsavable = { path, skip: `${path} is not in a form that Tavro can save, so it was not brought in.` };
  if (member.family === "entry") {
    const isUnderstood = (text: string | null) =>
      text === null || parseMarkdownUncached(text).parseErrors.length === 0;
    const here = await readEntryFileStrictly(root, path).then(isUnderstood, () => false);
    return here ? verdict : unsavable;
  }
  if (member.family === "singleton") {
    const { action, text = null } = member;
    const proveRecordable = async () => {
      for (const version of [text, await readEntryFileStrictly(root, path)])
        if (version !== null) singletonContent(action.family, version);
    };
    return proveRecordable().then(
      () => verdict,
      () => unsavable,
    );
  }
  if (member.family !== "one-file") return verdict;
  const { writer, address, data } = member;
  const prior = await readEntryFile(root, path);
  return prepareOneFileMember(writer, { root, address, data, prior }).then(
    () => verdict,
    () => unsavable,
  );
}

function changeOf({ local, arrived }: SyncRun, { kind, path }: SyncAction): IncomingChange | null {
  const [localHash, content] = [local.get(path), arrived.get(path)?.content];
  if (kind === "pull-delete" && localHash !== undefined) return { kind: "remove", path, localHash };
  return content ? { kind: "upsert", path, content, localHash } : null;
}

async function knownPictures(run: SyncRun): Promise<KnownPictures> {
  const rows = await takePictureList(run);
  const isAsked = rows.length > 0;
  return {
    rows,
    spent: new Set(isAsked ? assetsWithHistory(await readJournal(run.root, run.worldUid)) : []),
  };
}

async function withRecordablePictures(
  run: SyncRun,
  known: KnownPictures,
  recorded: RecordedArrival[],
): Promise<RecordedArrival[]> {
  const pictures = recorded.filter(({ member }) => isPicture(member));
  if (pictures.length === 0 && known.rows.length === 0) return recorded;
  const list = await readPictureList(run.root);
  if (list.ok) return [...recorded, ...(await picturesToRename(run, list, known))];
  for (const { path } of pictures) {
    run.leftAlone.set(
      path,
      `${path} was not brought in: ${list.reason}, so a new picture cannot be registered.`,
    );
  }
  return recorded.filter(({ member }) => !isPicture(member));
}

/**
 * A type that still has entries here, the calendar in use here, or half of a relationship cannot leave alone. Waiting here,
 * it lets the others land.
 */
async function withoutIncompleteRemovals(
  run: SyncRun,
  recorded: RecordedArrival[],
  typeToFolder: FolderMap,
): Promise<RecordedArrival[]> {
  const removals = recorded.flatMap(({ path, member }, index) => {
    const address = member.family === "one-file-lifecycle" ? (member.address ?? null) : null;
    const plan = { action: "trash", activePath: path, entryId: address?.id ?? "", address } as const;
    return isRemoval(member) ? [{ index, plan }] : [];
  });
  const settings = recorded.flatMap(({ path, member }) =>
    member.family === "singleton" ? [{ relativePath: path, proposedBytes: member.text ?? "" }] : [],
  );
  const found = await lifecycleCompletenessProblem(run.root, removals, settings, typeToFolder);
  if (!found) return recorded;
  const { path } = recorded[found.member]!;
  run.leftAlone.set(path, `${path} was not removed here: ${found.problem}.`);
  // The others may have needed this one.
  return withoutIncompleteRemovals(run, recorded.toSpliced(found.member, 1), typeToFolder);
}

/**
 * A new entry keeps the identity that it has on the other device. One that something else here has or had would have the
 * whole landing refused, so such an entry gets one of this computer's, which the other device then takes over.
 */
async function withFreeIdentitiesLocked(
  { root, worldUid }: SyncRun,
  members: readonly CrossFamilyMember[],
  folderToType: FolderMap,
): Promise<CrossFamilyMember[]> {
  if (!members.some((member) => "newUid" in member)) return [...members];
  const occupancy = await occupancyForProof(root, folderToType);
  const state = await readRevisionState(root, worldUid);
  const given = new Set<string>();
  return members.map((member) => {
    if (member.family !== "entry" || member.newUid === undefined) return member;
    const { newUid, ...entry } = member;
    const target = objectTarget({ kind: "entry", type: member.type, id: member.id }, newUid);
    const isTaken =
      given.has(newUid) ||
      occupancy.holdersOf(newUid).length > 0 ||
      occupancy.reservedBy(newUid) !== undefined ||
      (state !== null && getEntityRevision(state, target) !== null);
    given.add(newUid);
    return isTaken ? entry : member;
  });
}

async function syncIntentLocked(
  root: string,
  arrivals: readonly CrossFamilyMember[],
  known: KnownPictures,
): Promise<BuiltIntent<CrossFamilyIntent>> {
  const list = arrivals.some(isPicture) ? await readPictureList(root) : null;
  if (list && !list.ok) {
    const error = `${list.reason}, so the pictures that arrived could not be registered`;
    return { ok: false, status: "unreadable-target", error };
  }
  const members = list ? withPictureRows(arrivals, list, new Date(), known) : arrivals;
  return { ok: true, intent: { intent: PERSONAL_SYNC_INTENT, subsystem: PERSONAL_SYNC_SUBSYSTEM, members } };
}

/**
 * Writes the base, and sends back what landed with other bytes than it arrived with: a recorded edit is rebuilt from its
 * contents. Should that sending fail, the first base makes them ordinary changes for the next sync to send.
 */
async function settle(
  run: SyncRun,
  recorded: readonly RecordedArrival[],
  results: readonly LandedMember[],
): Promise<void> {
  const landed = new Map(results.map(({ relativePath, token }) => [relativePath, token]));
  // An entry that came back under its old name has not arrived under its new one: that must not read as a removal next.
  const stillToCome = recorded.filter(({ path, restore }) => restore && !landed.has(path));
  const base = nextBase(
    run,
    stillToCome.map(({ path }) => path),
  );
  // Nor has another entry that took the old name of a renamed one.
  for (const { from } of recorded) if (from !== undefined) base.delete(from);
  const rebuilt: AccountFile[] = [];
  for (const { path, restore, member } of recorded) {
    const hash = landed.get(path);
    if (hash === undefined || isRemoval(member) || hash === run.account.get(path)) continue;
    const arrival = run.arrived.get(path);
    if (!arrival) base.set(path, hash);
    else if (restore) {
      // The other device's version arrives with the next sync. What the Bin kept may exist nowhere else, so the two
      // are to meet as a conflict, which keeps a copy.
      base.delete(path);
    } else if (arrival.isFromDesktop && member.family === "one-file") {
      run.twins.set(path, { account: sha256OfBytes(arrival.content), here: hash });
      base.set(path, hash);
    } else {
      const file = await fileForAccount(run.root, path);
      if (file) rebuilt.push(file);
    }
  }
  await rememberJoined(run, base);
  await run.store.write(base, run.twins);
  if (rebuilt.length === 0) return;
  const overtaken = await overtakenPaths(run, rebuilt);
  const sentBack = rebuilt.filter(({ path }) => !overtaken.has(path));
  await send(run, sentBack);
  for (const { path, hash } of sentBack) base.set(path, hash);
  await run.store.write(base);
}

function refusalMessage(
  refusal: CrossFamilyRefusal,
  done: { pushed: number; conflictCopies: number; isFirstRound: boolean },
): string {
  const { status, error } = refusal;
  // Some files may be in place already, and the sentence says when the others follow.
  if (status === "interrupted-recoverable") return error;
  const cause = causeOfRefusal(refusal);
  const [broughtIn, changed] = done.isFirstRound
    ? [
        "The changes from your other device were not brought in, and nothing in this world was changed",
        "Nothing in this world was changed.",
      ]
    : [
        "Only some of the changes from your other device were brought in",
        "Only some of the changes from your other device were brought in.",
      ];
  const sentences = [
    cause instanceof ChangedOutside
      ? `${cause.path} was changed outside Tavro, so its Vodeziz' Eviz history does not know the copy on this computer. Tavro cannot bring changes into this world until that is resolved, and it cannot be resolved from Tavro yet: a coming update adds a way. ${changed}`
      : `${broughtIn}: ${error}`,
    done.pushed > 0 && "This computer's own changes were saved to your account.",
    done.conflictCopies === 1 &&
      "A copy of one page changed in both places was also put in this computer's Bin; the page itself is unchanged.",
    done.conflictCopies > 1 &&
      `Copies of ${done.conflictCopies} pages changed in both places were also put in this computer's Bin; the pages themselves are unchanged.`,
  ];
  return sentences.filter(Boolean).join(" ");
}
