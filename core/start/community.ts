/*
 * Starts the community channels and the achievements behind them. Triggers hand their candidates
 * to a delivery, which is given an outbox in the data folder, a reader of the session snapshot and
 * a way to post. A flush is begun once the window has been asked for.
 */
import { communityCalls } from "../../common/bridge/community.ts";
import { getCurrentAuthenticatedSessionSnapshot } from "../account/access-token.ts";
import { afterAuthTransition } from "../account/channel-follow-ups.ts";
import { registerCommunityChannels } from "../bridge/community-channels.ts";
import { createAchievementDelivery } from "../community/achievement-delivery.ts";
import { createAchievementOutbox } from "../community/achievement-outbox.ts";
import { createAchievementTriggers } from "../community/achievement-triggers.ts";
import { createDiagnosticsDrafts } from "../community/diagnostics-drafts.ts";
import { postProductEvent } from "../community/product-events.ts";
import { pushToAll } from "../shell/push.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startCommunity({ registry, desktop, log }: FeatureServices): FeatureLife {
  const delivery = createAchievementDelivery({
    outbox: createAchievementOutbox(desktop.application.dataFolder),
    readSnapshot: getCurrentAuthenticatedSessionSnapshot,
    post: postProductEvent,
    // The message carries no state, only the news that it changed.
    onAchievementStateChanged: () =>
      pushToAll(desktop.messages, communityCalls.onCommunityAchievementChanged, undefined),
  });
  const achievements = createAchievementTriggers(delivery.recordAchievementCandidate);
  registerCommunityChannels(registry, {
    log,
    drafts: createDiagnosticsDrafts(desktop.application),
    achievements,
  });
  // Until the core takes these triggers over, its own lead to a function that does nothing.
  // Account changes are followed from here on, not only at quit.
  return {
    provides: { achievements },
    afterWindow: () => void delivery.flushAchievements(),
    atQuit: afterAuthTransition(delivery.onAuthTransition),
  };
}
