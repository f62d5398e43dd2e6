// Older worlds said in each entry which authored pack it belongs to. The registry of packs must have taken that over before
// history is switched on. Only reads.

import type { RequirementCheck } from "../../../common/history/history.ts";
import { isFilledText, isMapping } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { readEntryFile } from "../../disk/world-file-access.ts";
import { entriesInPortions, type FolderMap } from "../../formats/entry-file-format.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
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
  const members = await membersByStamp(root);
  if (members.size === 0) return complete("this world has no packs, so there is no membership to backfill");

  return unknownUnless("the world's entries could not be read", async () => {
    let unrecorded = 0;
    for await (const portion of entriesInPortions(root, await folders())) {
      for (const { type, id, frontmatter } of portion) {
        if (members.get(frontmatter["world"])?.has(`${type}::${id}`) === false) unrecorded += 1;
      }
    }
    return unrecorded === 0
      ? complete("every legacy pack stamp is already recorded in the registry")
      : incomplete(`${unrecorded} legacy pack stamp(s) are not yet recorded in the registry`);
  });
}

/** The entries that the registry lists, by the stamp that their pack's entries used to carry. A damaged one lists none. */
async function membersByStamp(root: string): Promise<Map<unknown, Set<string>>> {
  const registry = await readEntryFile(root, singletonPath("pack-registry"))
    .then((text) => yamlCompat.load(text ?? ""))
    .catch(() => null);
  const rows = mappingsIn(isMapping(registry) && registry["packs"]);
  return new Map(
    rows.flatMap(({ pack_id, entry_ids }) => {
      if (!isFilledText(pack_id)) return [];
      const keys = mappingsIn(entry_ids).map(({ type, id }) => `${String(type)}::${String(id)}`);
      return [[`pack/${pack_id}`, new Set(keys)] as const];
    }),
  );
}

function mappingsIn(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isMapping) : [];
}
