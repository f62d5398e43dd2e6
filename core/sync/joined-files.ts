/** Files that both sides write into, and that are put together instead of one replacing the other. */
import { dequal } from "dequal";

import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { oneFileAddressOfPath } from "../formats/one-file-address.ts";
import { mergeInstalledPacks } from "../singletons/installed-packs.ts";
import { isJoinedSettings, type Joined, joinedSettings, type Versions } from "./joined-settings.ts";
import { INSTALLED_PACKS } from "./shared-packs.ts";
import type { SyncAction } from "./sync-plan.ts";
import { overtakenPaths, type SyncRun } from "./sync-steps.ts";
import { readSyncable, resolveInside } from "./world-listing.ts";

/** Null when another device was quicker. */
export async function sendJoined(run: SyncRun, path: string, joined: string): Promise<Buffer | null> {
  const content = Buffer.from(joined);
  const file = { path, hash: sha256OfBytes(content), content: joined, encoding: "utf8" } as const;
  if ((await overtakenPaths(run, [file])).size > 0) return null;
  await run.remote.putFiles(run.worldUid, [{ ...file, deleted: false }]);
  return content;
}

/** It arrives in place of the account's, unless it says just what is here. */
export function takeJoined(run: SyncRun, path: string, content: Buffer, hasAllOfOurs = true): void {
  const { plan, arrived, account, local } = run;
  const hash = sha256OfBytes(content);
  arrived.set(path, { content, isFromDesktop: true });
  account.set(path, hash);
  // It stays a conflict, and a copy of ours is kept.
  if (!hasAllOfOurs) return;
  const taken: SyncAction[] = hash === local.get(path) ? [] : [{ kind: "pull", path }];
  plan.actions = plan.actions.flatMap((action) => (action.path === path ? taken : action));
  run.unseen = run.unseen.filter((unseen) => unseen !== path);
}

/** What one computer added stays when the other changed the same file meanwhile. */
export async function joinFiles(run: SyncRun): Promise<void> {
  // No copy of such a list would help anybody.
  run.unseen = run.unseen.filter((path) => path !== INSTALLED_PACKS);
  const conflicts = run.plan.actions.filter(
    ({ kind, path }) => kind === "conflict" && (isJoined(path) || oneFileAddressOfPath(path)),
  );
  const remembered = conflicts.length > 0 ? await run.store.readTexts() : new Map<string, string>();
  for (const { path } of conflicts) {
    const theirs = run.arrived.get(path)?.content;
    const ours = theirs && (await readSyncable(resolveInside(run.root, path)));
    if (!theirs || !ours) continue;
    const known = remembered.get(path);
    const before = known !== undefined && hashOf(known) === run.base.get(path) ? known : null;
    const joined = joinedText(path, { before, ours: ours.toString(), theirs: theirs.toString() });
    const isTheirs = joined?.text === theirs.toString();
    if (!joined || (isTheirs && !joined.hasAllOfOurs)) continue;
    const content = isTheirs ? theirs : await sendJoined(run, path, joined.text);
    if (content) takeJoined(run, path, content, joined.hasAllOfOurs);
    else run.leftAlone.set(path, "");
  }
}

const isJoined = (path: string) => path === INSTALLED_PACKS || isJoinedSettings(path);
const hashOf = (text: string) => sha256OfBytes(Buffer.from(text));

function joinedText(path: string, versions: Versions): Joined | null {
  if (path !== INSTALLED_PACKS) return joinedSettings(path, versions);
  const text = mergeInstalledPacks(versions.before ?? "", versions.ours, versions.theirs);
  return text === null ? null : { text, hasAllOfOurs: true };
}

/** For the next time that both sides change one of them. */
export async function rememberJoined(
  { root, store }: SyncRun,
  base: ReadonlyMap<string, string>,
): Promise<void> {
  const before = await store.readTexts();
  const texts = new Map<string, string>();
  for (const [path, hash] of base) {
    if (!isJoined(path)) continue;
    const known = before.get(path);
    const isSame = known !== undefined && hashOf(known) === hash;
    const text = isSame ? known : (await readSyncable(resolveInside(root, path)))?.toString();
    if (text !== undefined && hashOf(text) === hash) texts.set(path, text);
  }
  if (!dequal(texts, before)) await store.writeTexts(texts);
}
