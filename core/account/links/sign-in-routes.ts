/**
 * The addresses to which account mails lead back. One table serves the way out and the way in, so we never ask for a
 * link that we would refuse.
 */
import type { AuthCallbackAction } from "../../../common/account/account.ts";
import type { Environment } from "../../base/public-config.ts";
import { HALVEK_PROTOCOL } from "../../shell/links/deep-links.ts";

export const AUTH_CALLBACK_HOST = "auth";
const CANONICAL_REDIRECT_BASE = `${HALVEK_PROTOCOL}://${AUTH_CALLBACK_HOST}`;
const AUTH_REDIRECT_BASE_ENV_VAR = "HALVEK_AUTH_REDIRECT_BASE";

const AUTH_CALLBACK_ROUTES: Readonly<Record<AuthCallbackAction, string>> = {
  confirm: "/confirm",
  recovery: "/recovery",
  "email-change": "/email-change",
};
const AUTH_CALLBACK_ACTIONS = Object.keys(AUTH_CALLBACK_ROUTES) as readonly AuthCallbackAction[];

export type RedirectTargets = Readonly<Record<AuthCallbackAction, string>>;

type RedirectBaseFault =
  | "malformed"
  | "wrong-scheme"
  | "wrong-host"
  | "unexpected-authority"
  | "unexpected-query-or-fragment"
  | "unexpected-path";

type UnusableBase =
  | { readonly status: "unconfigured" }
  | { readonly status: "invalid"; readonly reason: RedirectBaseFault };

export function actionForRoute(pathname: string): AuthCallbackAction | null {
  const route = withoutTrailingSlashes(pathname).toLowerCase();
  return AUTH_CALLBACK_ACTIONS.find((action) => AUTH_CALLBACK_ROUTES[action] === route) ?? null;
}

export function resolveRedirectTargets(
  env: Environment = process.env,
): { readonly status: "ok"; readonly targets: RedirectTargets } | UnusableBase {
  const verdict = validateRedirectBase(env[AUTH_REDIRECT_BASE_ENV_VAR]);
  if (verdict.status !== "ok") return verdict;
  const pairs = AUTH_CALLBACK_ACTIONS.map((action) => [action, verdict.base + AUTH_CALLBACK_ROUTES[action]]);
  return { status: "ok", targets: Object.fromEntries(pairs) as RedirectTargets };
}

/** With null a mail is asked for without any address: a link that cannot work would be worse. */
export function resolveRedirectTargetsOrWarn(): RedirectTargets | null {
  const resolved = resolveRedirectTargets();
  if (resolved.status === "invalid") {
    console.error(
      `[halvek] ${AUTH_REDIRECT_BASE_ENV_VAR} is not a usable callback base (${resolved.reason}). Expected exactly ${CANONICAL_REDIRECT_BASE}. Authentication emails will not return to the desktop app until it is corrected.`,
    );
  }
  return resolved.status === "ok" ? resolved.targets : null;
}

/** Only letter case and trailing slashes are forgiven: the same text must stand on the service's own list. */
function validateRedirectBase(
  setting: string | undefined,
): { readonly status: "ok"; readonly base: string } | UnusableBase {
  const value = setting?.trim() ?? "";
  if (value === "") return { status: "unconfigured" };
  const reason = faultOf(URL.parse(value));
  return reason ? { status: "invalid", reason } : { status: "ok", base: CANONICAL_REDIRECT_BASE };
}

function faultOf(url: URL | null): RedirectBaseFault | null {
  if (!url) return "malformed";
  if (url.protocol !== `${HALVEK_PROTOCOL}:`) return "wrong-scheme";
  if (url.hostname.toLowerCase() !== AUTH_CALLBACK_HOST) return "wrong-host";
  if (url.username || url.password || url.port) return "unexpected-authority";
  if (url.search || url.hash) return "unexpected-query-or-fragment";
  return withoutTrailingSlashes(url.pathname) === "" ? null : "unexpected-path";
}

function withoutTrailingSlashes(path: string): string {
  return path.replace(/\/+$/, "");
}
