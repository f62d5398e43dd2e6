/*
 * One-time updates never run once a world's history is on, so a world that was switched on before one of them had
 * finished would stay half updated for good. Here each has a check that reads the world as it is now.
 */
import { join } from "node:path";

import { BUNDLED_CALENDARS } from "../../../common/built-in-calendars.ts";
import type {
  PreActivationRequirement,
  PreActivationRequirementId,
  RequirementCheck,
} from "../../../common/history/history.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { readPlainText } from "../../base/plain-files.ts";
import { CALENDAR_MIGRATION_MARKER_PATH, CALENDARS_DIRNAME } from "../../formats/calendar-names.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import {
  ASSET_KIND_FIELD_MARKER_FILENAME,
  ITEM_LABEL_MARKER_FILENAME,
  MIGRATION_MARKER_FILENAME as SCHEMAS_MARKER_FILENAME,
  SCHEMAS_FOLDER_NAME,
} from "../../formats/entry-types/built-in-schemas.ts";
import { parseSchemaYaml } from "../../formats/entry-types/schema-format.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import {
  MIGRATION_MARKER_FILENAME as RELATIONSHIPS_MARKER_FILENAME,
  RELATIONSHIPS_FOLDER_NAME,
} from "../../formats/relationship-names.ts";
import { preflightFactionOrganisationMigration } from "../../identity/faction-preview.ts";
import { preflightEntryIdentityMigration } from "../../identity/identity-preflight.ts";
import { runFirstFireMigrationIfNeeded } from "../../schemas/calendars.ts";
import { runRelationshipTypesMigration } from "../../schemas/relationship-types.ts";
import { ensureSchemasMigrated } from "../../schemas/schema-migration.ts";
import { backfillAssetKindField, backfillItemLabels } from "../../schemas/schema-self-heal.ts";
import type { WorldLocations } from "../../world/world-locations.ts";
import { checkPackMembership } from "./pack-membership-check.ts";
import { complete, incomplete, isFileAt, unknownUnless } from "./requirement-checks.ts";

/**
 * What the status and the updates need from their caller. The locations go only to the identity
 * check. The pack update is called by the preparing run alone, never by a check, so a caller who
 * leaves it out still gets the pack check and sees an owed backfill reported.
 */
export interface PreActivationServices {
  locations: Pick<WorldLocations, "getWorldLocation">;
  /** Records in the registry of authored packs which entries belong to each. Authoring packs lies on a floor above. */
  ensurePackMembershipMigrated?: (root: string) => Promise<unknown>;
}

/**
 * ready is derived from the list and is true only when each requirement is complete; "unknown"
 * counts against it just as "incomplete" does.
 */
export interface PreActivationStatus {
  ready: boolean;
  requirements: PreActivationRequirement[];
}

/**
 * A check may reject: preActivationStatus turns that into an "unknown" answer.
 */
type Check = (root: string, services: PreActivationServices) => Promise<RequirementCheck>;

/**
 * These two only label a check for the report; the label starts no update.
 * prepareWorldForLineageActivation names its updates one by one, so an entry added here as
 * automatic also needs its call there.
 */
const automatic = (check: Check) => ({ bringForward: "automatic" as const, check });
const byConsent = (check: Check) => ({ bringForward: "user-action" as const, check });

/** In the order in which they are checked and reported. */
const PRE_ACTIVATION_REQUIREMENTS = {
  "schemas:defaults-migration": automatic(
    marked(`${SCHEMAS_FOLDER_NAME}/${SCHEMAS_MARKER_FILENAME}`, () =>
      incomplete("the built-in entry types have not been added to this world"),
    ),
  ),
  "schemas:asset-kind-backfill": automatic(
    marked(`${SCHEMAS_FOLDER_NAME}/${ASSET_KIND_FIELD_MARKER_FILENAME}`, checkAssetKindField),
  ),
  "schemas:item-label-backfill": automatic(
    marked(`${SCHEMAS_FOLDER_NAME}/${ITEM_LABEL_MARKER_FILENAME}`, () =>
      incomplete('the one-time "Artifact is called Item" wording update has not run in this world yet'),
    ),
  ),
  "calendars:defaults-migration": automatic(marked(CALENDAR_MIGRATION_MARKER_PATH, checkBundledCalendars)),
  "rel-types:migration": automatic(
    marked(`${RELATIONSHIPS_FOLDER_NAME}/${RELATIONSHIPS_MARKER_FILENAME}`, () =>
      incomplete("the relationship types have not been installed in this world"),
    ),
  ),
  "pack-registry:membership-migration": automatic((root) =>
    checkPackMembership(root, () => foldersOnDisk(root)),
  ),
  "migration:entry-identity-backfill": byConsent(checkIdentities),
  "migration:faction-organisation": byConsent(checkFactions),
} satisfies Record<PreActivationRequirementId, unknown>;

