/**
 * Before an install or an update, a copy of every file that it may replace: a folder at the world's root, with each file
 * at its own path. The save itself lands whole or not at all; these are for the person who wants something back later,
 * and Tavro never removes one that it has left.
 */
import { lstatSync, statSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";

import { messageOf } from "../../../common/unknown-values.ts";
import { isNothingThere, isSomethingAt } from "../../base/file-presence.ts";
import { inPortions } from "../../base/in-portions.ts";
import { giveWay } from "../../base/quick-work.ts";
import { readPlainFile } from "../../base/plain-files.ts";
import { writeFlushed } from "../../disk/recovery-records.ts";
import { confinedFullPath, prepareFileInWorld } from "../../disk/world-file-access.ts";
import { isSafeRelativePath } from "../format/pack-zip.ts";

export interface SafetyCopy {
  ok: true;
  backupDir: string;
  /** The world-relative paths that it holds. */
  preserved: string[];
}

type CopyFailure = { ok: false; message: string };

export function isInSafetyCopy(relativePath: string): boolean {
  return /^_pack-(?:install|update)-backup-[^/]*\//.test(relativePath);
}

function folderName(purpose: "install" | "update", moment: Date): string {
  return `_pack-${purpose}-backup-${moment.toISOString().replaceAll(/[:.]/g, "-")}`;
}

/** A failure leaves nothing behind. */
export async function createVerifiedBackup(
  root: string,
  paths: readonly string[],
  moment: Date,
): Promise<SafetyCopy | CopyFailure> {
  const name = folderName("install", moment);
  const backupDir = join(root, name);
  let message: string;
  try {
    if (await isSomethingAt(backupDir))
      return { ok: false, message: `backup folder already exists: ${backupDir}` };
    await mkdir(backupDir);
    const { preserved, unverified } = await copyInto(
      root,
      name,
      await filesAmong(root, paths, isFileOrLinkToOne),
    );
    if (unverified === undefined) return { ok: true, backupDir, preserved };
    message = `backup verification failed for ${unverified}`;
  } catch (error) {
    message = `backup failed: ${messageOf(error)}`;
  }
  await discardBackup(backupDir);
  return { ok: false, message };
}

/** Only for the copy of an install that did not happen. */
export function discardBackup(backupDir: string): Promise<void> {
  return rm(backupDir, { recursive: true, force: true }).catch(() => undefined);
}

export async function createUpdateBackup(
  root: string,
  paths: readonly string[],
  moment: Date,
): Promise<SafetyCopy | CopyFailure> {
  const name = folderName("update", moment);
  try {
    const { preserved, unverified } = await copyInto(root, name, await filesAmong(root, paths, isPlainFile));
    if (unverified === undefined) return { ok: true, backupDir: join(root, name), preserved };
    return { ok: false, message: `verification failed for ${unverified}` };
  } catch (error) {
    return { ok: false, message: messageOf(error) };
  }
}

/** A path that leads out of the world is never read. Whatever else stands in a file's place, the save will refuse. */
async function filesAmong(root: string, paths: readonly string[], isFile: (file: string) => boolean) {
  const files: string[] = [];
  for (const path of new Set(paths)) {
    await giveWay();
    if (isSafeRelativePath(path) && isFile(join(root, path)) && confinedFullPath(root, path))
      files.push(path);
  }
  return files;
}

function isFileOrLinkToOne(file: string): boolean {
  try {
    return statSync(file, { throwIfNoEntry: false })?.isFile() ?? false;
  } catch (error) {
    if (isNothingThere(error)) return false;
    throw error;
  }
}

function isPlainFile(file: string): boolean {
  try {
    return lstatSync(file, { throwIfNoEntry: false })?.isFile() ?? false;
  } catch {
    return false;
  }
}

async function copyInto(root: string, folder: string, paths: string[]) {
  async function isCopied(path: string): Promise<boolean> {
    const content = await readPlainFile(join(root, path));
    const copy = await prepareFileInWorld(root, `${folder}/${path}`);
    await writeFlushed(copy, content);
    return content.equals(await readPlainFile(copy));
  }
  // Every copy has ended before a failure is raised, or one could appear in a folder that was just removed.
  const copies = (await inPortions(paths, (path) => Promise.allSettled([isCopied(path)]))).flat();
  for (const copy of copies) if (copy.status === "rejected") throw copy.reason;
  const isVerified = copies.map((copy) => copy.status === "fulfilled" && copy.value);
  return { preserved: paths, unverified: paths[isVerified.indexOf(false)] };
}
