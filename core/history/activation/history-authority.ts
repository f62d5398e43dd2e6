import { resolve } from "node:path";

import { collaborationRecordsIn } from "../../world/removal/collaboration-records.ts";
import { loadManifest } from "../../world/world-manifest.ts";

export const COLLABORATOR_MAY_NOT_ACTIVATE =
  "This is a collaborator’s copy of a Vodeziz’ Eviz world. Only the world’s owner turns on world history, from Start Vodeziz’ Eviz on their own copy. Nothing was changed.";

/** Who has opened this folder as somebody else's world on this computer; null for any other folder. */
export async function collaboratorWithCopy(root: string, dataFolder: string): Promise<string | null> {
  const load = await loadManifest(root);
  // A world without identity is refused later, with the real reason.
  if (load.state !== "valid") return null;
  const receipt = (await collaborationRecordsIn(dataFolder).scopeReceipts()).find(
    ({ worldUid, role, worldRoot }) =>
      worldUid === load.manifest.world_uid && role !== "owner" && resolve(worldRoot) === resolve(root),
  );
  return receipt?.accountId ?? null;
}