/** Writes nothing and never throws. */
export async function preActivationStatus(
  root: string,
  services: PreActivationServices,
): Promise<PreActivationStatus> {
  const requirements: PreActivationRequirement[] = [];
  // One check is awaited before the next starts, which keeps the answers in the order of the
  // table. Object.entries widens the ids to plain strings, hence the cast below.
  for (const [id, { bringForward, check }] of Object.entries(PRE_ACTIVATION_REQUIREMENTS)) {
    // A check that fails becomes one "unknown" row, and the checks after it still run.
    const found = await check(root, services).catch((error: unknown): RequirementCheck => ({
      state: "unknown",
      detail: messageOf(error),
    }));
    requirements.push({ id: id as PreActivationRequirementId, bringForward, ...found });
  }
  return { ready: requirements.every(({ state }) => state === "complete"), requirements };
}

/** Runs every update that needs nobody's consent. Each takes its own permit, and writes nothing a second time. */
export async function prepareWorldForLineageActivation(
  root: string,
  services: PreActivationServices,
): Promise<PreActivationStatus> {
  // The updates are not caught as the checks are: one that throws ends the preparation, the later
  // ones do not run, and the caller gets the error instead of a status.
  await ensureSchemasMigrated(root);
  // That pass tries these two only once in a run of the application.
  await backfillAssetKindField(root);
  await backfillItemLabels(root);
  await runFirstFireMigrationIfNeeded(root);
  await runRelationshipTypesMigration(root);
  await services.ensurePackMembershipMigrated?.(root);
  // Read from the disk after the updates, not concluded from their having returned. The two
  // updates that need consent were not run, so a world that still owes one of them comes back with
  // ready false.
  return preActivationStatus(root, services);
}

/**
 * The marker settles the matter when it is there; the second look is taken only without it. A
 * world with all bundled calendars but no calendar marker is therefore complete, while a
 * requirement whose second look is a fixed "incomplete" rests on its marker alone.
 */
function marked(
  marker: string,
  otherwise: (root: string) => RequirementCheck | Promise<RequirementCheck>,
): Check {
  return async (root) =>
    (await isFileAt(root, marker)) ? complete(`${marker} is present`) : otherwise(root);
}

/**
 * Asked only when the marker is absent. The field being there or the whole type being absent both
 * mean that nothing is owed.
 */
async function checkAssetKindField(root: string): Promise<RequirementCheck> {
  try {
    const { fields } = parseSchemaYaml(await readPlainText(join(root, SCHEMAS_FOLDER_NAME, "asset.yaml")));
    return fields.some(({ id }) => id === "kind")
      ? complete("the Asset entry type already has its Kind field")
      : incomplete("the Asset entry type does not have its Kind field yet");
  } catch (error) {
    // Only absence counts as nothing to do. Any other failure to read or parse the type is
    // "incomplete" rather than "unknown", because the update stays owed until somebody repairs the
    // file.
    if (isNotFound(error)) return complete("this world has no Asset entry type, so there is no field to add");
    return incomplete(
      `Tavro cannot read the Asset entry type, so the field cannot be added until it is repaired (${messageOf(error)})`,
    );
  }
}

/**
 * Collects the ids of all missing calendars, so that the message names them together. It is asked
 * only without the marker: a calendar deleted after the marker was written is not held against the
 * world.
 */
async function checkBundledCalendars(root: string): Promise<RequirementCheck> {
  const missing: string[] = [];
  for (const { id } of BUNDLED_CALENDARS) {
    if (!(await isFileAt(root, `${CALENDARS_DIRNAME}/${id}.yaml`))) missing.push(id);
  }
  return missing.length === 0
    ? complete("every bundled calendar is present")
    : incomplete(`bundled calendar(s) ${missing.join(", ")} have not been installed`);
}

/**
 * The types are listed inside the callback, so that a failure there also becomes "unknown" with
 * this check's own wording.
 */
function checkIdentities(root: string, { locations }: PreActivationServices): Promise<RequirementCheck> {
  return unknownUnless("the identity scan could not run", async () => {
    const plan = await preflightEntryIdentityMigration(root, await foldersOnDisk(root), locations);
    if (plan.alreadyComplete) {
      return complete(
        "the manifest records the identity migration and the live scan finds every object identified",
      );
    }
    // The counts only explain. alreadyComplete alone decides, so "0 to migrate, 0 blocked, 0
    // unreadable" can still be incomplete.
    return incomplete(
      `object identity is not complete (${plan.toMigrate.length} to migrate, ${plan.blockers.length} blocked, ${plan.scanProblems.length} unreadable folder(s)); run the identity migration from Settings`,
    );
  });
}

function checkFactions(root: string): Promise<RequirementCheck> {
  return unknownUnless("the faction preflight could not run", async () => {
    const { status } = await preflightFactionOrganisationMigration(root, await foldersOnDisk(root));
    // Two outcomes pass and whatever else the preflight may answer does not, so a status added to
    // it later keeps history off until it is listed here.
    return status === "nothing-to-migrate" || status === "already-compatible"
      ? complete(`no legacy faction membership remains (${status})`)
      : incomplete(`legacy faction membership remains (${status}); run the migration from the Faction Tree`);
  });
}

/** From the types as they lie there: a check runs no update of them. */
async function foldersOnDisk(root: string): Promise<FolderMap> {
  // Folder name to type id. Where two types name the same folder, the one listed later wins.
  return Object.fromEntries((await listSchemasFromDisk(root)).map(({ folder, id }) => [folder, id]));
}
