/**
 * The list of a world's pictures, by which entries find them. History records a picture only together with its row there.
 */
import { stat } from "node:fs/promises";

import type { AssetRecord } from "../../common/assets.ts";
import type { FrontMatter } from "../../common/entries.ts";
import { MAPS_FOLDER } from "../../common/maps/map-paths.ts";
import { ABSENT, type ByteToken } from "../../common/persistence.ts";
import type { Schema } from "../../common/schemas.ts";
import { codeOrMessage, mapStringsDeep } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { generateObjectUid } from "../disk/object-uid.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { markOfContent } from "../entries/assets/asset-file-names.ts";
import {
  type AssetManifestChange,
  assetManifestRelativePath,
  mergeAssetManifests,
  parseAssetManifestText,
} from "../formats/asset-manifest.ts";
import { readJournal } from "../history/journal/change-journal.ts";
import { assetsWithHistory } from "../history/saves/asset-facts.ts";
import type { CrossFamilyMember } from "../saving/cross-family-types.ts";
import { land, textsFollowing } from "./first-saves.ts";
import { pictureMember } from "./incoming-changes.ts";
import { sendJoined, takeJoined } from "./joined-files.ts";
import { takesAccountFile } from "./sync-plan.ts";
import type { SyncRun } from "./sync-steps.ts";
import { isPictureFile, readSyncable, resolveInside } from "./world-listing.ts";

interface UsablePictureList {
  ok: true;
  token: ByteToken;
  rows: readonly AssetRecord[];
}

/** `reason` is the first half of a sentence. */
export async function readPictureList(
  root: string,
): Promise<UsablePictureList | { ok: false; reason: string }> {
  const name = `the picture list (${assetManifestRelativePath})`;
  try {
    const text = await readEntryFile(root, assetManifestRelativePath);
    if (text === null) return { ok: true, token: "absent", rows: [] };
    const list = parseAssetManifestText(text);
    if (list.state !== "valid") return { ok: false, reason: `${name} is damaged` };
    return { ok: true, token: entryByteHash(text), rows: list.assets };
  } catch (error) {
    return { ok: false, reason: `${name} could not be read (${codeOrMessage(error)})` };
  }
}

export function isPicture(member: CrossFamilyMember) {
  return member.family === "opaque";
}

// ---- Two lists of one world --------------------------------------------------------------------------------

const LIST = assetManifestRelativePath;

/**
 * Entries find their pictures by this list, and both sides write into it. So neither replaces the other: they are put
 * together, and where that says more than the account's, the account gets it. Null when nothing could be put together.
 */
async function joinPictureLists(run: SyncRun): Promise<Buffer | null> {
  const { root, remote, worldUid, arrived, local, account, plan } = run;
  const found = arrived.get(LIST) ?? (await remote.fetchFiles(worldUid, [LIST])).get(LIST);
  const ours = await readSyncable(resolveInside(root, LIST));
  if (!found || !ours) return found?.content ?? null;
  const theirs = found.content.toString();
  const replaced = new Set(plan.actions.filter(takesAccountFile).map(({ path }) => path));
  const hashAfter = (path: string) => (replaced.has(path) ? undefined : local.get(path)) ?? account.get(path);
  const removed = new Set(plan.actions.flatMap(({ kind, path }) => (kind.endsWith("-delete") ? path : [])));
  const joined = mergeAssetManifests(
    ours.toString(),
    theirs,
    ({ path, sha256 }) => hashAfter(path) === sha256,
    (path) => removed.has(path),
  );
  if (joined === null) return null;
  return joined === theirs ? found.content : sendJoined(run, LIST, joined);
}

/** Without history, the joined list arrives in place of the account's. */
export async function joinArrivingPictureList(run: SyncRun): Promise<void> {
  const { root, arrived, local, leftAlone } = run;
  const theirs = arrived.get(LIST)?.content.toString();
  // One that is damaged here gives way to theirs like any other file.
  if (theirs === undefined || !local.has(LIST) || !(await readPictureList(root)).ok) return;
  const isUsable = parseAssetManifestText(theirs).state === "valid";
  const content = isUsable ? await joinPictureLists(run) : null;
  if (!content) {
    const damaged = `${LIST} was left as it is: the copy in your account is damaged. Mend it on the device that it comes from.`;
    leftAlone.set(LIST, isUsable ? "" : damaged);
    return;
  }
  takeJoined(run, LIST, content);
}

/**
 * With history, a row lands together with its picture, and the list itself stays out of the plan. Answers the rows of both
 * sides.
 */
export async function takePictureList(run: SyncRun): Promise<readonly AssetRecord[]> {
  const { plan, twins, account, local, arrived, leftAlone } = run;
  const action = plan.actions.find(({ path }) => path === LIST);
  // Until the account knows of pictures that are not here, this computer's own list says it all.
  if (action?.kind === "push" && !twins.has(LIST)) return [];
  const needsRows = action !== undefined || [...arrived.keys()].some(isPictureFile);
  plan.actions = plan.actions.filter(({ path }) => path !== LIST);
  run.unseen = run.unseen.filter((path) => path !== LIST);
  const content = needsRows && account.has(LIST) ? await joinPictureLists(run) : null;
  arrived.delete(LIST);
  const here = local.get(LIST);
  const list = content && parseAssetManifestText(content.toString());
  if (list?.state !== "valid") {
    if (action) leftAlone.set(LIST, "");
    return [];
  }
  if (here !== undefined) {
    twins.set(LIST, { account: sha256OfBytes(content!), here });
    account.set(LIST, here);
  }
  return list.assets;
}

/**
 * Entries find their pictures by the list of these. Of two that got one name before they met, this computer's moves. One that
 * both have, as from the same pack, is known by its identity there.
 */
