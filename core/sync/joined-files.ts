/** Files that both sides write into, and that are put together instead of one replacing the other. */
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { mergeInstalledPacks } from "../singletons/installed-packs.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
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

/** It arrives in place of the account's. */
export function takeJoined(run: SyncRun, path: string, content: Buffer): void {
  const { plan, arrived, account } = run;
  arrived.set(path, { content, isFromDesktop: true });
  account.set(path, sha256OfBytes(content));
  plan.actions = plan.actions.map((action) => (action.path === path ? { kind: "pull", path } : action));
  run.unseen = run.unseen.filter((unseen) => unseen !== path);
}

const PACKS = singletonPath("installed-packs");

/** The list as the last sync left it; null where this computer does not remember that. */
async function packsBefore({ base, store }: SyncRun): Promise<string | null> {
  const hash = base.get(PACKS);
  if (hash === undefined) return "";
  const text = await store.readPacks();
  return text !== null && sha256OfBytes(Buffer.from(text)) === hash ? text : null;
}

/** What one computer installed stays known when the other installed, updated or removed another pack meanwhile. */
export async function joinInstalledPacks(run: SyncRun): Promise<void> {
  const theirs = run.arrived.get(PACKS)?.content;
  const isConflict = run.plan.actions.some(({ kind, path }) => kind === "conflict" && path === PACKS);
  const ours = theirs && isConflict ? await readSyncable(resolveInside(run.root, PACKS)) : null;
  const before = ours && (await packsBefore(run));
  if (!theirs || !ours || before === null) return;
  const joined = mergeInstalledPacks(before, ours.toString(), theirs.toString());
  if (joined === null) return;
  const content = joined === theirs.toString() ? theirs : await sendJoined(run, PACKS, joined);
  if (content) takeJoined(run, PACKS, content);
  else run.leftAlone.set(PACKS, "");
}

/** For the next time that both sides change the list. */
export async function rememberInstalledPacks(
  { root, store }: SyncRun,
  base: ReadonlyMap<string, string>,
): Promise<void> {
  const text = base.has(PACKS) ? await readSyncable(resolveInside(root, PACKS)) : null;
  if (text && sha256OfBytes(text) === base.get(PACKS)) await store.writePacks(text.toString());
}
