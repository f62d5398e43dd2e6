/*
 * Carries known issues, feedback reports and diagnostic bundles to the community service and turns
 * each reply into a typed outcome. Malformed arguments are answered locally, before any request is
 * made. Submitting a report yields the `submissionUid` that attaching diagnostics then needs.
 */
import {
  type AffectedOutcome,
  type DiagnosticsAttachOutcome,
  FEEDBACK_REF_PATTERN,
  type FeedbackDraft,
  type FeedbackSubmitOutcome,
  feedbackToSend,
  type KnownIssuesOutcome,
  type MyFeedbackOutcome,
  parseKnownIssues,
  parseMyFeedback,
} from "../../common/community/feedback.ts";
import { SHORT_NAME_PATTERN } from "../../common/community/outcomes.ts";
import { filledText, flag, oneOf, record } from "../../common/readers.ts";
import {
  ACCOUNT_NOT_ACTIVE,
  accountOutcome,
  callAddressFirst,
  callSessionFirst,
  confirmed,
  readWithOptionalBearer,
} from "./service-request.ts";

const COMMUNITY_FEEDBACK_PATH = "/community/feedback";

export function fetchKnownIssues(): Promise<KnownIssuesOutcome> {
  return readWithOptionalBearer("/community/known-issues", parseKnownIssues);
}

/**
 * `affected` is the wanted state, not a toggle, so repeating a call can come back as "unchanged".
 * A value that is not a boolean gets the same answer as a malformed id.
 */
export async function setKnownIssueAffected(issueUid: string, affected: unknown): Promise<AffectedOutcome> {
  if (!SHORT_NAME_PATTERN.test(issueUid) || typeof affected !== "boolean") return { kind: "issue-not-found" };
  return accountOutcome(
    await callAddressFirst("/community/known-issues/affected", { issueUid, affected }),
    confirmed(record({ outcome: oneOf("marked", "cleared", "unchanged"), affected: flag })),
    [ACCOUNT_NOT_ACTIVE, [404, "issue-not-found"]],
  );
}

/**
 * Reads the token before the address, so somebody signed out hears that first.
 */
export async function fetchMyFeedback(): Promise<MyFeedbackOutcome> {
  return accountOutcome(await callSessionFirst(COMMUNITY_FEEDBACK_PATH), parseMyFeedback);
}

export async function submitCommunityFeedback(draft: FeedbackDraft): Promise<FeedbackSubmitOutcome> {
  const report = feedbackToSend(draft);
  if (!report) return { kind: "invalid-submission" };
  // A "duplicate" counts as success and still brings a `submissionUid`.
  return accountOutcome(
    await callAddressFirst(COMMUNITY_FEEDBACK_PATH, report),
    confirmed(record({ outcome: oneOf("created", "duplicate"), submissionUid: filledText })),
    [ACCOUNT_NOT_ACTIVE, [400, "invalid-submission"]],
  );
}

export async function attachCommunityDiagnostics(
  submissionUid: string,
  canonicalJson: string,
): Promise<DiagnosticsAttachOutcome> {
  // The reference goes into the body by hand, so its form is checked first.
  if (!FEEDBACK_REF_PATTERN.test(submissionUid)) return { kind: "submission-not-found" };
  // Joined as text, never parsed again: these are the very bytes that the person saw.
  const body = Buffer.from(
    `{"submissionUid":${JSON.stringify(submissionUid)},"diagnostics":${canonicalJson}}`,
  );
  // The body is already bytes, so it travels as `body` with its own content type instead of
  // `json`. A 404 or 400 matches whatever its `error` says, but a 503 must name
  // "storage-unavailable"; any other 503 falls through to "unreachable".
  return accountOutcome(
    await callSessionFirst(`${COMMUNITY_FEEDBACK_PATH}/diagnostics`, {
      body,
      headers: { "content-type": "application/json" },
    }),
    confirmed(record({ outcome: oneOf("stored", "already-attached") })),
    [
      [404, "submission-not-found"],
      [400, "invalid-bundle"],
      [503, "storage-unavailable", "storage-unavailable"],
    ],
  );
}
