/*
 * Lists and saves world builder sessions in whichever world is open when the call arrives.
 */
import { viewCalls } from "../../common/bridge/views.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { listWorldBuilderSessions, saveWorldBuilderSession } from "../world-builder/session-files.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

export function registerWorldBuilderChannels(registry: BridgeRegistry): void {
  registry.handle(viewCalls.worldBuilderListSessions, () => listWorldBuilderSessions(requireWorldRoot()));
  registry.handle(viewCalls.worldBuilderSaveSession, (request) => {
    // Taken once, before the transaction may wait, so the lock and the write concern one world
    // even if another is opened meanwhile.
    const root = requireWorldRoot();
    return withWorldTransaction(root, () => saveWorldBuilderSession(root, request));
  });
}
