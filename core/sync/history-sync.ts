/**
 * The sync of a world with history: once the names are settled, all arrivals land as one recorded change, or none does. The
 * world's Bin travels as recorded removals and restores, never as files.
 */
import type { CrossFamilyRefusal } from "../../common/cross-family.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import type { PersonalSyncResult, SyncSummary } from "../../common/sync/sync-results.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { objectUidOfFile } from "../disk/object-uid.ts";
import { readEntryFile, readEntryFileStrictly } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { persistBuiltCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";
import { oneFileAddressOfPath } from "../formats/one-file-address.ts";
import { readAllTombstones } from "../formats/tombstone-store.ts";
import { PERSONAL_SYNC_SUBSYSTEM } from "../history/activity/activity-words.ts";
import { readJournal } from "../history/journal/change-journal.ts";
import { assetsWithHistory } from "../history/saves/asset-facts.ts";
import { withFreeIdentitiesLocked } from "../history/saves/free-identities.ts";
import { singletonContent } from "../history/saves/revision-targets.ts";
import { identifyNewcomersLocked } from "../identity/newcomers.ts";
import type { CrossFamilyIntent, CrossFamilyMember, LandedMember } from "../saving/cross-family-types.ts";
import { prepareOneFileMember } from "../saving/one-file-writers.ts";
import type { BuiltIntent } from "../saving/persistence-dispatcher.ts";
import { causeOfRefusal, ChangedOutside } from "../saving/refusal-cause.ts";
import { folderMapsOf } from "../schemas/schema-folder-maps.ts";
import { lifecycleCompletenessProblem } from "../world/bin/entry-bin-completeness.ts";
import { isUndeletable } from "../world/bin/one-file-bin.ts";
import type { AccountFile } from "./account-copy.ts";
import {
  classifyIncoming,
  type IncomingChange,
  type IncomingVerdict,
  type RecordedArrival,
} from "./incoming-changes.ts";
import { rememberJoined } from "./joined-files.ts";
import {
  isPicture,
  type KnownPictures,
  readPictureList,
  takePictureList,
  withPictureRows,
} from "./picture-list.ts";
import { PERSONAL_SYNC_INTENT } from "./first-saves.ts";
import { settledRun } from "./settled-run.ts";
import { isBinPath, type SyncAction } from "./sync-plan.ts";
import {
  beginToBringIn,
  keepConflictCopies,
  nextBase,
  overtakenPaths,
  send,
  sendOwnChanges,
  summaryOf,
  type SyncRun,
  type SyncSetting,
} from "./sync-steps.ts";
import { fileForAccount } from "./world-listing.ts";

/** `earlier` is what the rounds before this one did. */
export async function syncHistoryWorld(
  setting: SyncSetting,
  worldUid: string,
  earlier?: SyncSummary,
): Promise<PersonalSyncResult> {
  const { root } = setting;
  // What another program added would get one identity here and another one on the computer that it is sent to.
  await withWorldTransaction(root, () => identifyNewcomersLocked(root));
  const route = { takesPart: (path: string) => !isBinPath(path) };
  const { run, unnamed, later } = await settledRun(setting, worldUid, route);
  for (const { fromPath, toPath } of unnamed) {
    // As a removal and a new entry, both would be one file to the landing, or one entry.
    const isOtherCase = toPath.toLowerCase() === fromPath.toLowerCase();
    if (!isOtherCase && run.account.has(toPath)) continue;
    const path = isOtherCase ? toPath : fromPath;
    const reason = `${path} was not brought in: something here has that name, and Tavro cannot give it another one. Change the name on the device that it comes from.`;
    run.leftAlone.set(fromPath, "").set(path, reason);
  }
  const { folderToType, typeToFolder } = folderMapsOf(await listSchemaFolders(root));
  const known = await knownPictures(run);
  const classified = await withRecordablePictures(run, await classifyArrivals(run, folderToType));
  const recorded = await withoutIncompleteRemovals(run, classified, typeToFolder);
  const conflictCopies = await keepConflictCopies(run);
  const pushed = later + (await sendOwnChanges(run));

  const members = recorded.map(({ member }) => member);
  if (members.length > 0) await beginToBringIn(run);
  const landing =
    members.length > 0
      ? await persistBuiltCrossFamilyIntent(
          root,
          async () => {
            const identified = (some: readonly CrossFamilyMember[]) =>
              withFreeIdentitiesLocked(root, some, folderToType, { mayReturn: true });
            const free = await identified(members);
            // A copied file gets the identity that the other computer gives it, once the person has answered there.
            const own = free.map((member, index) => {
              const { path } = recorded[index]!;
              const content = run.arrived.get(path)?.content;
              if (member === members[index] || member.family !== "entry" || !content) return member;
              return { ...member, newUid: objectUidOfFile(worldUid, path, sha256OfBytes(content)) };
            });
            return syncIntentLocked(root, await identified(own), known);
          },
          typeToFolder,
        )
      : null;
  if (landing && !landing.ok) {
    await run.store.write(
      nextBase(
        run,
        recorded.map(({ path }) => path),
      ),
    );
    return {
      ok: false,
      reason: "failed",
      message: refusalMessage(landing, {
        pushed: pushed + (earlier?.pushed ?? 0),
        conflictCopies,
        isFirstRound: !earlier && run.renamed.size === 0,
      }),
    };
  }
  await settle(run, recorded, landing?.results ?? []);
  const deleted = members.filter(isRemoval).length;
  const arrivals = recorded.filter(({ path, member }) => isRemoval(member) || run.arrived.has(path));
  const round = summaryOf(run, { pushed, pulled: arrivals.length - deleted, deleted });
  const summary = earlier ? inBoth(earlier, round) : round;
  const isNewTypeOrCalendar = ({ path }: RecordedArrival) =>
    ["schema", "calendar"].includes(oneFileAddressOfPath(path)?.kind ?? "") && !run.local.has(path);
  // Entries that came with their type were left alone, as nothing here knew their folder yet, and so was a calendar that
  // leaves for a new one.
  const isAwaited = run.leftAlone.size > 0 && recorded.some(isNewTypeOrCalendar);
  if (!isAwaited && !recorded.some(({ restore }) => restore)) return summary;
  return syncHistoryWorld(setting, worldUid, summary);
}

function inBoth(first: SyncSummary, second: SyncSummary): SyncSummary {
  const kept = (first.kept ?? 0) + (second.kept ?? 0);
  const unsure = [...new Set([...(first.unsure ?? []), ...(second.unsure ?? [])])];
  return {
    ...second,
    pushed: first.pushed + second.pushed,
    pulled: first.pulled + second.pulled,
    deleted: first.deleted + second.deleted,
    conflicts: [...new Set([...first.conflicts, ...second.conflicts])],
    ...(unsure.length > 0 && { unsure }),
    ...(kept > 0 && { kept }),
  };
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
  const recorded: RecordedArrival[] = [];
  const changedHere = new Set(
    changes.flatMap(({ path, localHash }) => (localHash === undefined ? [] : path.toLowerCase())),
  );
  for (const change of changes) {
    const { path, localHash } = change;
    if (run.leftAlone.has(path)) continue;
    if (localHash === undefined && changedHere.has(path.toLowerCase())) {
      // To the landing both are one file, and it would refuse them and all others. This one comes with the next sync.
      run.leftAlone.set(path, "");
      continue;
    }
    const free = bin.filter(({ record: { original_path: place } }) => place === path || !arriving.has(place));
    const verdict = await withoutRefused(run.root, classifyIncoming(change, folderToType, free));
    if ("skip" in verdict) {
      run.leftAlone.set(verdict.path, verdict.skip);
      continue;
    }
    recorded.push(verdict);
    const restored = verdict.restore && bin.find(({ token }) => token === verdict.member.expected);
    if (restored) bin = bin.filter(({ record }) => record.original_path !== restored.record.original_path);
  }
  return recorded;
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

function changeOf({ local, arrived, worldUid }: SyncRun, { kind, path }: SyncAction): IncomingChange | null {
  const [localHash, content] = [local.get(path), arrived.get(path)?.content];
  if (kind === "pull-delete" && localHash !== undefined) return { kind: "remove", path, localHash };
  if (!content || kind.startsWith("push")) return null;
  const newUid = objectUidOfFile(worldUid, path, sha256OfBytes(content));
  return { kind: "upsert", path, content, localHash, newUid };
}

async function knownPictures(run: SyncRun): Promise<KnownPictures> {
  const rows = await takePictureList(run);
  const isAsked = rows.length > 0;
  return {
    rows,
    spent: new Set(isAsked ? assetsWithHistory(await readJournal(run.root, run.worldUid)) : []),
  };
}

async function withRecordablePictures(run: SyncRun, recorded: RecordedArrival[]): Promise<RecordedArrival[]> {
  const pictures = recorded.filter(({ member }) => isPicture(member));
  if (pictures.length === 0) return recorded;
  const list = await readPictureList(run.root);
  if (list.ok) return recorded;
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
