import { ask, request, reshapedRequest, signal } from "./kinds.ts";

export const communityMembers = {
  contactSupport: request<[reference: string], { ok: boolean }>("support:email"),
  /** Something was earned; the screen reads its figures again. */
  onCommunityAchievementChanged: signal("community:achievementChanged"),
  communityAnnouncements: ask<unknown>("community:announcements"),
  communityPolls: ask<unknown>("community:polls"),
  communityCastVote: request<[pollUid: string, optionUid: string], unknown>("community:castVote"),
  communityKnownIssues: ask<unknown>("community:knownIssues"),
  communityMyFeedback: ask<unknown>("community:myFeedback"),
  communityScore: ask<unknown>("community:score"),
  communityBadges: ask<unknown>("community:badges"),
  communityChallenges: ask<unknown>("community:challenges"),
  communityProgress: ask<unknown>("community:progress"),
  communitySupportThreads: ask<unknown>("community:supportThreads"),
  communitySupportThread: request<[ref: string], unknown>("community:supportThread"),
  communitySupportOpen: request<[subject: string, body: string], unknown>("community:supportOpen"),
  communitySupportAct: request<[ref: string, action: string, body?: string], unknown>("community:supportAct"),
  communitySetBadgeShowcase: request<[badgeUids: readonly string[]], unknown>("community:setBadgeShowcase"),
  communitySubmitFeedback: request<
    [category: string, summary: string, detail: string, area: string],
    unknown
  >("community:submitFeedback"),
  communitySetAffected: request<[issueUid: string, affected: boolean], unknown>("community:setAffected"),
  communityPrepareDiagnostics: ask<unknown>("community:prepareDiagnostics"),
  communityDiscardDiagnostics: request<[draftId: string], unknown>("community:discardDiagnostics"),
  communityAttachDiagnostics: request<[submissionUid: string, draftId: string], unknown>(
    "community:attachDiagnostics",
  ),

  // Two facts that only the page sees. The core checks them against the world before it acts.
  simulationRunFinished: request<[graphId: string], void>("simulation:runFinished"),
  importReviewApplied: reshapedRequest<[entryIds: Iterable<string>], [entryIds: string[]], void>(
    "import:reviewApplied",
    (entryIds) => [[...entryIds]],
  ),
};
