/**
 * Making, restoring, renewing and ending the session. No answer carries a token, no operation takes an account id,
 * and none throws: no state of the account ever keeps a world from opening.
 */
import type {
  AccountIdentity,
  SessionRestoreOutcome,
  SignOutReport,
  SignOutScope,
  SignUpOutcome,
} from "../../common/account/account.ts";
import { type AuthAnswer, authFailure } from "../../common/account/auth-errors.ts";
import { MARKETING_CONSENT_VERSION } from "../../common/account/news-consent.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { isFilledText, isMapping } from "../../common/unknown-values.ts";
import { testSwitch } from "../base/development-switches.ts";
import { askService, askServiceSignedIn, loggedFailure, succeeded, toIdentity } from "./client-check.ts";
import { clearRecoveryPending } from "./recovery-marker.ts";
import {
  eraseAccountSession,
  hasAccountSession,
  readSecureItem,
  SESSION_STORAGE_KEY,
} from "./secure-store.ts";
import { withinAnswerLimit } from "./service-transport.ts";
import { withAuthDiscontinuity } from "./session-notices.ts";
import {
  type AuthClient,
  createAuthClient,
  readSession,
  releaseClientSession,
  takeStartedWithSession,
  usableBackend,
} from "./sign-in-client.ts";

interface ConfirmationOptions {
  readonly emailRedirectTo?: string;
}

export function signUpWithPassword(
  email: string,
  password: string,
  { marketingOptIn, ...redirect }: ConfirmationOptions & { readonly marketingOptIn?: boolean } = {},
): Promise<AuthAnswer<SignUpOutcome>> {
  // Sent either way, so that the absence of consent is on record too.
  const consent = {
    marketing_opt_in: marketingOptIn === true,
    marketing_consent_version: MARKETING_CONSENT_VERSION,
  };
  return withAuthDiscontinuity(() =>
    askService<SignUpOutcome>("signUp", async ({ auth }) => {
      const { data, error } = await auth.signUp({ email, password, options: { ...redirect, data: consent } });
      if (error) throw error;
      if (!data.user) return authFailure("server-error", "signup returned no user");
      if (!data.session) return succeeded({ status: "verification-required", email });
      return succeeded({ status: "active", identity: toIdentity(data.user) });
    }),
  );
}

export function resendVerification(
  email: string,
  options: ConfirmationOptions = {},
): Promise<AuthAnswer<{ sent: true }>> {
  return askService("resendVerification", async ({ auth }) => {
    const { error } = await auth.resend({ type: "signup", email, options });
    if (error) throw error;
    return succeeded({ sent: true });
  });
}

/** One after the other: the answer to an earlier one, however late, must not take the place of the last person's. */
const signIns = createKeyedQueue();

export function signInWithPassword(email: string, password: string): Promise<AuthAnswer<AccountIdentity>> {
  return signIns.run("sign-in", () =>
    withAuthDiscontinuity(() =>
      askService("signIn", async ({ auth }) => {
        const { data, error } = await auth.signInWithPassword({ email, password });
        if (error) throw error;
        return data.user
          ? succeeded(toIdentity(data.user))
          : authFailure("server-error", "sign-in returned no user");
      }),
    ),
  );
}

/** The sign-in leaves this computer whatever the service says. */
export async function signOut(scope: SignOutScope = "local"): Promise<{ ok: true; value: SignOutReport }> {
  const report = await withAuthDiscontinuity(async (): Promise<SignOutReport> => {
    const remoteRevoked = await revokeSessions(scope, "signOut");
    const local = await eraseAccountSession();
    if (local === "still-stored") return { localCleared: false, remoteRevoked, scope, stillStored: true };
    await releaseClientSession();
    return { localCleared: local === "erased", remoteRevoked, scope };
  });
  await clearRecoveryPending();
  return succeeded(report);
}

export function signOutEverywhere(): Promise<{ ok: true; value: SignOutReport }> {
  return signOut("global");
}

/**
 * Whether the service confirmed it. The library's own sign-out also reports success when the service refused the token
 * and ended nothing; this call needs no more than the person's own token, whatever its name.
 */
export async function revokeSessions(scope: SignOutScope | "others", operation: string): Promise<boolean> {
  const answer = await askService(operation, async (client) => {
    const session = await readSession(client);
    if (!session) return authFailure("session-revoked");
    const { error } = await client.auth.admin.signOut(session.access_token, scope);
    if (error) throw error;
    return succeeded(null);
  });
  return answer.ok;
}

