/** The stores of the community live as long as the window, and the next person to sign in must see nothing of the last. */
import { useAccountStore } from "../../account/account-store.ts";
import { watchUnsavedWork } from "../../services/close-guard.ts";

/** Also while the service that would confirm it is away. */
const personOf = ({ identity, session }: ReturnType<typeof useAccountStore.getState>): string | undefined =>
  identity?.userId ?? (session.status === "backend-unavailable" ? session.userId : undefined);

const NOBODY = "";

export function resetWithAccount(reset: () => void): void {
  useAccountStore.subscribe((now, before) => {
    if (personOf(now) !== personOf(before)) reset();
  });
}

/**
 * A session can end while somebody writes. What they typed is hidden from everybody else, and is there again once they
 * have signed in. What was typed while nobody was signed in is the newcomer's own. It also outlives a page that is loaded
 * anew, as "Try again" does while the account service is away.
 */
export function keepTypedTextWithAccount<Typed>({
  name,
  blank,
  read,
  show,
}: {
  name: string;
  blank: Typed;
  read: () => Typed;
  show: (typed: Typed) => void;
}): void {
  const place = `halvek.community.typed.${name}`;
  const kept = new Map<string, Typed>(JSON.parse(sessionStorage.getItem(place) ?? "[]"));
  const noteKept = watchUnsavedWork();
  const isBlank = (typed: Typed) => JSON.stringify(typed) === JSON.stringify(blank);
  function putAway(writer: string): void {
    if (!isBlank(read())) kept.set(writer, read());
  }
  function bringBack(writer: string): void {
    const own = kept.get(writer);
    if (own !== undefined && isBlank(read())) {
      kept.delete(writer);
      show(own);
    }
    // Only the window's memory has it.
    noteKept(kept.size > 0);
  }
  useAccountStore.subscribe((now, before) => {
    const [arrives, leaves] = [personOf(now), personOf(before)];
    if (arrives === leaves) return;
    if (leaves !== undefined) {
      putAway(leaves);
      show(blank);
    }
    bringBack(arrives ?? NOBODY);
  });
  window.addEventListener("pagehide", () => {
    putAway(personOf(useAccountStore.getState()) ?? NOBODY);
    sessionStorage.setItem(place, JSON.stringify([...kept]));
  });
  bringBack(personOf(useAccountStore.getState()) ?? NOBODY);
  bringBack(NOBODY);
}

/** Without the drafts that were sent or emptied. */
export function unsentDrafts(drafts: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(Object.entries(drafts).filter(([, text]) => text !== ""));
}

export function useAccountId(): string | undefined {
  return useAccountStore(({ identity }) => identity?.userId);
}

/** Also while the account service is away: then somebody is signed in, and what they send is told as not having arrived. */
export function useIsSignedIn(): boolean {
  return useAccountStore(({ session }) => ["authenticated", "backend-unavailable"].includes(session.status));
}

/**
 * Null when the account has changed since the question was put. A call that throws answers `whenBroken`. What somebody
 * sends while the service is away `outlastsArrival`: once it says who they are, the answer is still theirs.
 */
export async function askForAccount<Answer, const Broken>(
  ask: () => Promise<Answer>,
  whenBroken: Broken,
  { outlastsArrival = false } = {},
): Promise<Answer | Broken | null> {
  let hasChanged = false;
  const stop = useAccountStore.subscribe((now, before) => {
    if (outlastsArrival && personOf(before) === undefined) return;
    hasChanged ||= personOf(now) !== personOf(before);
  });
  try {
    const answer = await ask();
    return hasChanged ? null : answer;
  } catch {
    return hasChanged ? null : whenBroken;
  } finally {
    stop();
  }
}

export const UNREACHABLE = { kind: "unreachable" } as const;
export const REFUSED_UNREACHABLE = { kind: "refused", refusal: "unreachable" } as const;
