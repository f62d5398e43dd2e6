import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { type InstalledPackRecord, isAsLanded, trackedEntriesOf } from "../../common/packs/installed.ts";
import { ownValue } from "../../common/unknown-values.ts";
import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";
import { canonicalPackContentHash } from "../formats/pack-content-hash.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { folderMapsOf } from "../schemas/schema-folder-maps.ts";
import { parseInstalledPacksStrict, recordsAmong } from "../singletons/installed-packs.ts";
import { CHANGED, type SyncRun } from "./sync-steps.ts";
import { readSyncable, resolveInside } from "./world-listing.ts";

export const INSTALLED_PACKS = singletonPath("installed-packs");

/**
 * Each computer installed the same pack before they met. No sync brought it, but what nobody has touched since is what both
 * had. So whatever one of them renamed, removed or wrote in counts as if they had synced right after the installs.
 */
export async function recallSharedPacks(run: SyncRun): Promise<void> {
  const { root, store, local, account, base, arrived } = run;
  const theirs = arrived.get(INSTALLED_PACKS)?.content;
  const ours = theirs && (await readSyncable(resolveInside(root, INSTALLED_PACKS)));
  if (!ours) return;
  const before = packsIn((await store.readTexts()).get(INSTALLED_PACKS));
  const [here, there] = [packsIn(ours), packsIn(theirs)];
  const shared = new Set([...here.keys()].filter((uid) => there.has(uid) && !before.has(uid)));
  const { typeToFolder } = folderMapsOf(await listSchemaFolders(root));
  const keysIn = (packs: typeof here) =>
    new Set([...shared].flatMap((uid) => trackedEntriesOf(packs.get(uid)!).map(({ key }) => key)));
  // What only one of them got, as with a newer version, the other one has not removed.
  const [ownKeys, theirKeys] = [keysIn(here), keysIn(there)];
  // This computer's come last: of two that nobody has touched, the account's is to arrive.
  for (const [packs, hashes] of [[there, account] as const, [here, local] as const]) {
    for (const entry of [...shared].flatMap((uid) => trackedEntriesOf(packs.get(uid)!))) {
      if (!ownKeys.has(entry.key) || !theirKeys.has(entry.key)) continue;
      const folder = ownValue(typeToFolder, entry.entry_type) ?? entry.entry_type;
      const path = `${folder}/${entry.installed_as ?? entry.entry_id}.md`;
      const hash = hashes.get(path);
      if (hash === undefined) continue;
      const file =
        packs === here ? await readSyncable(resolveInside(root, path)) : arrived.get(path)?.content;
      const { data, content } = parseMarkdownUncached(file?.toString() ?? "");
      if (isAsLanded(entry, canonicalPackContentHash(data, content))) base.set(path, hash);
      else if (!base.has(path)) base.set(path, CHANGED);
    }
  }
  for (const path of arrived.keys()) if (base.get(path) === account.get(path)) arrived.delete(path);
}

function packsIn(list: Buffer | string | undefined): Map<string, InstalledPackRecord> {
  const packs = recordsAmong(parseInstalledPacksStrict(list?.toString() ?? "") ?? []);
  return new Map(packs.map((pack) => [pack.pack_uid, pack]));
}
