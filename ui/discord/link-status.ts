/*
 * Turns whatever the bridge sends into a status that the page can rely on. Fields are checked one
 * by one and copied into a new object, so extra fields don't get through, and a value that makes
 * no sense becomes FALLBACK_STATUS. The voice reading builds on the general one and changes only
 * that fallback.
 */
import { isSnowflake } from "../../common/discord/ids.ts";
import {
  ACCOUNT_LINK_PROBLEMS,
  DISCORD_LINK_ERRORS,
  DISCORD_UNAVAILABLE_REASONS,
  type DiscordStatusSnapshot,
} from "../../common/discord/link.ts";
import { isFilledText, isMapping, isOneOf, isText } from "../../common/unknown-values.ts";

/**
 * One shared object, which parseDiscordLinkStatus recognises by identity. Return it as it is; a
 * copy would break that test.
 */
export const FALLBACK_STATUS: DiscordStatusSnapshot = { state: "disconnected", lastError: "bridge-error" };

export function normaliseDiscordStatus(value: unknown): DiscordStatusSnapshot {
  if (!isMapping(value)) return FALLBACK_STATUS;
  const { state, reason, message, lastError, user, voiceAccess, accountLinkProblem } = value;
  if (state === "starting" || state === "authorising" || state === "connecting") return { state };
  // With a reason that isn't in the list this falls through to the check of the user below, and
  // ends as the fallback.
  if (state === "unavailable" && isOneOf(DISCORD_UNAVAILABLE_REASONS, reason))
    return { state, reason, message: isText(message) ? message : "" };
  if (state === "disconnected") {
    if (lastError === undefined || lastError === null) return { state };
    // An unknown error is still an error: it becomes "bridge-error" rather than a plain disconnect
    // without a cause.
    return { state, lastError: isOneOf(DISCORD_LINK_ERRORS, lastError) ? lastError : "bridge-error" };
  }
  if ((state !== "connected" && state !== "reconnecting") || !isMapping(user)) return FALLBACK_STATUS;
  const { id, username, displayName } = user;
  // The display name may be empty, and the username then takes its place. An id or username that
  // fails the check rejects the whole status.
  if (!isSnowflake(id) || !isFilledText(username) || !isText(displayName)) return FALLBACK_STATUS;
  return {
    state,
    user: { id, username, displayName: displayName || username },
    voiceAccess: voiceAccess === "granted" ? voiceAccess : "not-granted",
    ...(isOneOf(ACCOUNT_LINK_PROBLEMS, accountLinkProblem) && { accountLinkProblem }),
  };
}

const NO_VOICE_HERE: DiscordStatusSnapshot = {
  state: "unavailable",
  reason: "bridge-missing",
  message: "Discord voice isn’t available in this window.",
};

/** The link as voice takes it. Whoever is told to link Discord, where nobody can read the link, would do so in vain. */
export function parseDiscordLinkStatus(value: unknown): DiscordStatusSnapshot {
  const status = normaliseDiscordStatus(value);
  // Compared by identity, not content. A readable status of disconnected with "bridge-error" is a
  // new object, so voice gets it unchanged.
  return status === FALLBACK_STATUS ? NO_VOICE_HERE : status;
}
