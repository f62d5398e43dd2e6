/** The shape that all account operations share: get the client, ask once, answer a failure as a value. */
import type { User } from "@supabase/supabase-js";

import type { AccountIdentity } from "../../common/account/account.ts";
import {
  type AuthAnswer,
  type AuthFailure,
  authFailure,
  toAuthFailure,
} from "../../common/account/auth-errors.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { type AuthClient, type AuthClientRefusal, createAuthClient, readSession } from "./sign-in-client.ts";

const REFUSALS = {
  "not-configured": {
    code: "configuration-missing",
    cause: "not configured (HALVEK_SUPABASE_URL / HALVEK_SUPABASE_PUBLISHABLE_KEY missing)",
  },
  "storage-unavailable": { code: "secure-storage-unavailable", cause: "no secure storage on this machine" },
} as const;

/** A refusal is logged with its cause, so that a failure that never left this computer does not look like an outage. */
export async function requireClient(): Promise<
  { readonly ok: true; readonly client: AuthClient } | (AuthClientRefusal & { readonly failure: AuthFailure })
> {
  const made = await createAuthClient();
  if (made.ok) return made;
  const { code, cause } = REFUSALS[made.reason];
  console.warn(`[halvek] auth: ${cause}; no request sent`);
  return { ...made, failure: authFailure(code) };
}

/** `ask` throws the service's error, or answers. Nothing is thrown from here. */
export async function askService<Value>(
  operation: string,
  ask: (client: AuthClient) => Promise<AuthAnswer<Value>>,
): Promise<AuthAnswer<Value>> {
  try {
    const required = await requireClient();
    return required.ok ? await ask(required.client) : required.failure;
  } catch (error) {
    return loggedFailure(operation, error);
  }
}

/** For what only a signed-in person can ask. The library would wait for a renewal without any limit. */
export function askServiceSignedIn<Value>(
  operation: string,
  ask: (client: AuthClient) => Promise<AuthAnswer<Value>>,
): Promise<AuthAnswer<Value>> {
  return askService(operation, async (client) =>
    (await readSession(client)) ? ask(client) : authFailure("session-revoked"),
  );
}

export function succeeded<const Value>(value: Value): { readonly ok: true; readonly value: Value } {
  return { ok: true, value };
}

export function failureOf(error: unknown): AuthFailure {
  if (!isMapping(error)) return authFailure("unknown");
  const { code, name, status, message } = error;
  // The library gives the service's own fault the name of a request that did not get through to it. Nobody should be
  // sent to check their connection for that.
  return toAuthFailure({ code, status, message, name: status === 500 ? undefined : name });
}

export function loggedFailure(operation: string, error: unknown): AuthFailure {
  const failure = failureOf(error);
  logAuthDetail(operation, failure.detail);
  return failure;
}

export function logAuthDetail(operation: string, detail: string): void {
  if (detail !== "") console.warn(`[halvek] auth ${operation}: ${redactSecrets(detail)}`);
}

/** A service that once echoed a token into an error would otherwise leave it in the log for good. */
export function redactSecrets(text: string): string {
  return text.replace(/\bey[\w-]{6,}\.[\w-]{6,}\.[\w-]+|[\w-]{40,}/g, "[redacted]");
}

export function toIdentity(user: User): AccountIdentity {
  return {
    userId: user.id,
    email: user.email || null,
    emailVerified: Boolean(user.email_confirmed_at ?? user.confirmed_at),
  };
}
