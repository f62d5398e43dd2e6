import { registerChangeReviewChannels } from "../bridge/change-review-channels.ts";
import { registerMembershipChannels } from "../bridge/membership-channels.ts";
import { drainOutboxOnLaunch, startCollaborationRecovery } from "../collab/background-recovery.ts";
import { startSessionAuthorityAtBoot } from "../collab/session/authority-startup.ts";
import { attachConnectivityBridge } from "../collab/session/connectivity-watch.ts";
import { hostedMembershipReader } from "../collab/session/membership-reader.ts";
import { startCollabPropose } from "./collab-propose.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startCollab(core: FeatureServices): FeatureLife {
  startCollabPropose(core);
  registerChangeReviewChannels(core.registry);
  registerMembershipChannels(core.registry, core.invitationLinks);
  return {
    beforeWindow() {
      startCollaboration();
      attachConnectivityBridge(core.desktop.messages);
      drainOutboxOnLaunch();
    },
  };
}

/** The remembered world is open by now, so the first membership that is asked for is of that one. */
function startCollaboration(): void {
  void startSessionAuthorityAtBoot((workerBaseUrl) => hostedMembershipReader({ workerBaseUrl })).then(
    (boot) => {
      if (!("reason" in boot)) return;
      console.log(
        `[devadidov] collaboration session authority started FAIL-CLOSED (${boot.reason}): ${boot.detail}`,
      );
    },
  );
  startCollaborationRecovery();
}
