import type { SingletonFamily, SingletonListing } from "../../common/one-file.ts";
import { ABSENT } from "../../common/persistence.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { singletonPath } from "../formats/singleton-keys.ts";

/**
 * What the family's reader makes of its file, with the token of the very bytes it read. A reader may repair its file
 * while it reads; the next attempt then finds the settled one.
 */
export async function listSingletonWithToken<Items>(
  root: string,
  family: SingletonFamily,
  list: () => Promise<Items>,
  attempts = 5,
): Promise<SingletonListing<Items>> {
  for (let attempt = 0; attempt < attempts; attempt++) {
    const before = await singletonToken(root, family);
    const items = await list();
    const token = await singletonToken(root, family);
    if (before === token) return { items, token };
  }
  throw new Error(`${singletonPath(family)} kept changing while it was read; try again`);
}

/**
 * Read for display, so a file that is not UTF-8 is still shown. Its token is of no use: the save reads the file
 * strictly, and refuses.
 */
export async function singletonToken(root: string, family: SingletonFamily): Promise<ByteToken> {
  const text = await readEntryFile(root, singletonPath(family));
  return text === null ? ABSENT : entryByteHash(text);
}
