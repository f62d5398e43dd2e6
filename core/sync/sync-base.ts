/**
 * What this computer remembers of a world's last sync, in the data folder:
 *
 *   personal-sync/<world uid>.json          the hash of each file as both sides held it
 *   personal-sync/<world uid>.owner.json    the account and the world folder that were those two sides
 *   personal-sync/<world uid>.twins.json    see `Twins`
 *   personal-sync/<world uid>.marks.json    see `SyncMarks`
 *   personal-sync/<world uid>.sending.json  the hash of each file that a sync sends, until its end
 *   personal-sync/<world uid>.arriving.json the hash of each text that a sync brings in, until its end
 *   personal-sync/<world uid>.texts.json    the files that are put together when both sides change them, as both held them
 *   personal-sync/<world uid>.last.txt      which file this computer has in the world's folder, and the mark that is in it since
 *                                           the base last changed
 *
 * The folder may come back from a backup. Against the base, all that was written since would read as taken out on purpose,
 * so a folder without that mark has no base.
 *
 * An empty base is always safe: a sync without one removes only what the world's Bin here or the account knows as removed,
 * and overwrites nothing without keeping a copy.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readFile, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";

import { isMapping, isText } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import { readBeginning } from "../base/plain-files.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { entryFileExists, resolveInsideRoot, writeEntryFile } from "../disk/world-file-access.ts";
import type { FileHashes } from "./sync-plan.ts";

/**
 * With history, a calendar, a relationship or the like may have another identity or time of saving on each computer, and
 * keeps it for good. Two such computers never hold it with the same bytes, and would send it back and forth at every sync.
 * This says, by path, which bytes of the account mean which bytes here.
 */
export type Twins = Map<string, { account: string; here: string }>;

/**
 * In the world's folder: a file for each computer that syncs it, with its last two marks. Without an ending it neither syncs
 * nor gets versions. Nobody else writes in it, so it is no conflict where the folder also lies in a cloud.
 */
export const LAST_SYNC_FOLDER = "_world/synced-from";
/** In a git repository, each way back to an earlier text would be a backup. */
const IGNORE_PATH = `${LAST_SYNC_FOLDER}/.gitignore`;
const MARK_BYTES = 80;

/** What `unseen-texts.ts` goes by. */
export interface SyncMarks {
  witness: string | null;
  /** The files that this computer sent lately. */
  sent: Map<string, Sending>;
}

interface Sending {
  at: number;
  /** When what it replaced had been sent; 0 without any. */
  before: number;
}

export interface SyncBase {
  /**
   * Where the world's folder is an older one than the base was made with, and so there is none: when that was. 0 otherwise,
   * and after the first writing.
   */
  backupUntil(): Promise<number>;
  /** Empty when it is missing, damaged or somebody else's. */
  read(): Promise<Map<string, string>>;
  readTwins(): Promise<Twins>;
  write(hashes: FileHashes, twins?: Twins): Promise<void>;
  /** Left over where a sync did not end: the account may have these files or not. */
  readSending(): Promise<Map<string, string>>;
  writeSending(hashes: FileHashes): Promise<void>;
  /** The same of what it brought in: it may be in the world or not. */
  readArriving(): Promise<Map<string, string>>;
  writeArriving(hashes: FileHashes): Promise<void>;
  readMarks(): Promise<SyncMarks>;
  writeMarks(marks: SyncMarks): Promise<void>;
  readTexts(): Promise<Map<string, string>>;
  writeTexts(texts: ReadonlyMap<string, string>): Promise<void>;
  remove(): Promise<void>;
}

