/**
 * Much of the core holds something that was granted to the signed-in account. It lets go on a discontinuity ("the
 * session may be moving") and may pick up again when the session has settled. One change can bring several of each.
 */
import { createObservers } from "./observers.ts";

export const { add: onAuthDiscontinuity, tell: notifyAuthDiscontinuity } =
  createObservers("auth-discontinuity");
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
