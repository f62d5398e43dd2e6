/** Turns a mail's link, or the code typed from it, into one kind of outcome. What is shown then is up to the page. */
import type {
  AuthCallbackAction,
  AuthCallbackOutcome,
  EmailCodePurpose,
} from "../../../common/account/account.ts";
import type { AuthFailure } from "../../../common/account/auth-errors.ts";
import { holdDeliveries } from "../../shell/links/deep-links-held.ts";
import { consumeRecoveryCode, verifyEmailCode } from "../credentials.ts";
import { parseAuthDeepLink, redactDeepLink } from "./sign-in-links.ts";

const MAX_PENDING = 8;

export interface SignInCallbacks {
  /** Never rejects. */
  readonly handleAuthDeepLink: (rawUrl: string) => Promise<void>;
  /** A link may have started the application; its outcome waits for this receiver. */
  readonly setCallbackSink: (receiver: (outcome: AuthCallbackOutcome) => void) => void;
}

/**
 * Both methods share the holder made here, so an outcome reaches a receiver only if both were
 * taken from the same returned object.
 */
export function createSignInCallbacks(): SignInCallbacks {
  const outcomes = holdDeliveries<AuthCallbackOutcome>(MAX_PENDING);
  return {
    // Delivery waits for the whole exchange, so two links opened close together are delivered in
    // the order they finish, not the order they came.
    handleAuthDeepLink: async (rawUrl) => outcomes.deliver(await outcomeForLink(rawUrl)),
    setCallbackSink: outcomes.attach,
  };
}

export async function outcomeForEmailCode(
  email: string,
  code: string,
  purpose: EmailCodePurpose,
): Promise<AuthCallbackOutcome> {
  // Outcomes have no "sign-in" action, so such a code is reported as "confirm". The check below
  // still gets the real purpose, which picks the provider's "email" type instead of "signup".
  const action = purpose === "sign-in" ? "confirm" : purpose;
  const answer = await verifyEmailCode(email, code, purpose);
  if (!answer.ok) return failed(action, answer);
  if (answer.value.status === "confirmation-pending")
    return { status: "confirmation-pending", action, message: "" };
  return { status: "signed-in", action, identity: answer.value.identity };
}

async function outcomeForLink(rawUrl: string): Promise<AuthCallbackOutcome> {
  const link = parseAuthDeepLink(rawUrl);
  switch (link.status) {
    case "rejected":
      console.warn(`[halvek] auth callback rejected (${link.reason}): ${redactDeepLink(rawUrl)}`);
      return link;
    case "intermediate-success":
      console.log(
        `[halvek] auth callback: ${link.action} step accepted, a further confirmation is still required`,
      );
      return { status: "confirmation-pending", action: link.action, message: link.message };
    case "provider-error":
      console.warn(`[halvek] auth callback reported an error: ${link.code}`);
      // The service's own word goes to the log alone. Whatever it was, the page gets this fixed
      // code and sentence.
      return failed(link.action, {
        code: "recovery-required",
        message: "That link has expired or has already been used. Please request a new one.",
      });
    case "code": {
      // The action matters beyond the label: only "recovery" makes the exchange leave the marker
      // that resumes a half-done reset.
      const answer = await consumeRecoveryCode(link.code, link.action);
      return answer.ok
        ? { status: "signed-in", action: link.action, identity: answer.value }
        : failed(link.action, answer);
    }
    default:
      // A status added to ParsedAuthLink without a case here fails the type check.
      return link satisfies never;
  }
}

function failed(
  action: AuthCallbackAction,
  { code, message }: Pick<AuthFailure, "code" | "message">,
): AuthCallbackOutcome {
  return { status: "failed", action, code, message };
}
