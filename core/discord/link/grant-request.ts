/** Asks the person, in Discord, for a new grant. */
import type { DiscordLinkError, DiscordUser } from "../../../common/discord/link.ts";
import { ignoreFailure } from "../../../common/listeners.ts";
import type { DiscordTokens, ScopeSet } from "../bridge/protocol.ts";
import { readAuthorizeResult, readAuthResult } from "../bridge/readers.ts";
import { type BridgeRequestCode, discordErrorCode } from "../bridge/request-error.ts";
import type { DiscordBridgeSupervisor } from "../bridge/supervisor.ts";
import type { LinkState, Superseded } from "./link-state.ts";
import { failureOf } from "./token-exchange.ts";

/**
 * Five minutes, because a person has to answer in Discord.
 */
const AUTH_TIMEOUT_MS = 300_000;

export type GrantAttempt =
  /** After an exchange at the auth service the user is not known until the bridge program has the grant. */
  | { readonly kind: "ok"; readonly tokens: DiscordTokens; readonly user: DiscordUser | null }
  | { readonly kind: "superseded" }
  | { readonly kind: "auth-error"; readonly error: DiscordLinkError }
  | { readonly kind: "exchange-failed"; readonly failure: ReturnType<typeof failureOf> };

/**
 * A prompt left unanswered ends as `timeout` and is shown as `auth-failed`. Codes not named here
 * become `bridge-error`.
 */
export function connectErrorFor(code: BridgeRequestCode): DiscordLinkError {
  if (code === "auth-denied" || code === "offline") return code;
  return ["auth-failed", "invalid-token", "timeout"].includes(code) ? "auth-failed" : "bridge-error";
}

/**
 * With an exchange, the process brings back an authorisation that the auth service turns into
 * tokens; without one, the process signs in and hands over the tokens itself. Nothing is stored
 * here, and `superseded` is asked again after each wait for an answer.
 */
export async function requestGrant(
  link: LinkState,
  bridge: DiscordBridgeSupervisor,
  scopes: ScopeSet,
  superseded: Superseded,
): Promise<GrantAttempt> {
  const { exchange } = link.options;
  // A failure becomes its code, a string, which is how it is told from a result below.
  const result = await bridge
    .request({ type: exchange ? "auth.authorize" : "auth.begin", scopes }, AUTH_TIMEOUT_MS)
    .catch(discordErrorCode);
  if (superseded()) return { kind: "superseded" };
  if (typeof result === "string") return { kind: "auth-error", error: connectErrorFor(result) };

  if (!exchange) {
    // A sign-in that brings no tokens is malformed too, for there would be nothing to keep.
    const signedIn = readAuthResult(result);
    return signedIn?.tokens ? { kind: "ok", tokens: signedIn.tokens, user: signedIn.user } : malformed(link);
  }
  const authorisation = readAuthorizeResult(result);
  if (!authorisation) return malformed(link);
  const outcome = await exchange.exchange(authorisation);
  if (superseded()) {
    // The service has already issued this grant. Dropping it without revoking would leave it valid
    // with nobody holding it.
    if (outcome.kind === "ok") await link.revokeUnused(outcome.value);
    return { kind: "superseded" };
  }
  return outcome.kind === "ok"
    ? { kind: "ok", tokens: outcome.value, user: null }
    : { kind: "exchange-failed", failure: failureOf(outcome) };
}

function malformed(link: LinkState): GrantAttempt {
  link.log("authorisation reply was malformed");
  return { kind: "auth-error", error: "auth-failed" };
}

/** Takes back a grant that was just given and will not be kept. */
export async function undoGrant(link: LinkState, bridge: DiscordBridgeSupervisor, tokens: DiscordTokens) {
  // Without an exchange the process itself signed in, so it has to do the revoking and must still
  // be running. A failure there is ignored.
  if (link.options.exchange) await link.revokeUnused(tokens);
  else await bridge.request({ type: "auth.signOut", revoke: true }).catch(ignoreFailure);
}
