// Tells a moved world from a copied one, and carries out what the user then chooses: give a folder an
// identity, make it the one home of the identity it has, or make it a world of its own.
// When two live folders claim one identity nothing is written until the user has chosen.

import type {
  HostingRecordProblem,
  ManifestCreation,
  WorldAdoption,
  WorldIdentityChange,
  WorldIdentityRefusal,
  WorldIdentityResolution,
} from "../../common/world.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import {
  type ActivatedLineage,
  type IndeterminateLineage,
  readLineageActivation,
} from "../disk/lineage-fence.ts";
import { canReach } from "../base/file-presence.ts";
import {
  copyCampaigns,
  identitiesWithCampaigns,
  leaveOldIdentity,
  removeCopiedCampaigns,
  takeOverCampaigns,
} from "./copied-campaigns.ts";
import { loadHostingRecord } from "./hosting-record.ts";
import { normalizeWorldPath, type WorldLocations } from "./world-locations.ts";
import { createManifest, generateWorldUid, loadManifest, reidentifyManifest } from "./world-manifest.ts";

export async function resolveWorldIdentity(
  root: string,
  locations: WorldLocations,
): Promise<WorldIdentityResolution> {
  const path = normalizeWorldPath(root);
  const load = await loadManifest(root);
  if (load.state === "absent") return { state: "no-manifest", path };
  if (load.state !== "valid") return { state: "manifest-problem", path, load };

  const { manifest } = load;
  const known = await locations.getWorldLocation(manifest.world_uid);
  if (!known) {
    await locations.rememberWorldLocation(manifest.world_uid, path);
    return { state: "identified", path, manifest };
  }
  const knownPath = normalizeWorldPath(known.path);
  if (knownPath === path) return { state: "identified", path, manifest };
  // A place that cannot be looked at, such as a drive that is gone, counts as empty.
  if (await canReach(knownPath)) {
    return { state: "duplicate-location", path, otherPath: knownPath, manifest };
  }
  await locations.rememberWorldLocation(manifest.world_uid, path);
  return { state: "relocated", path, previousPath: knownPath, manifest };
}

export function adoptWorld(root: string, locations: WorldLocations): Promise<WorldAdoption> {
  return withWorldTransaction(root, async () => {
    const history = await historyRefusal(root);
    return history === null ? adoptWorldLocked(root, locations) : { ok: false, reason: history };
  });
}

async function adoptWorldLocked(root: string, locations: WorldLocations): Promise<WorldAdoption> {
  const created = await createManifest(root);
  if (!created.ok) {
    const reason =
      created.reason === "already-exists"
        ? "This world already has an identity, or its manifest could not be read."
        : `Could not write the world manifest: ${created.message}`;
    return { ok: false, reason };
  }
  await takeOverCampaigns(root, created.manifest.world_uid).catch(warnOfThingsLeft);
  try {
    return { ok: true, status: await resolveWorldIdentity(root, locations) };
  } catch (error) {
    // The identity is on disk, and the next resolution records where it lives.
    console.warn("[devadidov] could not record the location of a new world identity:", error);
    const status = {
      state: "identified",
      path: normalizeWorldPath(root),
      manifest: created.manifest,
    } as const;
    return { ok: true, status };
  }
}

/** What the Bin gave back while the identity file was away lies under an identity that the world had before. */
export async function takeOverReturnedCampaigns(root: string, worldUid: string): Promise<void> {
  try {
    if ((await identitiesWithCampaigns(root, worldUid)).length === 0) return;
    await withWorldTransaction(root, () => takeOverCampaigns(root, worldUid));
  } catch (error) {
    warnOfThingsLeft(error);
  }
}

export function createWorldManifestGuarded(root: string): Promise<ManifestCreation> {
  return withWorldTransaction(root, async () => {
    const history = await historyRefusal(root);
    return history === null ? createManifest(root) : { ok: false, reason: "write-failed", message: history };
  });
}

/** Changes the list of locations alone: neither folder is written, so neither lock nor history matters. */
export async function useThisLocation(root: string, locations: WorldLocations): Promise<WorldIdentityChange> {
  const load = await loadManifest(root);
  if (load.state !== "valid") {
    return refused("not-identified", "This world does not have a valid identity to keep.");
  }
  try {
    await locations.rememberWorldLocation(load.manifest.world_uid, root);
  } catch (error) {
    return refused("location-not-recorded", `Could not record this location: ${messageOf(error)}`);
  }
  return { ok: true, status: await resolveWorldIdentity(root, locations) };
}

