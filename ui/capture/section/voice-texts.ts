/** What the voice card says, and which control it offers. */
import {
  type DiscordEnableVoiceFailure,
  type DiscordStatusSnapshot,
  isLinked,
} from "../../../common/discord/link.ts";
import type {
  DiscordVoiceProduct,
  DiscordVoiceSnapshot,
  VoiceCommandError,
  VoiceEndReason,
  VoiceFailureReason,
} from "../../../common/discord/voice.ts";
import { LINK_ERROR_TEXT } from "../../discord/link-words.ts";
import type { Severity } from "../../widgets/severity-notice.tsx";
import { shownName, wordingOf } from "../capture-wording.ts";
import { type Standing, standing } from "./capture-texts.ts";

/**
 * Puts the state of the Discord link into words. With no default case, a state added to the type
 * shows up here as a missing return when types are checked.
 */
export function discordLinkView(link: DiscordStatusSnapshot | null): Standing {
  switch (link?.state) {
    // This is the null link, not yet loaded. Handling it first lets the cases below read `link`
    // without a check.
    case undefined:
      return standing("Checking voice…", "");
    case "unavailable":
      return standing(
        "Voice isn’t available on this computer",
        link.message || "Discord voice isn’t available here yet. It is not anything you did.",
      );
    case "disconnected": {
      // The last linking error follows this sentence, so the way to link stays in view after a
      // failed try.
      const detail = "Tavro uses your Discord account to carry voice. Link it in Settings → Connections.";
      return standing(
        "Link Discord to talk by voice",
        link.lastError ? `${detail} ${LINK_ERROR_TEXT[link.lastError]}` : detail,
      );
    }
    case "starting":
    case "connecting":
      return standing("Connecting to Discord…", "");
    case "authorising":
      return standing(
        "Waiting for you to approve the link in Discord…",
        "Finish in the Discord window or your browser.",
      );
    // Tries the display name, then the username. If `shownName` yields neither, the line reads
    // "Linked as your Discord account".
    case "connected":
      return standing(
        `Linked as ${shownName(link.user.displayName) ?? shownName(link.user.username) ?? "your Discord account"}`,
        "",
      );
    case "reconnecting":
      return standing(
        "Reconnecting to Discord…",
        "Your link is kept. Voice resumes when the connection is back.",
        "warn",
      );
  }
}

/**
 * Shown under "Not in voice" once a call is over; the notification about a lost call uses the same
 * words.
 */
const ENDINGS: Record<VoiceEndReason, string> = {
  user: "You left the call.",
  "context-ended": "The call ended with what it was for.",
  "discord-disconnected": "The call ended because Discord was disconnected.",
  "app-quit": "The call ended when Tavro closed.",
};

/**
 * Details for the state `failed`. They are whole sentences because `tellOfLostCall` sets them
 * after one of its own.
 */
const FAILURES: Record<VoiceFailureReason, string> = {
  forbidden: "Discord didn’t let you into this call.",
  "rate-limited": "Discord is asking for a short break. Try again in a minute.",
  offline: "Discord couldn’t be reached. Check your connection, then join again.",
  "not-found": "The call isn’t there any more. Join again.",
  unsupported: "Discord voice doesn’t work on this computer.",
  timeout: "The call took too long to connect. Join again.",
  "call-lost": "The connection to the call was lost. Join again.",
  "lobby-lost": "You are no longer in this call. Join again if it is still going on.",
  "not-admitted": "You are not among the people who may join this call.",
  "credential-unavailable": "The call isn’t open to you yet. The host joins first; then try again.",
  "bridge-error": "Tavro’s Discord connector ran into a problem. Join again.",
  "needs-voice-access": "Discord asks once whether Tavro may carry your voice.",
};

/**
 * For a refused permission, which the store keeps as `accessError` outside the call snapshot.
 */
export const VOICE_ACCESS_FAILURES: Record<DiscordEnableVoiceFailure, string> = {
  "not-connected": "Discord isn’t connected, so nothing was changed.",
  busy: "Discord is still finishing the last step. Try again in a moment.",
  "voice-access-declined": "Voice was declined in Discord. Your link stays as it was.",
  "voice-access-offline": "Discord couldn’t be reached. Check your connection, then try again.",
  "voice-access-failed": "Discord didn’t finish the approval. Try again.",
  "voice-access-wrong-account":
    "That was approved by another Discord account. Approve it with the one you linked.",
};

/**
 * Builds the standing of every state and picks one by name. All entries are worked out on each
 * call, so each must cope with null `ended` and `failure` even when its state is not the present
 * one.
 */
export function voiceStateView(
  { state, attempt: count, ended, failure }: DiscordVoiceSnapshot,
  product: DiscordVoiceProduct,
): Standing {
  // The space belongs to the attempt, so the full stop sits close without it: "Connecting to the
  // voice call (attempt 2)." or "Connecting to the voice call." The test is against null, so a
  // count of 0 would be shown.
  const attempt = count === null ? "" : ` (attempt ${count})`;
  return {
    idle: standing("Not in voice", ended ? ENDINGS[ended] : ""),
    "joining-lobby": standing(
      "Joining…",
      `Getting the voice call for this ${wordingOf(product).noun}${attempt}.`,
    ),
    "in-lobby": standing("Ready to talk", "Connecting your microphone…"),
    "joining-call": standing("Connecting…", `Connecting to the voice call${attempt}.`),
    connected: standing("In voice", "", "ok"),
    reconnecting: standing(
      "Reconnecting…",
      `The voice connection dropped. Tavro is getting it back${attempt}.`,
      "warn",
    ),
    interrupted: standing(
      "Voice interrupted",
      `The voice call was interrupted. Tavro will try to rejoin${attempt}.`,
      "warn",
    ),
    leaving: standing("Leaving…", ""),
    failed:
      failure === "needs-voice-access"
        ? standing("Voice needs your permission", FAILURES[failure])
        : standing(
            "Voice stopped",
            failure ? FAILURES[failure] : "The voice call could not continue.",
            "danger",
          ),
  }[state];
}

