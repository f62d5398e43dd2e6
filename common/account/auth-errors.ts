/**
 * The one place where an error of the sign-in service becomes an error of ours. A person is only ever shown the fixed
 * sentences below, and a wrong password reads exactly like an address that has no account.
 */

const MESSAGES = {
  "invalid-credentials": "That email address and password do not match an account.",
  "invalid-email": "That does not look like a valid email address.",
  "weak-password": "That password is not strong enough. Try a longer passphrase.",
  "email-not-verified": "Please confirm your email address before continuing. Check your inbox for the code.",
  "account-exists": "An account already exists for that email address.",
  "rate-limited": "Too many attempts. Please wait a little and try again.",
  "session-expired": "Your session has expired. Please sign in again.",
  "session-revoked": "You have been signed out. Please sign in again.",
  "reauthentication-required": "Please confirm your password before making this change.",
  "recovery-required": "Please finish resetting your password.",
  "network-unavailable":
    "Tavro could not connect to sign you in. Check your internet connection, then try again. Your worlds on this computer are not affected.",
  "server-error":
    "Signing in is not working on our side just now. It is not anything you did. Try again in a few minutes.",
  "secure-storage-unavailable":
    "Tavro cannot keep your sign-in safe on this computer, so it will not save it. Contact support and we will help you sort it out.",
  "configuration-missing":
    "Tavro cannot sign you in just now. It is not anything you did. Update Tavro, then try again. If it keeps happening, contact support.",
  unknown: "Something went wrong signing in. Please try again.",
} as const;

/**
 * Taken from the keys of the sentences, so a code cannot exist without its text, and the tables
 * below can only point to codes that have one.
 */
export type AuthErrorCode = keyof typeof MESSAGES;

/**
 * The code alone decides the message. What the service itself said travels in the detail and must
 * stay out of anything a person sees.
 */
export interface AuthFailure {
  readonly ok: false;
  readonly code: AuthErrorCode;
  readonly message: string;
  /** For the log alone. */
  readonly detail: string;
}

export type AuthAnswer<Value> = { readonly ok: true; readonly value: Value } | AuthFailure;

/** Errors are read by shape, never by class: the library may rearrange its classes. */
export interface ProviderError {
  /**
   * All four are unknown because nothing guarantees their types. Each is checked with typeof
   * before it is used.
   */
  readonly code?: unknown;
  readonly name?: unknown;
  readonly status?: unknown;
  readonly message?: unknown;
}

/**
 * Searched first, so an entry here overrides both name and status. For example, "request_timeout"
 * with status 504 becomes "network-unavailable", where the status alone would give "server-error".
 * A code that is not listed is no failure in itself: the search moves on to the name.
 */
const CODE_MAP: Readonly<Record<string, AuthErrorCode>> = {
  invalid_credentials: "invalid-credentials",
  user_not_found: "invalid-credentials",
  no_authorization: "invalid-credentials",
  email_address_invalid: "invalid-email",
  email_address_not_authorized: "invalid-email",
  validation_failed: "invalid-email",
  email_not_confirmed: "email-not-verified",
  provider_email_needs_verification: "email-not-verified",
  email_exists: "account-exists",
  user_already_exists: "account-exists",
  identity_already_exists: "account-exists",
  weak_password: "weak-password",
  same_password: "weak-password",
  session_expired: "session-expired",
  session_not_found: "session-revoked",
  refresh_token_not_found: "session-revoked",
  refresh_token_already_used: "session-revoked",
  bad_jwt: "session-revoked",
  user_banned: "session-revoked",
  reauthentication_needed: "reauthentication-required",
  reauthentication_not_valid: "reauthentication-required",
  reauth_nonce_missing: "reauthentication-required",
  insufficient_aal: "reauthentication-required",
  otp_expired: "recovery-required",
  flow_state_expired: "recovery-required",
  flow_state_not_found: "recovery-required",
  over_request_rate_limit: "rate-limited",
  over_email_send_rate_limit: "rate-limited",
  unexpected_failure: "server-error",
  request_timeout: "network-unavailable",
  signup_disabled: "server-error",
  email_provider_disabled: "server-error",
  provider_disabled: "server-error",
};

/**
 * Used only when the code is not listed. It comes before the status because a status can mislead:
 * a "TypeError" with status 400 would otherwise read as wrong credentials.
 */
const NAME_MAP: Readonly<Record<string, AuthErrorCode>> = {
  // These three mean that no answer came. A request that failed on the way must never lead to a sign-out.
  AuthRetryableFetchError: "network-unavailable",
  FetchError: "network-unavailable",
  TypeError: "network-unavailable",
  AuthSessionMissingError: "session-revoked",
  AuthWeakPasswordError: "weak-password",
  AuthInvalidCredentialsError: "invalid-credentials",
};

/**
 * The last resort, for exact statuses only. Those from 500 up are handled as a range in
 * classifyProviderError, so they need no entries here.
 */
const STATUS_MAP: Readonly<Record<number, AuthErrorCode>> = {
  400: "invalid-credentials",
  401: "session-revoked",
  403: "invalid-credentials",
  404: "invalid-credentials",
  409: "account-exists",
  422: "invalid-email",
  429: "rate-limited",
};

/**
 * Goes from the most specific sign to the least: code, name, exact status, then the range of
 * server errors. With the unlisted code "new_code", status 503 gives "server-error", while 418
 * matches nothing and gives "unknown". It returns a code for every input, null included.
 */
export function classifyProviderError(error: ProviderError | null | undefined): AuthErrorCode {
  if (!error) return "unknown";
  const named = lookUp(CODE_MAP, error.code) ?? lookUp(NAME_MAP, error.name);
  if (named) return named;
  // A missing status, or one given as text such as "503", is not converted, so it ends as
  // "unknown".
  if (typeof error.status !== "number") return "unknown";
  return STATUS_MAP[error.status] ?? (error.status >= 500 ? "server-error" : "unknown");
}

/**
 * Keeps the service's message for the detail only if it is a string. A null error gives code
 * "unknown" with an empty detail.
 */
export function toAuthFailure(error: ProviderError | null | undefined): AuthFailure {
  return authFailure(classifyProviderError(error), typeof error?.message === "string" ? error.message : "");
}

/**
 * Builds every failure in this module, also for callers that already know the code and have no
 * service error at hand. Going through here keeps code and message in step.
 */
export function authFailure(code: AuthErrorCode, detail = ""): AuthFailure {
  return { ok: false, code, message: authErrorMessage(code), detail };
}

export function authErrorMessage(code: AuthErrorCode): string {
  return MESSAGES[code];
}

function lookUp(table: Readonly<Record<string, AuthErrorCode>>, key: unknown): AuthErrorCode | undefined {
  // Object.hasOwn keeps inherited members out. A plain table["constructor"] would return a
  // function, which is truthy and would be passed on as if it were an error code. Undefined lets
  // the caller's ?? try the next table.
  return typeof key === "string" && Object.hasOwn(table, key) ? table[key] : undefined;
}
