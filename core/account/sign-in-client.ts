/**
 * The one client of the sign-in and database service. A second would bring timers of its own, and the two would race to
 * spend the same refresh token. Callers ask for it at each use and keep none.
 */
import type { Session, SupabaseClient } from "@supabase/supabase-js";

import { type AccountBackendConfig, resolveSupabaseConfig } from "./backend-config.ts";
import {
  canPersistSession,
  hasAccountSession,
  readSecureItem,
  removeSecureItem,
  SESSION_STORAGE_KEY,
  writeSecureItem,
} from "./secure-store.ts";
import { fetchFromService, withinAnswerLimit } from "./service-transport.ts";

export type AuthClient = SupabaseClient;

export interface AuthClientRefusal {
  readonly ok: false;
  readonly reason: "not-configured" | "storage-unavailable";
}

export type AuthClientAnswer =
  | { readonly ok: true; readonly client: AuthClient; readonly config: AccountBackendConfig }
  | AuthClientRefusal;

interface HeldClient {
  readonly config: AccountBackendConfig;
  readonly client: Promise<AuthClient>;
  /** False until the library has looked at the stored session, which can take a whole renewal. */
  hasStarted: boolean;
  startedWithSession: boolean;
}

/** How long a reading waits to learn whether an outage is over. */
const QUICK_ANSWER_MS = 3000;

let held: HeldClient | null = null;

export async function createAuthClient(): Promise<AuthClientAnswer> {
  const usable = await usableBackend();
  if (!usable.ok) return usable;
  if (held?.config.url !== usable.config.url) {
    dropAuthClient();
    held = holdClient(usable.config);
  }
  const { client, config } = held;
  return { ok: true, client: await client, config };
}

/** Asked before every sign-in: a session that cannot be stored would be lost, unexplained, at the next start. */
export async function usableBackend(): Promise<
  { readonly ok: true; readonly config: AccountBackendConfig } | AuthClientRefusal
> {
  const resolved = resolveSupabaseConfig();
  if (!resolved.ok) return { ok: false, reason: "not-configured" };
  return (await canPersistSession()) ? resolved : { ok: false, reason: "storage-unavailable" };
}

/** Stops the client's timers. The stored session stays. */
export function dropAuthClient(): void {
  void held?.client.then((client) => client.auth.dispose()).catch(() => undefined);
  held = null;
}

/**
 * The library renews a stored session as soon as it is built, and silently removes one that is refused. This tells the
 * next restore, once, that there was one.
 */
export function takeStartedWithSession(): boolean {
  if (!held?.startedWithSession) return false;
  held.startedWithSession = false;
  return true;
}

/** After the session file has gone: the library lets go of the token too, and discards a renewal that is under way. */
export async function releaseClientSession(): Promise<void> {
  takeStartedWithSession();
  // Before it has started it would do this late, perhaps to the next session.
  if (held?.hasStarted) await (await held.client).auth.signOut({ scope: "local" }).catch(() => undefined);
}

/**
 * The session, renewed first when it is due; null when nobody is signed in. Throws when the renewal got no answer.
 * Offline the library tries one for most of a minute, which nobody is made to wait for.
 */
export async function readSession(client: AuthClient): Promise<Session | null> {
  const read = async () => {
    const earlierFailure = lastFailedRenewal(client);
    const first = await client.auth.getSession();
    // A sign-in or sign-out overtook the renewal, and what it left is what counts.
    if (first.error?.name === "AuthRefreshDiscardedError") return client.auth.getSession();
    // The library repeats a failed renewal's answer for a minute without asking. "Try again" must really try.
    const isRepeated = first.error && earlierFailure && earlierFailure === lastFailedRenewal(client);
    if (!isRepeated || !(await renewalsAreAnswered())) return first;
    Reflect.set(client.auth, LAST_FAILED_RENEWAL, null);
    return client.auth.getSession();
  };
  const { data, error } = await withinAnswerLimit(read());
  // The library removes a session whose renewal was refused.
  if (error && (await hasAccountSession())) throw error;
  return data.session?.access_token ? data.session : null;
}

const LAST_FAILED_RENEWAL = "lastRefreshFailure";
const lastFailedRenewal = ({ auth }: AuthClient): unknown => Reflect.get(auth, LAST_FAILED_RENEWAL);

/** A renewal itself is tried for half a minute, for which nobody should wait at each reading while they are offline. */
async function renewalsAreAnswered(): Promise<boolean> {
  if (!held) return false;
  const { url, publishableKey } = held.config;
  try {
    // Without a token it is refused at once, and spends none.
    const { status } = await fetchFromService(`${url}/auth/v1/token?grant_type=refresh_token`, {
      method: "POST",
      headers: { apikey: publishableKey, "content-type": "application/json" },
      body: "{}",
      signal: AbortSignal.timeout(QUICK_ANSWER_MS),
    });
    return status < 500;
  } catch {
    return false;
  }
}

export interface SessionStorage {
  /** Null also for what cannot be decrypted. */
  readonly getItem: (key: string) => Promise<string | null>;
  readonly setItem: (key: string, value: string) => Promise<void>;
  readonly removeItem: (key: string) => Promise<void>;
}

export function secureSessionStorage(): SessionStorage {
  return {
    async getItem(key) {
      const read = await readSecureItem(key);
      return read.kind === "ok" ? read.value : null;
    },
    async setItem(key, value) {
      const written = await writeSecureItem(key, value);
      if (!written.ok) console.warn(`[halvek] account-session: could not persist session: ${written.error}`);
    },
    async removeItem(key) {
      await removeSecureItem(key);
    },
  };
}

function holdClient(config: AccountBackendConfig): HeldClient {
  const build = async () => {
    const [{ createClient }, { WebSocket }, hadSession] = await Promise.all([
      import("@supabase/supabase-js"),
      import("ws"),
      hasAccountSession(),
    ]);
    holding.startedWithSession = hadSession;
    const client: AuthClient = createClient(config.url, config.publishableKey, {
      auth: {
        flowType: "pkce",
        persistSession: true,
        storage: storageOfClient(() => held === holding),
        storageKey: SESSION_STORAGE_KEY,
        autoRefreshToken: true,
        detectSessionInUrl: false,
      },
      global: { headers: { "x-halvek-runtime": "desktop-core" }, fetch: fetchFromService },
      realtime: { transport: WebSocket as never },
    });
    void client.auth.initialize().then(() => (holding.hasStarted = true));
    return client;
  };
  const holding: HeldClient = { config, client: build(), hasStarted: false, startedWithSession: false };
  return holding;
}

const CODE_VERIFIER_KEY = `${SESSION_STORAGE_KEY}-code-verifier`;

/** A client that was dropped may still be in the middle of something, and must not touch its successor's session. */
function storageOfClient(isCurrent: () => boolean): SessionStorage {
  const storage = secureSessionStorage();
  return {
    getItem: async (key) => (isCurrent() ? storage.getItem(key) : null),
    setItem: async (key, value) => (isCurrent() ? storage.setItem(key, value) : undefined),
    // The link in a mail works only with this verifier. The library would remove it whenever it saves a session, also
    // right after asking for a new address, and after any made-up link. It stays until the next mail or a sign-out.
    removeItem: async (key) =>
      isCurrent() && key !== CODE_VERIFIER_KEY ? storage.removeItem(key) : undefined,
  };
}
