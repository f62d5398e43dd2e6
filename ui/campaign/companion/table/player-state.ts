/**
 * The phases of somebody at a table. Only readings of the table change them: a note or a move that is refused must not
 * end a player's evening.
 */
import type { CompanionRefusal } from "../client/companion-request.ts";
import type { TableOutcome } from "../client/table-client.ts";
import type { TableReading } from "./table-reading.ts";

/**
 * The tone does more than style the banner: isFinal reads it, and a phase with the tone "final"
 * takes no further readings.
 */
const PHASES = {
  playing: { title: "At the table", tone: "quiet", text: "" },
  waiting: {
    title: "Waiting for your GM",
    tone: "quiet",
    text: "You are at the table. Nothing has been put out yet.",
  },
  invited: { title: "Invited to the table", tone: "quiet", text: "You have been invited to this session." },
  joining: { title: "Joining the table", tone: "working", text: "Joining…" },
  reconnecting: { title: "Reconnecting", tone: "working", text: "Trying to reach the table…" },
  ended: { title: "The session has ended", tone: "final", text: "The GM has ended this session." },
  removed: { title: "No longer at this table", tone: "final", text: "You are no longer at this table." },
  refused: { title: "Not admitted", tone: "final", text: "The table would not accept that." },
  expired: { title: "The session timed out", tone: "final", text: "This session timed out." },
} as const;

export type PlayerPhase = keyof typeof PHASES;

/**
 * States are replaced, not changed in place: settledIn and cutOff below build the new one from the
 * old.
 */
export interface PlayerSessionState {
  phase: PlayerPhase;
  /** Why the table is out of reach, where that is more than the phase says. */
  note: string;
  /** Of the publication on screen. */
  generation: number | null;
  /**
   * cutOff adds one and settledIn sets it back to zero, so it counts the failures since the last
   * settled answer.
   */
  consecutiveFailures: number;
}

export const JOINING: PlayerSessionState = {
  phase: "joining",
  note: "",
  generation: null,
  consecutiveFailures: 0,
};

export const isFinal = (phase: PlayerPhase): boolean => PHASES[phase].tone === "final";
export const phaseTitle = (phase: PlayerPhase): string => PHASES[phase].title;

/**
 * A note wins over the phase's own text. While reconnecting, the content stays usable if a
 * generation is known, so a short loss of contact does not empty the page; a device that never had
 * a publication has nothing to show.
 */
export function phaseBanner({ phase, note, generation }: PlayerSessionState) {
  const { tone, text } = PHASES[phase];
  const contentUsable = phase === "playing" || (phase === "reconnecting" && generation !== null);
  return { show: phase !== "playing", tone, text: note || text, contentUsable };
}

/**
 * Only a removal forgets the generation; an ended or expired session keeps it.
 */
const settledIn = (state: PlayerSessionState, phase: PlayerPhase): PlayerSessionState => ({
  phase,
  note: "",
  generation: phase === "removed" ? null : state.generation,
  consecutiveFailures: 0,
});

/**
 * The generation is kept through the spread, and phaseBanner relies on that to leave the content
 * usable.
 */
const cutOff = (state: PlayerSessionState, note = ""): PlayerSessionState => ({
  ...state,
  phase: "reconnecting",
  note,
  consecutiveFailures: state.consecutiveFailures + 1,
});

function applyRefusal(state: PlayerSessionState, { code, ending }: CompanionRefusal): PlayerSessionState {
  switch (code) {
    case "participant-removed":
      return settledIn(state, "removed");
    // A stranger gets the same answer, so it never proves a removal.
    case "not-authorised":
      return settledIn(state, "invited");
    // The code alone does not tell a timeout from a GM ending the session, so the ending decides,
    // and anything but "expired" counts as ended.
    case "session-not-live":
      return settledIn(state, ending === "expired" ? "expired" : "ended");
    case "session-expired":
      return settledIn(state, "expired");
    // This is not final: the player keeps the place and a later reading can bring the table back.
    case "unauthenticated":
      return cutOff(state);
    // A code not listed above ends the session on this device for good, so a refusal that may pass
    // needs its own case.
    default:
      return settledIn(state, "refused");
  }
}

function applyOutcome(state: PlayerSessionState, failure: Exclude<TableOutcome, { outcome: "ok" }>) {
  if (failure.outcome === "refused") return applyRefusal(state, failure);
  if (failure.outcome === "unreachable") return cutOff(state);
  if (failure.because === "session-ended") return settledIn(state, "ended");
  return cutOff(
    state,
    failure.because === "membership-changed" ? "Checking who is at the table…" : "Reconnecting…",
  );
}

/**
 * The order matters: standing comes first, since a publication means something only to somebody
 * who is seated while play is on. A final phase returns the same state object.
 */
export function applyReading(state: PlayerSessionState, reading: TableReading): PlayerSessionState {
  const { standing, generation: asked, unreadable, publication } = reading;
  if (isFinal(state.phase)) return state;
  if (standing.outcome !== "ok") return applyOutcome(state, standing);
  if (standing.value.state !== "playing") return settledIn(state, "invited");
  if (asked && asked.outcome !== "ok") return applyOutcome(state, asked);
  // A publication that could not be read counts as a failed contact, so the earlier generation
  // survives it.
  if (unreadable) return cutOff(state);
  // A reading without a new publication keeps the old generation: with 4 known the phase is
  // "playing", with null it is "waiting". To take a publication away, applyReadingToHost sets the
  // generation to null before it calls this.
  const generation = publication?.generation ?? state.generation;
  return settledIn({ ...state, generation }, generation === null ? "waiting" : "playing");
}
