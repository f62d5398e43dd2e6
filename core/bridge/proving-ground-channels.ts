import { campaignCalls as members } from "../../common/bridge/campaigns.ts";
import { appendLedger, listLedger } from "../campaign/proving-ground/ledger-file.ts";
import { type LiveClientConfig, provingGroundLiveHandlers } from "../campaign/proving-ground/live-client.ts";
import { listSessions, readSession, writeSession } from "../campaign/proving-ground/session-files.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

export function registerProvingGroundIpc(registry: BridgeRegistry): void {
  registry.handle(members.provingGroundLedgerList, () => listLedger(requireWorldRoot()));
  registry.handle(members.provingGroundLedgerAppend, (call) => appendLedger(requireWorldRoot(), call));
  registry.handle(members.provingGroundSessionList, () => listSessions(requireWorldRoot()));
  registry.handle(members.provingGroundSessionRead, (id) => readSession(requireWorldRoot(), id));
  registry.handle(members.provingGroundSessionWrite, (session) => writeSession(requireWorldRoot(), session));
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
