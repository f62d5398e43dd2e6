// The journal goes along with every copy of a world, and says of a change only whether its owner made it, never which account.

export const OWNER = "local-owner";
export const COLLABORATOR = "local-collaborator";

type Author = typeof OWNER | typeof COLLABORATOR;

let authorIn = async (_root: string): Promise<Author> => OWNER;

/** Whose folder it is depends on records above this floor. */
export function provideSetAuthors(provided: typeof authorIn): void {
  authorIn = provided;
}

/** No save fails because this cannot be told. */
export function authorOfSetsIn(root: string): Promise<Author> {
  return authorIn(root).catch(() => OWNER);
}
