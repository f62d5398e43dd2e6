/*
 * Reads announcements and polls and casts votes. The two reads ask for no sign-in, though polls
 * send a token when there is one, while a vote goes through the account path and has its own
 * refusals.
 */
import { SHORT_NAME_PATTERN } from "../../common/community/outcomes.ts";
import {
  type AnnouncementsOutcome,
  parseAnnouncements,
  parsePolls,
  type PollsOutcome,
  type VoteOutcome,
} from "../../common/community/polls.ts";
import { oneOf, record } from "../../common/readers.ts";
import {
  ACCOUNT_NOT_ACTIVE,
  accountOutcome,
  callAddressFirst,
  confirmed,
  readAnonymously,
  readWithOptionalBearer,
} from "./service-request.ts";

/** The same for everybody. A token would only tell the service who reads what. */
export function fetchAnnouncements(): Promise<AnnouncementsOutcome> {
  return readAnonymously("/community/announcements", parseAnnouncements);
}

export function fetchCommunityPolls(): Promise<PollsOutcome> {
  return readWithOptionalBearer("/community/polls", parsePolls);
}

export async function castCommunityVote(pollUid: string, optionUid: string): Promise<VoteOutcome> {
  if (!SHORT_NAME_PATTERN.test(pollUid) || !SHORT_NAME_PATTERN.test(optionUid))
    return { kind: "poll-not-found" };
  // Rows are tried in order and the first match wins. The 409 that names "change-forbidden" has to
  // precede the bare 409, which accepts any `error` and would otherwise report a forbidden change
  // as "poll-not-open".
  return accountOutcome(
    await callAddressFirst("/community/vote", { pollUid, optionUid }),
    confirmed(record({ outcome: oneOf("cast", "replaced", "unchanged") })),
    [
      ACCOUNT_NOT_ACTIVE,
      [404, "poll-not-found"],
      [409, "change-forbidden", "change-forbidden"],
      [409, "poll-not-open"],
    ],
  );
}
