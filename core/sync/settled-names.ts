/**
 * A sync compares paths, but a person thinks of things: an entry is the same one under a new name, and two pictures of one
 * name are two. So before any text is compared, each thing gets one name on both sides:
 *
 * 1. What was renamed here and written in elsewhere gets its new name in the account too. One request gives it the new row
 *    and takes the old one away, so no other computer finds it twice.
 * 2. What was renamed elsewhere gets that name here, with the text that it has here.
 * 3. Whatever else has such a name here gets another one, and what names it in the texts of this computer follows.
 *
 * Each new name is a step of its own, after which the base knows it. A sync that stops in between finds the thing under one
 * name on both sides, and at worst keeps a copy of a text that only one of them changed.
 */
import { posix } from "node:path";

import { retargetFields, retargetReferences } from "../../common/entry-references.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import type { EntryMove } from "../../common/renames/entry-move.ts";
import { following, type RenameContext } from "../../common/renames/references.ts";
import { planWorldFiles, readWorldFiles } from "../../common/renames/world-files.ts";
import type { Schema } from "../../common/schemas.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { objectUidOfFile } from "../disk/object-uid.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { entryRenameProblem } from "../entries/cross-family/cross-family-validation.ts";
import { followEntryRename } from "../entries/entry-rename-follow-up.ts";
import { assetManifestRelativePath } from "../formats/asset-manifest.ts";
import { entryExists } from "../formats/entry-file-format.ts";
import { listSchemasFromDisk } from "../formats/entry-types/schema-store.ts";
import type { CrossFamilyMember, MemberOf } from "../saving/cross-family-types.ts";
import { folderMapsOf } from "../schemas/schema-folder-maps.ts";
import { readRegistryIndex } from "../singletons/pack-registry.ts";
import { SETTINGS_FILES } from "../singletons/settings-files.ts";
import { listSingletonWithToken } from "../singletons/singleton-listing.ts";
import { identityFamilyOf } from "../world/occupancy/identity-families.ts";
import { land, noteWritten, textsFollowing } from "./first-saves.ts";
import { BY_HAND } from "./incoming-changes.ts";
import { settlePictures } from "./picture-list.ts";
import { recallSharedPacks } from "./shared-packs.ts";
import { isBinPath, planSync } from "./sync-plan.ts";
import {
  beginToBringIn,
  CHANGED,
  changedMeanwhile,
  overtakenPaths,
  removalOf,
  type Route,
  type SyncRun,
} from "./sync-steps.ts";
import { changedAt } from "./unseen-texts.ts";
import { identityOf, readSyncable, resolveInside } from "./world-listing.ts";

interface Move extends EntryMove {
  /** It only makes way: it was removed there, and what names it here may mean the one that arrives. */
  isLeaving?: boolean;
}

/** Answers what was renamed elsewhere to a name that Tavro itself would not give. */
export async function settleNames(run: SyncRun, { keepsBytes }: Route): Promise<EntryMove[]> {
  await recallSharedPacks(run);
  const moves = await entriesOutOfPlace(run, keepsBytes);
  const schemas = run.arrived.size > 0 ? await listSchemasFromDisk(run.root) : [];
  const unnamed: EntryMove[] = [];
  const waiting: Move[] = [];
  for (const move of moves) ((await renameOf(run, move, schemas)) ? waiting : unnamed).push(move);
  if (waiting.length > 0) await renameAll(run, waiting, schemas);
  if (run.arrived.has(assetManifestRelativePath)) await settlePictures(run, schemas);
  const { actions, same } = planSync(run.local, run.account, run.base);
  run.plan = { actions: actions.filter(({ path }) => !run.leftAlone.has(path)), same };
  return unnamed;
}

