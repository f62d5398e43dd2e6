/*
 * Campaigns and transcripts lie under the identity of their world. They go along when it gets another one:
 *   1. `copyCampaigns` writes each file once more, as one of the new identity. The world still has the old one.
 *   2. The caller writes the new identity.
 *   3. `leaveOldIdentity` removes what was copied.
 * So wherever this is interrupted, the world has them all. What others did in the hosted world stays behind, since it
 * belongs to the identity that they know.
 */
import { readdir, rm, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";

import { isNothingThere } from "../base/file-presence.ts";
import {
  entryFileExists,
  readEntryFileBytes,
  resolveInsideRoot,
  writeEntryFileBytes,
} from "../disk/world-file-access.ts";
import { campaignsFolderRelativePath, SESSION_CAPTURES_DIR_NAME } from "./bin/campaign-paths.ts";
import { isValidWorldUid, loadManifest } from "./world-manifest.ts";

export async function copyCampaigns(root: string, from: string, to: string): Promise<void> {
  for (const path of await playedFiles(root, from)) {
    const place = path.replace(from, to);
    const copy = await stampedFile(root, path, from, to);
    if (copy && !(await entryFileExists(root, place))) await writeEntryFileBytes(root, place, copy);
  }
}

/** A world that lost its identity file gets a new identity. What lies under the lost one is nobody else's. */
export async function takeOverCampaigns(root: string, to: string): Promise<void> {
  for (const from of await identitiesWithCampaigns(root, to)) {
    await copyCampaigns(root, from, to);
    await leaveOldIdentity(root, from, to);
  }
}

/** All that the world has had, but its present one. */
export async function identitiesWithCampaigns(root: string, present?: string): Promise<string[]> {
  const found: string[] = [];
  for (const name of await readdir(resolveInsideRoot(root, ".halvek")).catch(() => [])) {
    if (!isValidWorldUid(name) || name === present) continue;
    if ((await playedFiles(root, name)).length > 0) found.push(name);
  }
  return found;
}

/** The new identity was not written. Nothing but those copies lies under it. */
export async function removeCopiedCampaigns(root: string, to: string): Promise<void> {
  const folder = dirname(resolveInsideRoot(root, campaignsFolderRelativePath(to)));
  await rm(folder, { recursive: true, force: true }).catch(() => undefined);
}

export async function leaveOldIdentity(root: string, from: string, to: string): Promise<void> {
  for (const path of await playedFiles(root, from)) {
    const copy = await readEntryFileBytes(root, path.replace(from, to));
    // Whoever saved it meanwhile still has the only copy of that.
    const isCopied = copy && (await stampedFile(root, path, from, to))?.equals(copy);
    if (isCopied) await rm(join(root, path));
  }
  for (const folder of foldersOf(from)) await rmdir(join(root, folder)).catch(() => undefined);
}

function foldersOf(worldUid: string): string[] {
  const campaigns = campaignsFolderRelativePath(worldUid);
  return [campaigns, `${dirname(campaigns)}/${SESSION_CAPTURES_DIR_NAME}`];
}

async function playedFiles(root: string, worldUid: string): Promise<string[]> {
  const files: string[] = [];
  for (const folder of foldersOf(worldUid)) {
    const items = await readdir(resolveInsideRoot(root, folder), { withFileTypes: true }).catch(
      (error: unknown) => {
        if (isNothingThere(error)) return [];
        throw error;
      },
    );
    const own = items.filter((item) => item.isFile() && /\.jsonl?$/.test(item.name));
    files.push(...own.map((item) => `${folder}/${item.name}`));
  }
  return files;
}

/** Whatever else the file holds stays byte for byte, also where it is damaged. */
export async function stampedFile(
  root: string,
  path: string,
  from: string,
  to: string,
): Promise<Buffer | null> {
  const bytes = await readEntryFileBytes(root, path);
  return bytes && Buffer.from(bytes.toString("latin1").replaceAll(from, to), "latin1");
}

/** What lay under an identity that the world had is looked for under the one that it has now. */
export async function identitySince(
  root: string,
  path: string,
): Promise<{ from: string; to: string } | null> {
  const from = /^\.halvek\/([^/]+)\/campaigns\//.exec(path)?.[1];
  if (from === undefined) return null;
  const load = await loadManifest(root);
  const to = load.state === "valid" ? load.manifest.world_uid : from;
  return from === to ? null : { from, to };
}
