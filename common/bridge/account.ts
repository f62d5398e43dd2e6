/*
 * Binds the page's calls about the account, the personal sync and links to entries to named
 * channels, and fixes the types of what goes out and what comes back. No work is done and no state
 * is kept here: every member is built by a helper of `kinds.ts` from its channel name. Calls made
 * with `ask`, `request` and `reshapedRequest` start in the page and bring back an answer, while
 * the three kinds of listener take what the core sends unasked. A long task uses both ways:
 * `personalSyncRun` brings the final result, and its progress arrives through a listener
 * meanwhile.
 */
import type {
  AccountBackendStatus,
  AccountIdentity,
  AccountRecord,
  AccountSnapshot,
  AuthCallbackOutcome,
  EmailCodePurpose,
  MfaAnswer,
  MfaState,
  OwnedWorld,
  PasswordUpdate,
  SessionRestoreOutcome,
  SignOutReport,
  SignOutScope,
  SignUpOutcome,
  TotpEnrolment,
} from "../account/account.ts";
import type { AuthAnswer } from "../account/auth-errors.ts";
import type {
  AccountExportAnswer,
  DeletionCancelAnswer,
  DeletionRequestAnswer,
  DeletionStatusAnswer,
} from "../account/lifecycle.ts";
import type { MarketingConsentState } from "../account/news-consent.ts";
import type { ProfileAnswer, ProfileSaveAnswer } from "../account/profile.ts";
import type { DeleteSyncedCopyResult, PersonalSyncResult, SyncProgress } from "../sync/sync-results.ts";
import { ask, bufferedListener, listener, narrowedListener, request, reshapedRequest } from "./kinds.ts";

/**
 * The channel string is what both sides must agree on, so it can't be changed here alone; a
 * member's name can differ from it. Where a call is reshaped, the first tuple is what the caller
 * may leave out and the second what is sent: `accountSignUp("a", "b")` sends `["a", "b", false]`,
 * so consent to marketing is never assumed, and `accountSignOut(null)` sends `["local"]`, as does
 * no argument, so a wider scope must be named. A plain `request` has no such step, so `mode` and
 * `factorId` have no default here. The callback listener and `accountVerifyEmailCode` yield the
 * same outcome type, so one handler can serve both.
 */
export const accountCalls = {
  accountStatus: ask<AccountBackendStatus>("account:status"),
  accountSignUp: reshapedRequest<
    [email: string, password: string, marketingOptIn?: boolean],
    [email: string, password: string, marketingOptIn: boolean],
    AuthAnswer<SignUpOutcome>
  >("account:signUp", (email, password, marketingOptIn = false) => [email, password, marketingOptIn]),
  accountSignIn: request<[email: string, password: string], AuthAnswer<AccountIdentity>>("account:signIn"),
  accountSignOut: reshapedRequest<
    [scope?: SignOutScope | null],
    [scope: SignOutScope],
    { ok: true; value: SignOutReport }
  >("account:signOut", (scope) => [scope ?? "local"]),
  accountRestoreSession: ask<SessionRestoreOutcome>("account:restoreSession"),
  accountRefreshSession: ask<AuthAnswer<AccountIdentity>>("account:refreshSession"),
  accountGetIdentity: ask<AuthAnswer<AccountIdentity>>("account:getIdentity"),
  accountGetAccount: ask<AuthAnswer<AccountRecord>>("account:getAccount"),
  accountRequestPasswordReset: request<[email: string], AuthAnswer<{ accepted: true }>>(
    "account:requestPasswordReset",
  ),
  accountConsumeRecoveryCode: request<[code: string], AuthAnswer<AccountIdentity>>(
    "account:consumeRecoveryCode",
  ),
  accountVerifyEmailCode: request<
    [email: string, code: string, purpose: EmailCodePurpose],
    AuthCallbackOutcome
  >("account:verifyEmailCode"),
  accountOwnedWorlds: ask<AuthAnswer<OwnedWorld[]>>("account:ownedWorlds"),
  accountMarketingConsent: ask<AuthAnswer<MarketingConsentState>>("account:marketingConsent"),
  accountSetMarketingConsent: request<[optIn: boolean], AuthAnswer<MarketingConsentState>>(
    "account:setMarketingConsent",
  ),
  accountRecoveryPending: ask<string | null>("account:recoveryPending"),
  accountSendSignInCode: request<[email: string], AuthAnswer<{ sent: true }>>("account:sendSignInCode"),
  accountMfaStatus: ask<MfaAnswer<MfaState>>("account:mfaStatus"),
  accountMfaEnrol: ask<MfaAnswer<TotpEnrolment>>("account:mfaEnrol"),
  accountMfaVerify: request<[code: string, factorId?: string], MfaAnswer<{ level: "aal2" }>>(
    "account:mfaVerify",
  ),
  accountUpdatePassword: request<
    [newPassword: string, mode?: "recovery" | "authenticated"],
    AuthAnswer<PasswordUpdate>
  >("account:updatePassword"),
  accountUpdateEmail: request<[newEmail: string], AuthAnswer<{ confirmationRequired: true }>>(
    "account:updateEmail",
  ),
  accountResendVerification: request<[email: string], AuthAnswer<{ sent: true }>>(
    "account:resendVerification",
  ),
  accountDeletionStatus: ask<DeletionStatusAnswer>("account:deletionStatus"),
  accountRequestDeletion: ask<DeletionRequestAnswer>("account:requestDeletion"),
  accountCancelDeletion: ask<DeletionCancelAnswer>("account:cancelDeletion"),
  accountExportData: ask<AccountExportAnswer>("account:exportData"),
  onAccountCallback: bufferedListener<AuthCallbackOutcome>("account:callback"),
  accountProfileGet: ask<ProfileAnswer>("account:profileGet"),
  accountProfileUpdate: request<[displayName: string | null, handle: string | null], ProfileSaveAnswer>(
    "account:profileUpdate",
  ),
  accountSnapshot: ask<AccountSnapshot>("account:snapshot"),

  personalSyncRun: ask<PersonalSyncResult>("personalSync:run"),
  onPersonalSyncProgress: listener<SyncProgress>("personalSync:progress"),
  /** The sync that runs answers `stopped`, unless it was as good as done. */
  personalSyncStop: ask<void>("personalSync:stop"),
  personalSyncDeleteCopy: ask<DeleteSyncedCopyResult>("personalSync:deleteCopy"),

  onOpenEntryLink: narrowedListener<string>("halvek:openEntryLink", (entryId) =>
    typeof entryId === "string" ? entryId : null,
  ),
  /** Call it after subscribing: the core then sends the links that it kept. */
  openEntryLinkReady: ask<{ outcome: "ok" }>("halvek:openEntryLinkReady"),
};
