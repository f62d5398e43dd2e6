/**
 * When this computer's owner took a world over. The journal calls every owner the same, so only the time tells what the
 * former one did.
 */
import { join } from "node:path";

import { isMapping, textOrEmpty } from "../../../common/unknown-values.ts";
import { changeStateFile, readStateFile, type StateFileFormat } from "../../base/state-files.ts";

type Times = Readonly<Record<string, unknown>>;
const FORMAT: StateFileFormat<Times> = {
  parse: (text) => [JSON.parse(text) as unknown].find(isMapping) ?? null,
  serialise: (times) => `${JSON.stringify(times, null, 2)}\n`,
  empty: () => ({}),
};
const fileIn = (dataFolder: string) => join(dataFolder, "halvek-collab-taken-over.json");

export async function noteTakenOver(dataFolder: string, worldUid: string, at = new Date()): Promise<void> {
  await changeStateFile(fileIn(dataFolder), FORMAT, (times) => ({ ...times, [worldUid]: at.toISOString() }));
}

/** Null for a world that began here. */
export async function takenOverAt(dataFolder: string, worldUid: string | null): Promise<string | null> {
  const reading = await readStateFile(fileIn(dataFolder), FORMAT.parse);
  return (reading.state === "read" && textOrEmpty(reading.value[worldUid ?? ""])) || null;
}
