/** The core passes the community's lists on as they came. They are read here; a row that does not read is dropped. */
import {
  diagnosticsPreviewRows,
  validateDiagnosticsBundle,
} from "../../../common/community/diagnostics-bundle.ts";
import {
  type DiagnosticsPreviewRow,
  FEEDBACK_STATUSES,
  readSubmission,
} from "../../../common/community/feedback.ts";
import { POLL_TYPES, textOrNull } from "../../../common/community/polls.ts";
import type { CommunityOverview, CommunityProgrammes } from "../../../common/owner/answers.ts";
import {
  anyText,
  filledText,
  flag,
  isTrue,
  listOf,
  memberOf,
  oneOf,
  orElse,
  type ReadBy,
  record,
  rowsOrNone,
  wholeNumber,
} from "../../../common/readers.ts";

/**
 * A tally that does not read becomes 0, so it does not cost the row it stands in.
 */
const count = orElse(wholeNumber(0), 0);

const readAnnouncement = record({
  announcementUid: filledText,
  title: anyText,
  category: anyText,
  body: anyText,
  pinned: isTrue,
  state: anyText,
});
export type AnnouncementRow = ReadBy<typeof readAnnouncement>;

/**
 * A poll of a type outside POLL_TYPES does not read. The poll's own total falls back to 0, but an
 * option's votes fall back to null, which keeps "not known" apart from "nobody voted".
 */
const readPoll = record({
  pollUid: filledText,
  pollType: oneOf(...POLL_TYPES),
  title: anyText,
  description: orElse(anyText, ""),
  opensAt: anyText,
  closesAt: anyText,
  allowVoteChange: isTrue,
  resultVisibility: anyText,
  state: anyText,
  votes: count,
  options: listOf(record({ optionUid: anyText, label: anyText, votes: orElse(wholeNumber(0), null) })),
});
export type PollRow = ReadBy<typeof readPoll>;

const readIssue = record({
  issueUid: filledText,
  title: anyText,
  summary: orElse(anyText, ""),
  status: oneOf(...FEEDBACK_STATUSES),
  state: anyText,
  displayOrder: count,
  affected: count,
});
export type IssueRow = ReadBy<typeof readIssue>;

/**
 * The submission is read first, and when that gives nothing, the empty result is returned as it is
 * and the diagnostics are not looked at. Otherwise they are taken from the raw row and laid over
 * whatever the submission holds under that name.
 */
function readReport(row: unknown) {
  const submission = readSubmission(row);
  return submission && { ...submission, diagnostics: attachedRows(memberOf(row, "diagnostics")) };
}

/** Null when there are none. They come from somebody else's computer, so only a sound bundle is drawn. */
function attachedRows(diagnostics: unknown): DiagnosticsPreviewRow[] | "unreadable" | null {
  // A bundle that fails validation becomes "unreadable" instead of null, so the report stays in
  // the list and can be told from one that came without diagnostics.
  if (diagnostics === undefined || diagnostics === null) return null;
  const read = validateDiagnosticsBundle(diagnostics);
  return read.ok ? diagnosticsPreviewRows(read.bundle) : "unreadable";
}
export type ReportRow = ReadBy<typeof readReport>;

export function overviewRows({ announcements, polls, knownIssues, feedback }: CommunityOverview) {
  return {
    announcements: rowsOrNone(readAnnouncement)(announcements),
    polls: rowsOrNone(readPoll)(polls),
    knownIssues: rowsOrNone(readIssue)(knownIssues),
    feedback: rowsOrNone(readReport)(feedback),
  };
}
export type Overview = ReturnType<typeof overviewRows>;

/**
 * The target and the points have no fallback, since a challenge means nothing without them. For
 * `counting` and `completions`, null means not known, which is different from false and from 0.
 */
const readChallenge = record({
  title: anyText,
  description: anyText,
  eventTypes: listOf(anyText),
  target: wholeNumber(),
  scorePoints: wholeNumber(),
  glyph: anyText,
  /** False while nothing reports its action, so that nobody can finish it. */
  counting: orElse(flag, null),
  completions: orElse(wholeNumber(0), null),
});
export type ChallengeRow = ReadBy<typeof readChallenge>;

/**
 * A bonus without a readable title and text becomes null, and the programme is kept without it.
 */
const readProgramme = record({
  programmeUid: filledText,
  title: anyText,
  category: anyText,
  artBrief: textOrNull,
  bonus: orElse(record({ title: anyText, text: anyText }), null),
  state: anyText,
  challenges: listOf(readChallenge),
});
export type ProgrammeRow = ReadBy<typeof readProgramme>;

/** Its id is enough: a live week that could not be shown could not be ended either. */
const readRun = record({
  runUid: anyText,
  title: orElse(filledText, "Untitled week"),
  category: orElse(anyText, ""),
  startedAt: textOrNull,
  endedAt: textOrNull,
  challenges: rowsOrNone(readChallenge),
});

/**
 * `live` is a single run and not a list, so it goes through readRun directly, and a run that does
 * not read ends as null, the same as no live week. `next` and `nextChosen` are handed on unread.
 */
export function programmeRows({ actions, programmes, runs, live, next, nextChosen }: CommunityProgrammes) {
  return {
    actions: rowsOrNone(record({ eventType: anyText, label: filledText }))(actions),
    programmes: rowsOrNone(readProgramme)(programmes),
    runs: rowsOrNone(readRun)(runs),
    live: readRun(live) ?? null,
    next,
    nextChosen,
  };
}
export type Programmes = ReturnType<typeof programmeRows>;
