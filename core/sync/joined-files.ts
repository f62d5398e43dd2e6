/** Files that both sides write into, and that are put together instead of one replacing the other. */
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { mergeInstalledPacks } from "../singletons/installed-packs.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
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
export function takeJoined(run: SyncRun, path: string, content: Buffer): void {
  const { plan, arrived, account, local } = run;
  const hash = sha256OfBytes(content);
  arrived.set(path, { content, isFromDesktop: true });
  account.set(path, hash);
  const taken: SyncAction[] = hash === local.get(path) ? [] : [{ kind: "pull", path }];
  plan.actions = plan.actions.flatMap((action) => (action.path === path ? taken : action));
  run.unseen = run.unseen.filter((unseen) => unseen !== path);
}

const INSTALLED_PACKS = singletonPath("installed-packs");

/** The list as the last sync left it. Where this computer does not remember that, no pack of either side is forgotten. */
async function packsBefore({ base, store }: SyncRun): Promise<string> {
  const text = (await store.readPacks()) ?? "";
  return sha256OfBytes(Buffer.from(text)) === base.get(INSTALLED_PACKS) ? text : "";
}

/** What one computer installed stays known when the other installed, updated or removed another pack meanwhile. */
export async function joinInstalledPacks(run: SyncRun): Promise<void> {
  // No copy of such a list would help anybody.
  run.unseen = run.unseen.filter((path) => path !== INSTALLED_PACKS);
  const theirs = run.arrived.get(INSTALLED_PACKS)?.content;
  const isConflict = run.plan.actions.some(
    ({ kind, path }) => kind === "conflict" && path === INSTALLED_PACKS,
  );
  const ours = theirs && isConflict ? await readSyncable(resolveInside(run.root, INSTALLED_PACKS)) : null;
  if (!theirs || !ours) return;
  const joined = mergeInstalledPacks(await packsBefore(run), ours.toString(), theirs.toString());
  if (joined === null) return;
  const content = joined === theirs.toString() ? theirs : await sendJoined(run, INSTALLED_PACKS, joined);
  if (content) takeJoined(run, INSTALLED_PACKS, content);
  else run.leftAlone.set(INSTALLED_PACKS, "");
}

/** For the next time that both sides change the list. */
export async function rememberInstalledPacks(
  { root, store }: SyncRun,
  base: ReadonlyMap<string, string>,
): Promise<void> {
  const text = base.has(INSTALLED_PACKS) ? await readSyncable(resolveInside(root, INSTALLED_PACKS)) : null;
  if (text && sha256OfBytes(text) === base.get(INSTALLED_PACKS)) await store.writePacks(text.toString());
}
