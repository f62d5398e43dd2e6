/** A hosted table does not stay open for ever. What the game master is told as its close comes nearer. */
import type { CampaignLiveState } from "../../../common/campaign/hosted/table-calls.ts";
import { counted, inWords } from "../../../common/display-words.ts";
import { clockLabel, countdownOf } from "../words.ts";
import type { CampaignCallReading } from "./answer-reading.ts";
import { CANNOT_REACH, OUTAGE_SENTENCE, UNREADABLE_SENTENCE } from "./table-messages.ts";

const MINUTE = 60_000;
/**
 * From here on, both the spoken warning and the strip apply. Each bound belongs to the nearer
 * stage: exactly 60 minutes already warns, exactly 15 counts minutes, and exactly 5 is urgent.
 */
const WARN_FROM = 60 * MINUTE;
const COUNT_MINUTES_FROM = 15 * MINUTE;
/**
 * Beyond twelve hours a bare clock time could be taken for today's, so closingView puts the
 * weekday in front.
 */
const NAME_THE_DAY_FROM = 12 * 60 * MINUTE;
const URGENT_FROM = 5 * MINUTE;

/**
 * Level, severity and remainingMs are set at every stage. The texts are missing at "none", and the
 * countdown exists at "final" alone.
 */
export interface ExpiryWarning {
  level: "none" | "one-hour" | "fifteen-minutes" | "final" | "expired";
  severity: "info" | "warn" | "danger";
  remainingMs: number;
  message?: string;
  announcement?: string;
  /** Changes exactly when the announcement should be spoken again. */
  announcementKey?: string;
  countdown?: string;
}

/**
 * Sorts the time left into stages, from the farthest to the nearest, so each test relies on the
 * ones before it. With 14 minutes 20 seconds left, minutes is 15 and the key is
 * "fifteen-minutes:15"; at 14 minutes exactly the key becomes "fifteen-minutes:14", so the
 * announcement changes once a minute and not each second.
 */
export function expiryWarning(expiresAtIso: string | null, nowIso: string): ExpiryWarning {
  // NaN when there is no expiry or it cannot be parsed. The first test below takes care of that.
  const remainingMs = Date.parse(expiresAtIso ?? "") - Date.parse(nowIso);
  // Rounded up, so that 20 seconds count as 1 minute and nobody hears of 0 minutes while the table
  // is still open.
  const minutes = Math.ceil(remainingMs / MINUTE);
  const inMinutes = `The hosted session closes in ${minutes} minutes.`;
  // The negated form matters: NaN fails every comparison, so an unknown expiry stops here as
  // "none". Written as "greater than", the test would let NaN fall through to the end and announce
  // an expired session. The final "or" turns NaN into 0, which closingView reads as nothing to
  // show.
  if (!(remainingMs <= WARN_FROM)) return { level: "none", severity: "info", remainingMs: remainingMs || 0 };
  if (remainingMs > COUNT_MINUTES_FROM)
    return {
      level: "one-hour",
      severity: "info",
      remainingMs,
      message: "This hosted session closes in about an hour. Players will need a new invitation after that.",
      announcement: "The hosted session closes in about an hour.",
      announcementKey: "one-hour",
    };
  if (remainingMs > URGENT_FROM)
    return {
      level: "fifteen-minutes",
      severity: "warn",
      remainingMs,
      message: `This hosted session closes in ${minutes} minutes.`,
      announcement: inMinutes,
      announcementKey: `fifteen-minutes:${minutes}`,
    };
  // Here minutes runs from 5 down to 1. The countdown changes with every second, but the key
  // changes with the minute, so the two can be shown and spoken at different paces.
  if (remainingMs > 0)
    return {
      level: "final",
      severity: "danger",
      remainingMs,
      message: "This hosted session is about to close.",
      announcement: minutes === 1 ? "The hosted session closes in less than a minute." : inMinutes,
      announcementKey: `final:${minutes}`,
      countdown: countdownOf(remainingMs),
    };
  // Reached at zero and at any time past the close; a negative remainder is reported as 0.
  return {
    level: "expired",
    severity: "warn",
    remainingMs: 0,
    message:
      "This hosted session has ended. Your Campaign, your Scenes and your world are untouched on this machine.",
    announcement: "The hosted session has ended. Nothing on this machine was changed.",
    announcementKey: "expired",
  };
}

export interface ClosingFacts {
  /** Null unless a table is live. */
  expiresAtIso: string | null;
  nowIso: string;
  /** When the game master last kept it open; null once they have put the confirmation away. */
  keptAtIso: string | null;
  /** The names of those who asked to keep it open. */
  askers: readonly string[];
  /** The close whose warning was dismissed. A later close warns again. */
  dismissedFor: string | null;
}

/**
 * A part that is left out is not shown. An empty object therefore means no chip, no strip and no
 * request.
 */
export interface ClosingView {
  chip?: { label: string; urgent: boolean };
  strip?: {
    phase: "kept" | "warn" | "urgent";
    headline: string;
    detail: string;
    dismissable: boolean;
    clock?: string;
    askedTag?: string;
    announcement?: string;
  };
  request?: { firstAsker: string; headline: string };
}

/**
 * Decides what is shown on screen about the close, in order of precedence: nothing, the fresh
 * confirmation, the urgent strip, then the warning and the request. The chip goes with all but the
 * first.
 */
