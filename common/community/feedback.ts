/** Known issues, a person's own reports, and the diagnostics that may go with one. */
import {
  anyText,
  filledText,
  oneOf,
  orElse,
  type ReadBy,
  record,
  rowsOf,
  rowsOrNone,
  turned,
} from "../readers.ts";
import { isOneOf } from "../unknown-values.ts";
import type { AccountOutcome, Ok, PublicOutcome, Said } from "./outcomes.ts";
import { headCount, textOrNull } from "./polls.ts";

export const FEEDBACK_CATEGORIES = ["bug", "feature_request", "ux_problem", "praise"] as const;
export type FeedbackCategory = (typeof FEEDBACK_CATEGORIES)[number];

export const FEEDBACK_STATUSES = [
  "received",
  "reviewing",
  "reproduced",
  "planned",
  "fixed",
  "wont_fix",
  "duplicate",
] as const;
export type FeedbackStatus = (typeof FEEDBACK_STATUSES)[number];

/**
 * These three limits are compared with `length`, so they count UTF-16 units, after trimming.
 */
export const COMMUNITY_FEEDBACK_SUMMARY_MAX = 200;
export const COMMUNITY_FEEDBACK_DETAIL_MAX = 4000;
export const COMMUNITY_FEEDBACK_AREA_MAX = 120;
/**
 * Six characters after the prefix, from the digits 2 to 9 and the capitals without I, L and O.
 */
export const FEEDBACK_REF_PATTERN = /^FB-[2-9A-HJKMNP-Z]{6}$/;

const status = oneOf(...FEEDBACK_STATUSES);

/**
 * An unreadable summary becomes null and an unreadable count becomes 0, so neither costs the issue
 * its place. The id, the title and the status have no such fallback.
 */
const readIssue = record({
  issueUid: filledText,
  title: filledText,
  summary: textOrNull,
  status,
  affected: orElse(headCount, 0),
});
export type KnownIssue = ReadBy<typeof readIssue> & { affectedByMe: boolean };

/**
 * The service lists the issues once and, beside them, the ids that this person marked. The two are
 * joined here: with myAffected ["a"], issue "a" gets affectedByMe true and issue "b" false. An
 * answer whose `ok` is not true yields undefined, not an empty list.
 */
export const parseKnownIssues = turned(
  record({ ok: oneOf(true), issues: rowsOf(readIssue), myAffected: rowsOrNone(anyText) }),
  ({ issues, myAffected }) => ({
    issues: issues.map((issue) => ({ ...issue, affectedByMe: myAffected.includes(issue.issueUid) })),
  }),
);

export const readSubmission = record({
  submissionUid: filledText,
  category: oneOf(...FEEDBACK_CATEGORIES),
  summary: filledText,
  detail: textOrNull,
  area: textOrNull,
  status,
  createdAt: filledText,
  updatedAt: filledText,
  updates: rowsOrNone(record({ status, note: textOrNull, at: filledText })),
});
export type FeedbackSubmission = ReadBy<typeof readSubmission>;

export const parseMyFeedback = turned(
  record({ ok: oneOf(true), submissions: rowsOf(readSubmission) }),
  ({ submissions }) => ({ submissions }),
);

/**
 * The category is any string here, as a form holds it; feedbackToSend narrows it to one of
 * FEEDBACK_CATEGORIES.
 */
export type FeedbackDraft = Record<"category" | "summary" | "detail" | "area", string>;

/** The report as it is sent, or null when it may not be. */
export function feedbackToSend({ category, ...texts }: FeedbackDraft) {
  // Trimmed before measuring, so a summary of 200 characters with blanks around it still fits, and
  // one of blanks alone counts as empty.
  const [summary, detail, area] = [texts.summary.trim(), texts.detail.trim(), texts.area.trim()];
  const fits =
    summary !== "" &&
    summary.length <= COMMUNITY_FEEDBACK_SUMMARY_MAX &&
    detail.length <= COMMUNITY_FEEDBACK_DETAIL_MAX &&
    area.length <= COMMUNITY_FEEDBACK_AREA_MAX;
  // Only the summary and the category are required. An empty detail or area goes out as null, not
  // as "".
  return fits && isOneOf(FEEDBACK_CATEGORIES, category)
    ? { category, summary, detail: detail || null, area: area || null }
    : null;
}

/**
 * Made by diagnosticsPreviewRows, one for each field of the bundle in canonical order. `value` is
 * finished text; for the log it holds all lines, joined by line breaks.
 */
export interface DiagnosticsPreviewRow {
  field: string;
  label: string;
  value: string;
}

/** Text to show, and the name of the bytes that the core keeps. The page never holds those. */
export interface DiagnosticsPreview {
  draftId: string;
  schemaVersion: number;
  byteLength: number;
  digest: string;
  rows: DiagnosticsPreviewRow[];
}

export type KnownIssuesOutcome = PublicOutcome<{ issues: KnownIssue[] }>;
export type MyFeedbackOutcome = AccountOutcome<{ submissions: FeedbackSubmission[] }>;
/**
 * A duplicate comes back under kind "ok" with a submission id, so a caller that looks at `kind`
 * alone takes it for a success.
 */
export type FeedbackSubmitOutcome = AccountOutcome<
  { outcome: "created" | "duplicate"; submissionUid: string },
  "invalid-submission" | "account-not-active"
>;
export type AffectedOutcome = AccountOutcome<
  { outcome: "marked" | "cleared" | "unchanged"; affected: boolean },
  "issue-not-found" | "account-not-active"
>;
export type DiagnosticsPreparation = Ok<{ preview: DiagnosticsPreview }> | Said<"unavailable">;
/**
 * As with a duplicate report, "already-attached" is a form of "ok" and not a failure.
 */
export type DiagnosticsAttachOutcome = AccountOutcome<
  { outcome: "stored" | "already-attached" },
  "submission-not-found" | "invalid-bundle" | "storage-unavailable"
>;
