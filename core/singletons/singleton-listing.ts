import type { SingletonFamily, SingletonListing } from "../../common/one-file.ts";
import { ABSENT } from "../../common/persistence.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { isUnderstood, type StrictReader } from "../formats/singleton-write-gate.ts";

/**
 * What the family's reader makes of its file, with the token of the very bytes it read. A reader may repair its file
 * while it reads; the next attempt then finds the settled one.
 */
export async function listSingletonWithToken<Items>(
  root: string,
  family: SingletonFamily,
  list: () => Promise<Items>,
  /** The family's strict reader: the screen tells at once that nothing can be saved. */
  understand: StrictReader<unknown>,
  attempts = 5,
): Promise<SingletonListing<Items>> {
  // Read for display, so a file that is not UTF-8 is still shown. Its token is of no use: the save reads the file
  // strictly, and refuses.
  const readText = (): Promise<string | null> => readEntryFile(root, singletonPath(family));
  for (let attempt = 0; attempt < attempts; attempt++) {
    const before = await readText();
    const items = await list();
    const text = await readText();
    if (before !== text) continue;
    if (text === null) return { items, token: ABSENT };
    const isReadOnly = !isUnderstood(text, understand);
    return { items, token: entryByteHash(text), ...(isReadOnly && { isReadOnly }) };
  }
  throw new Error(`${singletonPath(family)} kept changing while it was read; try again`);
}
