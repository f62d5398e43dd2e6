/**
 * What a screen keeps from the moment it loads an object until it saves it. A save presents the token of the copy
 * that the person edited, in the world where it was opened, or it is refused before anything is sent. It never
 * borrows whatever token a list happens to hold by then.
 */
import { ABSENT, type ByteToken, UNREAD } from "../../common/persistence.ts";

export interface EditDraft {
  /** Null for an object that does not exist yet. */
  readonly id: string | null;
  /** Of the bytes that the edit started from. */
  readonly token: ByteToken;
  /** The world that was open when the draft was made; null for none. */
  readonly world: string | null;
}

export class DraftTokenError extends Error {
  override readonly name = "DraftTokenError";
  readonly status = "draft-mismatch";
}

let openWorld: () => string | null = () => null;

/** Says how to find out which world is open. */
export function setDraftWorldSource(source: () => string | null): void {
  openWorld = source;
}

export function currentDraftWorld(): string | null {
  return openWorld();
}

export function newDraft(): EditDraft {
  return { id: null, token: ABSENT, world: currentDraftWorld() };
}

export function draftFor(id: string, token: ByteToken | null | undefined): EditDraft {
  return { id, token: token || UNREAD, world: currentDraftWorld() };
}

/** For an edit that outlived its window: the world may lie in another folder by now. */
export function takenUpAgain(draft: EditDraft): EditDraft {
  return { ...draft, world: currentDraftWorld() };
}

/**
 * Whether another program has saved or removed the object since. That is not known of a file that cannot be read at the
 * moment, as while the other program still holds it.
 */
export function wasChangedElsewhere(
  { id, token }: EditDraft,
  tokens: Readonly<Record<string, ByteToken>>,
): boolean {
  const now = id === null ? token : tokens[id];
  return now !== token && now !== UNREAD;
}

/** The token that a save of the object has to present; throws a `DraftTokenError` when the draft is not for it. */
export function expectedTokenFor(draft: EditDraft | null | undefined, objectId: string): ByteToken {
  if (typeof draft?.token !== "string") {
    throw new DraftTokenError(
      `saving "${objectId}" needs the draft it was edited from. A save never borrows whatever token a list happens to hold now`,
    );
  }
  if (draft.world !== currentDraftWorld()) {
    throw new DraftTokenError(
      `"${objectId}" was opened in a different world. Nothing was written. Reopen it here to edit it.`,
    );
  }
  if (draft.id === null) return ABSENT;
  if (draft.id !== objectId) {
    throw new DraftTokenError(`this draft belongs to "${draft.id}", not "${objectId}". Nothing was written.`);
  }
  return draft.token;
}
