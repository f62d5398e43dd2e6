/**
 * Much of the core holds something that was granted to the signed-in account. It lets go on a discontinuity ("the
 * session may be moving") and may pick up again when the session has settled. One change can bring several of each.
 */
import { createObservers } from "./observers.ts";

const discontinuity = createObservers("auth-discontinuity");
let sessionEpoch = 0;

export const onAuthDiscontinuity = discontinuity.add;

export function notifyAuthDiscontinuity(): void {
  sessionEpoch += 1;
  discontinuity.tell();
}

/** Moves at every event of the sign-in, a renewed token included, and before anybody is told of it. */
export function currentSessionEpoch(): number {
  return sessionEpoch;
}

export const { add: onAuthSettled, tell: notifyAuthSettled } = createObservers("auth-settled");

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
