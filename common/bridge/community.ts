/*
 * Declares the calls by which a screen reaches the core for community matters such as polls,
 * feedback, badges and support, plus two reports from the page itself. It sends nothing on its
 * own: each entry is a plain descriptor of kind and channel, built by the constructors in
 * `kinds.ts`. The type arguments serve the compiler alone, so an answer is not checked against its
 * outcome type here.
 */
import type { BadgesOutcome, ChallengesOutcome, ScoreOutcome, ShowcaseOutcome } from "../community/badges.ts";
import type {
  AffectedOutcome,
  DiagnosticsAttachOutcome,
  DiagnosticsPreparation,
  FeedbackSubmitOutcome,
  KnownIssuesOutcome,
  MyFeedbackOutcome,
} from "../community/feedback.ts";
import type { AnnouncementsOutcome, PollsOutcome, VoteOutcome } from "../community/polls.ts";
import type { ProgressOutcome } from "../community/progress.ts";
import type {
  SupportAction,
  SupportThreadOutcome,
  SupportThreadsOutcome,
  SupportWriteOutcome,
} from "../community/support.ts";
import { ask, request, reshapedRequest, signal } from "./kinds.ts";

/**
 * The constructor decides what crosses. `ask` drops whatever it is called with, `request` passes
 * its arguments unchanged, and a `signal` calls its listener with none. `importReviewApplied`
 * takes any iterable and copies it into an array: a Set of "a" and "b" is sent as [["a", "b"]].
 * The outer brackets are the argument list; without them the ids would cross as two separate
 * arguments. Both closing reports are requests, not `send` calls, so the page still gets a
 * promise, though it carries no value.
 */
export const communityCalls = {
  contactSupport: request<[reference: string], { ok: boolean }>("support:email"),
  /** Something was earned; the screen reads its figures again. */
  onCommunityAchievementChanged: signal("community:achievementChanged"),
  communityAnnouncements: ask<AnnouncementsOutcome>("community:announcements"),
  communityPolls: ask<PollsOutcome>("community:polls"),
  communityCastVote: request<[pollUid: string, optionUid: string], VoteOutcome>("community:castVote"),
  communityKnownIssues: ask<KnownIssuesOutcome>("community:knownIssues"),
  communityMyFeedback: ask<MyFeedbackOutcome>("community:myFeedback"),
  communityScore: ask<ScoreOutcome>("community:score"),
  communityBadges: ask<BadgesOutcome>("community:badges"),
  communityChallenges: ask<ChallengesOutcome>("community:challenges"),
  communityProgress: ask<ProgressOutcome>("community:progress"),
  communitySupportThreads: ask<SupportThreadsOutcome>("community:supportThreads"),
  communitySupportThread: request<[ref: string], SupportThreadOutcome>("community:supportThread"),
  communitySupportOpen: request<[subject: string, body: string], SupportWriteOutcome>(
    "community:supportOpen",
  ),
  communitySupportAct: request<[ref: string, action: SupportAction, body?: string], SupportWriteOutcome>(
    "community:supportAct",
  ),
  communitySetBadgeShowcase: request<[badgeUids: readonly string[]], ShowcaseOutcome>(
    "community:setBadgeShowcase",
  ),
  communitySubmitFeedback: request<
    [category: string, summary: string, detail: string, area: string],
    FeedbackSubmitOutcome
  >("community:submitFeedback"),
  communitySetAffected: request<[issueUid: string, affected: boolean], AffectedOutcome>(
    "community:setAffected",
  ),
  communityPrepareDiagnostics: ask<DiagnosticsPreparation>("community:prepareDiagnostics"),
  communityDiscardDiagnostics: request<[draftId: string], { discarded: boolean }>(
    "community:discardDiagnostics",
  ),
  communityAttachDiagnostics: request<[submissionUid: string, draftId: string], DiagnosticsAttachOutcome>(
    "community:attachDiagnostics",
  ),

  // Two facts that only the page sees. The core checks them against the world before it acts.
  simulationRunFinished: request<[graphId: string], void>("simulation:runFinished"),
  importReviewApplied: reshapedRequest<[entryIds: Iterable<string>], [entryIds: string[]], void>(
    "import:reviewApplied",
    (entryIds) => [[...entryIds]],
  ),
};