export function closingView({
  expiresAtIso,
  nowIso,
  keptAtIso,
  askers,
  dismissedFor,
}: ClosingFacts): ClosingView {
  const { remainingMs } = expiryWarning(expiresAtIso, nowIso);
  // A remainder of 0 stands for a table that has closed and for an expiry that could not be
  // parsed; neither has a time worth showing.
  if (expiresAtIso === null || remainingMs === 0) return {};
  // A table that is open for a day would otherwise seem to close this very minute.
  const day =
    remainingMs > NAME_THE_DAY_FROM &&
    new Date(expiresAtIso).toLocaleDateString("en-GB", { weekday: "short" });
  const time = `${day ? `${day} ` : ""}${clockLabel(expiresAtIso)}`;
  const clock = countdownOf(remainingMs);
  const urgent = remainingMs <= URGENT_FROM;
  const chip = { label: urgent ? `Closes in ${clock}` : `Live · closes ${time}`, urgent };

  const sinceKept = Date.parse(nowIso) - Date.parse(keptAtIso ?? "");
  // The confirmation lasts under a minute: 59 seconds after keeping it shows, at 60 it is gone. If
  // the table was not kept, sinceKept is NaN and both comparisons fail. While it shows, it hides
  // warnings and requests.
  if (sinceKept >= 0 && sinceKept < MINUTE) {
    const detail = "Everybody stays where they are, with the same links.";
    return { chip, strip: { phase: "kept", headline: `Open until ${time}.`, detail, dismissable: true } };
  }

  const [firstAsker] = askers;
  const announcement = `This session closes in ${counted(Math.ceil(remainingMs / MINUTE), "minute")}.`;
  // Dismissal is not consulted here, so a warning put away earlier returns for the last five
  // minutes. The askers go into the strip as a tag instead of a second banner.
  if (urgent) {
    const strip: ClosingView["strip"] = {
      phase: "urgent",
      headline: "This session is about to close.",
      detail: "Keep it open, or your players lose the table. Your campaign stays as it is.",
      dismissable: false,
      clock,
      announcement,
      ...(firstAsker !== undefined && { askedTag: `${inWords(askers)} asked to keep it open` }),
    };
    return { chip, strip };
  }
  // Dismissing affects the strip alone: the chip stays, and so does any request from the askers.
  // Because the closing time itself is compared, a new expiry makes the warning due again.
  const warns = remainingMs <= WARN_FROM && dismissedFor !== expiresAtIso;
  const verb = askers.length === 1 ? "asks" : "ask";
  // Spreading false adds no keys, so an undue strip or request is absent and not set to false.
  return {
    chip,
    ...(warns && {
      strip: {
        phase: "warn",
        headline: `This session closes at ${time}.`,
        detail: "Keep it open if you mean to play on; afterwards your players will need a new link.",
        dismissable: true,
        clock,
        announcement,
      },
    }),
    ...(firstAsker !== undefined && {
      request: { firstAsker, headline: `${inWords(askers)} ${verb} to keep the session open.` },
    }),
  };
}

/**
 * Null means success and nothing to say. A refused and a withheld call share the last sentence,
 * while an unreadable reply has its own, since the table may in fact have been kept open.
 */
export function keepOpenSentence({ outcome }: CampaignCallReading): string | null {
  if (outcome === "ok") return null;
  if (outcome === "unreachable") return `${CANNOT_REACH} ${OUTAGE_SENTENCE}`;
  return outcome === "unreadable-reply"
    ? `Tavro could not read the answer, so it cannot tell whether your table was kept open. ${UNREADABLE_SENTENCE}`
    : "Tavro could not keep this table open. It may already have closed.";
}

/**
 * Follows keepOpenSentence case by case, but a lost line here says that the session is still live,
 * because the person meant to end it.
 */
export function endSessionSentence({ outcome }: CampaignCallReading): string | null {
  if (outcome === "ok") return null;
  if (outcome === "unreachable")
    return `${CANNOT_REACH} The session is still live; check your internet connection, then try again.`;
  return outcome === "unreadable-reply"
    ? `Tavro could not read the answer, so it cannot tell whether the session ended. ${UNREADABLE_SENTENCE}`
    : "Tavro could not end the session. It may already have closed.";
}

export const SHARING_NOT_CONFIGURED =
  "Sharing a Scene with players is not available in this installation of Tavro. Everything here still works: " +
  "a Campaign is preparation on this machine, and nothing on this screen is sent anywhere. " +
  "If you expected to share with players, contact support.";

export const NO_TABLE_YET =
  "No table is live yet. Start one to share a Scene with your players. Until then, everything here stays on this machine.";
export const TABLE_UNANSWERED = `${CANNOT_REACH} Your table may still be open, and Tavro takes it up again as soon as it answers. Until then, everything here stays on this machine.`;

/**
 * The checks run from the broadest obstacle to the narrowest, so the reason given is the first
 * that applies. When no table is live, unansweredCampaignUid separates one that has not answered
 * from none having been started. The time left does not decide availability; it travels in the
 * warning, whose level the caller has to read.
 */
export function sharingAvailability(
  { serviceConfigured, live, expiresAtIso, unansweredCampaignUid }: CampaignLiveState,
  nowIso: string,
): { available: true; warning: ExpiryWarning } | { available: false; because: string } {
  const refuse = (because: string) => ({ available: false, because }) as const;
  if (!serviceConfigured) return refuse(SHARING_NOT_CONFIGURED);
  if (!live) return refuse(unansweredCampaignUid === undefined ? NO_TABLE_YET : TABLE_UNANSWERED);
  if (expiresAtIso === null)
    return refuse(
      "Tavro cannot tell when this table ends, so it will not let you share a Scene it cannot warn you about. " +
        "Ending the session and starting a new one will fix this.",
    );
  return { available: true, warning: expiryWarning(expiresAtIso, nowIso) };
}
