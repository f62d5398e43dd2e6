/** The stores of the community live as long as the window, and the next person to sign in must see nothing of the last. */
import { useAccountStore } from "../../account/account-store.ts";

/** `hasLeft` is false when nobody was signed in before: what was typed then is the newcomer's own. */
export function resetWithAccount(reset: (change: { hasLeft: boolean }) => void): void {
  useAccountStore.subscribe(({ identity }, before) => {
    if (identity?.userId !== before.identity?.userId) reset({ hasLeft: before.identity !== null });
  });
}

export function useAccountId(): string | undefined {
  return useAccountStore(({ identity }) => identity?.userId);
}

export function useIsSignedIn(): boolean {
  return useAccountStore(({ session }) => session.status === "authenticated");
}

/** Null when the account has changed since the question was put. A call that throws answers `whenBroken`. */
export async function askForAccount<Answer, const Broken>(
  ask: () => Promise<Answer>,
  whenBroken: Broken,
): Promise<Answer | Broken | null> {
  let hasChanged = false;
  const stop = useAccountStore.subscribe(({ identity }, before) => {
    hasChanged ||= identity?.userId !== before.identity?.userId;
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
