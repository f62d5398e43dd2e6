/*
 * Campaigns and transcripts lie under the identity of their world. They go along when a copy of a world gets an identity
 * of its own:
 *   1. `copyCampaigns` writes each campaign once more, as one of the new world. The world is still the old one.
 *   2. The caller writes the new identity.
 *   3. `leaveOldIdentity` removes what was copied, and moves the transcripts.
 * What others did in the hosted world stays behind, since it belongs to the identity that they know.
 */
import { readdir, rm, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";

import { isSomethingAt } from "../base/file-presence.ts";
import { renamePatiently } from "../base/patient-rename.ts";
import { isNothingThere } from "../base/state-files.ts";
import {
  entryFileExists,
  prepareFileInWorld,
  readEntryFileBytes,
  resolveInsideRoot,
  writeEntryFileBytes,
} from "../disk/world-file-access.ts";
import { campaignsFolderRelativePath, SESSION_CAPTURES_DIR_NAME } from "./bin/campaign-paths.ts";
import { isValidWorldUid } from "./world-manifest.ts";

export async function copyCampaigns(root: string, from: string, to: string): Promise<void> {
  for (const name of await campaignFiles(root, from)) {
    const place = `${campaignsFolderRelativePath(to)}/${name}`;
    const copy = await stampedCampaign(root, name, from, to);
    if (copy && !(await entryFileExists(root, place))) await writeEntryFileBytes(root, place, copy);
  }
}

/** A world that lost its identity file gets a new identity. What lies under the lost one is nobody else's. */
export async function takeOverCampaigns(root: string, to: string): Promise<void> {
  const names = await readdir(resolveInsideRoot(root, ".halvek")).catch(() => []);
  for (const from of names.filter((name) => isValidWorldUid(name) && name !== to)) {
    await copyCampaigns(root, from, to);
    await leaveOldIdentity(root, from, to);
  }
}

/** The new identity was not written. Nothing but those copies lies under it. */
export async function removeCopiedCampaigns(root: string, to: string): Promise<void> {
  const folder = dirname(resolveInsideRoot(root, campaignsFolderRelativePath(to)));
  await rm(folder, { recursive: true, force: true }).catch(() => undefined);
}

export async function leaveOldIdentity(root: string, from: string, to: string): Promise<void> {
  const folder = campaignsFolderRelativePath(from);
  for (const name of await campaignFiles(root, from)) {
    const copy = await readEntryFileBytes(root, `${campaignsFolderRelativePath(to)}/${name}`);
    // Whoever saved it meanwhile still has the only copy of that.
    const isCopied = copy && (await stampedCampaign(root, name, from, to))?.equals(copy);
    if (isCopied) await rm(join(root, folder, name));
  }
  await rmdir(join(root, folder)).catch(() => undefined);

  const transcripts = resolveInsideRoot(root, transcriptsFolder(from));
  if (await isSomethingAt(transcripts)) {
    await renamePatiently(transcripts, await prepareFileInWorld(root, transcriptsFolder(to)));
  }
}

const transcriptsFolder = (worldUid: string): string =>
  `${dirname(campaignsFolderRelativePath(worldUid))}/${SESSION_CAPTURES_DIR_NAME}`;

async function campaignFiles(root: string, worldUid: string): Promise<string[]> {
  const folder = resolveInsideRoot(root, campaignsFolderRelativePath(worldUid));
  try {
    const items = await readdir(folder, { withFileTypes: true });
    return items.flatMap((item) => (item.isFile() && item.name.endsWith(".json") ? item.name : []));
  } catch (error) {
    if (isNothingThere(error)) return [];
    throw error;
  }
}

/** Whatever else the file holds stays byte for byte, also where it is damaged. */
async function stampedCampaign(root: string, name: string, from: string, to: string): Promise<Buffer | null> {
  const bytes = await readEntryFileBytes(root, `${campaignsFolderRelativePath(from)}/${name}`);
  return bytes && Buffer.from(bytes.toString("latin1").replaceAll(from, to), "latin1");
}
