/**
 * Passwords, addresses and the codes of account mails. No request for a mail tells whether its address has an account,
 * and no change claims more than happened.
 */
import {
  type AccountIdentity,
  type AuthCallbackAction,
  type EmailCodePurpose,
  type PasswordUpdate,
} from "../../common/account/account.ts";
import { type AuthAnswer, type AuthErrorCode, authFailure } from "../../common/account/auth-errors.ts";
import { normaliseEmailCode } from "../../common/account/typed-codes.ts";
import { announceAuthTransition } from "./channel-follow-ups.ts";
import {
  askService,
  askServiceSignedIn,
  failureOf,
  loggedFailure,
  succeeded,
  toIdentity,
} from "./client-check.ts";
import { clearRecoveryPending, markRecoveryPending } from "./recovery-marker.ts";
import { withAuthDiscontinuity } from "./session-notices.ts";
import { revokeSessions } from "./sessions.ts";

interface RedirectOptions {
  readonly redirectTo?: string;
}

/** Facts about the service, which say nothing about an address. */
const TOLD_FOR_ANY_ADDRESS: readonly AuthErrorCode[] = [
  "rate-limited",
  "network-unavailable",
  "server-error",
];

export function requestPasswordReset(
  email: string,
  options: RedirectOptions = {},
): Promise<AuthAnswer<{ accepted: true }>> {
  return askService("requestPasswordReset", async ({ auth }) => {
    const { error } = await auth.resetPasswordForEmail(email, options);
    const failure = error && loggedFailure("requestPasswordReset", error);
    if (!failure || !TOLD_FOR_ANY_ADDRESS.includes(failure.code)) return succeeded({ accepted: true });
    console.warn(`[halvek] auth requestPasswordReset: ${failure.code}`);
    return failure;
  });
}

/** For existing accounts only. A fault is kept quiet too: only an address with an account gets as far as one. */
export function sendSignInCode(email: string): Promise<AuthAnswer<{ sent: true }>> {
  return askService("sendSignInCode", async ({ auth }) => {
    if (email.trim() === "") return authFailure("invalid-email");
    const { error } = await auth.signInWithOtp({ email: email.trim(), options: { shouldCreateUser: false } });
    const failure = error && loggedFailure("sendSignInCode", error);
    const isTold = failure?.code === "rate-limited" || failure?.code === "network-unavailable";
    return isTold ? failure : succeeded({ sent: true });
  });
}

/** Exchanges the single-use code of a mail's link for a session. */
export async function consumeRecoveryCode(
  code: string,
  action: AuthCallbackAction = "recovery",
): Promise<AuthAnswer<AccountIdentity>> {
  const answer = await withAuthDiscontinuity(() =>
    askService("consumeRecoveryCode", async ({ auth }) => {
      const { data, error } = await auth.exchangeCodeForSession(code);
      if (error) throw error;
      if (!data.session || !data.user)
        return authFailure("recovery-required", "no session from code exchange");
      return succeeded(toIdentity(data.user));
    }),
  );
  if (answer.ok && action === "recovery") await markRecoveryPending(answer.value.userId);
  announceAuthTransition();
  return answer;
}

const PROVIDER_OTP_TYPE = {
  confirm: "signup",
  recovery: "recovery",
  "email-change": "email_change",
  "sign-in": "email",
} as const satisfies Record<EmailCodePurpose, string>;

type EmailCodeOutcome =
  | { readonly status: "signed-in"; readonly identity: AccountIdentity }
  /** One of the two addresses of a change is confirmed; the other is still to come. */
  | { readonly status: "confirmation-pending" };

export async function verifyEmailCode(
  email: string,
  typedCode: string,
  purpose: EmailCodePurpose,
): Promise<AuthAnswer<EmailCodeOutcome>> {
  const answer = await withAuthDiscontinuity(() =>
    askService<EmailCodeOutcome>("verifyEmailCode", async ({ auth }) => {
      const token = normaliseEmailCode(typedCode);
      if (token === null) return authFailure("recovery-required", "code is not 6-10 digits");
      if (email.trim() === "") return authFailure("invalid-email");
      const verifyAs = (as: EmailCodePurpose) =>
        auth.verifyOtp({ email: email.trim(), token, type: PROVIDER_OTP_TYPE[as] });

      let verified = await verifyAs(purpose);
      // Whoever signs up with an address that has an account already is sent a sign-in code instead.
      if (purpose === "confirm" && verified.error && failureOf(verified.error).code === "recovery-required") {
        verified = await verifyAs("sign-in");
      }
      if (verified.error) throw verified.error;
      const { session, user } = verified.data;
      if (session && user) return succeeded({ status: "signed-in", identity: toIdentity(user) });
      if (purpose === "email-change") return succeeded({ status: "confirmation-pending" });
      return authFailure("server-error", "code accepted but no session returned");
    }),
  );
  if (answer.ok && answer.value.status === "signed-in" && purpose === "recovery") {
    await markRecoveryPending(answer.value.identity.userId);
  }
  announceAuthTransition();
  return answer;
}

export async function updatePassword(
  password: string,
  options: { readonly revokeOtherSessions?: boolean } = {},
): Promise<AuthAnswer<PasswordUpdate>> {
  const answer = await withAuthDiscontinuity(() =>
    askServiceSignedIn<PasswordUpdate>("updatePassword", async ({ auth }) => {
      const { data, error } = await auth.updateUser({ password });
      if (error) throw error;
      if (!data.user) return authFailure("server-error");
      // Only now: the new password is what was asked for, and it stands even if this fails.
      const otherSessions = options.revokeOtherSessions ? await revokeOtherSessions() : "not-requested";
      return succeeded({ identity: toIdentity(data.user), otherSessions });
    }),
  );
  if (answer.ok) await clearRecoveryPending();
  return answer;
}

async function revokeOtherSessions(): Promise<"revoked" | "failed"> {
  return (await revokeSessions("others", "revokeOtherSessions")) ? "revoked" : "failed";
}

/** The address moves only once it is confirmed, and the account's id never does. */
export function updateEmail(
  email: string,
  { redirectTo }: RedirectOptions = {},
): Promise<AuthAnswer<{ confirmationRequired: true }>> {
  return withAuthDiscontinuity(() =>
    askServiceSignedIn("updateEmail", async ({ auth }) => {
      const { error } = await auth.updateUser({ email }, redirectTo ? { emailRedirectTo: redirectTo } : {});
      if (error) throw error;
      return succeeded({ confirmationRequired: true });
    }),
  );
}
