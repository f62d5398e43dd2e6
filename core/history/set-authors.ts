// The journal goes along with every copy of a world. It tells the owner's changes from those of each collaborator, for a copy
// can come from a former one, and names no account.

import { createHash } from "node:crypto";

export const OWNER = "local-owner";

export const collaboratorAuthor = (accountId: string): string =>
  `local-collaborator-${createHash("sha256").update(accountId).digest("hex").slice(0, 16)}`;

let authorIn = async (_root: string): Promise<string> => OWNER;
let ownerSinceIn = async (_root: string): Promise<string | null> => null;

/** Whose folder it is depends on records above this floor. */
export function provideSetAuthors(
  author: typeof authorIn,
  ownerSince: typeof ownerSinceIn = async () => null,
): void {
  authorIn = author;
  ownerSinceIn = ownerSince;
}

/** No save fails because this cannot be told. */
export function authorOfSetsIn(root: string): Promise<string> {
  return authorIn(root).catch(() => OWNER);
}

/** Who reads the journal here. */
export interface JournalReader {
  /** What this copy of the world calls the author of its own changes. */
  author: string;
  /** When the world was handed over to them; null for an owner who made it. */
  ownerSince: string | null;
}

export async function journalReaderIn(root: string): Promise<JournalReader> {
  const author = await authorOfSetsIn(root);
  const ownerSince = author === OWNER ? await ownerSinceIn(root).catch(() => null) : null;
  return { author, ownerSince };
}
