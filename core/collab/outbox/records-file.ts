/** What the outbox, the receipts and the bindings have in common: a JSON file with a version and one list. */
import { randomUUID } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

import { isMapping, messageOf } from "../../../common/unknown-values.ts";
import { isNothingThere } from "../../base/file-presence.ts";
import { type HeldStateFile } from "../../base/state-files.ts";

const FORMAT_VERSION = 1;

export type RecordsLoad =
  | { state: "absent" }
  /** Nothing was read, so nothing is known to be wrong with it. */
  | { state: "unreadable"; detail: string }
  /** `rows` are whatever stands in the place of the list, for whoever wants to rescue them. */
  | { state: "damaged"; detail: string; rows: unknown[] }
  | { state: "valid"; rows: unknown[] };

export async function readRecordsFile(path: string, list: string): Promise<RecordsLoad> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    return isNothingThere(error) ? { state: "absent" } : { state: "unreadable", detail: messageOf(error) };
  }
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch (error) {
    return { state: "damaged", detail: `not readable JSON (${messageOf(error)})`, rows: [] };
  }
  if (!isMapping(file)) return { state: "damaged", detail: "not an object", rows: [] };
  const rows = Array.isArray(file[list]) ? file[list] : null;
  if (file["formatVersion"] !== FORMAT_VERSION) {
    return { state: "damaged", detail: "written by a different version of Tavro", rows: rows ?? [] };
  }
  return rows ? { state: "valid", rows } : { state: "damaged", detail: `${list} is not a list`, rows: [] };
}

export async function writeRecordsFile(
  file: HeldStateFile,
  path: string,
  list: string,
  rows: readonly unknown[],
): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const temporary = join(dirname(path), `.${basename(path)}.${process.pid}.${randomUUID()}.tmp`);
  await file.write(`${JSON.stringify({ formatVersion: FORMAT_VERSION, [list]: rows }, null, 2)}\n`, {
    temporary,
  });
}
