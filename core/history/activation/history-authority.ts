import { resolve } from "node:path";

import { collaborationRecordsIn } from "../../world/removal/collaboration-records.ts";
import { loadManifest } from "../../world/world-manifest.ts";

export const COLLABORATOR_MAY_NOT_ACTIVATE =
  "This is a collaborator’s copy of a Vodeziz’ Eviz world. Only the world’s owner turns on world history, from Start Vodeziz’ Eviz on their own copy. Nothing was changed.";

/** The refusal for a folder that this computer has opened as somebody else's world; null for any other. */
export async function collaboratorCopyRefusal(root: string, dataFolder: string): Promise<string | null> {
  const load = await loadManifest(root);
  // A world without identity is refused later, with the real reason.
  if (load.state !== "valid") return null;
  const isCopy = (await collaborationRecordsIn(dataFolder).scopeReceipts()).some(
    ({ worldUid, role, worldRoot }) =>
      worldUid === load.manifest.world_uid && role !== "owner" && resolve(worldRoot) === resolve(root),
  );
  return isCopy ? COLLABORATOR_MAY_NOT_ACTIVATE : null;
}
