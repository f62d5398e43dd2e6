/**
 * `halvek-hosted-table.json` in the data folder: the table that this computer hosts at this moment. After a crash or a
 * restart it is taken up again, so that the players do not sit at a table that nobody runs, and what they send is read.
 */
import { join } from "node:path";

import { filledText, type ReadBy, record } from "../../../common/readers.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { readStateFile, withStateFile, writeFileAtomically } from "../../base/state-files.ts";

const HOSTED_TABLE_FILENAME = "halvek-hosted-table.json";

const readTable = record({
  campaignUid: filledText,
  sessionUid: filledText,
  expiresAtIso: filledText,
  accountId: filledText,
  worldUid: filledText,
});

export type KeptTable = ReadBy<typeof readTable>;

export interface TableMemory {
  read(): Promise<KeptTable | null>;
  keep(table: KeptTable | null): void;
}

/** Neither fails: hosting goes on when the disk does not. */
export function createTableMemory(dataFolder: string): TableMemory {
  const path = join(dataFolder, HOSTED_TABLE_FILENAME);
  const complain = (error: unknown) =>
    console.warn(`[devadidov] the hosted table is not remembered: ${messageOf(error)}`);
  let known: Promise<KeptTable | null> | undefined;
  let written: string | undefined;

  return {
    read: () =>
      (known ??= withStateFile(path, () =>
        readStateFile(path, (text) => readTable(JSON.parse(text)) ?? null),
      ).then(
        (reading) => (reading.state === "read" ? reading.value : null),
        (error: unknown) => {
          complain(error);
          return null;
        },
      )),
    keep(table) {
      const text = `${JSON.stringify(table)}\n`;
      if (text === written) return;
      known = Promise.resolve(table);
      written = text;
      void writeFileAtomically(path, text, { mode: 0o600 }).catch(complain);
    },
  };
}
