/** Play-tests lie in the world but are no entries: they are replaced whole, outside the save engine and its history. */
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import { prepareFileInWorld } from "../../disk/world-file-access.ts";

const queue = createKeyedQueue();

/** Work on one file runs in the order in which it was asked for. */
export function inTurn<Result>(root: string, path: string, work: () => Promise<Result>): Promise<Result> {
  return queue.run(`${root}\0${path}`, work);
}

export function sideFileText(record: object): string {
  return yamlCompat.dump(record, { lineWidth: 100, noRefs: true, skipInvalid: true });
}

export async function writeSideFile(root: string, path: string, content: string | Uint8Array): Promise<void> {
  await writeFileAtomically(await prepareFileInWorld(root, path), content);
}

/** For a warning. A stranger's list may hold itself, so only plain values are spelled out. */
export function valueInWords(value: unknown): string {
  return typeof value === "object" && value !== null ? "a list or mapping" : String(value);
}
