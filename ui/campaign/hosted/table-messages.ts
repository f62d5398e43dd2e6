/** What the game master is told when a call to the table did not succeed. No message claims more than its reading. */
import type { BreakReason } from "../../../common/campaign/hosted/table-calls.ts";
import type { CampaignCallReading, FailedReading } from "./answer-reading.ts";

export const OUTAGE_SENTENCE = "Check your internet connection, then try again.";
export const UNREADABLE_SENTENCE = "Tavro may need updating; if it keeps happening, contact support.";
export const TURNED_DOWN = "Tavro’s sharing service turned that down.";
export const CANNOT_REACH = "Tavro can’t reach its sharing service.";
export const COULD_NOT_READ = "Tavro could not read the answer.";

/**
 * Shared by the reasons found on this side and the refusals that come from the service, so that
 * both say the same.
 */
const NOT_OPEN = "Your table is not open any more.";
const NOT_ALLOWED = "Your account is not allowed to do that at this table.";

/**
 * Typed over BreakReason, so a reason added there without a sentence here does not compile.
 */
const WITHHELD: Record<BreakReason, string> = {
  "no-session": NOT_OPEN,
  "account-changed": "A different account signed in while that was on its way.",
  "world-changed": "A different world was opened while that was on its way.",
  "campaign-changed": "A different campaign was opened while that was on its way.",
  "session-changed": "That was for a table that is no longer the one you are running.",
  "membership-changed": "Who is at your table changed while that was on its way.",
  "session-ended": "This session has ended.",
};

export function withheldSentence(because: BreakReason): string {
  return WITHHELD[because];
}

/** The other reasons arise only when the answer is back, so the service may well have acted. */
export function wasNeverSent(because: BreakReason): boolean {
  return because === "no-session" || because === "session-ended";
}

/**
 * A Map and not a plain object, because the codes arrive as arbitrary strings: looking up toString
 * in an object would find an inherited function instead of nothing.
 */
const REFUSALS = new Map([
  ["not-authorised", NOT_ALLOWED],
  ["not-owner", NOT_ALLOWED],
  ["not-host", NOT_ALLOWED],
  ["session-not-live", NOT_OPEN],
  ["chair-taken", "Somebody is already sitting in that chair at your table."],
  ["stale-generation", "Your table had already moved on."],
  ["participant-removed", "That person is no longer at this table."],
]);

/**
 * An unlisted code gives undefined, and the caller needs words of its own for that case.
 */
export function tableRefusalSentence(code: string): string | undefined {
  return REFUSALS.get(code);
}

/** A message beside the control that failed. */
export interface TableNote {
  tone: "info" | "warn" | "danger";
  headline: string;
  detail: string;
  /** Whether pressing again may help. */
  retryable?: boolean;
  reference?: string;
  /** For the log alone. */
  developerDetail?: string;
}

/** A short code to quote to support, such as TABLE-NETWORK. */
export function supportReference(prefix: string, reading: FailedReading): string {
  // Each run of other characters becomes one hyphen, so a refusal with the code stale-generation
  // under the prefix TABLE gives TABLE-STALE-GENERATION. The cut to 40 characters applies to the
  // cause and does not count the prefix.
  return `${prefix}-${causeOf(reading)
    .replace(/[^a-z0-9]+/gi, "-")
    .slice(0, 40)
    .toUpperCase()}`;
}

/**
 * Refusals and withheld answers carry a cause of their own; the two remaining outcomes have a
 * fixed word each.
 */
function causeOf(reading: FailedReading): string {
  if (reading.outcome === "refused") return reading.code;
  if (reading.outcome === "withheld") return reading.because;
  return reading.outcome === "unreachable" ? "network" : "unreadable";
}

/** A refusal is settled; everything else leaves a doubt. */
export function noteAbout(reading: FailedReading, headline: string, detail: string): TableNote {
  // Only an unreachable service is offered a retry. A refusal would be repeated, and after a
  // withheld or unreadable answer the service may already have acted. The whole reading goes into
  // developerDetail, since the words on screen leave most of it out.
  return {
    tone: reading.outcome === "refused" ? "danger" : "warn",
    headline,
    detail,
    retryable: reading.outcome === "unreachable",
    reference: supportReference("TABLE", reading),
    developerDetail: JSON.stringify(reading),
  };
}

/**
 * Null means that the call succeeded and there is nothing to tell.
 */
export function tableCallMessage(reading: CampaignCallReading): TableNote | null {
  return reading.outcome === "ok" ? null : noteAbout(reading, ...wordsFor(reading));
}

/**
 * Returns a pair so that it can be spread into the last two arguments of noteAbout. There is no
 * default case: a new outcome then leaves a path without a return value, which the compiler
 * reports.
 */
function wordsFor(reading: FailedReading): [headline: string, detail: string] {
  switch (reading.outcome) {
    // One wording for all refusals. The code itself reaches the screen through the reference
    // alone.
    case "refused":
      return [
        TURNED_DOWN,
        "Pressing again will get the same answer. Your campaign on this computer is safe. " +
          "If you are not sure why, contact support.",
      ];
    case "unreachable":
      return [CANNOT_REACH, `${OUTAGE_SENTENCE} Your campaign is safe on this machine; nothing was lost.`];
    // The reason decides how much may be claimed. With no-session the text can say that nothing
    // changed; with session-changed the answer was dropped after sending, so it asks the game
    // master to look at the table.
    case "withheld":
      return wasNeverSent(reading.because)
        ? [
            "Tavro did not send that.",
            `${withheldSentence(reading.because)} Nothing was sent, so nothing changed at your table.`,
          ]
        : [
            "Nobody knows whether that arrived.",
            `${withheldSentence(reading.because)} Look at your table again.`,
          ];
    case "unreadable-reply":
      return [COULD_NOT_READ, `${UNREADABLE_SENTENCE} Your campaign on this machine is unaffected.`];
  }
}
