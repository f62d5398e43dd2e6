/**
 * A reset code signs a person in before they have chosen a password. Were Tavro closed just then, the next start would
 * find an ordinary session and the reset would be lost. This marker, kept beside the session, brings them back to it.
 */
import { codeOrMessage, isMapping } from "../../common/unknown-values.ts";
import { secureSessionStorage } from "./sign-in-client.ts";

export const RECOVERY_PENDING_KEY = "halvek-recovery-pending";
const RECOVERY_PENDING_MAX_AGE_MS = 86_400_000;
const MOST_AHEAD_MS = 60_000;

export function markRecoveryPending(userId: string, at = Date.now()): Promise<void> {
  return secureSessionStorage()
    .setItem(RECOVERY_PENDING_KEY, JSON.stringify({ userId, at }))
    .catch(logFailure);
}

export function clearRecoveryPending(): Promise<void> {
  return secureSessionStorage().removeItem(RECOVERY_PENDING_KEY).catch(logFailure);
}

/** The account whose reset is half done, or null. */
export async function readRecoveryPending(now = Date.now()): Promise<string | null> {
  try {
    const marker: unknown = JSON.parse(
      (await secureSessionStorage().getItem(RECOVERY_PENDING_KEY)) ?? "null",
    );
    if (!isMapping(marker) || typeof marker.userId !== "string" || typeof marker.at !== "number") return null;
    const age = now - marker.at;
    return age <= RECOVERY_PENDING_MAX_AGE_MS && age >= -MOST_AHEAD_MS ? marker.userId : null;
  } catch {
    return null;
  }
}

/** The sign-in or the new password stands, whatever became of the marker. */
function logFailure(error: unknown): void {
  console.warn(`[halvek] account-session: could not change the reset marker: ${codeOrMessage(error)}`);
}
