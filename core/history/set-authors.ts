// The journal goes along with every copy of a world. It tells the owner's changes from those of each collaborator, for a copy
// can come from a former one, and names no account.

import { createHash } from "node:crypto";

export const OWNER = "local-owner";

export const collaboratorAuthor = (accountId: string): string =>
  `local-collaborator-${createHash("sha256").update(accountId).digest("hex").slice(0, 16)}`;

let authorIn = async (_root: string): Promise<string> => OWNER;

/** Whose folder it is depends on records above this floor. */
export function provideSetAuthors(provided: typeof authorIn): void {
  authorIn = provided;
}

/** No save fails because this cannot be told. */
export function authorOfSetsIn(root: string): Promise<string> {
  return authorIn(root).catch(() => OWNER);
}
