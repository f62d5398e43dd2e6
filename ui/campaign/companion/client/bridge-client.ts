/** The table as the desktop window reaches it: the page has no network, so the core makes the calls. */
import { bridge } from "../../../bridge/devadidov.ts";
import { standingOf } from "./browser-client.ts";
import { OUT_OF_REACH } from "./companion-request.ts";
import type { TableClient, TableOutcome } from "./table-client.ts";

const asked = <Value>(call: Promise<TableOutcome<Value>>) => call.catch(() => OUT_OF_REACH);

export function bridgeTableClient(sessionUid: string): TableClient {
  const core = bridge();
  return {
    // Every reading begins here, so the core's calls are for this table whatever was visited before.
    async standing() {
      const visit = core.campaignSessionVisit(sessionUid);
      return standingOf(await asked(visit.then(() => core.campaignSessionParticipantState())));
    },
    campaignSessionCurrentGeneration: () => asked(core.campaignSessionCurrentGeneration()),
    campaignSessionSnapshot: () => asked(core.campaignSessionSnapshot()),
    campaignSessionListTiles: () => asked(core.campaignSessionListTiles()),
    campaignSessionFetchMedia: (uid) => asked(core.campaignSessionFetchMedia(uid)),
    campaignSessionMoveToken: (move) => asked(core.campaignSessionMoveToken(move)),
    campaignSessionPostContribution: (note) => asked(core.campaignSessionPostContribution(note)),
    campaignSessionReadControls: () => asked(core.campaignSessionReadControls()),
    campaignSessionInvokeControl: (press) => asked(core.campaignSessionInvokeControl(press)),
    askKeepOpen: () => asked(core.campaignSessionAskKeepOpen()),
    // The core joins the channel itself, with each reading of the table.
    joinPings(_seat, { onPing, onReadiness }) {
      const stops = [core.onCampaignSessionPing(onPing), core.onCampaignSessionPingReadiness(onReadiness)];
      void core.campaignSessionPingReady().then((isReady) => stops.length > 0 && onReadiness(isReady));
      return {
        send: (col, row) => core.campaignSessionPing(col, row),
        close: () => stops.splice(0).forEach((stop) => stop()),
      };
    },
  };
}
