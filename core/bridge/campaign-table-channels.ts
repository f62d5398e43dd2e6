/**
 * The page's road to the live table. Arguments are passed on as they came: the wire builds each body from the fields
 * it names, the service judges their content, and the guard turns whatever a malformed one throws into an answer.
 */
import { campaignTableCalls as members } from "../../common/bridge/campaign-table.ts";
import type { RequestCall } from "../../common/bridge/kinds.ts";
import type { CampaignCall, WireAnswer } from "../../common/campaign/hosted/table-calls.ts";
import { isHandle } from "../../common/campaign/hosted/wire-values.ts";
import type { CampaignWire } from "../campaign/hosted/campaign-wire.ts";
import type { LiveTable } from "../campaign/hosted/live-table.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerCampaignTableChannels(
  registry: BridgeRegistry,
  table: LiveTable,
  wire: CampaignWire,
): void {
  const { client } = table.registry;
  let visited: string | null = null;

  /** A table that is hosted here comes first, unless it is out of sight with its world: nobody calls it then. */
  const hostedOrVisited =
    <Args extends unknown[], Value>(
      hosted: (...args: Args) => Promise<CampaignCall<Value>>,
      asGuest: NoInfer<(sessionUid: string, ...args: Args) => Promise<WireAnswer<Value>>>,
    ) =>
    (...args: Args) =>
      visited === null || table.liveState().live ? hosted(...args) : asGuest(visited, ...args);

  function handle<Args extends readonly unknown[], Answer>(
    member: RequestCall<Args, Args, Answer>,
    operation: NoInfer<(...args: Args) => Promise<Answer> | Answer>,
  ): void {
    registry.handle<RequestCall<never, readonly unknown[], unknown>>(member, async (...args) => {
      await table.refresh();
      return operation(...(args as unknown as Args));
    });
  }

  // Read whenever a screen draws, so it waits for nothing.
  registry.handle(members.campaignSessionLiveState, table.liveState);

  handle(members.campaignSessionOpen, (campaignUid) => table.open(campaignUid));
  handle(members.campaignSessionVisit, (sessionUid) => {
    visited = isHandle(sessionUid) ? sessionUid : null;
  });
  handle(members.campaignSessionStart, table.start);
  handle(members.campaignSessionEnd, () => table.end());
  handle(
    members.campaignSessionParticipantState,
    hostedOrVisited(() => table.participantState(), wire.participantState),
  );
  handle(members.campaignSessionAdmit, table.admit);
  handle(members.campaignSessionRemove, (accountUid) => table.remove(accountUid));
  handle(members.campaignSessionExtend, () => table.extend());
  handle(members.campaignSessionPing, table.pings.send);
  handle(members.campaignSessionPingReady, () => table.pings.state().joined);

  handle(members.campaignSessionDismissKeepOpen, client.dismissKeepOpen);
  handle(members.campaignSessionUploadShare, client.uploadShare);
  handle(members.campaignSessionAdvance, client.advanceGeneration);
  handle(
    members.campaignSessionCurrentGeneration,
    hostedOrVisited(client.currentGeneration, wire.currentGeneration),
  );
  handle(members.campaignSessionUploadMedia, client.uploadMedia);
  handle(members.campaignSessionFetchMedia, hostedOrVisited(client.fetchMedia, wire.fetchMedia));
  handle(members.campaignSessionSetPlayback, client.setPlayback);
  handle(members.campaignSessionStopPlayback, client.stopPlayback);
  handle(
    members.campaignSessionPostContribution,
    hostedOrVisited(client.postContribution, wire.postContribution),
  );
  handle(members.campaignSessionPullContributions, client.pullContributions);
  handle(members.campaignSessionDeclareToken, client.declareToken);
  handle(members.campaignSessionSetMovement, client.setMovement);
  handle(members.campaignSessionMoveToken, hostedOrVisited(client.moveToken, wire.moveToken));
  handle(members.campaignSessionDeclareRuntimeBoard, client.declareRuntimeBoard);
  handle(members.campaignSessionListTiles, hostedOrVisited(client.listTiles, wire.listTiles));
  handle(members.campaignSessionSyncTiles, client.syncTiles);
  handle(members.campaignSessionSnapshot, hostedOrVisited(client.snapshot, wire.snapshot));
  handle(members.campaignSessionPostControls, client.postControls);
  handle(members.campaignSessionReadControls, hostedOrVisited(client.readControls, wire.readControls));
  handle(members.campaignSessionInvokeControl, hostedOrVisited(client.invokeControl, wire.invokeControl));
  handle(members.campaignSessionPullControlIntents, client.pullControlIntents);
}