async function entriesOutOfPlace(run: SyncRun, keepsBytes = false): Promise<Move[]> {
  const { plan, local, account, arrived, base } = run;
  const there = new Map<string, string>();
  for (const [path, { content }] of arrived) {
    const uid = isBinPath(path) ? null : identityOf(path, content);
    if (uid !== null) there.set(path, uid);
  }
  const here = new Map<string, string>();
  for (const { path } of there.size > 0 ? plan.actions : []) {
    if (!local.has(path) || isBinPath(path)) continue;
    here.set(path, identityOf(path, await readSyncable(resolveInside(run.root, path))) ?? "");
  }

  const placesHere = new Map([...here].map(([path, uid]) => [uid, path]));
  // What did not change there was not fetched, but something else may have that name here by now.
  const isOutOfPlace = [...there].some(([path, uid]) => (placesHere.get(uid) ?? path) !== path);
  const unasked = [...here.keys()].filter((path) => isOutOfPlace && account.has(path) && !there.has(path));
  const files = unasked.length > 0 ? await run.remote.fetchFiles(run.worldUid, unasked) : new Map();
  for (const [path, { content }] of files) there.set(path, identityOf(path, content) ?? "");
  // A copied file that has got an identity of its own on one side since is no other thing. History may give it another one yet.
  for (const [path, uid] of keepsBytes ? there : []) {
    const own = here.get(path);
    const given = objectUidOfFile(run.worldUid, path, base.get(path) ?? "");
    if (own !== undefined && [own, uid].includes(given)) there.set(path, own);
  }

  const newPlaces = new Map<string, string>();
  for (const [path, uid] of there) if (uid !== "" && here.get(path) !== uid) newPlaces.set(uid, path);
  const moves: Move[] = [];
  for (const [fromPath, objectUid] of here) {
    const toPath = newPlaces.get(objectUid);
    // Another program may have copied the file, and then it is still there too.
    if (toPath === undefined || there.get(fromPath) === objectUid) continue;
    const isRenamedHere = base.has(toPath) && !base.has(fromPath) && !account.has(fromPath);
    if (!isRenamedHere) moves.push({ objectUid, fromPath, toPath });
    else {
      if (arrived.has(toPath)) await giveNewNameThere(run, toPath, fromPath);
      there.delete(toPath);
    }
  }
  const leaving = new Set(moves.map(({ fromPath }) => fromPath));
  for (const [path, uid] of there) {
    const objectUid = here.get(path);
    if (objectUid === undefined || objectUid === uid || leaving.has(path)) continue;
    const isWanted = moves.some(({ toPath }) => toPath === path);
    if (!isWanted && (objectUid === "" || !arrived.has(path))) continue;
    const ours = run.backupUntil > 0 ? await readSyncable(resolveInside(run.root, path)) : null;
    // It was removed since the backup: its name went to something newer.
    if (ours && changedAt(ours) < Math.min(run.backupUntil, changedAt(arrived.get(path)?.content)))
      base.set(path, local.get(path)!);
    const isLeaving = local.get(path) === base.get(path);
    moves.push({ objectUid, fromPath: path, toPath: freeName(run, path), isLeaving });
  }
  return moves;
}

function freeName({ local, account }: SyncRun, path: string): string {
  const { dir, name, ext } = posix.parse(path.toLowerCase().replaceAll(/[^a-z\d./]+/g, "-"));
  const taken = new Set([...local.keys(), ...account.keys()].map((other) => other.toLowerCase()));
  let number = 2;
  while (taken.has(`${dir}/${name}-${number}${ext}`)) number += 1;
  return `${posix.dirname(path)}/${name}-${number}${ext}`;
}

async function giveNewNameThere(run: SyncRun, oldPath: string, path: string): Promise<void> {
  const { remote, worldUid, arrived, account, listed, base, leftAlone } = run;
  const found = arrived.get(oldPath)!;
  // The entry's own file says its name, too.
  const text = found.content.toString().replace(/^id:.*$/m, `id: ${posix.parse(path).name}`);
  const content = Buffer.from(text);
  const hash = sha256OfBytes(content);
  const row = { path, hash, content: text, encoding: "utf8", deleted: false } as const;
  const rows = [row, removalOf(oldPath, base.get(oldPath))];
  if ((await overtakenPaths(run, rows)).size > 0) {
    for (const waiting of [oldPath, path]) leftAlone.set(waiting, "");
    return;
  }
  await remote.putFiles(worldUid, rows);
  arrived.set(path, { ...found, content });
  base.set(path, CHANGED);
  for (const side of [account, listed]) side.set(path, hash);
  for (const side of [arrived, account, listed, base]) side.delete(oldPath);
  await run.store.write(base);
}

async function renameAll(run: SyncRun, waiting: Move[], schemas: readonly Schema[]): Promise<void> {
  await beginToBringIn(run);
  const { local, account, base, leftAlone } = run;
  const moves = waiting.map((move) => ({
    ...move,
    isUnchanged: local.get(move.fromPath) === base.get(move.fromPath),
    // After a backup nobody knows who has written in it, and the later text stays.
    isKnown: run.backupUntil === 0 || base.has(move.fromPath) || base.has(move.toPath),
  }));
  const wanted = new Set(waiting.map(({ toPath }) => toPath));
  const renameTo = async (move: Move, toPath: string) => {
    const problem = await rename(run, { ...move, toPath }, schemas);
    if (problem === null) move.fromPath = toPath;
    else leftAlone.set(move.toPath, "").set(move.fromPath, problem);
  };
  // What another one is to be called leaves that name first. Of those that swapped their names, one steps aside.
  for (const move of waiting.filter(({ fromPath }) => wanted.has(fromPath)))
    await renameTo(move, local.has(move.toPath) ? freeName(run, move.fromPath) : move.toPath);
  for (const move of waiting)
    if (move.fromPath !== move.toPath && !leftAlone.has(move.toPath)) await renameTo(move, move.toPath);
  for (const { fromPath, toPath, isUnchanged, isKnown } of moves) {
    if (!local.has(fromPath)) base.delete(fromPath);
    if (leftAlone.has(toPath)) continue;
    if (isUnchanged) base.set(toPath, local.get(toPath)!);
    else if (isKnown && account.get(toPath) !== base.get(toPath)) base.set(toPath, CHANGED);
  }
  await run.store.write(base);
}

