/**
 * Reads a link that claims to come from an account mail. Anything on this computer can send one, so it is refused
 * whole unless it is exactly what we asked for, and only a small typed value is handed on. What it is for comes from
 * its path, which we chose, never from a parameter.
 */
import type { AuthCallbackAction } from "../../../common/account/account.ts";
import { HALVEK_PROTOCOL } from "../../shell/links/deep-links.ts";
import { actionForRoute, AUTH_CALLBACK_HOST } from "./sign-in-routes.ts";

type AuthLinkRejection =
  | "malformed"
  | "wrong-scheme"
  | "wrong-host"
  | "unknown-action"
  | "unsupported-implicit-flow"
  | "forbidden-parameter"
  | "missing-parameters";

export type ParsedAuthLink =
  | { readonly status: "rejected"; readonly reason: AuthLinkRejection }
  | { readonly status: "intermediate-success"; readonly action: AuthCallbackAction; readonly message: string }
  | {
      readonly status: "provider-error" | "code";
      readonly action: AuthCallbackAction;
      readonly code: string;
    };

const MAX_URL_LENGTH = 4096;
const MAX_MESSAGE_LENGTH = 200;
const REDACTION_MARKER = "REDACTED";

/** A link may never assert who somebody is, what they may do, or a credential. */
const FORBIDDEN_PARAMS = [
  "sub",
  "user",
  "userid",
  "user_id",
  "account",
  "account_id",
  "email",
  "role",
  "platform_role",
  "platform_owner",
  "grant",
  "access_token",
  "refresh_token",
  "token",
  "jwt",
  "apikey",
  "api_key",
];
const IMPLICIT_FLOW_KEYS = ["access_token", "refresh_token", "provider_token"];
const SECRET_PARAMS = [...FORBIDDEN_PARAMS, "code", "token_hash", "provider_token", "provider_refresh_token"];

/** A new address is confirmed twice, and the first of the two links comes back with a message and no code. */
const INTERMEDIATE_SUCCESS_ACTIONS: readonly AuthCallbackAction[] = ["email-change"];

export function parseAuthDeepLink(rawUrl: unknown): ParsedAuthLink {
  const url = typeof rawUrl === "string" && rawUrl.length <= MAX_URL_LENGTH ? URL.parse(rawUrl) : null;
  if (!url) return rejected("malformed");
  if (url.protocol !== `${HALVEK_PROTOCOL}:`) return rejected("wrong-scheme");
  if (url.hostname.toLowerCase() !== AUTH_CALLBACK_HOST) return rejected("wrong-host");
  const action = actionForRoute(url.pathname);
  if (action === null) return rejected("unknown-action");

  const fragment = new URLSearchParams(url.hash.slice(1));
  const query = url.searchParams;
  if (IMPLICIT_FLOW_KEYS.some((key) => fragment.get(key))) return rejected("unsupported-implicit-flow");
  const names = [...fragment.keys(), ...query.keys()];
  if (names.some((name) => FORBIDDEN_PARAMS.includes(name.toLowerCase())))
    return rejected("forbidden-parameter");

  const errorWord = query.get("error_code") ?? query.get("error");
  if (errorWord) return { status: "provider-error", action, code: sanitiseShortText(errorWord) };

  // A bad code ends here: no sentence added to the link turns it into a step that worked.
  const code = query.get("code");
  if (code !== null) {
    return isPlausibleExchangeCode(code) ? { status: "code", action, code } : rejected("missing-parameters");
  }

  const message = sanitiseShortText(query.get("message") ?? "").trim();
  if (message === "" || !INTERMEDIATE_SUCCESS_ACTIONS.includes(action)) return rejected("missing-parameters");
  return { status: "intermediate-success", action, message };
}

/** A refused link may still hold a code that works. */
export function redactDeepLink(rawUrl: unknown): string {
  if (typeof rawUrl !== "string") return "<non-string>";
  const url = URL.parse(rawUrl);
  if (!url) return "<unparseable url>";
  for (const name of new Set(url.searchParams.keys())) {
    if (SECRET_PARAMS.includes(name.toLowerCase())) url.searchParams.set(name, REDACTION_MARKER);
  }
  if (url.hash) url.hash = REDACTION_MARKER;
  return url.href;
}

/** Only the service knows whether it is genuine. This keeps line breaks and huge texts away from the client. */
function isPlausibleExchangeCode(code: string): boolean {
  return /^[\w.~-]{1,512}$/.test(code);
}

/** So that it can neither forge a line of the log nor drive a terminal. */
function sanitiseShortText(text: string): string {
  // oxlint-disable-next-line no-control-regex -- they are what is removed
  return text.replace(/[\u0000-\u001f\u007f]+/g, " ").slice(0, MAX_MESSAGE_LENGTH);
}

function rejected(reason: AuthLinkRejection): ParsedAuthLink {
  return { status: "rejected", reason };
}
