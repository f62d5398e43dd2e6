/** Prepares a world for its revision history, for tests, kill scenarios and benchmarks alike. */
import { activateWorldLineage } from "../core/history/activation/turn-on-history.ts";
import { runEntryIdentityMigration } from "../core/identity/identity-migration.ts";
import { preflightEntryIdentityMigration } from "../core/identity/identity-preflight.ts";
import { listCalendars } from "../core/schemas/calendars.ts";
import { buildSchemaFolderMaps } from "../core/schemas/schema-folder-maps.ts";
import { createManifest } from "../core/world/world-manifest.ts";

/** For a world that this computer knows at no other place, and that is nobody else's. */
export const OWN_WORLD = {
  locations: { getWorldLocation: () => Promise.resolve(undefined) },
  copyRefusal: () => Promise.resolve(null),
};

/** Gives the world, and all that is in it, an identity. */
export async function giveIdentitiesIn(root: string): Promise<void> {
  const { locations } = OWN_WORLD;
  const { folderToType } = await buildSchemaFolderMaps(root);
  await listCalendars(root);
  await createManifest(root);
  const { planFingerprint } = await preflightEntryIdentityMigration(root, folderToType, locations);
  const migration = await runEntryIdentityMigration(root, folderToType, planFingerprint, { locations });
  if (!migration.ok) throw new Error(migration.message);
}

/** For a world whose objects have their identities. Answers its uid. */
export async function activateIn(root: string): Promise<string> {
  const result = await activateWorldLineage(root, OWN_WORLD);
  if (result.status === "refused") throw new Error(result.detail);
  return result.worldUid;
}
