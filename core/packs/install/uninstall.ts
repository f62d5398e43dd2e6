/**
 * Takes a pack out of a world, in one save: its record goes, and what is provably its own becomes one item of the Bin.
 * That item is the way back. The download stays on this computer, and the types and lists that the pack brought stay in
 * the world.
 */
import { posix } from "node:path";

import { MAX_TRASH_LABEL_LENGTH } from "../../../common/cross-family.ts";
import {
  heldByOthers,
  type PackUninstallOutcome,
  type PackUninstallPlan,
  trackedEntriesOf,
} from "../../../common/packs/installed.ts";
import { isValidPackUid } from "../../../common/packs/vocabulary.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { tokenOfText } from "../../disk/byte-token.ts";
import { persistCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyMember } from "../../saving/cross-family-types.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { requireInstalledPacks } from "../../singletons/installed-packs.ts";
import { stagedPaths } from "../../world/bin/world-bin.ts";
import { openCachedArchive } from "../cache/cached-archives.ts";
import { AUTHORED, FOLLOWS_FROM_FIRST } from "../landing/pack-members.ts";
import { isLeftUnfinished } from "../landing/refused-landing.ts";
import { manifestSummary } from "./pack-facts.ts";
import { withFoldersFor } from "./tracked-entries.ts";
import { planUninstall } from "./uninstall-plan.ts";

/** The real run plans anew: what a dry run showed may have been edited since. */
export async function uninstallPack(
  root: string,
  packUid: string,
  { dataFolder, dryRun }: { dataFolder: string; dryRun: boolean },
): Promise<PackUninstallOutcome> {
  if (!isValidPackUid(packUid)) return { kind: "invalid-request" };
  const registry = await requireInstalledPacks(root).catch(messageOf);
  if (typeof registry === "string") return { kind: "registry-unreadable", message: registry };
  const record = registry.installed.find((row) => row.pack_uid === packUid);
  if (!record) return { kind: "not-installed" };

  const cached = await openCachedArchive(packUid, record.installed_version, dataFolder);
  const archive = typeof cached === "string" ? null : cached;
  const { folderToType, typeToFolder: known } = await buildSchemaFolderMaps(root);
  const typeToFolder = withFoldersFor(trackedEntriesOf(record), known);
  const others = heldByOthers(registry.installed, packUid);
  const plan = await planUninstall(root, record, archive, { folderToType, typeToFolder }, others);
  if (dryRun) return { kind: "preview", plan };

  const title = (archive && manifestSummary(archive.manifest)?.title) ?? packUid;
  const action = { family: "installed-packs", remove: packUid } as const;
  const members: CrossFamilyMember[] = [
    { family: "singleton", action, expected: tokenOfText(registry.text), ...AUTHORED },
    ...binMembers(plan, `Uninstalled pack: ${title}`.slice(0, MAX_TRASH_LABEL_LENGTH)),
  ];
  const intent = { intent: `uninstall pack ${packUid}`, subsystem: "pack:uninstall", members };
  // A history refuses a map that names more types than its world has, so only those of what leaves are added.
  const outcome = await persistCrossFamilyIntent(root, intent, withFoldersFor(plan.remove, known));
  if (!outcome.ok) {
    const message = (await isLeftUnfinished(root, outcome))
      ? outcome.error
      : `Nothing was removed: ${outcome.error}`;
    return { kind: "uninstall-failed", message };
  }
  const { results } = outcome;
  return {
    kind: "uninstalled",
    plan,
    bin_item_id: results.find(({ lifecycle }) => lifecycle?.trashItemId)?.lifecycle?.trashItemId ?? null,
    staged: stagedPaths(results),
  };
}

function binMembers(plan: PackUninstallPlan, label: string): CrossFamilyMember[] {
  const trashItem = { key: `pack-uninstall:${plan.pack_uid}`, kind: "pack", label } as const;
  const toBin = (path: string) =>
    ({ action: "trash", trashItem, expected: plan.tokens[path] ?? ABSENT, ...FOLLOWS_FROM_FIRST }) as const;
  return [
    ...plan.remove.map(({ entry_type: type, entry_id: id, relative_path }): CrossFamilyMember => ({
      family: "entry-lifecycle",
      type,
      id,
      ...toBin(relative_path),
    })),
    ...plan.relationships.map((path): CrossFamilyMember => ({
      family: "one-file-lifecycle",
      address: { kind: "edge", id: posix.basename(path, ".yaml") },
      ...toBin(path),
    })),
    ...plan.images.map((path): CrossFamilyMember => ({
      family: "file-lifecycle",
      scope: { kind: "asset-file", path },
      ...toBin(path),
    })),
  ];
}
