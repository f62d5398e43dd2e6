/*
 * Builds a single owner gate on the current access token, and shares it between the owner channels
 * and the decision provided to the floors below.
 */
import { getCurrentAccessToken } from "../account/access-token.ts";
import { afterSignOut } from "../account/channel-follow-ups.ts";
import { registerOwnerChannels } from "../bridge/owner-channels.ts";
import { createOwnerGate } from "../owner/owner-gate.ts";
import { packFilesOf } from "../owner/pack-files.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startOwner({ registry, desktop }: FeatureServices): FeatureLife {
  const gate = createOwnerGate(getCurrentAccessToken);
  registerOwnerChannels(registry, gate, packFilesOf(desktop.application.dataFolder));
  // `afterSignOut` is called right here, which hooks the clearing of the gate to a sign-out; what
  // it returns becomes the quit step.
  return { provides: { decideOwner: gate.ownerGateDecision }, atQuit: afterSignOut(gate.clearOwnerGate) };
}
