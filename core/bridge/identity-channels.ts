/** What the page asks of the identities of a world's objects. */
import { worldCalls } from "../../common/bridge/world.ts";
import { runEntryIdentityMigration } from "../identity/identity-migration.ts";
import { buildObjectIdentityIndex } from "../world/occupancy/identity-occupancy.ts";
import { preflightEntryIdentityMigration } from "../identity/identity-preflight.ts";
import { readReidentifyRequest, reidentifyByUser } from "../identity/reidentify.ts";
import { nothingResolved, resolveIdentitiesOnLoad } from "../identity/resolve-on-load.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import { stopMigrations, watchedFrom } from "./migration-watching.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import type { WorldLocations } from "../world/world-locations.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Only the lookup of a world's location is needed, so a test can pass a single function. The
 * preflight and the migration both receive it.
 */
export interface IdentityChannelServices {
  locations: Pick<WorldLocations, "getWorldLocation">;
}

/**
 * Registers the calls for finding, settling and migrating identities. Those that write are guarded
 * in their own way: a new identity needs a well-formed request, and a migration needs the plan
 * approved from its preflight.
 */
export function registerIdentityChannels(
  registry: BridgeRegistry,
  { locations }: IdentityChannelServices,
): void {
  const calls = worldCalls;

  // The lookup of the open world is handed over as a function and not as a value, so the resolver
  // can compare it with the expected path at the time it chooses. An empty or missing path is
  // answered without any lookup.
  registry.handle(calls.identityResolveOnLoad, async (expectedPath) =>
    typeof expectedPath === "string" && expectedPath !== ""
      ? resolveIdentitiesOnLoad(expectedPath, requireWorldRoot, buildSchemaFolderMaps)
      : nothingResolved("wrong-world"),
  );

  registry.handle(calls.identityReidentify, async (described) => {
    // A malformed request is answered even while no world is open.
    const request = readReidentifyRequest(described);
    // All faults of the request share the status not-a-collision, and the detail says which one it
    // was.
    if ("error" in request) return { ok: false, status: "not-a-collision", detail: request.error };
    const root = requireWorldRoot();
    return reidentifyByUser(root, request, await buildSchemaFolderMaps(root));
  });

  registry.handle(calls.objectIdentityDuplicates, async () => {
    const root = requireWorldRoot();
    // The index is built from the files at each call, so duplicates settled a moment ago are not
    // reported from an older state.
    return buildObjectIdentityIndex(root, (await buildSchemaFolderMaps(root)).folderToType);
  });

  registry.handle(calls.entryIdentityPreflight, async () => {
    const root = requireWorldRoot();
    const { folderToType } = await buildSchemaFolderMaps(root);
    // Only plans. Its answer carries the fingerprint that entryIdentityMigrate wants back as
    // approvedPlan.
    return preflightEntryIdentityMigration(root, folderToType, locations);
  });

  // Registered directly and without asking for a world root, so a request to stop is not turned
  // away here for want of an open world.
  registry.handle(calls.worldMigrationStop, stopMigrations);
  registry.handleFrom(calls.entryIdentityMigrate, async ({ window }, approvedPlan) => {
    // Before anything is read: without the person's consent there is no way to a write.
    if (typeof approvedPlan !== "string" || approvedPlan === "") {
      throw new Error("entry-identity:migrate requires the approved plan from entry-identity:preflight");
    }
    // Ties the migration to the window that started it, and comes after the check of the plan, so
    // a request without approval sets up nothing.
    const watcher = watchedFrom(window);
    const root = requireWorldRoot();
    const { folderToType } = await buildSchemaFolderMaps(root);
    // The plan is passed on as it came. Here it was only checked to be a filled text; comparing it
    // with the present state of the world is left to the migration.
    return runEntryIdentityMigration(root, folderToType, approvedPlan, { locations, watcher });
  });
}
