/*
 * Two Tavros can have one world open: in a shared folder, or with a data folder each. Either would take the other's running
 * save for an interrupted one, and settle it. So for the time of a save each puts a file of its own into the world's history,
 * and writes only while nobody else has one there. The name says whose it is.
 */
import { randomUUID } from "node:crypto";
import { readdir, writeFile } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { setTimeout as after } from "node:timers/promises";

import { removePatiently } from "../base/patient-rename.ts";
import { readPlainText } from "../base/plain-files.ts";
import { HALVEK_DIR_NAME_MIRROR, readLineageActivation } from "./lineage-fence.ts";
import { confinedFullPath } from "./world-file-access.ts";

const SIGN_OF_LIFE_MS = 1000;
/** Whoever stops in the middle of a save leaves a file behind, and that changes no more. */
const GONE_AFTER_MS = 10_000;
const LONGEST_WAIT_MS = 20_000;

const OWN_NAME = nameFor(hostname(), process.pid);

export function nameFor(computer: string, processId: number): string {
  return `saving.${computer}.${processId}`;
}

/** Runs `work` while no other Tavro writes in the world. Without a history there is nothing that it could settle. */
export async function whileOthersWait<Result>(root: string, work: () => Promise<Result>): Promise<Result> {
  const folder = confinedFullPath(root, HALVEK_DIR_NAME_MIRROR);
  if (folder === null || (await readLineageActivation(root)).state === "not-activated") return work();
  const file = join(folder, OWN_NAME);
  await takeTurn(folder, file);
  const beating = setInterval(
    () => void writeFile(file, newSign(), { flag: "r+" }).catch(() => undefined),
    SIGN_OF_LIFE_MS,
  ).unref();
  try {
    return await work();
  } finally {
    clearInterval(beating);
    await removeSign(file);
  }
}

/** Another one each time: many short saves in a row are not one that has stopped. All are equally long. */
const newSign = (): string => randomUUID();

async function takeTurn(folder: string, file: string): Promise<void> {
  const seen: Seen = new Map();
  for (const begun = performance.now(); ;) {
    let [other] = await writersIn(folder, seen);
    if (other === undefined) {
      // Where nothing can be written, the save will say so itself, and whoever only reads needs no turn.
      await writeFile(file, newSign()).catch(() => undefined);
      [other] = await writersIn(folder, seen);
      if (other === undefined) return;
      // Both came at once.
      await removeSign(file);
    }
    if (performance.now() - begun > LONGEST_WAIT_MS) {
      const where = other === hostname() ? "this computer" : `the computer ${other}`;
      throw new Error(
        `Another Tavro, on ${where}, is writing in this world, so nothing was saved here. Try again in a moment.`,
      );
    }
    await after(20 + Math.random() * 60);
  }
}

/** What each file of another Tavro held, and since when. */
type Seen = Map<string, { text: string; since: number }>;

/** The computers on which others write. Files of those that have ended are removed. */
async function writersIn(folder: string, seen: Seen): Promise<string[]> {
  const computers: string[] = [];
  for (const name of await readdir(folder).catch(() => [])) {
    const [, computer, id] = /^saving\.(.+)\.(\d+)$/.exec(name) ?? [];
    if (computer === undefined || name === OWN_NAME) continue;
    const file = join(folder, name);
    const hasEnded = computer === hostname() && !isRunning(Number(id));
    if (hasEnded || (await isSilent(file, seen))) await removeSign(file);
    else computers.push(computer);
  }
  return computers;
}

function isRunning(processId: number): boolean {
  try {
    process.kill(processId, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

async function isSilent(file: string, seen: Seen): Promise<boolean> {
  const text = await readPlainText(file).catch(() => "");
  const now = performance.now();
  const before = seen.get(file);
  if (before?.text === text) return now - before.since > GONE_AFTER_MS;
  seen.set(file, { text, since: now });
  return false;
}

/** One that stays is our own next time, and others see that it does not change. */
async function removeSign(file: string): Promise<void> {
  await removePatiently(file).catch(() => undefined);
}
