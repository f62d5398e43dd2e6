import { activeWorldRoot } from "../../world/world-lease.ts";
import { loadManifest } from "../../world/world-manifest.ts";

/** Null for a folder whose manifest is missing, damaged, too new or unreadable: none of those names a world. */
export async function worldUidFor(root: string): Promise<string | null> {
  const load = await loadManifest(root);
  return load.state === "valid" ? load.manifest.world_uid : null;
}

/** Null also when no world is open. */
export async function openWorldUid(): Promise<string | null> {
  const root = activeWorldRoot();
  return root && worldUidFor(root).catch(() => null);
}
