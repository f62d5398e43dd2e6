/**
 * The page's road to the live table. Arguments are passed on as they came: the wire builds each body from the fields
 * it names, the service judges their content, and the guard turns whatever a malformed one throws into an answer.
 */
import { campaignTableMembers as members } from "../../common/bridge/campaign-table.ts";
import type { RequestMember } from "../../common/bridge/kinds.ts";
import type { LiveTable } from "../campaign/hosted/live-table.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerCampaignTableChannels(registry: BridgeRegistry, table: LiveTable): void {
  const { client } = table.registry;

  function handle<Args extends readonly unknown[], Answer>(
    member: RequestMember<Args, Args, Answer>,
    operation: NoInfer<(...args: Args) => Promise<Answer> | Answer>,
  ): void {
    registry.handle<RequestMember<never, readonly unknown[], unknown>>(member, async (...args) => {
      await table.refresh();
      return operation(...(args as unknown as Args));
    });
  }

  // Read whenever a screen draws, so it waits for nothing.
  registry.handle(members.campaignSessionLiveState, table.liveState);

  handle(members.campaignSessionOpen, (campaignUid) => table.open(campaignUid));
  handle(members.campaignSessionStart, table.start);
  handle(members.campaignSessionEnd, () => table.end());
  handle(members.campaignSessionParticipantState, () => table.participantState());
  handle(members.campaignSessionAdmit, table.admit);
  handle(members.campaignSessionRemove, (accountUid) => table.remove(accountUid));
  handle(members.campaignSessionExtend, () => table.extend());
  handle(members.campaignSessionPing, table.pings.send);
  handle(members.campaignSessionPingReady, () => table.pings.state().joined);

  handle(members.campaignSessionDismissKeepOpen, client.dismissKeepOpen);
  handle(members.campaignSessionUploadShare, client.uploadShare);
  handle(members.campaignSessionAdvance, client.advanceGeneration);
  handle(members.campaignSessionCurrentGeneration, client.currentGeneration);
  handle(members.campaignSessionUploadMedia, client.uploadMedia);
  handle(members.campaignSessionFetchMedia, client.fetchMedia);
  handle(members.campaignSessionSetPlayback, client.setPlayback);
  handle(members.campaignSessionStopPlayback, client.stopPlayback);
  handle(members.campaignSessionPostContribution, client.postContribution);
  handle(members.campaignSessionPullContributions, client.pullContributions);
  handle(members.campaignSessionDeclareToken, client.declareToken);
  handle(members.campaignSessionSetMovement, client.setMovement);
  handle(members.campaignSessionMoveToken, client.moveToken);
  handle(members.campaignSessionDeclareRuntimeBoard, client.declareRuntimeBoard);
  handle(members.campaignSessionListTiles, client.listTiles);
  handle(members.campaignSessionSyncTiles, client.syncTiles);
  handle(members.campaignSessionSnapshot, client.snapshot);
  handle(members.campaignSessionPostControls, client.postControls);
  handle(members.campaignSessionReadControls, client.readControls);
  handle(members.campaignSessionInvokeControl, client.invokeControl);
  handle(members.campaignSessionPullControlIntents, client.pullControlIntents);
}
