import { ask, bufferedListener, narrowedListener, request, reshapedRequest } from "./kinds.ts";

/** What came of a sign-in link: identity and state, never a token and never the link itself. */
export interface AuthCallbackOutcome {
  readonly status: "signed-in" | "confirmation-pending" | "failed" | "rejected";
  readonly [field: string]: unknown;
}

export type SignOutScope = "local" | "global";

export const accountMembers = {
  accountStatus: ask<unknown>("account:status"),
  accountSignUp: reshapedRequest<
    [email: string, password: string, marketingOptIn?: boolean],
    [email: string, password: string, marketingOptIn: boolean],
    unknown
  >("account:signUp", (email, password, marketingOptIn = false) => [email, password, marketingOptIn]),
  accountSignIn: request<[email: string, password: string], unknown>("account:signIn"),
  accountSignOut: reshapedRequest<[scope?: SignOutScope | null], [scope: SignOutScope], unknown>(
    "account:signOut",
    (scope) => [scope ?? "local"],
  ),
  accountRestoreSession: ask<unknown>("account:restoreSession"),
  accountRefreshSession: ask<unknown>("account:refreshSession"),
  accountGetIdentity: ask<unknown>("account:getIdentity"),
  accountGetAccount: ask<unknown>("account:getAccount"),
  accountRequestPasswordReset: request<[email: string], unknown>("account:requestPasswordReset"),
  accountConsumeRecoveryCode: request<[code: string], unknown>("account:consumeRecoveryCode"),
  accountVerifyEmailCode: request<[email: string, code: string, purpose: string], unknown>(
    "account:verifyEmailCode",
  ),
  accountOwnedWorlds: ask<unknown>("account:ownedWorlds"),
  accountMarketingConsent: ask<unknown>("account:marketingConsent"),
  accountSetMarketingConsent: request<[optIn: boolean], unknown>("account:setMarketingConsent"),
  accountRecoveryPending: ask<unknown>("account:recoveryPending"),
  accountSendSignInCode: request<[email: string], unknown>("account:sendSignInCode"),
  accountMfaStatus: ask<unknown>("account:mfaStatus"),
  accountMfaEnrol: ask<unknown>("account:mfaEnrol"),
  accountMfaVerify: request<[code: string, factorId?: string], unknown>("account:mfaVerify"),
  accountUpdatePassword: request<[newPassword: string, mode?: string], unknown>("account:updatePassword"),
  accountUpdateEmail: request<[newEmail: string], unknown>("account:updateEmail"),
  accountResendVerification: request<[email: string], unknown>("account:resendVerification"),
  accountDeletionStatus: ask<unknown>("account:deletionStatus"),
  accountRequestDeletion: ask<unknown>("account:requestDeletion"),
  accountCancelDeletion: ask<unknown>("account:cancelDeletion"),
  accountExportData: ask<unknown>("account:exportData"),
  onAccountCallback: bufferedListener<AuthCallbackOutcome>("account:callback"),
  accountProfileGet: ask<unknown>("account:profileGet"),
  accountProfileUpdate: request<[displayName: string, handle: string], unknown>("account:profileUpdate"),
  accountSnapshot: ask<unknown>("account:snapshot"),

  personalSyncRun: ask<unknown>("personalSync:run"),
  personalSyncDeleteCopy: ask<unknown>("personalSync:deleteCopy"),

  onOpenEntryLink: narrowedListener<string>("halvek:openEntryLink", (entryId) =>
    typeof entryId === "string" ? entryId : null,
  ),
  /** Call it after subscribing: the core then sends the links that it kept. */
  openEntryLinkReady: ask<{ outcome: "ok" }>("halvek:openEntryLinkReady"),
};