export function cloneAsNewWorld(root: string, locations: WorldLocations): Promise<WorldIdentityChange> {
  return withWorldTransaction(root, async () => {
    const history = await historyRefusal(root);
    return history === null
      ? cloneAsNewWorldLocked(root, locations)
      : refused("world-keeps-history", history);
  });
}

/** Makes every test before its first write, so a refused clone changes no byte. */
async function cloneAsNewWorldLocked(root: string, locations: WorldLocations): Promise<WorldIdentityChange> {
  const notIdentified = refused(
    "not-identified",
    "Only a world with a valid identity can be made into a new one.",
  );
  const load = await loadManifest(root);
  if (load.state !== "valid") return notIdentified;

  // The people, invitations and proposals of a hosted room are all keyed by the identity it has now. Whether
  // this folder is the hosted one or a copy of it cannot be told from the disk, so both are refused.
  const hosting = await loadHostingRecord(root, load.manifest.world_uid);
  if (hosting.state === "hosted") {
    return refused(
      "world-is-hosted",
      "This world is being hosted as a Vodeziz’ Eviz, and making it a new world would change the identity the room is built on. The people in it, the invitations you have sent and the changes they have proposed all belong to the identity it has now. Stop hosting this world first. Nothing is deleted by stopping, and you can host it again afterwards.",
    );
  }
  if (hosting.state !== "absent") {
    return refused(
      "hosting-state-unreadable",
      `Tavro could not tell whether this world is being hosted, so it has not changed anything. The hosting record in _world/ ${describeHostingProblem(hosting)}. Stop hosting this world (or confirm it is not hosted) and try again.`,
    );
  }

  const from = load.manifest.world_uid;
  const to = generateWorldUid();
  try {
    await copyCampaigns(root, from, to);
  } catch (error) {
    await removeCopiedCampaigns(root, to);
    return refused("write-failed", `Could not take this world's campaigns along: ${messageOf(error)}`);
  }
  const renamed = await reidentifyManifest(root, to);
  if (!renamed.ok) {
    await removeCopiedCampaigns(root, to);
    return renamed.reason === "not-identified"
      ? notIdentified
      : refused("write-failed", `Could not write the new identity: ${renamed.message}`);
  }
  await leaveOldIdentity(root, from, to).catch(warnOfThingsLeft);
  try {
    await locations.rememberWorldLocation(renamed.manifest.world_uid, root);
  } catch (error) {
    return refused(
      "location-not-recorded",
      `New identity written, but this location could not be recorded: ${messageOf(error)}`,
    );
  }
  return { ok: true, status: await resolveWorldIdentity(root, locations) };
}

function warnOfThingsLeft(error: unknown): void {
  console.warn("[devadidov] not everything left the old identity of a world:", error);
}

export function describeHostingProblem(problem: HostingRecordProblem): string {
  switch (problem.state) {
    case "invalid":
      return `could not be read: ${problem.reason}`;
    case "unsupported-version":
      return `was written by a newer version of Tavro (format ${problem.found}, this build knows ${problem.supported})`;
    case "read-error":
      return `could not be opened: ${problem.reason}`;
    case "mismatched-world":
      return "describes a different world from the one in this folder";
  }
}

/** A history lies under the world's present identity: a new one would cut the folder off from it. */
export function worldKeepsHistoryReason(activation: ActivatedLineage | IndeterminateLineage): string {
  if (activation.state === "activated") {
    return "This world keeps a revision history, and that history belongs to the identity it already has. Tavro will not give this folder a new identity. Nothing was changed.";
  }
  return `Tavro could not confirm whether this world keeps a revision history (${activation.detail}), so it has not changed its identity. Nothing was changed.`;
}

async function historyRefusal(root: string): Promise<string | null> {
  const activation = await readLineageActivation(root);
  return activation.state === "not-activated" ? null : worldKeepsHistoryReason(activation);
}

function refused(refusal: WorldIdentityRefusal, reason: string): WorldIdentityChange {
  return { ok: false, refusal, reason };
}
