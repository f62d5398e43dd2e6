/** What the game master is offered, and told, about playing a Scene's sound to the table. */
import type { CampaignCallReading } from "../hosted/answer-reading.ts";
import {
  CANNOT_REACH,
  OUTAGE_SENTENCE,
  supportReference,
  tableRefusalSentence,
  TURNED_DOWN,
  UNREADABLE_SENTENCE,
  withheldSentence,
} from "../hosted/table-messages.ts";
import type { DeliveryNote } from "./early-delivery.ts";

/**
 * Decides which sound buttons the game master is offered and which note stands with them.
 * soundControl tests for no session, nobody to hear and a call under way, in that order, and the
 * first that holds returns a note without buttons. Past those it offers either Play or Pause with
 * Stop, and playbackAttemptSentence words the result of the last attempt, if there is one. No
 * state is kept here; everything comes in through SoundState.
 */
export type SoundPress = "play" | "pause" | "stop";

export interface SoundControl extends DeliveryNote {
  buttons: { kind: SoundPress; label: string }[];
}

export interface SoundState {
  /** Who would hear it; null when nobody has been sent the track. */
  audienceLabel: string | null;
  live: boolean;
  working: boolean;
  playing: boolean;
  /**
   * Null when there is no attempt to report; otherwise its sentence replaces the plain playing
   * note, after a success too.
   */
  lastAttempt: CampaignCallReading | null;
}

export function soundControl({
  audienceLabel,
  live,
  working,
  playing,
  lastAttempt,
}: SoundState): SoundControl {
  // Tested first, so that with neither a session nor an audience the note speaks of going live.
  if (!live) {
    return {
      buttons: [],
      note: "Sound reaches the table only while a session is running. Go Live first, and this becomes a play control.",
    };
  }
  if (audienceLabel === null) {
    return {
      buttons: [],
      note: "Tavro has nobody to send this to yet. A track is projected for an audience, so this campaign needs a player or a group first.",
    };
  }
  if (working) return { buttons: [], note: "Telling the table…" };
  const buttons: SoundControl["buttons"] = playing
    ? [
        { kind: "pause", label: "Pause" },
        { kind: "stop", label: "Stop" },
      ]
    : [{ kind: "play", label: "Play to the table" }];
  if (!lastAttempt) {
    const note = playing
      ? `Playing for ${audienceLabel}. Pause keeps the place; Stop takes it off the table.`
      : `Nothing is playing. Play sends it to ${audienceLabel}.`;
    return { buttons, note };
  }
  // For "ok" this is false, and spreading false adds no key. DeliveryNoteLine takes a missing
  // reference as the sign for a plain note instead of a warning.
  const reference = lastAttempt.outcome !== "ok" && { reference: supportReference("SOUND", lastAttempt) };
  return { buttons, note: playbackAttemptSentence(lastAttempt), ...reference };
}

/**
 * There is no default case, so under strict null checks an outcome added without a sentence fails
 * to compile.
 */
export function playbackAttemptSentence(attempt: CampaignCallReading): string {
  switch (attempt.outcome) {
    case "ok":
      return "The table has it.";
    case "refused":
      // "not-ready" is kept apart because waiting cures it; a code without a sentence of its own
      // falls back to TURNED_DOWN.
      return attempt.code === "not-ready"
        ? "This Scene’s sound has not finished reaching your table yet. Wait a moment, then press Play again."
        : `${tableRefusalSentence(attempt.code) ?? TURNED_DOWN} Nothing changed at the table. If it keeps happening, contact support.`;
    case "unreachable":
      return `${CANNOT_REACH} Nothing changed at the table. ${OUTAGE_SENTENCE}`;
    case "withheld":
      return `${withheldSentence(attempt.because)} Nothing changed at the table.`;
    case "unreadable-reply":
      // Unlike the other failures, this one must not say that nothing changed: a reply came, and
      // the press may have worked.
      return `Tavro could not read the answer, so it cannot tell whether the table has it. ${UNREADABLE_SENTENCE}`;
  }
}
