/*
 * Makes of whatever lies in `.halvek` one history that saves can go on from: for a person who opens a world although a sync
 * tool left a second history there, a backup brought back a part of one, or another world's files were copied over it.
 *
 * Nothing is deleted: what is not gone on with moves into one folder that no longer counts. The campaigns, which lie beside
 * a history, stay. Whenever this is interrupted, the next try goes on with what is left.
 */
import { randomUUID } from "node:crypto";
import type { Dirent } from "node:fs";
import { access, chmod, constants, mkdir, readdir, stat } from "node:fs/promises";
import { dirname, join } from "node:path";

import { isNothingThere } from "../../base/file-presence.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { LINEAGE_ACTIVATION_RECORD, LINEAGE_EVIDENCE_FILES } from "../../disk/lineage-fence.ts";
import { linkLeadingOut } from "../../disk/real-place.ts";
import { setAsidePathFor } from "../../disk/staged-temp-names.ts";
import { generateWorldUid, isValidWorldUid, loadManifest } from "../../world/world-manifest.ts";
import { HALVEK_DIR_NAME } from "../journal/change-journal.ts";
import {
  ACTIVATION_MINIMUM_READER,
  ACTIVATION_RECORD_FORMAT_VERSION,
  ensureRecordDirLocked,
  readActivationRecord,
  recordFolderOf,
  writeRecordLocked,
} from "./activation-record.ts";

export interface MendedHistory {
  /** Null when a switch-on that never finished was all there was: the world is without a history again. */
  worldUid: string | null;
  /** Null when everything is still in use. */
  kept: string | null;
}

/** The caller holds the world's lock. Throws when the disk refuses a step. */
export async function mendHistoryFoldersLocked(root: string): Promise<MendedHistory> {
  const home = join(root, HALVEK_DIR_NAME);
  const now = new Date();
  if (linkLeadingOut(root, home) !== null) {
    const kept = setAsidePathFor(home, now);
    await renamePatiently(home, kept);
    return { worldUid: await beginRecord(root, await ownUid(root)), kept };
  }

  const asideFolder = setAsidePathFor(join(home, "history"), now);
  let kept: string | null = null;
  const setAside = async (...names: string[]) => {
    const place = join(asideFolder, ...names);
    await mkdir(dirname(place), { recursive: true });
    await renamePatiently(join(home, ...names), place);
    kept = asideFolder;
  };

  const histories = new Map<string, string[]>();
  for (const entry of await listed(home)) {
    if (entry.isDirectory()) await letOwnerWrite(join(home, entry.name), 0o700);
    const evidence = (await listed(join(home, entry.name))).filter(({ name }) => isEvidence(name));
    if (evidence.length === 0) continue;
    if (entry.isSymbolicLink()) {
      await setAside(entry.name);
      continue;
    }
    const usable: string[] = [];
    for (const file of evidence) {
      if (file.isFile()) await letOwnerWrite(join(home, entry.name, file.name), 0o600);
      if (file.isFile() && (await isOurs(join(home, entry.name, file.name)))) usable.push(file.name);
      else await setAside(entry.name, file.name);
    }
    histories.set(entry.name, usable);
  }

  const own = await ownUid(root);
  const worldUid = histories.has(own) ? own : ([...histories.keys()].find(isValidWorldUid) ?? own);
  for (const [folder, files] of histories) {
    if (folder !== worldUid) for (const name of files) await setAside(folder, name);
  }

  const record = await readActivationRecord(recordFolderOf(root, worldUid));
  if (record?.state === "activated") return { worldUid, kept };
  const files = histories.get(worldUid) ?? [];
  if (files.includes(LINEAGE_ACTIVATION_RECORD)) await setAside(worldUid, LINEAGE_ACTIVATION_RECORD);
  const neverBegan = record !== null && files.length === 1;
  return { worldUid: neverBegan ? null : await beginRecord(root, worldUid), kept };
}

const isEvidence = (name: string) => (LINEAGE_EVIDENCE_FILES as readonly string[]).includes(name);

/** What comes back from a disc or a backup can be read-only. It stays so when it is somebody else's. */
async function letOwnerWrite(path: string, rights: number): Promise<void> {
  const { mode } = await stat(path);
  if ((mode & rights) !== rights) await chmod(path, mode | rights).catch(() => undefined);
}

export async function isHistoryReadOnly(root: string, worldUid: string): Promise<boolean> {
  const folder = recordFolderOf(root, worldUid);
  const places = [folder, ...LINEAGE_EVIDENCE_FILES.map((name) => join(folder, name))];
  const modes = await Promise.all(places.map((path) => stat(path).catch(() => null)));
  return modes.some((found) => found !== null && (found.mode & 0o200) === 0);
}

/** False for what another user of this computer brought back from a backup. */
function isOurs(file: string): Promise<boolean> {
  return access(file, constants.R_OK | constants.W_OK).then(
    () => true,
    () => false,
  );
}

async function listed(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if (isNothingThere(error)) return [];
    throw error;
  }
}

/** Which world the folder says it is; a new one when it does not say. */
async function ownUid(root: string): Promise<string> {
  const load = await loadManifest(root);
  return load.state === "valid" ? load.manifest.world_uid : generateWorldUid();
}

async function beginRecord(root: string, worldUid: string): Promise<string> {
  const unsafe = await ensureRecordDirLocked(root, worldUid);
  if (unsafe !== null) throw new Error(unsafe);
  const now = new Date().toISOString();
  await writeRecordLocked(recordFolderOf(root, worldUid), {
    format_version: ACTIVATION_RECORD_FORMAT_VERSION,
    world_uid: worldUid,
    activation_uid: randomUUID(),
    state: "activated",
    minimum_reader: ACTIVATION_MINIMUM_READER,
    origin: "owner",
    started_at: now,
    activated_at: now,
  });
  return worldUid;
}