export async function restoreSession(): Promise<SessionRestoreOutcome> {
  return stubbedRestoreOutcome() ?? withAuthDiscontinuity(restoreStoredSession);
}

async function restoreStoredSession(): Promise<SessionRestoreOutcome> {
  const usable = await usableBackend();
  if (!usable.ok) return { status: usable.reason };
  // Asked before the client is: whoever never signs in never waits for its library to load.
  if (!(await hasAccountSession())) return takeStartedWithSession() ? revoked() : { status: "signed-out" };
  const stored = await readStoredSession();
  const storedExpiry = stored?.["expires_at"];
  try {
    const made = await createAuthClient();
    if (!made.ok) return { status: made.reason };
    const session = await readSession(made.client);
    if (!session?.user) return await revoked();
    takeStartedWithSession();
    const refreshed =
      typeof storedExpiry === "number" &&
      typeof session.expires_at === "number" &&
      storedExpiry !== session.expires_at;
    return { status: "authenticated", identity: toIdentity(session.user), refreshed };
  } catch (error) {
    loggedFailure("restoreSession", error);
    const userId = isMapping(stored?.["user"]) ? stored["user"]["id"] : undefined;
    return { status: "backend-unavailable", hasStoredSession: true, ...(isFilledText(userId) && { userId }) };
  }
}

async function revoked(): Promise<SessionRestoreOutcome> {
  takeStartedWithSession();
  await eraseAccountSession();
  return { status: "revoked" };
}

/** For developers: changes whom the page draws, and no more. Every hosted request is still made signed out. */
function stubbedRestoreOutcome(): SessionRestoreOutcome | null {
  const stub = parseMapping(testSwitch("DEVADIDOV_ACCOUNT_IDENTITY_STUB"));
  if (typeof stub?.emailVerified !== "boolean") return null;
  const identity = {
    userId: isFilledText(stub.userId) ? stub.userId : "stub-user",
    email: isFilledText(stub.email) ? stub.email : null,
    emailVerified: stub.emailVerified,
  };
  return { status: "authenticated", identity, refreshed: false };
}

/** Renews at once, through the client's own one-at-a-time path. */
export function refreshSession(): Promise<AuthAnswer<AccountIdentity>> {
  return withAuthDiscontinuity(async () => {
    const answer = await askService("refreshSession", async ({ auth }) => {
      const { data, error } = await withinAnswerLimit(auth.refreshSession());
      if (error) throw error;
      if (!data.session || !data.user) return authFailure("session-revoked", "refresh returned no session");
      return succeeded(toIdentity(data.user));
    });
    if (!answer.ok && answer.code === "session-revoked") await eraseAccountSession();
    return answer;
  });
}

/** Asks the service, so it also tells whether the session is still good. */
export function getCurrentIdentity(): Promise<AuthAnswer<AccountIdentity>> {
  return askServiceSignedIn("getCurrentIdentity", async ({ auth }) => {
    const { data, error } = await auth.getUser();
    if (error) throw error;
    return data.user ? succeeded(toIdentity(data.user)) : authFailure("session-revoked");
  });
}

/** Not verified, and needs no network. It only says whose offline state applies; it grants nothing. */
export async function readLocalAccountId(): Promise<string | null> {
  const user = (await readStoredSession())?.user;
  return isMapping(user) && isFilledText(user.id) ? user.id : null;
}

/**
 * The client of somebody who is signed in. The database would take anybody else for anonymous and find nothing, and a
 * person who never signed in would be told that their session had expired.
 */
export async function getAuthClientForProfile(): Promise<
  | { readonly ok: true; readonly client: AuthClient }
  | { readonly ok: false; readonly reason: "not-configured" | "signed-out" }
> {
  const made = await createAuthClient();
  if (!made.ok) return { ok: false, reason: "not-configured" };
  return (await readSession(made.client))
    ? { ok: true, client: made.client }
    : { ok: false, reason: "signed-out" };
}

async function readStoredSession(): Promise<Record<string, unknown> | null> {
  const read = await readSecureItem(SESSION_STORAGE_KEY);
  return read.kind === "ok" ? parseMapping(read.value) : null;
}

function parseMapping(json: string | undefined): Record<string, unknown> | null {
  try {
    const parsed: unknown = JSON.parse(json ?? "");
    return isMapping(parsed) ? parsed : null;
  } catch {
    return null;
  }
}
