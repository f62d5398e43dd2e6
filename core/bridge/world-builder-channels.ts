import { viewMembers } from "../../common/bridge/views.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { listWorldBuilderSessions, saveWorldBuilderSession } from "../world-builder/session-files.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireDoverodizRoot } from "./world-helpers.ts";

export function registerWorldBuilderChannels(registry: BridgeRegistry): void {
  registry.handle(viewMembers.worldBuilderListSessions, () =>
    listWorldBuilderSessions(requireDoverodizRoot()),
  );
  registry.handle(viewMembers.worldBuilderSaveSession, (request) => {
    const root = requireDoverodizRoot();
    return withWorldTransaction(root, () => saveWorldBuilderSession(root, request));
  });
}
