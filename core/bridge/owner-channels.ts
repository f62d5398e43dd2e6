/** The console's two questions. Any account may ask them: the owner service decides. */
import { authoringCalls } from "../../common/bridge/authoring.ts";
import type { OwnerGate } from "../owner/owner-gate.ts";
import { performOwnerOperation } from "../owner/owner-service.ts";
import type { PackFiles } from "../owner/pack-files.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerOwnerChannels(registry: BridgeRegistry, gate: OwnerGate, packFiles: PackFiles): void {
  registry.handle(authoringCalls.ownerGateCheck, gate.ownerGateDecision);

  registry.handle(authoringCalls.ownerOperation, async (request) => {
    const result = await performOwnerOperation(request, { packFiles });
    gate.noteOwnerResult(result);
    // Its support reference is what somebody will ask for later.
    if (!result.ok && result.code === "publish-unconfirmed")
      console.warn(`[halvek] publish-pack: ${result.message}`);
    return result;
  });
}
