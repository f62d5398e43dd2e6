/** Hands a stored grant to the bridge program, and renews it at the auth service before it runs out. */
import { isLinked } from "../../../common/discord/link.ts";
import type { BridgeResult, DiscordTokens } from "../bridge/protocol.ts";
import { readAuthResult } from "../bridge/readers.ts";
import { type BridgeRequestCode, discordErrorCode } from "../bridge/request-error.ts";
import type { DiscordBridgeSupervisor } from "../bridge/supervisor.ts";
import { connectErrorFor } from "./grant-request.ts";
import type { LinkState, Superseded } from "./link-state.ts";
import { failureOf, type TokenExchange } from "./token-exchange.ts";

const RESTORE_TIMEOUT_MS = 30_000;
const REFRESH_MARGIN_MS = 86_400_000;
const REFRESH_CHECK_MS = 3_600_000;

const discordTokensNeedRefresh = (expiresAt: number, now: number) => expiresAt - now < REFRESH_MARGIN_MS;

/** Answers the result, or the code of the failure. */
export function applyTokens(
  link: LinkState,
  bridge: DiscordBridgeSupervisor,
  { accessToken, refreshToken, expiresAt }: DiscordTokens,
  timeoutMs = RESTORE_TIMEOUT_MS,
): Promise<BridgeResult | BridgeRequestCode> {
  const allowRefresh = link.options.exchange ? false : undefined;
  return bridge
    .request({ type: "auth.restore", accessToken, refreshToken, expiresAt, allowRefresh }, timeoutMs)
    .catch(discordErrorCode);
}

export async function restore(link: LinkState, stored: DiscordTokens, superseded: Superseded): Promise<void> {
  link.set({ state: "starting" });
  const tokens = await refreshIfDue(link, stored, superseded);
  if (!tokens || superseded()) return;
  link.grantScope = tokens.scope;
  const bridge = await link.ensureBridge(superseded);
  if (!bridge || superseded()) return;
  link.set({ state: "connecting" });
  const result = await applyTokens(link, bridge, tokens);
  if (superseded()) return;
  if (result === "invalid-token") return link.expire();
  // It crashed once more. The supervisor has said what follows: another restart, or the end.
  if (result === "bridge-crashed" && link.status.state !== "connecting") return;
  if (typeof result === "string") return link.setDisconnected(connectErrorFor(result));

  const signedIn = readAuthResult(result);
  if (!signedIn) {
    link.log("restore reply was malformed");
    return link.setDisconnected("bridge-error");
  }
  if (signedIn.tokens) await link.persistRotated(signedIn.tokens);
  if (superseded()) return;
  scheduleServerRefresh(link);
  link.setLinked(link.readyBridge ? "connected" : "reconnecting", signedIn.user);
}

/** Reads the grant afresh: a copy from before a wait may hold a refresh token that has been spent since. */
export async function restoreFromDisk(link: LinkState, superseded: Superseded): Promise<void> {
  const stored = await link.loadGrant();
  if (superseded() || link.unlinking) return;
  if (stored.kind === "ok") return restore(link, stored.tokens, superseded);
  if (stored.kind !== "storage-unavailable") return link.expire();
  link.setDisconnected("secure-storage-unavailable");
}

/** The grant to go on with, or null when there is none; the status then says why, unless the caller was superseded. */
async function refreshIfDue(
  link: LinkState,
  tokens: DiscordTokens,
  superseded: Superseded,
): Promise<DiscordTokens | null> {
  const { exchange } = link.options;
  if (!exchange || !discordTokensNeedRefresh(tokens.expiresAt, Date.now())) return tokens;
  const outcome = await renewOnce(link, exchange, tokens.refreshToken);
  if (!outcome || superseded()) return null;
  if (outcome.kind === "ok") return outcome.value;

  if (failureOf(outcome) === "invalid-grant") {
    // A token that was spent is refused too. The link is dead only if nothing newer has been stored.
    const stored = await link.loadGrant();
    if (superseded()) return null;
    if (stored.kind === "ok" && stored.tokens.refreshToken !== tokens.refreshToken)
      return refreshIfDue(link, stored.tokens, superseded);
    // A program that is still signed in would refuse the next Connect.
    void link.supervisor?.stop();
    await link.expire();
    return null;
  }
  if (tokens.expiresAt > Date.now()) return tokens;
  link.setDisconnected(outcome.kind === "signed-out" ? "halvek-sign-in-required" : "offline");
  return null;
}

/** A refresh token works once, so all who hold it share one request. The new pair is stored whoever still waits for it. */
function renewOnce(link: LinkState, exchange: TokenExchange, refreshToken: string) {
  const running = link.renewals.get(refreshToken);
  if (running) return running;
  const wasRemoved = link.watchForRemoval();
  const renewal = exchange
    .refresh(refreshToken)
    .then(async (outcome) => {
      if (outcome.kind !== "ok") return outcome;
      if (wasRemoved()) return link.revokeUnused(outcome.value).then(() => null);
      await link.persistRotated(outcome.value);
      return outcome;
    })
    .finally(() => link.renewals.delete(refreshToken));
  link.renewals.set(refreshToken, renewal);
  return renewal;
}

/** A grant lasts about a week, and Tavro may stay open for longer. One long timer would not count the hours asleep. */
export function scheduleServerRefresh(link: LinkState): void {
  clearTimeout(link.refreshTimer);
  if (!link.options.exchange) return;
  link.refreshTimer = setTimeout(() => void backgroundRefresh(link), REFRESH_CHECK_MS).unref();
}

async function backgroundRefresh(link: LinkState): Promise<void> {
  if (!isLinked(link.status)) return;
  scheduleServerRefresh(link);
  const superseded = link.currentRun();
  const stored = await link.loadGrant();
  if (stored.kind !== "ok" || superseded()) return;
  const tokens = await refreshIfDue(link, stored.tokens, superseded);
  if (!tokens || tokens === stored.tokens || superseded()) return;
  if (link.readyBridge) await applyTokens(link, link.readyBridge, tokens, 15_000);
}