export function syncBaseOf(
  { dataFolder, accountId, root }: { dataFolder: string; accountId: string; root: string },
  worldUid: string,
): SyncBase {
  const file = join(dataFolder, "personal-sync", `${worldUid}.json`);
  const ownerFile = join(dirname(file), `${worldUid}.owner.json`);
  const twinsFile = join(dirname(file), `${worldUid}.twins.json`);
  const marksFile = join(dirname(file), `${worldUid}.marks.json`);
  const sendingFile = join(dirname(file), `${worldUid}.sending.json`);
  const arrivingFile = join(dirname(file), `${worldUid}.arriving.json`);
  const textsFile = join(dirname(file), `${worldUid}.texts.json`);
  const lastFile = join(dirname(file), `${worldUid}.last.txt`);
  // The folder counts too: against the base of the original, an old backup would read as changes to send.
  const owner = JSON.stringify({ account_id: accountId, folder: root });
  /** Null when no owner is noted. */
  const isOwner = () =>
    readFile(ownerFile, "utf8").then(
      (noted) => noted === owner,
      (error: unknown) => (isNotFound(error) ? null : false),
    );
  const isOurs = async () => (await isOwner()) && isSameFolder();
  /** The name of this computer's file, and its mark: empty before the first one. */
  const lastMark = async () => {
    const [name, mark = ""] = (await readFile(lastFile, "utf8").catch(() => "")).split(" ");
    return { name: name || randomUUID(), mark };
  };

  async function isSameFolder(): Promise<boolean> {
    const { name, mark } = await lastMark();
    if (mark === "") return true;
    try {
      const inFolder = resolveInsideRoot(root, `${LAST_SYNC_FOLDER}/${name}`);
      return (await readBeginning(inFolder, MARK_BYTES)).includes(mark);
    } catch (error) {
      // What cannot be read is no other folder.
      return !isNotFound(error);
    }
  }

  /** Before each change of the base. Tavro may end between the two steps, so the folder keeps the mark before this one. */
  async function markFolder(): Promise<void> {
    const [{ name, mark: before }, mark] = [await lastMark(), randomUUID()];
    try {
      if (!(await entryFileExists(root, IGNORE_PATH))) await writeEntryFile(root, IGNORE_PATH, "*\n");
      await writeEntryFile(root, `${LAST_SYNC_FOLDER}/${name}`, `${mark} ${before}\n`);
    } catch (error) {
      // Then the mark before it goes on.
      console.warn("[devadidov] the world's folder took no mark of its sync:", error);
      return;
    }
    await writeFileAtomically(lastFile, `${name} ${mark}`);
  }

  async function rowsOf(path: string): Promise<[string, unknown][]> {
    if ((await isOurs()) === false) return [];
    const stored = await readFile(path)
      .then((bytes): unknown => JSON.parse(bytes.toString()))
      .catch(() => null);
    return isMapping(stored) ? Object.entries(stored) : [];
  }

  async function textsIn(path: string): Promise<Map<string, string>> {
    const texts = new Map<string, string>();
    for (const [name, text] of await rowsOf(path)) if (isText(text)) texts.set(name, text);
    return texts;
  }

  async function remove(): Promise<void> {
    for (const path of [file, twinsFile, marksFile, sendingFile, arrivingFile, textsFile, ownerFile])
      await rm(path, { force: true });
  }

  async function makeOurs(): Promise<void> {
    await mkdir(dirname(file), { recursive: true });
    if (await isOurs()) return;
    // In this order, a crash never leaves one owner's base under another's name.
    await remove();
    // The mark ends with its base, the name does not: a backup that is copied over the folder must replace the same file.
    await writeFileAtomically(lastFile, (await lastMark()).name);
    await writeFileAtomically(ownerFile, owner);
  }

  async function change(path: string, hashes: FileHashes): Promise<void> {
    const text = JSON.stringify(Object.fromEntries(hashes));
    // A backup from before a sync that changed nothing is no older than one from after it.
    if ((await readFile(path, "utf8").catch(() => null)) === text) return;
    await markFolder();
    await writeFileAtomically(path, text);
  }

  return {
    async backupUntil() {
      const isFromBackup = (await isOwner()) === true && !(await isSameFolder());
      return isFromBackup ? (await stat(lastFile)).mtimeMs : 0;
    },
    remove,
    read: () => textsIn(file),
    readSending: () => textsIn(sendingFile),
    async writeSending(hashes) {
      await makeOurs();
      await change(sendingFile, hashes);
    },
    readArriving: () => textsIn(arrivingFile),
    async writeArriving(hashes) {
      await makeOurs();
      await writeFileAtomically(arrivingFile, JSON.stringify(Object.fromEntries(hashes)));
    },
    async readTwins() {
      const twins: Twins = new Map();
      for (const [path, twin] of await rowsOf(twinsFile)) {
        const { account, here } = isMapping(twin) ? twin : {};
        if (isText(account) && isText(here)) twins.set(path, { account, here });
      }
      return twins;
    },
    async readMarks() {
      const { witness, sent } = Object.fromEntries(await rowsOf(marksFile));
      const sendings = new Map<string, Sending>();
      for (const [path, at, before = 0] of Array.isArray(sent) ? sent.filter(Array.isArray) : [])
        if (isText(path) && typeof at === "number") sendings.set(path, { at, before: Number(before) });
      return { witness: isText(witness) ? witness : null, sent: sendings };
    },
    async writeMarks({ witness, sent }) {
      await makeOurs();
      await writeFileAtomically(
        marksFile,
        JSON.stringify({ witness, sent: [...sent].map(([path, { at, before }]) => [path, at, before]) }),
      );
    },
    readTexts: () => textsIn(textsFile),
    async writeTexts(texts) {
      await makeOurs();
      await writeFileAtomically(textsFile, JSON.stringify(Object.fromEntries(texts)));
    },
    async write(hashes, twins) {
      await makeOurs();
      if (twins?.size) await writeFileAtomically(twinsFile, JSON.stringify(Object.fromEntries(twins)));
      await change(file, hashes);
      for (const path of [sendingFile, arrivingFile]) await rm(path, { force: true });
    },
  };
}
