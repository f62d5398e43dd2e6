/** The screen acts on no answer that it has not read. One that is not exactly as expected is never half-used. */
import { keepOpenAsksFrom, rosterFrom } from "../../../common/campaign/hosted/answer-shapes.ts";
import {
  BREAK_DETAIL,
  type BreakReason,
  type CampaignCall,
  type CampaignLiveState,
  type Refused,
  type Unreachable,
} from "../../../common/campaign/hosted/table-calls.ts";
import type { ParticipantStateDto } from "../../../common/campaign/hosted/wire-types.ts";
import { isDateText, isFlag, isWhole } from "../../../common/campaign/hosted/wire-values.ts";
import { isFilledText, isMapping, isOneOf, isText } from "../../../common/unknown-values.ts";

/** The reason is for logs and notes; each caller says it in words of its own. */
export interface UnreadableReply {
  /**
   * Kept apart from `unreachable`: here an answer did arrive, but it did not have the expected
   * shape.
   */
  outcome: "unreadable-reply";
  reason: string;
}

export type CampaignCallReading<Value = unknown> = CampaignCall<Value> | UnreadableReply;

/**
 * Everything but success, for code that has dealt with `ok` and must now say what went wrong.
 */
export type FailedReading = Exclude<CampaignCallReading, { outcome: "ok" }>;

/** The service says that the table is over. */
export const saysItIsOver = (reading: CampaignCallReading | null): boolean =>
  reading?.outcome === "refused" && reading.code === "session-not-live";

/**
 * Opening has no `withheld` case, and its outage carries one more fact: whether a table may have
 * been left standing.
 */
export type HostedOpenReading =
  | { outcome: "ok"; sessionUid: string }
  | Refused
  | (Unreachable & { possiblyOrphaned: boolean })
  | UnreadableReply;

const unreadable = (reason: string): UnreadableReply => ({ outcome: "unreadable-reply", reason });

const NO_ANSWER = "the reply was not an answer at all";

/** `readValue` answers null or undefined for a value that is not what the caller expects. */
export function readCampaignCall<Value>(
  answer: unknown,
  readValue: (value: unknown) => Value | null | undefined,
): CampaignCallReading<Value> {
  if (!isMapping(answer)) return unreadable(NO_ANSWER);
  if (answer["outcome"] === "ok") {
    // Only null and undefined mean unreadable, so a reader may return false, 0 or an empty text as
    // a real value.
    const value = readValue(answer["value"]);
    return value === null || value === undefined
      ? unreadable("the answer succeeded and carried something this build cannot read")
      : { outcome: "ok", value };
  }
  if (answer["outcome"] !== "withheld") return readFailure(answer);
  const { because, detail } = answer;
  // The reason must be a key of `BREAK_DETAIL`. The answer is built anew from the checked fields,
  // so anything else in it goes no further.
  return isOneOf(Object.keys(BREAK_DETAIL) as BreakReason[], because) && isText(detail)
    ? { outcome: "withheld", because, detail }
    : unreadable("Tavro declined for a reason this build does not know");
}

/**
 * Shared by calls and by opening; the caller has made sure that it is a mapping. A `withheld`
 * answer to an opening ends up here too, and counts as an unknown word.
 */
function readFailure({
  outcome,
  code,
  reason,
}: Record<string, unknown>): Refused | Unreachable | UnreadableReply {
  if (outcome === "refused")
    return isText(code) && isText(reason)
      ? { outcome, code, reason }
      : unreadable("a refusal with no code this build can show");
  if (outcome === "unreachable")
    return isText(reason) ? { outcome, reason } : unreadable("an outage with no reason this build can show");
  return unreadable("the answer used a word this build does not know");
}

/** Makes a call and reads its answer. When the bridge itself fails, nobody knows what happened. */
export async function askTable<Value>(
  call: () => Promise<unknown>,
  readValue: (value: unknown) => Value | null | undefined,
  whenBroken = "Tavro could not finish asking your table.",
): Promise<CampaignCallReading<Value>> {
  try {
    // The await has to stand inside the try, or a rejected call would pass the catch by. An
    // exception from `readValue` is caught here as well.
    return readCampaignCall(await call(), readValue);
  } catch {
    return { outcome: "unreachable", reason: whenBroken };
  }
}

