/*
 * Starts collaboration around a single session authority, shared by the outbox sources, the
 * channels, the recovery and the outbox drain. The channels are registered at once, while the
 * background work waits for the step just before the window. Other features reach the same
 * authority through a getter, which throws until this start has run.
 */
import { registerChangeReviewChannels } from "../bridge/change-review-channels.ts";
import { registerMembershipChannels } from "../bridge/membership-channels.ts";
import { registerProposalChannels } from "../bridge/proposal-channels.ts";
import { drainOutboxOnLaunch, startCollaborationRecovery } from "../collab/background-recovery.ts";
import { localRecordsIn } from "../collab/outbox/local-records.ts";
import { outboxSources } from "../collab/outbox/outbox-sources.ts";
import { createSessionAuthority } from "../collab/session/authority-startup.ts";
import { attachConnectivityBridge } from "../collab/session/connectivity-watch.ts";
import type { LiveSessionAuthority } from "../collab/session/session-authority.ts";
import { createSmallPictures } from "../entries/assets/small-pictures.ts";
import { provideCollaborationRecords } from "../world/removal/collaboration-records.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

let started: LiveSessionAuthority | undefined;

/** For the features that ask which role this account holds in the open world. */
export function startedCollaboration(): LiveSessionAuthority {
  if (!started) throw new Error("collaboration has not been started");
  return started;
}

export function startCollab({ desktop, registry, invitationLinks, deviceBin }: FeatureServices): FeatureLife {
  const { dataFolder } = desktop.application;
  // Stored before anything is registered, so the getter already answers during the rest of this
  // start.
  const session = (started = createSessionAuthority());
  const sources = outboxSources(session, dataFolder);
  provideCollaborationRecords(localRecordsIn);
  registerProposalChannels(registry, desktop.dialogs, session, sources);
  const copies = { dataFolder, deviceBin };
  registerChangeReviewChannels(registry, session, copies, createSmallPictures(desktop.windows));
  registerMembershipChannels(registry, session, invitationLinks, dataFolder);
  return {
    // The core does not await this step, so the window is not held up by work that goes on
    // asynchronously. An exception thrown directly from it, however, ends the whole start before a
    // window opens.
    beforeWindow() {
      // The remembered world is open by now, so the first membership that is asked for is of that one.
      startCollaborationRecovery(session, sources);
      attachConnectivityBridge(desktop.messages);
      drainOutboxOnLaunch(session, sources);
    },
  };
}
