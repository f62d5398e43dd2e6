/** Which hosted project the core signs in to. Having none is an ordinary state of a local-first application. */
import type { AccountBackendStatus } from "../../common/account/account.ts";
import type { Environment } from "../base/public-config.ts";
import { canPersistSession } from "./secure-store.ts";

export const SUPABASE_URL_ENV_VAR = "HALVEK_SUPABASE_URL";
export const SUPABASE_PUBLISHABLE_KEY_ENV_VAR = "HALVEK_SUPABASE_PUBLISHABLE_KEY";

export interface AccountBackendConfig {
  readonly url: string;
  /** Public: it names the project and opens no table. */
  readonly publishableKey: string;
}

export type AccountBackendResolution =
  | { readonly ok: true; readonly config: AccountBackendConfig }
  | { readonly ok: false; readonly reason: "missing"; readonly missing: readonly string[] }
  | { readonly ok: false; readonly reason: "malformed"; readonly detail: string };

export function resolveSupabaseConfig(env: Environment = process.env): AccountBackendResolution {
  const read = (name: string) => env[name]?.trim() ?? "";
  const missing = [SUPABASE_URL_ENV_VAR, SUPABASE_PUBLISHABLE_KEY_ENV_VAR].filter(
    (name) => read(name) === "",
  );
  if (missing.length > 0) return { ok: false, reason: "missing", missing };

  const url = read(SUPABASE_URL_ENV_VAR);
  const scheme = URL.parse(url)?.protocol;
  // Not even on this computer may a session travel in the clear.
  if (scheme !== "https:") {
    const fault = scheme === undefined ? "is not a valid URL" : `must use https (got ${scheme})`;
    return { ok: false, reason: "malformed", detail: `${SUPABASE_URL_ENV_VAR} ${fault}` };
  }
  return { ok: true, config: { url, publishableKey: read(SUPABASE_PUBLISHABLE_KEY_ENV_VAR) } };
}

export function isAccountBackendConfigured(env?: Environment): boolean {
  return resolveSupabaseConfig(env).ok;
}

export async function getBackendStatus(): Promise<AccountBackendStatus> {
  return {
    configured: isAccountBackendConfigured(),
    canPersistSession: await canPersistSession(),
    runtime: "desktop",
  };
}
