/** Announcements and polls, as the community service tells them. */
import {
  filledText,
  finiteNumber,
  isTrue,
  memberOf,
  oneOf,
  orElse,
  type ReadBy,
  record,
  rowsOf,
  turned,
  where,
} from "../readers.ts";
import type { AccountOutcome, PublicOutcome } from "./outcomes.ts";

export const POLL_TYPES = ["feature", "pack", "official"] as const;
export type PollType = (typeof POLL_TYPES)[number];
const POLL_STATUSES = ["upcoming", "open", "closed"] as const;

/**
 * Turns an optional text that does not read into null, so that it cannot cost the whole row.
 */
export const textOrNull = orElse(filledText, null);
/** A number of people, with any fraction cut off. */
export const headCount = turned(finiteNumber, (count) => (count >= 0 ? Math.trunc(count) : undefined));

const readAnnouncement = record({
  announcementUid: filledText,
  title: filledText,
  body: filledText,
  category: filledText,
  pinned: isTrue,
  publishedAt: filledText,
});
export type CommunityAnnouncement = ReadBy<typeof readAnnouncement>;

/**
 * `ok` has to be the boolean true and is left out of the result. A bad announcement loses its own
 * row, a bad envelope the whole answer.
 */
export const parseAnnouncements = turned(
  record({ ok: oneOf(true), announcements: rowsOf(readAnnouncement) }),
  ({ announcements }) => ({ announcements }),
);

/**
 * An order that is no number falls back to 100: the text "1" reads as 100, not as 1.
 */
const readOption = record({
  optionUid: filledText,
  label: filledText,
  description: textOrNull,
  subjectRef: textOrNull,
  displayOrder: orElse(finiteNumber, 100),
});

/**
 * Options without an id or a label are dropped first and the rest counted afterwards, so a poll
 * whose options all fail is dropped too. Results that do not read become null and leave the poll
 * in place.
 */
const readPoll = record({
  pollUid: filledText,
  pollType: oneOf(...POLL_TYPES),
  title: filledText,
  description: textOrNull,
  status: oneOf(...POLL_STATUSES),
  opensAt: filledText,
  closesAt: filledText,
  allowVoteChange: isTrue,
  resultsVisible: isTrue,
  results: orElse(rowsOf(record({ optionUid: filledText, votes: headCount })), null),
  options: where(rowsOf(readOption), (options) => options.length > 0),
});
export type CommunityPoll = ReadBy<typeof readPoll> & { myOptionUid: string | null };

export function parsePolls(body: unknown): { polls: CommunityPoll[] } | undefined {
  const polls = record({ ok: oneOf(true), polls: rowsOf(readPoll) })(body)?.polls.map((poll) => {
    // The votes lie beside the polls, keyed by poll id. They are taken from the raw body because
    // `record` keeps listed members only.
    const claimed = memberOf(memberOf(body, "myVotes"), poll.pollUid);
    // Results are withheld unless the poll says they are visible. A vote counts only if its option
    // survived reading; otherwise the poll shows as not voted on.
    return {
      ...poll,
      results: poll.resultsVisible ? poll.results : null,
      myOptionUid: poll.options.find(({ optionUid }) => optionUid === claimed)?.optionUid ?? null,
    };
  });
  // An unreadable body stays undefined, while an empty list is truthy and comes back as { polls:
  // [] }.
  return polls && { polls };
}

export type AnnouncementsOutcome = PublicOutcome<{ announcements: CommunityAnnouncement[] }>;
export type PollsOutcome = PublicOutcome<{ polls: CommunityPoll[] }>;
export type VoteOutcome = AccountOutcome<
  { outcome: "cast" | "replaced" | "unchanged" },
  "poll-not-found" | "account-not-active" | "change-forbidden" | "poll-not-open"
>;