/** Null for a new name that Tavro itself would not give. */
async function renameOf(
  { root, local }: SyncRun,
  { fromPath, toPath }: EntryMove,
  schemas: readonly Schema[],
): Promise<MemberOf<"entry-rename"> | null> {
  const { folderToType } = folderMapsOf(schemas);
  const [family, newFamily] = [fromPath, toPath].map((path) => identityFamilyOf(path, folderToType));
  const text = await readEntryFile(root, fromPath).catch(() => null);
  const { data, content: body, parseErrors } = parseMarkdownUncached(text ?? "");
  if (family?.kind !== "entry" || family.type !== newFamily?.type || parseErrors.length > 0) return null;
  const [fromId, toId] = [posix.parse(fromPath).name, posix.parse(toPath).name];
  const names = { type: family.type, fromId, toId, frontmatter: { ...data, id: toId }, body };
  const member = { family: "entry-rename", ...names, expected: local.get(fromPath)!, ...BY_HAND } as const;
  return entryRenameProblem(member) === null ? member : null;
}

/** Answers why it has to wait, or null. */
async function rename(run: SyncRun, move: Move, schemas: readonly Schema[]): Promise<string | null> {
  const { root, local, account, base } = run;
  const { fromPath, toPath, isLeaving = false } = move;
  const member = await renameOf(run, move, schemas);
  if (!member) return changedMeanwhile(fromPath);
  const { typeToFolder } = folderMapsOf(schemas);
  const { type, fromId, toId } = member;
  const clashTypes: string[] = [];
  for (const other of Object.keys(typeToFolder))
    if (other !== type && (await entryExists(root, other, fromId, typeToFolder))) clashTypes.push(other);
  const context = { fromId, toId, renamedType: type, clashTypes };
  const members: CrossFamilyMember[] = [member];
  // Where something else takes the old name, nobody can tell later which of the two was meant.
  if (!isLeaving && (account.has(fromPath) || !base.has(fromPath))) {
    const retargeting = following(context, { rewritten: 0, leftAlone: 0 });
    const texts = await textsFollowing(run, schemas, [fromId], ({ frontmatter, body }, fields) => ({
      frontmatter: retargetFields(frontmatter, fields, retargeting),
      body: retargetReferences(body, null, retargeting),
    }));
    const isItself = (text: (typeof texts)[number]) =>
      text.family === "entry" && text.type === type && text.id === fromId;
    members.push(...texts.filter((text) => !isItself(text)));
  }
  if (!isLeaving) members.push(...(await settingsFollowing(root, context, member.frontmatter["object_uid"])));
  const problem = await land(run, members, schemas);
  if (problem !== null) {
    const wish = account.has(toPath) ? "get the name that it has" : "make way for what has its name";
    return `${fromPath} could not ${wish} on your other device: ${problem}`;
  }
  run.renamed.add(toPath).delete(fromPath);
  local.delete(fromPath);
  if (isLeaving) return null;

  // The campaigns must know before the world is read again, whatever fails from here on.
  run.onProgress({ step: "saving", moved: [move] });
  const renamed = { type, fromId, toId, ambiguous: clashTypes.length > 0 };
  const { worldPaths, failed } = await withWorldTransaction(root, () =>
    followEntryRename(root, renamed, run.dataFolder),
  );
  for (const { what, reason } of failed) console.warn(`[devadidov] ${what} kept an old file name: ${reason}`);
  for (const path of worldPaths) {
    const bytes = await readSyncable(resolveInside(root, path));
    if (bytes) noteWritten(run, path, sha256OfBytes(bytes));
    else local.delete(path);
  }
  return null;
}

/** The world's settings that name the entry. */
async function settingsFollowing(
  root: string,
  rename: RenameContext,
  objectUid: unknown,
): Promise<CrossFamilyMember[]> {
  const files = await readWorldFiles((family) => {
    // Of these files, only the pack registry has no reader in the table.
    const { read = readRegistryIndex, parseStrict } = SETTINGS_FILES[family];
    return listSingletonWithToken(root, family, () => read(root), parseStrict);
  });
  return planWorldFiles(files, rename, objectUid).changes.map(({ action, expected }) => ({
    family: "singleton",
    action,
    expected,
    derivation: "generated",
    causedByIndex: 0,
  }));
}
