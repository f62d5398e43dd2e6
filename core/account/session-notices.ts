/**
 * Much of the core holds something that was granted to the signed-in account. It lets go on a discontinuity ("the
 * session may be moving") and may pick up again when the session has settled. One change can bring several of each.
 */
import { createObservers } from "./observers.ts";

export const { add: onAuthDiscontinuity, tell: notifyAuthDiscontinuity } =
  createObservers("auth-discontinuity");

export const { add: onAuthSettled, tell: notifyAuthSettled } = createObservers("auth-settled");

/** Undefined until the client has said who is signed in. */
let signedIn: string | null | undefined;
let signInEpoch = 0;

export function noteSignedInAccount(accountId: string | null): void {
  if (signedIn !== undefined && signedIn !== accountId) signInEpoch += 1;
  signedIn = accountId;
}

/** Moves when somebody signs in or out, and before anybody is told of it. A renewed token is the same sign-in. */
export function currentSignInEpoch(): number {
  return signInEpoch;
}

/** Every operation that can change the session runs inside this. A failure is no proof that nothing changed. */
export async function withAuthDiscontinuity<Result>(operation: () => Promise<Result>): Promise<Result> {
  notifyAuthDiscontinuity();
  try {
    return await operation();
  } finally {
    // Somebody may have built on the old session since the first notice.
    notifyAuthDiscontinuity();
    notifyAuthSettled();
  }
}
