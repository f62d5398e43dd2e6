/**
 * `halvek-hosted-stage.json` in the data folder: what the page has sent to the hosted table last, in its own words. The window's
 * storage reaches the disk seconds late, and a Tavro that was killed would have to send all of a map again.
 */
import { join } from "node:path";

import { readStateFile, withStateFile, writeFileAtomically } from "../../base/state-files.ts";

export type SentStage = ReturnType<typeof createSentStage>;

export function createSentStage(dataFolder: string) {
  const path = join(dataFolder, "halvek-hosted-stage.json");
  return {
    keep: (sent: string) => writeFileAtomically(path, sent, { mode: 0o600 }),
    async read(): Promise<string | null> {
      const reading = await withStateFile(path, () => readStateFile(path, (text) => text));
      return reading.state === "read" ? reading.value : null;
    },
  };
}
