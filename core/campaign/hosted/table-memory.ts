/**
 * `halvek-hosted-table.json` in the data folder: the tables that this computer hosts at this moment. After a crash, a
 * restart or another sign-in they are taken up again, so that the players do not sit at a table that nobody runs, and what they send is read.
 */
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";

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
  /** At most one for each account: whoever signs in in between may host a table of their own. */
  read(): Promise<readonly KeptTable[]>;
  /** Null when the account's table is over. */
  keep(accountId: string, table: KeptTable | null): void;
}

/** Neither fails: hosting goes on when the disk does not. */
export function createTableMemory(dataFolder: string): TableMemory {
  const path = join(dataFolder, HOSTED_TABLE_FILENAME);
  const complain = (error: unknown) =>
    console.warn(`[devadidov] the hosted table is not remembered: ${messageOf(error)}`);
  let known: Promise<readonly KeptTable[]> | undefined;

  async function readFile(): Promise<readonly KeptTable[]> {
    try {
      // Earlier versions wrote one table, without a list.
      const readTables = (text: string) => [JSON.parse(text)].flat().flatMap((kept) => readTable(kept) ?? []);
      const reading = await withStateFile(path, () => readStateFile(path, readTables));
      return reading.state === "read" ? reading.value : [];
    } catch (error) {
      complain(error);
      return [];
    }
  }
  const read = () => (known ??= readFile());

  return {
    read,
    keep(accountId, table) {
      known = read().then(async (before) => {
        const tables = [...before.filter((kept) => kept.accountId !== accountId), ...(table ? [table] : [])];
        if (isDeepStrictEqual(tables, before)) return before;
        await writeFileAtomically(path, `${JSON.stringify(tables)}\n`, { mode: 0o600 }).catch(complain);
        return tables;
      });
    },
  };
}
