/** The voice call as the core last told of it, and the one command that is under way. */
import { create } from "zustand";

import type { DiscordEnableVoiceFailure } from "../../../common/discord/link.ts";
import {
  type DiscordVoiceProduct,
  type DiscordVoiceSnapshot,
  VOICE_COMMAND_ERRORS,
  VOICE_END_REASONS,
  VOICE_FAILURE_REASONS,
  VOICE_PRODUCTS,
  VOICE_STATES,
  type VoiceCommandError,
  type VoiceCommandResult,
} from "../../../common/discord/voice.ts";
import {
  anyText,
  finiteNumber,
  isTrue,
  memberOf,
  oneOf,
  orElse,
  record,
  rowsOrNone,
} from "../../../common/readers.ts";
import { bridge, type ScreenBridge } from "../../bridge/devadidov.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { wordingOf } from "../capture-wording.ts";
import { voiceStateView } from "./voice-texts.ts";

/**
 * Serves both as the start value and as the reading of a snapshot that makes no sense.
 */
const RESTING_VOICE: DiscordVoiceSnapshot = {
  state: "idle",
  product: null,
  role: null,
  failure: null,
  ended: null,
  host: "unknown",
  self: { muted: false, deafened: false },
  attempt: null,
  participants: [],
};

/**
 * An unknown `state` turns the whole snapshot into `RESTING_VOICE`, while most other fields fall
 * back one by one. A failed call with an unknown reason thus stays `failed` with `failure` null,
 * and the card says "The voice call could not continue."
 */
const parseVoiceSnapshot = orElse(
  record({
    state: oneOf(...VOICE_STATES),
    product: orElse(oneOf(...VOICE_PRODUCTS), null),
    role: orElse(oneOf("host", "participant"), null),
    failure: orElse(oneOf(...VOICE_FAILURE_REASONS), null),
    ended: orElse(oneOf(...VOICE_END_REASONS), null),
    host: orElse(oneOf("self", "present", "left", "not-joined"), "unknown"),
    self: orElse(record({ muted: isTrue, deafened: isTrue }), RESTING_VOICE.self),
    attempt: orElse(finiteNumber, null),
    participants: rowsOrNone(
      record({
        discordUserId: anyText,
        displayName: orElse(anyText, null),
        isSelf: isTrue,
        isHost: isTrue,
        muted: isTrue,
        deafened: isTrue,
        speaking: isTrue,
      }),
    ),
  }),
  RESTING_VOICE,
);

interface VoiceStore {
  voice: DiscordVoiceSnapshot;
  /**
   * True from the start of a command until its answer, whatever snapshots arrive meanwhile.
   */
  pending: boolean;
  /**
   * Why the last command was refused; a call that breaks down later is told in `voice.failure`
   * instead.
   */
  lastError: VoiceCommandError | null;
  /**
   * Why Discord's voice permission was not obtained, in which case no join was tried.
   */
  accessError: DiscordEnableVoiceFailure | null;
}

export const useVoiceStore = create<VoiceStore>(() => ({
  voice: RESTING_VOICE,
  pending: false,
  lastError: null,
  accessError: null,
}));

/**
 * Replaces the snapshot whole and leaves `pending` and the errors alone.
 */
const hear = (raw: unknown) => useVoiceStore.setState({ voice: parseVoiceSnapshot(raw) });
const begin = () => useVoiceStore.setState({ pending: true, lastError: null, accessError: null });

/** Once a page, for a call goes on behind every screen. */
export async function followVoice(core: ScreenBridge): Promise<void> {
  // Subscribes before asking for the present state, so a change in between is not missed.
  core.onDiscordVoiceStatus((raw) => {
    // Must be read before `hear` overwrites it.
    const before = useVoiceStore.getState().voice;
    hear(raw);
    const { voice } = useVoiceStore.getState();
    // Whoever disconnects Discord leaves the call first.
    const isCutOff = voice.ended === "discord-disconnected" && before.state !== "leaving";
    // A repeated `failed` tells nothing new, as the snapshot before it was no longer in a call.
    // The product may be gone from the final snapshot, hence the look back.
    if (isInCall(before) && (voice.state === "failed" || isCutOff))
      tellOfLostCall(voice, voice.product ?? before.product ?? "campaign");
  });
  // Goes through `hear` alone, so a failure that was there before the page opened raises no
  // notification.
  hear(await core.discordVoiceStatus());
}

/** Whoever works on another screen would go on talking to nobody. */
function tellOfLostCall(voice: DiscordVoiceSnapshot, product: DiscordVoiceProduct): void {
  // The detail carries the reason. A `timeout` in `campaign` reads "You are not in the voice call
  // in Campaign. The call took too long to connect. Join again."
  const { place, route } = wordingOf(product);
  const { detail } = voiceStateView(voice, product);
  sayIfElsewhere({
    kind: "problem",
    message: `You are not in the voice call in ${place}. ${detail}`,
    to: route,
  });
}

export const forgetVoiceErrors = (): void => useVoiceStore.setState({ lastError: null, accessError: null });

/** From the join until the call has been left: one that is being restored opens the microphone again by itself. */
export const isInCall = ({ state }: DiscordVoiceSnapshot): boolean => state !== "idle" && state !== "failed";

/**
 * Clears the old errors, runs the command and files its answer. A rejected promise becomes null
 * and ends as `command-failed`, so `pending` is cleared then too.
 */
export async function runVoiceCommand(
  command: (core: ScreenBridge) => Promise<VoiceCommandResult>,
): Promise<void> {
  begin();
  const answer = await command(bridge()).catch(() => null);
  // Taken in before `pending` falls, so the buttons come free over the new state.
  if (answer?.voice) hear(answer.voice);
  // Worked out for a success as well, but stored only when `ok` is not true.
  const error = oneOf(...VOICE_COMMAND_ERRORS)(memberOf(answer, "error")) ?? "command-failed";
  useVoiceStore.setState({ pending: false, lastError: answer?.ok ? null : error });
}

export const joinVoice = (product: DiscordVoiceProduct) =>
  runVoiceCommand((core) => core.discordVoiceJoin(product));

/** They asked for it in order to join, so the join follows. */
export async function allowVoiceAndJoin(product: DiscordVoiceProduct): Promise<void> {
  // `joinVoice` begins again by itself, so `pending` stays true across both steps and the button
  // does not come free between them.
  begin();
  const answer = await bridge()
    .discordEnableVoice()
    .catch(() => ({ ok: false, reason: "voice-access-failed" }) as const);
  if (answer.ok) await joinVoice(product);
  else useVoiceStore.setState({ pending: false, accessError: answer.reason });
}
