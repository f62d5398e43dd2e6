import { campaignMembers as members } from "../../common/bridge/campaigns.ts";
import { appendLedger, listLedger } from "../campaign/proving-ground/ledger-file.ts";
import { type LiveClientConfig, provingGroundLiveHandlers } from "../campaign/proving-ground/live-client.ts";
import { listSessions, readSession, writeSession } from "../campaign/proving-ground/session-files.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireDoverodizRoot } from "./world-helpers.ts";

export function registerProvingGroundIpc(registry: BridgeRegistry): void {
  registry.handle(members.provingGroundLedgerList, () => listLedger(requireDoverodizRoot()));
  registry.handle(members.provingGroundLedgerAppend, (call) => appendLedger(requireDoverodizRoot(), call));
  registry.handle(members.provingGroundSessionList, () => listSessions(requireDoverodizRoot()));
  registry.handle(members.provingGroundSessionRead, (id) => readSession(requireDoverodizRoot(), id));
  registry.handle(members.provingGroundSessionWrite, (session) =>
    writeSession(requireDoverodizRoot(), session),
  );
}

export function registerProvingGroundLiveIpc(registry: BridgeRegistry, config: LiveClientConfig): void {
  const live = provingGroundLiveHandlers(config);
  registry.handle(members.provingGroundLiveOpen, live.open);
  registry.handle(members.provingGroundLiveJoin, live.join);
  registry.handle(members.provingGroundLivePublish, live.publish);
  registry.handle(members.provingGroundLiveRead, live.read);
  registry.handle(members.provingGroundLiveAct, live.act);
  registry.handle(members.provingGroundLivePull, live.pull);
  registry.handle(members.provingGroundLiveLeave, live.leave);
}
