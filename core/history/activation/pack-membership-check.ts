// Older worlds said in each entry which authored pack it belongs to. The registry of packs must have taken that over before
// history is switched on. Only reads.

import type { RequirementCheck } from "../../../common/history/history.ts";
import { entriesInPortions, fileIdOf, type FolderMap } from "../../formats/entry-file-format.ts";
import { backfillMembershipRows, readRegistryIndex } from "../../singletons/pack-registry.ts";
import { complete, incomplete, isFileAt, unknownUnless } from "./requirement-checks.ts";

const REGISTRY_MARKER = "_packs/.do-not-delete-packs-will-reset";
const MEMBERSHIP_MARKER = "_packs/.do-not-delete-membership-migrated";
const LEGACY_PACK = "_config/pack-author.yaml";

export async function checkPackMembership(
  root: string,
  folders: () => Promise<FolderMap>,
): Promise<RequirementCheck> {
  if (await isFileAt(root, MEMBERSHIP_MARKER)) return complete("the membership backfill marker is present");
  if (!(await isFileAt(root, REGISTRY_MARKER)) && (await isFileAt(root, LEGACY_PACK))) {
    return incomplete(
      "a legacy pack has not yet been moved into the pack registry, so its membership has not been backfilled",
    );
  }
  const rows = await readRegistryIndex(root);
  if (rows.length === 0) return complete("this world has no packs, so there is no membership to backfill");

  return unknownUnless("the world's entries could not be read", async () => {
    let unrecorded = 0;
    for await (const portion of entriesInPortions(root, await folders())) {
      // The rows take the entries over in memory, so each counts once.
      const entries = portion.map((entry) => ({ ...entry, id: fileIdOf(entry) }));
      unrecorded += backfillMembershipRows(rows, entries);
    }
    return unrecorded === 0
      ? complete("every legacy pack stamp is already recorded in the registry")
      : incomplete(`${unrecorded} legacy pack stamp(s) are not yet recorded in the registry`);
  });
}
