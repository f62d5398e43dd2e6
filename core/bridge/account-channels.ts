/**
 * What the page can ask about the account. It never names one: the account is the session that the core holds. No
 * answer carries a token or a word of the service's own.
 */
import { type AuthCallbackAction, EMAIL_CODE_PURPOSES } from "../../common/account/account.ts";
import type { AuthAnswer } from "../../common/account/auth-errors.ts";
import { accountCalls } from "../../common/bridge/account.ts";
import { communityCalls } from "../../common/bridge/community.ts";
import { hasText, isOneOf } from "../../common/unknown-values.ts";
import type { Desktop } from "../../runtime/index.ts";
import { exportAccountData } from "../account/account-export.ts";
import {
  cancelAccountDeletion,
  fetchDeletionStatus,
  requestAccountDeletion,
} from "../account/account-lifecycle.ts";
import {
  getCurrentAccount,
  getMarketingConsent,
  getOwnedWorlds,
  setMarketingConsent,
} from "../account/account-records.ts";
import { resolveAccountSnapshot } from "../account/account-snapshot.ts";
import { getBackendStatus } from "../account/backend-config.ts";
import { announceAuthTransition, announceSignOut } from "../account/channel-follow-ups.ts";
import {
  consumeRecoveryCode,
  requestPasswordReset,
  sendSignInCode,
  updateEmail,
  updatePassword,
} from "../account/credentials.ts";
import { outcomeForEmailCode } from "../account/links/sign-in-callback.ts";
import { resolveRedirectTargetsOrWarn } from "../account/links/sign-in-routes.ts";
import { getAccountProfile, saveAccountProfile } from "../account/profile.ts";
import { readRecoveryPending } from "../account/recovery-marker.ts";
import {
  getCurrentIdentity,
  refreshSession,
  resendVerification,
  restoreSession,
  signInWithPassword,
  signOut,
  signOutEverywhere,
  signUpWithPassword,
} from "../account/sessions.ts";
import { supportMailto } from "../account/support-mail.ts";
import { mfaEnrolTotp, mfaStatus, mfaVerifyCode } from "../account/two-step.ts";
import { testSwitchOn } from "../base/development-switches.ts";
import { textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

const calls = accountCalls;

export function registerAccountChannels(
  registry: BridgeRegistry,
  desktop: Pick<Desktop, "dialogs" | "system">,
): void {
  registerSessionChannels(registry);
  registerCredentialChannels(registry);

  registry.handle(calls.accountSnapshot, resolveAccountSnapshot);
  registry.handle(calls.accountGetAccount, () => forPage(getCurrentAccount()));
  registry.handle(calls.accountOwnedWorlds, () => forPage(getOwnedWorlds()));
  registry.handle(calls.accountMarketingConsent, () => forPage(getMarketingConsent()));
  registry.handle(calls.accountSetMarketingConsent, (optIn) => forPage(setMarketingConsent(optIn === true)));
  registry.handle(calls.accountProfileGet, getAccountProfile);
  registry.handle(calls.accountProfileUpdate, (displayName, handle) =>
    saveAccountProfile(textOrUndefined(displayName) ?? null, textOrUndefined(handle) ?? null),
  );

  registry.handle(calls.accountDeletionStatus, fetchDeletionStatus);
  registry.handle(calls.accountRequestDeletion, requestAccountDeletion);
  registry.handle(calls.accountCancelDeletion, cancelAccountDeletion);
  registry.handleFrom(calls.accountExportData, ({ window }) =>
    exportAccountData((options) => desktop.dialogs.showSave(options, window)),
  );

  registry.handle(communityCalls.contactSupport, async (reference) => {
    const address = supportMailto(reference);
    if (address === null) return { ok: false };
    if (testSwitchOn("HALVEK_EXTERNAL_OPEN_DRY_RUN")) return { ok: true };
    return { ok: await desktop.system.openAddress(address).catch(() => false) };
  });
}

function registerSessionChannels(registry: BridgeRegistry): void {
  registry.handle(calls.accountStatus, getBackendStatus);
  registry.handle(calls.accountSignUp, (email, password, marketingOptIn) =>
    forPage(
      signUpWithPassword(asText(email, "email"), asText(password, "password"), {
        ...redirect("emailRedirectTo", "confirm"),
        marketingOptIn: marketingOptIn === true,
      }),
    ).finally(announceAuthTransition),
  );
  registry.handle(calls.accountSignIn, (email, password) =>
    forPage(signInWithPassword(asText(email, "email"), asText(password, "password"))).finally(
      announceAuthTransition,
    ),
  );
  registry.handle(calls.accountSignOut, (scope) =>
    (scope === "global" ? signOutEverywhere() : signOut("local")).finally(announceSignOut),
  );
  registry.handle(calls.accountRestoreSession, () => restoreSession().finally(announceAuthTransition));
  registry.handle(calls.accountRefreshSession, () =>
    forPage(refreshSession()).finally(announceAuthTransition),
  );
  registry.handle(calls.accountGetIdentity, () => forPage(getCurrentIdentity()));

  registry.handle(calls.accountMfaStatus, mfaStatus);
  registry.handle(calls.accountMfaEnrol, () => mfaEnrolTotp());
  registry.handle(calls.accountMfaVerify, mfaVerifyCode);
}

function registerCredentialChannels(registry: BridgeRegistry): void {
  registry.handle(calls.accountResendVerification, (email) =>
    forPage(resendVerification(asText(email, "email"), redirect("emailRedirectTo", "confirm"))),
  );
  registry.handle(calls.accountRequestPasswordReset, (email) =>
    forPage(requestPasswordReset(asText(email, "email"), redirect("redirectTo", "recovery"))),
  );
  registry.handle(calls.accountSendSignInCode, (email) => forPage(sendSignInCode(asText(email, "email"))));
  registry.handle(calls.accountVerifyEmailCode, (email, code, purpose) =>
    isOneOf(EMAIL_CODE_PURPOSES, purpose)
      ? outcomeForEmailCode(asText(email, "email"), asText(code, "code"), purpose)
      : { status: "rejected", reason: "unknown-purpose" },
  );
  registry.handle(calls.accountConsumeRecoveryCode, (code) =>
    forPage(consumeRecoveryCode(asText(code, "code"))),
  );
  registry.handle(calls.accountRecoveryPending, () => readRecoveryPending());
  registry.handle(calls.accountUpdatePassword, (newPassword, mode) =>
    forPage(updatePassword(asText(newPassword, "newPassword"), { revokeOtherSessions: mode === "recovery" })),
  );
  registry.handle(calls.accountUpdateEmail, (newEmail) =>
    forPage(updateEmail(asText(newEmail, "newEmail"), redirect("redirectTo", "email-change"))),
  );
}

/** Passed on untrimmed: a password may begin with a blank. */
function asText(value: unknown, field: string): string {
  if (!hasText(value)) throw new Error(`account: ${field} must be a non-empty string`);
  return value;
}

/** The option that makes a mail lead back here, or none where no such address is set. */
function redirect(
  option: "redirectTo" | "emailRedirectTo",
  action: AuthCallbackAction,
): Record<string, string> {
  const targets = resolveRedirectTargetsOrWarn();
  return targets ? { [option]: targets[action] } : {};
}

/** The service's own text is in the log by now, with its secrets taken out. */
async function forPage<Value>(asked: Promise<AuthAnswer<Value>>): Promise<AuthAnswer<Value>> {
  const answer = await asked;
  return answer.ok ? answer : { ...answer, detail: "" };
}
