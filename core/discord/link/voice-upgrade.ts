/**
 * Voice needs a second, wider grant. A signed-in bridge program starts no other authorisation, so a fresh one asks for
 * it. The old grant stays on disk until the new one is known to be the same person's, and is never revoked: at Discord
 * that may end the application's authorisation altogether.
 */
import type {
  DiscordEnableVoiceFailure,
  DiscordEnableVoiceResult,
  DiscordUser,
} from "../../../common/discord/link.ts";
import type { DiscordTokens } from "../bridge/protocol.ts";
import { readAuthResult } from "../bridge/readers.ts";
import type { DiscordBridgeSupervisor } from "../bridge/supervisor.ts";
import { type GrantAttempt, requestGrant, undoGrant } from "./grant-request.ts";
import { applyTokens, restoreFromDisk, scheduleServerRefresh } from "./grant-restore.ts";
import type { LinkState, Superseded } from "./link-state.ts";
import { voiceAccessFor } from "./scopes.ts";

const no = (reason: DiscordEnableVoiceFailure) => ({ ok: false, reason }) as const;
const NOT_CONNECTED = no("not-connected");

export async function upgradeToVoice(
  link: LinkState,
  linked: DiscordUser,
): Promise<DiscordEnableVoiceResult> {
  const superseded = link.supersede();
  const wasRemoved = link.watchForRemoval();
  const isOver = () => superseded() || wasRemoved();
  // A renewal that landed later would put the narrow grant back over the wide one.
  await Promise.all(link.renewals.values());
  const stored = await link.loadGrant();
  if (isOver()) return NOT_CONNECTED;
  if (stored.kind !== "ok") {
    link.log("voice access not requested: the stored link could not be read");
    return no("voice-access-failed");
  }
  if (voiceAccessFor(stored.tokens.scope) === "granted") return adopt(link, stored.tokens, linked);

  clearTimeout(link.refreshTimer);
  link.user = null;
  link.set({ state: "authorising" });
  await link.supervisor?.stop();
  const bridge = await link.ensureBridge(isOver);
  if (!bridge) return isOver() ? NOT_CONNECTED : no("voice-access-failed");

  const attempt = await requestGrant(link, bridge, "communications", isOver);
  if (attempt.kind === "superseded") return NOT_CONNECTED;
  if (attempt.kind !== "ok") return restorePrevious(link, reasonFor(attempt), isOver);

  const { tokens, user } = await identify(link, bridge, attempt);
  if (user?.id !== linked.id || isOver()) {
    if (user && user.id !== linked.id)
      link.log("voice access was approved by a different Discord account; refused");
    await undoGrant(link, bridge, tokens);
    return restorePrevious(link, user ? "voice-access-wrong-account" : "voice-access-failed", isOver);
  }
  const isStored = await link.saveGrant(tokens);
  if (isOver()) return NOT_CONNECTED;
  if (isStored) return adopt(link, tokens, user);
  link.log("could not store the voice grant; keeping the previous link");
  return restorePrevious(link, "voice-access-failed", isOver);
}

/** Who approved; null when that cannot be learned. */
async function identify(
  link: LinkState,
  bridge: DiscordBridgeSupervisor,
  grant: { tokens: DiscordTokens; user: DiscordUser | null },
): Promise<typeof grant> {
  if (grant.user) return grant;
  const result = await applyTokens(link, bridge, grant.tokens);
  const signedIn = typeof result === "string" ? null : readAuthResult(result);
  return { tokens: signedIn?.tokens ?? grant.tokens, user: signedIn?.user ?? null };
}

/** Discord may approve and still leave voice out. The person then stays linked without it. */
function adopt(link: LinkState, tokens: DiscordTokens, user: DiscordUser): DiscordEnableVoiceResult {
  link.grantScope = tokens.scope;
  scheduleServerRefresh(link);
  link.setLinked(link.readyBridge ? "connected" : "reconnecting", user);
  return voiceAccessFor(tokens.scope) === "granted" ? { ok: true } : no("voice-access-failed");
}

function reasonFor(attempt: Exclude<GrantAttempt, { kind: "ok" | "superseded" }>): DiscordEnableVoiceFailure {
  const cause = attempt.kind === "auth-error" ? attempt.error : attempt.failure;
  if (cause === "auth-denied") return "voice-access-declined";
  return cause === "offline" || cause === "unreachable" ? "voice-access-offline" : "voice-access-failed";
}

/** The old grant goes only to a new process, never to one that is signed in as somebody else. */
async function restorePrevious(link: LinkState, reason: DiscordEnableVoiceFailure, superseded: Superseded) {
  if (superseded()) return NOT_CONNECTED;
  await link.supervisor?.stop();
  await restoreFromDisk(link, superseded);
  return superseded() ? NOT_CONNECTED : no(reason);
}
