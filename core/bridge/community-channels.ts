/** What the page asks of the community service. No channel takes an address, an account or a token, and none grants anything. */
import { communityCalls as calls } from "../../common/bridge/community.ts";
import { anyText, rowsOrNone } from "../../common/readers.ts";
import { isText, textOrEmpty } from "../../common/unknown-values.ts";
import type { AppLog } from "../base/app-log.ts";
import type { AchievementTriggers } from "../community/achievement-triggers.ts";
import type { DiagnosticsDrafts } from "../community/diagnostics-drafts.ts";
import {
  attachCommunityDiagnostics,
  fetchKnownIssues,
  fetchMyFeedback,
  setKnownIssueAffected,
  submitCommunityFeedback,
} from "../community/feedback.ts";
import { castCommunityVote, fetchAnnouncements, fetchCommunityPolls } from "../community/polls.ts";
import {
  fetchMyBadges,
  fetchMyChallenges,
  fetchMyProgress,
  fetchMyScore,
  setMyBadgeShowcase,
} from "../community/standing.ts";
import {
  actOnSupportThread,
  fetchSupportThread,
  fetchSupportThreads,
  openSupportThread,
} from "../community/support-threads.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * What the handlers need from the running core; the other community functions are imported
 * directly. The log is narrowed to reading recent lines.
 */
export interface CommunityChannelServices {
  log: Pick<AppLog, "recent">;
  drafts: DiagnosticsDrafts;
  achievements: AchievementTriggers;
}

/**
 * The declared argument types do not bind the page at run time, so ids and free text pass through
 * textOrEmpty and the functions behind get strings whatever was sent.
 */
export function registerCommunityChannels(
  registry: BridgeRegistry,
  { log, drafts, achievements }: CommunityChannelServices,
): void {
  registry.handle(calls.communityAnnouncements, fetchAnnouncements);
  registry.handle(calls.communityPolls, fetchCommunityPolls);
  registry.handle(calls.communityCastVote, (poll, option) =>
    castCommunityVote(textOrEmpty(poll), textOrEmpty(option)),
  );

  registry.handle(calls.communityKnownIssues, fetchKnownIssues);
  // Unlike the issue, affected is passed on as it came, so setKnownIssueAffected has to cope with
  // its type.
  registry.handle(calls.communitySetAffected, (issue, affected) =>
    setKnownIssueAffected(textOrEmpty(issue), affected),
  );
  registry.handle(calls.communityMyFeedback, fetchMyFeedback);
  registry.handle(calls.communitySubmitFeedback, (category, summary, detail, area) =>
    submitCommunityFeedback({
      category: textOrEmpty(category),
      summary: textOrEmpty(summary),
      detail: textOrEmpty(detail),
      area: textOrEmpty(area),
    }),
  );

  // If the log cannot be read, the draft is prepared from an empty list instead of the call
  // failing.
  registry.handle(calls.communityPrepareDiagnostics, async () =>
    drafts.prepare(await log.recent().catch(() => [])),
  );
  registry.handle(calls.communityDiscardDiagnostics, (draftId) => ({
    discarded: drafts.discard(textOrEmpty(draftId)),
  }));
  // The page names a draft by its id and never sends the content, so what goes out is the text the
  // core itself holds.
  registry.handle(calls.communityAttachDiagnostics, async (submissionUid, draftId) => {
    if (!isText(submissionUid) || !isText(draftId)) return { kind: "invalid-bundle" };
    const canonicalJson = drafts.find(draftId);
    // An unknown draft gets the same answer as an argument that is not text, and nothing is sent
    // in either case.
    if (canonicalJson === null) return { kind: "invalid-bundle" };
    const outcome = await attachCommunityDiagnostics(submissionUid, canonicalJson);
    // After a failure the draft stays, so that another try sends what the person has already agreed to.
    if (outcome.kind === "ok") drafts.discard(draftId);
    return outcome;
  });

  registry.handle(calls.communityScore, fetchMyScore);
  registry.handle(calls.communityBadges, fetchMyBadges);
  registry.handle(calls.communityChallenges, fetchMyChallenges);
  registry.handle(calls.communityProgress, fetchMyProgress);
  // rowsOrNone(anyText) makes a reader, which is then applied to the value. Repeated badges pass
  // through it: ["one", "one"] is refused later, as "duplicate-badge".
  registry.handle(calls.communitySetBadgeShowcase, (badgeUids) =>
    setMyBadgeShowcase(rowsOrNone(anyText)(badgeUids)),
  );

  registry.handle(calls.communitySupportThreads, fetchSupportThreads);
  registry.handle(calls.communitySupportThread, (ref) => fetchSupportThread(textOrEmpty(ref)));
  registry.handle(calls.communitySupportOpen, (subject, body) =>
    openSupportThread(textOrEmpty(subject), textOrEmpty(body)),
  );
  // The action goes on unread, so actOnSupportThread must judge it; "delete" comes back as
  // "not-found". The body may be left out by the page.
  registry.handle(calls.communitySupportAct, (ref, action, body) =>
    actOnSupportThread(textOrEmpty(ref), action, textOrEmpty(body)),
  );

  // Both functions are handed over without their object, so they must not rely on "this".
  registry.handle(calls.simulationRunFinished, achievements.simulationRunFinished);
  registry.handle(calls.importReviewApplied, achievements.importReviewApplied);
}
