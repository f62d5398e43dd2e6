/** What the core tells the page about an account: identity and state, never a token or a word of the service's own. */
import type { AuthErrorCode } from "./auth-errors.ts";

export interface AccountIdentity {
  /** The only identifier; it survives a change of address. */
  readonly userId: string;
  /** For display only. */
  readonly email: string | null;
  readonly emailVerified: boolean;
}

export interface AccountBackendStatus {
  readonly configured: boolean;
  readonly canPersistSession: boolean;
  readonly runtime: "desktop" | "browser";
}

export type SignUpOutcome =
  | { readonly status: "verification-required"; readonly email: string }
  | { readonly status: "active"; readonly identity: AccountIdentity };

export type SignOutScope = "local" | "global";

export interface SignOutReport {
  /** A session file was there and is gone. */
  readonly localCleared: boolean;
  /** The service confirmed it. Whoever lost a computer needs to know. */
  readonly remoteRevoked: boolean;
  readonly scope: SignOutScope;
  /** Present only when the sign-in could be neither deleted nor overwritten. */
  readonly stillStored?: true;
}

export type SessionRestoreOutcome =
  | { readonly status: "not-configured" | "storage-unavailable" | "signed-out" | "revoked" }
  | {
      readonly status: "backend-unavailable";
      readonly hasStoredSession: true;
      /** As this computer has it stored, which proves nothing. It tells whose unsent text is on the screen. */
      readonly userId?: string;
    }
  | { readonly status: "authenticated"; readonly identity: AccountIdentity; readonly refreshed: boolean };

export interface AccountRecord {
  readonly userId: string;
  readonly status: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export const ACCOUNT_STATUSES = ["active", "suspended", "pending_deletion", "missing"] as const;
export type AccountStatus = (typeof ACCOUNT_STATUSES)[number];

export interface AccountSnapshot {
  /** Empty when nobody is signed in, or when the service could not say who is. */
  readonly userId: string;
  readonly accountStatus: AccountStatus;
  readonly platformRoles: readonly string[];
}

export const SIGNED_OUT_SNAPSHOT: AccountSnapshot = {
  userId: "",
  accountStatus: "active",
  platformRoles: [],
};

export const EMAIL_CODE_PURPOSES = ["confirm", "recovery", "email-change", "sign-in"] as const;
export type EmailCodePurpose = (typeof EMAIL_CODE_PURPOSES)[number];

export type AuthCallbackAction = Exclude<EmailCodePurpose, "sign-in">;

/** What came of a link in an account mail, or of the code typed from one. */
export type AuthCallbackOutcome =
  | { readonly status: "signed-in"; readonly action: AuthCallbackAction; readonly identity: AccountIdentity }
  | { readonly status: "confirmation-pending"; readonly action: AuthCallbackAction; readonly message: string }
  | {
      readonly status: "failed";
      readonly action: AuthCallbackAction;
      readonly code: AuthErrorCode;
      readonly message: string;
    }
  | { readonly status: "rejected"; readonly reason: string };

export interface PasswordUpdate {
  readonly identity: AccountIdentity;
  readonly otherSessions: "revoked" | "failed" | "not-requested";
}

export interface OwnedWorld {
  readonly worldUid: string;
  readonly label: string;
  readonly otherMembers: number;
  /** An offer of ownership is open. */
  readonly pendingOffer: boolean;
}

export interface MfaState {
  readonly currentLevel: "aal1" | "aal2" | null;
  readonly nextLevel: "aal1" | "aal2" | null;
  readonly hasVerifiedFactor: boolean;
}

export interface TotpEnrolment {
  readonly factorId: string;
  readonly qrCodeDataUrl: string;
  readonly secret: string;
}

export type MfaFailureCode =
  | "not-configured"
  | "storage-unavailable"
  | "not-signed-in"
  | "failed"
  | "invalid-code"
  | "wrong-code"
  | "no-factor";

export type MfaAnswer<Value> =
  | { readonly ok: true; readonly value: Value }
  | { readonly ok: false; readonly code: MfaFailureCode };
