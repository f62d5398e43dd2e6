/** The stores of the community live as long as the window, and the next person to sign in must see nothing of the last. */
import { ABSENT } from "../../../common/persistence.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { discardKeptDraft, keepDraft, loadKeptDraft, recoveryDraftKey } from "../../store/kept-drafts.ts";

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
 * have signed in. What was typed while nobody was signed in is the newcomer's own. All of it is there again at the next
 * start, so it keeps no window open.
 */
export function keepTypedTextWithAccount<Typed>({
  name,
  blank,
  read,
  show,
  subscribe,
}: {
  name: string;
  blank: Typed;
  read: () => Typed;
  show: (typed: Typed) => void;
  subscribe: (changed: () => void) => unknown;
}): void {
  const key = recoveryDraftKey("", "typed for the community", name);
  /** What does not stand in the boxes now, each with its writer. */
  const kept: [writer: string, typed: Typed][] = [];
  const writerNow = () => personOf(useAccountStore.getState()) ?? NOBODY;
  const isBlank = (typed: Typed) => JSON.stringify(typed) === JSON.stringify(blank);
  const inBoxes = (writer: string): typeof kept => (isBlank(read()) ? [] : [[writer, read()]]);
  function bringBack(writer: string): void {
    const place = kept.findLastIndex(([one]) => one === writer);
    if (place < 0 || !isBlank(read())) return;
    for (const [, typed] of kept.splice(place, 1)) show(typed);
  }
  useAccountStore.subscribe((now, before) => {
    const [arrives, leaves] = [personOf(now), personOf(before)];
    if (arrives === leaves) return;
    if (leaves !== undefined) {
      kept.push(...inBoxes(leaves));
      show(blank);
    }
    bringBack(arrives ?? NOBODY);
  });
  void loadKeptDraft(key).then((last) => {
    kept.unshift(...((last?.entry["typed"] ?? []) as typeof kept));
    bringBack(writerNow());
    bringBack(NOBODY);
    // Not before, or the first letter would take the place of all that was kept.
    subscribe(() => {
      const typed = [...kept, ...inBoxes(writerNow())];
      if (typed.length > 0) keepDraft(key, { loadedAs: ABSENT, entry: { typed }, body: "" });
      else void discardKeptDraft(key);
    });
  });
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
