/** What the page asks of the community service. No channel takes an address, an account or a token, and none grants anything. */
import { communityCalls as members } from "../../common/bridge/community.ts";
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

export interface CommunityChannelServices {
  log: Pick<AppLog, "recent">;
  drafts: DiagnosticsDrafts;
  achievements: AchievementTriggers;
}

export function registerCommunityChannels(
  registry: BridgeRegistry,
  { log, drafts, achievements }: CommunityChannelServices,
): void {
  registry.handle(members.communityAnnouncements, fetchAnnouncements);
  registry.handle(members.communityPolls, fetchCommunityPolls);
  registry.handle(members.communityCastVote, (poll, option) =>
    castCommunityVote(textOrEmpty(poll), textOrEmpty(option)),
  );

  registry.handle(members.communityKnownIssues, fetchKnownIssues);
  registry.handle(members.communitySetAffected, (issue, affected) =>
    setKnownIssueAffected(textOrEmpty(issue), affected),
  );
  registry.handle(members.communityMyFeedback, fetchMyFeedback);
  registry.handle(members.communitySubmitFeedback, (category, summary, detail, area) =>
    submitCommunityFeedback({
      category: textOrEmpty(category),
      summary: textOrEmpty(summary),
      detail: textOrEmpty(detail),
      area: textOrEmpty(area),
    }),
  );

  registry.handle(members.communityPrepareDiagnostics, async () =>
    drafts.prepare(await log.recent().catch(() => [])),
  );
  registry.handle(members.communityDiscardDiagnostics, (draftId) => ({
    discarded: drafts.discard(textOrEmpty(draftId)),
  }));
  registry.handle(members.communityAttachDiagnostics, async (submissionUid, draftId) => {
    if (!isText(submissionUid) || !isText(draftId)) return { kind: "invalid-bundle" };
    const canonicalJson = drafts.find(draftId);
    if (canonicalJson === null) return { kind: "invalid-bundle" };
    const outcome = await attachCommunityDiagnostics(submissionUid, canonicalJson);
    // After a failure the draft stays, so that another try sends what the person has already agreed to.
    if (outcome.kind === "ok") drafts.discard(draftId);
    return outcome;
  });

  registry.handle(members.communityScore, fetchMyScore);
  registry.handle(members.communityBadges, fetchMyBadges);
  registry.handle(members.communityChallenges, fetchMyChallenges);
  registry.handle(members.communityProgress, fetchMyProgress);
  registry.handle(members.communitySetBadgeShowcase, (badgeUids) =>
    setMyBadgeShowcase(rowsOrNone(anyText)(badgeUids)),
  );

  registry.handle(members.communitySupportThreads, fetchSupportThreads);
  registry.handle(members.communitySupportThread, (ref) => fetchSupportThread(textOrEmpty(ref)));
  registry.handle(members.communitySupportOpen, (subject, body) =>
    openSupportThread(textOrEmpty(subject), textOrEmpty(body)),
  );
  registry.handle(members.communitySupportAct, (ref, action, body) =>
    actOnSupportThread(textOrEmpty(ref), action, textOrEmpty(body)),
  );

  registry.handle(members.simulationRunFinished, achievements.simulationRunFinished);
  registry.handle(members.importReviewApplied, achievements.importReviewApplied);
}