export async function settlePictures(run: SyncRun, schemas: readonly Schema[]): Promise<void> {
  const { root, worldUid, local, account, base, arrived } = run;
  const list = await readPictureList(root);
  const theirs = parseAssetManifestText(arrived.get(assetManifestRelativePath)!.content.toString());
  if (!list.ok || theirs.state !== "valid") return;
  const there = new Map(
    theirs.assets.flatMap((row) => [[row.path, row] as const, [row.source, row] as const]),
  );
  const known = new Set(theirs.assets.map((row) => row.asset_uid));
  const spent = new Set(assetsWithHistory(await readJournal(root, worldUid)));
  const newNames = new Map<string, string>();
  const pictures: CrossFamilyMember[] = [];
  const rows: AssetRecord[] = [];
  for (const row of list.rows) {
    const { asset_uid: uid, path, sha256, source } = row;
    const other = (source && there.get(source)) || there.get(path);
    const hash = local.get(path);
    if (!other || !hash || known.has(uid) || !isPictureFile(path)) continue;
    const isSame = other.sha256 === sha256 || (source !== undefined && other.source === source);
    // A map finds its files by their names.
    const isClash = hash !== account.get(path) && !base.has(path) && !path.startsWith(MAPS_FOLDER);
    if (isSame ? spent.has(other.asset_uid) : !isClash) continue;
    const place = isSame ? path : path.replace(/\.[^/.]*$/, (ending) => markOfContent(hash) + ending);
    const sourcePath = resolveInside(root, path);
    const { size } = await stat(sourcePath);
    const expected = isSame ? hash : ABSENT;
    pictures.push(pictureMember(place, { sourcePath, contentHash: hash, size, expected }));
    rows.push({ ...(isSame ? other : row), path: place });
    if (isSame) newNames.set(uid, other.asset_uid);
    else newNames.set(path, place);
  }
  if (pictures.length === 0) return;
  const rename = (text: string) =>
    [...newNames].reduce((renamed, [before, now]) => renamed.replaceAll(before, now), text);
  const texts = await textsFollowing(run, schemas, [...newNames.keys()], ({ frontmatter, body }) => ({
    frontmatter: mapStringsDeep(frontmatter, rename) as FrontMatter,
    body: rename(body),
  }));
  const members = withPictureRows(pictures, list, new Date(), { rows, spent: new Set() });
  const hasLanded = (await land(run, [...members, ...texts], schemas)) === null;
  for (const [fromPath, toPath] of newNames) {
    const hash = local.get(fromPath);
    if (hash === undefined) continue;
    if (!hasLanded) {
      run.leftAlone.set(fromPath, "");
      continue;
    }
    // The file is there twice now, and what arrives may take its old place.
    base.set(fromPath, hash);
    run.onProgress({ step: "saving", moved: [{ objectUid: "", fromPath, toPath }] });
  }
}

// ---- Rows for what lands with history ----------------------------------------------------------------------

/** What both computers know of the pictures, and which identities cannot begin here any more. */
export interface KnownPictures {
  rows: readonly AssetRecord[];
  spent: ReadonlySet<string>;
}

/** The members, followed by the change of the list that their pictures need, if they need one. */
export function withPictureRows(
  members: readonly CrossFamilyMember[],
  list: UsablePictureList,
  now: Date,
  { rows: known, spent }: KnownPictures = { rows: [], spent: new Set() },
): readonly CrossFamilyMember[] {
  const byPath = new Map(list.rows.map((row) => [row.path, row]));
  const byUid = new Map(list.rows.map((row) => [row.asset_uid, row]));
  const bySource = new Map(list.rows.map((row) => [row.source, row.asset_uid]));
  const pictures = members.filter(isPicture);
  const paths = new Set(pictures.map(({ relativePath }) => relativePath));
  const toldOf = new Map(
    known
      .filter(({ path, asset_uid: uid }) => paths.has(path) && (byUid.has(uid) || !spent.has(uid)))
      .map((row) => [row.path, row]),
  );
  const landing = new Set([...toldOf.values()].map(({ asset_uid: uid }) => uid));
  const changes = pictures.flatMap(({ relativePath: path, contentHash: sha256 }): AssetManifestChange[] => {
    const there = byPath.get(path);
    const told = toldOf.get(path) ?? (there && !landing.has(there.asset_uid) ? there : undefined);
    const assetUid = told?.asset_uid ?? generateObjectUid();
    const displaced: AssetManifestChange[] =
      there && there.asset_uid !== assetUid && !landing.has(there.asset_uid)
        ? [{ op: "remove", assetUid: there.asset_uid, path }]
        : [];
    // Who changed it on the other computer is not known: perhaps the person, whose work no pack may replace.
    const isRetouched = told?.source !== undefined && (told.retouched || sha256 !== told.sha256);
    const retouched = isRetouched && ({ retouched: true } as const);
    const own = byUid.get(assetUid);
    // Also when the row is right and only its file was gone: history takes no picture without a change of its row.
    if (own) return [...displaced, { op: "update", assetUid, sha256, path, kind: own.kind, ...retouched }];
    const holder = bySource.get(told?.source);
    const isSourceFree = holder === undefined || holder === there?.asset_uid;
    const record: AssetRecord = {
      asset_uid: assetUid,
      sha256,
      path,
      kind: "image",
      imported_at: told?.imported_at || now.toISOString(),
      ...(told?.source !== undefined && isSourceFree && { source: told.source, ...retouched }),
    };
    return [...displaced, { op: "add", record }];
  });
  if (changes.length === 0) return members;
  const causedByIndex = members.findIndex(isPicture);
  return [
    ...members,
    { family: "asset-manifest", changes, expected: list.token, derivation: "generated", causedByIndex },
  ];
}
