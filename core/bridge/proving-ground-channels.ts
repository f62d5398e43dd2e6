/*
 * Connects the ledger, session and live requests of the proving ground to the functions that
 * answer them. The ledger and session handlers look up the open world's root again at each call,
 * so they follow a change of world without being registered anew. The live handlers are given no
 * world root here: they come ready made from the config, and are attached as they are.
 */
import { campaignCalls as calls } from "../../common/bridge/campaigns.ts";
import { appendLedger, listLedger } from "../campaign/proving-ground/ledger-file.ts";
import { type LiveClientConfig, provingGroundLiveHandlers } from "../campaign/proving-ground/live-client.ts";
import { listSessions, readSession, writeSession } from "../campaign/proving-ground/session-files.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

export function registerProvingGroundIpc(registry: BridgeRegistry): void {
  registry.handle(calls.provingGroundLedgerList, () => listLedger(requireWorldRoot()));
  registry.handle(calls.provingGroundLedgerAppend, (call) => appendLedger(requireWorldRoot(), call));
  registry.handle(calls.provingGroundSessionList, () => listSessions(requireWorldRoot()));
  registry.handle(calls.provingGroundSessionRead, (id) => readSession(requireWorldRoot(), id));
  registry.handle(calls.provingGroundSessionWrite, (session) => writeSession(requireWorldRoot(), session));
}

export function registerProvingGroundLiveIpc(registry: BridgeRegistry, config: LiveClientConfig): void {
  // Made once, so that the handlers below share one config. They are handed over as bare
  // functions, and the registry calls them without their object, so none may depend on `this`.
  const live = provingGroundLiveHandlers(config);
  registry.handle(calls.provingGroundLiveOpen, live.open);
  registry.handle(calls.provingGroundLiveJoin, live.join);
  registry.handle(calls.provingGroundLivePublish, live.publish);
  registry.handle(calls.provingGroundLiveRead, live.read);
  registry.handle(calls.provingGroundLiveAct, live.act);
  registry.handle(calls.provingGroundLivePull, live.pull);
  registry.handle(calls.provingGroundLiveLeave, live.leave);
}