/** A value reader for an answer that only confirms: `confirming("stored", true)`. */
export function confirming(field: string, expected: unknown): (value: unknown) => true | null {
  // Compares strictly, and turns a mismatch into null because false would pass as a value. With
  // `confirming("stored", true)`, `{ stored: true }` gives true and `{ stored: 1 }` gives null.
  return (value) => (isMapping(value) && value[field] === expected) || null;
}

export function readHostedOpen(answer: unknown): HostedOpenReading {
  if (!isMapping(answer)) return unreadable(NO_ANSWER);
  const { outcome, sessionUid } = answer;
  // Success without a session uid is not accepted, since the caller could not say which table it
  // had opened.
  if (outcome === "ok")
    return isFilledText(sessionUid)
      ? { outcome, sessionUid }
      : unreadable("the table opened and the answer did not say which one");
  const failure = readFailure(answer);
  // Only a plain false rules out a table left behind. An answer that lacks the field, or has
  // something else in it, counts as possibly orphaned.
  return failure.outcome === "unreachable"
    ? { ...failure, possiblyOrphaned: answer["possiblyOrphaned"] !== false }
    : failure;
}

export function readParticipantState(value: unknown): ParticipantStateDto | null {
  if (!isMapping(value)) return null;
  const { participantUid, audienceKey, state, rosterEpoch, expiresAtIso, seatAllowance } = value;
  if (!isFilledText(participantUid) || !isFilledText(audienceKey)) return null;
  if (!isOneOf(["joined", "playing"], state) || !isWhole(rosterEpoch, 1)) return null;
  // An optional field may be absent, but if it is there it must be right: one bad field makes the
  // whole state unreadable.
  if (expiresAtIso !== undefined && !isDateText(expiresAtIso)) return null;
  if (seatAllowance !== undefined && !isWhole(seatAllowance, 0)) return null;
  const roster = value["roster"] === undefined ? undefined : rosterFrom(value["roster"]);
  const asks =
    value["keepOpenAskedBy"] === undefined ? undefined : keepOpenAsksFrom(value["keepOpenAskedBy"]);
  // Undefined means that the field was not sent, which is fine. Null means that it was sent and
  // could not be read.
  if (roster === null || asks === null) return null;
  // Optional fields are added only if they were sent. The allowance is tested against undefined,
  // not for truth, so an allowance of 0 is kept.
  return {
    participantUid,
    audienceKey,
    state,
    rosterEpoch,
    ...(asks && { keepOpenAskedBy: asks }),
    ...(expiresAtIso !== undefined && { expiresAtIso }),
    ...(seatAllowance !== undefined && { seatAllowance }),
    ...(roster && { roster }),
  };
}

const isTextOrNull = (value: unknown): value is string | null => value === null || isText(value);

export function readLiveState(value: unknown): CampaignLiveState | null {
  if (!isMapping(value)) return null;
  const { serviceConfigured, live, playing, campaignUid, sessionUid, expiresAtIso, playerAppUrl } = value;
  if (!isFlag(serviceConfigured) || !isFlag(live) || !isFlag(playing)) return null;
  // Null is a proper answer for these three; a field that is not there at all is not.
  if (!isTextOrNull(campaignUid) || !isTextOrNull(sessionUid) || !isTextOrNull(expiresAtIso)) return null;
  // The flags must agree with each other. A live table needs the service, a campaign and a
  // session; one that is not live cannot be playing, though it may still name a campaign.
  if (live ? !serviceConfigured || !campaignUid || !sessionUid : playing) return null;
  // The last three are extras: one that is malformed is left out and does not spoil the rest of
  // the answer.
  return {
    serviceConfigured,
    live,
    playing,
    campaignUid,
    sessionUid,
    expiresAtIso,
    ...(isFilledText(playerAppUrl) && { playerAppUrl }),
    ...(value["isLiveElsewhere"] === true && { isLiveElsewhere: true }),
    ...(isFilledText(value["unansweredCampaignUid"]) && {
      unansweredCampaignUid: value["unansweredCampaignUid"],
    }),
  };
}
