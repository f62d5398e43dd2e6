/**
 * What this computer remembers of a world's last sync, in the data folder:
 *
 *   personal-sync/<world uid>.json          the hash of each file as both sides held it
 *   personal-sync/<world uid>.owner.json    the account and the world folder that were those two sides
 *   personal-sync/<world uid>.twins.json    see `Twins`
 *   personal-sync/<world uid>.marks.json    see `SyncMarks`
 *   personal-sync/<world uid>.sending.json  the hash of each file that a sync sends, until its end
 *   personal-sync/<world uid>.texts.json    the files that are put together when both sides change them, as both held them
 *
 * An empty base is always safe: a sync without one removes only what lies in the world's Bin here, and overwrites nothing
 * without keeping a copy.
 */
import { mkdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";

import { isMapping, isText } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import type { FileHashes } from "./sync-plan.ts";

/**
 * With history, a calendar, a relationship or the like may have another identity or time of saving on each computer, and
 * keeps it for good. Two such computers never hold it with the same bytes, and would send it back and forth at every sync.
 * This says, by path, which bytes of the account mean which bytes here.
 */
export type Twins = Map<string, { account: string; here: string }>;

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
  /** Empty when it is missing, damaged or somebody else's. */
  read(): Promise<Map<string, string>>;
  readTwins(): Promise<Twins>;
  write(hashes: FileHashes, twins?: Twins): Promise<void>;
  /** Left over where a sync did not end: the account may have these files or not. */
  readSending(): Promise<Map<string, string>>;
  writeSending(hashes: FileHashes): Promise<void>;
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
  const textsFile = join(dirname(file), `${worldUid}.texts.json`);
  // The folder counts too: against the base of the original, an old backup would read as changes to send.
  const owner = JSON.stringify({ account_id: accountId, folder: root });
  /** Null when no owner is noted. */
  const isOurs = () =>
    readFile(ownerFile, "utf8").then(
      (noted) => noted === owner,
      (error: unknown) => (isNotFound(error) ? null : false),
    );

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
    for (const path of [file, twinsFile, marksFile, sendingFile, textsFile, ownerFile])
      await rm(path, { force: true });
  }

  async function makeOurs(): Promise<void> {
    await mkdir(dirname(file), { recursive: true });
    if (await isOurs()) return;
    // In this order, a crash never leaves one owner's base under another's name.
    await remove();
    await writeFileAtomically(ownerFile, owner);
  }

  return {
    remove,
    read: () => textsIn(file),
    readSending: () => textsIn(sendingFile),
    async writeSending(hashes) {
      await makeOurs();
      await writeFileAtomically(sendingFile, JSON.stringify(Object.fromEntries(hashes)));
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
      await writeFileAtomically(file, JSON.stringify(Object.fromEntries(hashes)));
      await rm(sendingFile, { force: true });
    },
  };
}
