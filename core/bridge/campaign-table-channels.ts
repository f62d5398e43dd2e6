/**
 * The page's road to the live table. Arguments are passed on as they came: the wire builds each body from the fields
 * it names, the service judges their content, and the guard turns whatever a malformed one throws into an answer.
 */
import { campaignTableCalls as calls } from "../../common/bridge/campaign-table.ts";
import type { RequestCall } from "../../common/bridge/kinds.ts";
import type { CampaignCall, WireAnswer } from "../../common/campaign/hosted/table-calls.ts";
import { isHandle } from "../../common/campaign/hosted/wire-values.ts";
import { textOrEmpty } from "../../common/unknown-values.ts";
import type { CampaignWire } from "../campaign/hosted/campaign-wire.ts";
import type { LiveTable } from "../campaign/hosted/live-table.ts";
import type { SentStage } from "../campaign/hosted/sent-stage.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Nearly every call goes through `handle`, which refreshes the table before the operation runs.
 * Calls that a guest may make as well then choose between the hosted client and the wire. The
 * visit is remembered in this closure, so all channels of one registration share it, and it does
 * not outlast them.
 */
export function registerCampaignTableChannels(
  registry: BridgeRegistry,
  table: LiveTable,
  wire: CampaignWire,
): void {
  const { client } = table.registry;
  // Changed by the visit call alone. Opening a hosted campaign leaves it as it is, so the visit
  // resumes once the hosted table is no longer live.
  let visited: string | null = null;

  /** A table that is hosted here comes first, unless it is out of sight with its world: nobody calls it then. */
  const visitedTable = () => (table.liveState().live ? null : visited);
  // Joins a hosted call and its guest twin into one operation. Both take the page's arguments, but
  // the guest's gets the session in front: `moveToken(a)` runs as `client.moveToken(a)` or
  // `wire.moveToken(sessionUid, a)`. `NoInfer` lets the hosted side fix the types, so a twin that
  // does not fit is a type error.
  const hostedOrVisited =
    <Args extends unknown[], Value>(
      hosted: (...args: Args) => Promise<CampaignCall<Value>>,
      asGuest: NoInfer<(sessionUid: string, ...args: Args) => Promise<WireAnswer<Value>>>,
    ) =>
    (...args: Args) => {
      // Asked at each call, not at registration, because the page can visit, leave or open a table
      // in between.
      const sessionUid = visitedTable();
      return sessionUid === null ? hosted(...args) : asGuest(sessionUid, ...args);
    };

  function handle<Args extends readonly unknown[], Answer>(
    member: RequestCall<Args, Args, Answer>,
    operation: NoInfer<(...args: Args) => Promise<Answer> | Answer>,
  ): void {
    // Registered with unknown arguments, since nothing has checked what the page sent. The cast
    // below satisfies the compiler and tests nothing at run time.
    registry.handle<RequestCall<never, readonly unknown[], unknown>>(member, async (...args) => {
      // The choice of table reads `liveState()`, so the refresh has to be over first. Otherwise a
      // call right after a change of world could still go to the table of the old one.
      await table.refresh();
      return operation(...(args as unknown as Args));
    });
  }

  // Read whenever a screen draws, so it waits for nothing.
  registry.handle(calls.campaignSessionLiveState, table.liveState);

  handle(calls.campaignSessionOpen, (campaignUid) => table.open(campaignUid));
  handle(calls.campaignSessionVisit, (sessionUid) => {
    // Null and anything else that is not a handle both end the visit.
    visited = isHandle(sessionUid) ? sessionUid : null;
    // Going from one table straight to another does not leave here. The next good guest state
    // makes the pings follow the new one.
    if (visited === null) table.pingsAsGuest.leave();
  });
  handle(calls.campaignSessionStart, table.start);
  handle(calls.campaignSessionEnd, () => table.end());
  handle(
    calls.campaignSessionParticipantState,
    hostedOrVisited(
      () => table.participantState(),
      async (sessionUid) => {
        // The visit can change during this wait. The comparison below keeps a late answer about
        // table A from pulling the pings back to A when the page is at B by then.
        const answer = await wire.guestState(sessionUid);
        if (answer.outcome === "ok" && sessionUid === visited)
          void table.pingsAsGuest.follow(sessionUid, answer.value);
        // Returned without waiting for the pings to follow, so a slow join does not hold up the
        // seat.
        return answer;
      },
    ),
  );
  handle(calls.campaignSessionAdmit, table.admit);
  handle(calls.campaignSessionRemove, (accountUid) => table.remove(accountUid));
  handle(calls.campaignSessionExtend, () => table.extend());
  // Chosen by hand, because the guest's pings already know their session from `follow` and take
  // only the square.
  handle(calls.campaignSessionPing, (col, row) =>
    (visitedTable() === null ? table.pings : table.pingsAsGuest).send(col, row),
  );
  handle(calls.campaignSessionPingReady, () =>
    visitedTable() === null ? table.pings.state().joined : table.pingsAsGuest.ready(),
  );

  handle(calls.campaignSessionAskKeepOpen, hostedOrVisited(client.askKeepOpen, wire.askKeepOpen));
  // The calls that name `client` alone have no guest twin. They go to the hosted client even while
  // a visit is on.
  handle(calls.campaignSessionDismissKeepOpen, client.dismissKeepOpen);
  handle(calls.campaignSessionUploadShare, client.uploadShare);
  handle(calls.campaignSessionAdvance, client.advanceGeneration);
  handle(
    calls.campaignSessionCurrentGeneration,
    hostedOrVisited(client.currentGeneration, wire.currentGeneration),
  );
  handle(calls.campaignSessionUploadMedia, client.uploadMedia);
  handle(calls.campaignSessionFetchMedia, hostedOrVisited(client.fetchMedia, wire.fetchMedia));
  handle(calls.campaignSessionSetPlayback, client.setPlayback);
  handle(calls.campaignSessionStopPlayback, client.stopPlayback);
  handle(
    calls.campaignSessionPostContribution,
    hostedOrVisited(client.postContribution, wire.postContribution),
  );
  handle(calls.campaignSessionPullContributions, client.pullContributions);
  handle(calls.campaignSessionDeclareToken, client.declareToken);
  handle(calls.campaignSessionSetMovement, client.setMovement);
  handle(calls.campaignSessionMoveToken, hostedOrVisited(client.moveToken, wire.moveToken));
  handle(calls.campaignSessionDeclareRuntimeBoard, client.declareRuntimeBoard);
  handle(calls.campaignSessionListTiles, hostedOrVisited(client.listTiles, wire.listTiles));
  handle(calls.campaignSessionSyncTiles, client.syncTiles);
  handle(calls.campaignSessionSnapshot, hostedOrVisited(client.snapshot, wire.snapshot));
  handle(calls.campaignSessionPostControls, client.postControls);
  handle(calls.campaignSessionReadControls, hostedOrVisited(client.readControls, wire.readControls));
  handle(calls.campaignSessionInvokeControl, hostedOrVisited(client.invokeControl, wire.invokeControl));
  handle(calls.campaignSessionPullControlIntents, client.pullControlIntents);
}

/**
 * Needs neither the table nor a refresh, so what was sent can be kept and read whatever table is
 * live or visited.
 */
export function registerSentStageChannels(registry: BridgeRegistry, stage: SentStage): void {
  registry.handle(calls.campaignSessionKeepSent, (sent) => stage.keep(textOrEmpty(sent)));
  registry.handle(calls.campaignSessionSent, stage.read);
}