/**
 * The exact opposite of `isInCall` in the voice store, which itself imports this module. A new
 * resting state has to go into both.
 */
const isAtRest = ({ state }: DiscordVoiceSnapshot) => state === "idle" || state === "failed";

/**
 * Speaks up during a call when the host has left or has not joined. For `self`, `present` and
 * `unknown` there is nothing to tell.
 */
export function voiceHostNotice(voice: DiscordVoiceSnapshot): { tone: Severity; text: string } | null {
  if (isAtRest(voice)) return null;
  if (voice.host === "left")
    return {
      tone: "warn",
      text: "The host has left the voice call. You can keep talking; it ends when the host ends it.",
    };
  return voice.host === "not-joined"
    ? { tone: "info", text: "The host hasn’t joined the voice call yet." }
    : null;
}

/**
 * `text` exists on two kinds only, so a caller has to check `kind` before reading it.
 */
export type VoiceControl =
  | { kind: "in-call" | "working" | "needs-link" | "join" }
  | { kind: "elsewhere" | "needs-voice-access"; text: string };

/**
 * Decides in a fixed order: a running call, then the link, then the voice permission. The panel
 * lays itself out by the answer.
 */
export function voiceControl(
  link: DiscordStatusSnapshot | null,
  voice: DiscordVoiceSnapshot,
  product: DiscordVoiceProduct,
): VoiceControl {
  // A snapshot without a product counts as ours, so a resting one blocks neither panel.
  const isOurs = (voice.product ?? product) === product;
  // Looked at before the link, so that a running call keeps its Leave button while the link is
  // unknown or gone.
  if (!isAtRest(voice)) {
    if (!isOurs)
      return {
        kind: "elsewhere",
        text: `You are in a voice call in ${wordingOf(voice.product).place}. Leave it there to talk here.`,
      };
    // `in-lobby` already counts as in the call, though Mute stays disabled until `connected`. What
    // remains is `joining-lobby`, `joining-call` and `leaving`, where the panel offers Leave
    // alone.
    return {
      kind: ["connected", "reconnecting", "interrupted", "in-lobby"].includes(voice.state)
        ? "in-call"
        : "working",
    };
  }
  // Covers a link that is still loading as well; `discordLinkView` tells the two apart.
  if (!link || !isLinked(link)) return { kind: "needs-link" };
  // Permission is asked for after a join of this product failed for want of it. That failure can
  // outlast the approval, so a link that reports `granted` brings the Join button back.
  if (voice.failure !== "needs-voice-access" || !isOurs || link.voiceAccess === "granted")
    return { kind: "join" };
  return {
    kind: "needs-voice-access",
    text: `Linking Discord did not include voice. To talk in this ${wordingOf(product).noun}, allow it in the window that Discord opens.`,
  };
}

/**
 * Turns the participants into rows for the list: yourself first, then the host, then the others by
 * name.
 */
export function voiceParticipantRows({ participants }: DiscordVoiceSnapshot) {
  return participants
    .map(({ discordUserId: key, displayName, isSelf, isHost, speaking, muted, deafened }) => {
      // Several people can share this fallback; the user id as key keeps their rows apart.
      const name = shownName(displayName) ?? "Someone in the call";
      // Each entry is either false or its word, so the filter leaves the words in this order.
      const badges = [
        isSelf && "You",
        isHost && "Host",
        speaking && "Speaking",
        muted && "Muted",
        deafened && "Deafened",
      ].filter((badge) => badge !== false);
      // A muted host without a usable name is read out as "Someone in the call, host, muted".
      const spoken = [name, ...badges.map((badge) => badge.toLowerCase())].join(", ");
      // The check for yourself comes first, so a host looking at their own list gets 0 and not 1.
      // Equal places leave the order to the names.
      return { key, name, badges, speaking, spoken, place: isSelf ? 0 : isHost ? 1 : 2 };
    })
    .toSorted((a, b) => a.place - b.place || a.name.localeCompare(b.name));
}

/**
 * Words for a command the core refused, as opposed to a call that broke down, which `FAILURES`
 * covers. The product changes the first two sentences; the rest are the same for both.
 */
export function voiceCommandErrorText(error: VoiceCommandError, product: DiscordVoiceProduct): string {
  return {
    "product-unavailable": `Voice for this ${wordingOf(product).noun} isn’t available yet.`,
    "no-context":
      product === "campaign"
        ? "There is no live session to talk in. Go live first, then join voice."
        : "There is no meeting to talk in yet. Start hosting first, then join voice.",
    "not-linked": "Link Discord in Settings → Connections first.",
    "another-voice-active": "You are already in another voice call. Leave it first.",
    busy: "Voice is still finishing the last step. Try again in a moment.",
    "not-in-call": "You are not in the voice call.",
    "invalid-argument": "That did not work. Try again.",
    "command-failed": "That did not work. Try again.",
  }[error];
}
