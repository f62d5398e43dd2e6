/** The one way forward after a failure of Tavro AI. */

export type AiErrorFollowUp = "sign-in" | "confirm-email" | "account" | "report" | "retry";

export const isNotConfigured = (message?: string | null): boolean =>
  /not configured in this build/i.test(message ?? "");

const MAY_PASS: ReadonlySet<unknown> = new Set(["network", "timeout", "rate-limit", "server-error"]);

/** The sentence counts too: several failures share a kind, and a call that failed on the way has none. */
export function aiErrorAction(kind?: string | null, message?: string | null): AiErrorFollowUp | null {
  const says = (phrase: RegExp) => phrase.test(message ?? "");
  if (says(/confirm your email/i)) return "confirm-email";
  if (kind === "no-key") return "sign-in";
  if (kind === "invalid-key") return "account";
  // Narrowing the selection is for the person to do.
  if (kind === "bad-response" || kind === "unknown") return says(/too large/i) ? null : "report";
  if (MAY_PASS.has(kind)) return isNotConfigured(message) ? "report" : "retry";
  if (says(/open account to sign in/i)) return "sign-in";
  if (says(/open account/i)) return "account";
  return says(/\breport it\b/i) || isNotConfigured(message) ? "report" : null;
}
