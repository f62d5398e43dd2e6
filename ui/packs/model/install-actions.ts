/*
 * Installs a pack into the open world: preview, check for a reason to stop, install, reload the
 * world, read the packs again, tell the result. When the person has to be asked, the run ends with
 * the question in the store, and the answer comes as a new call with `options`. Since another
 * world can be opened during any wait, the run checks its mark after the waits and leaves the
 * store alone once the world has changed.
 */
import type { PackInstallPreview } from "../../../common/packs/installed.ts";
import { supportPlanNeedsChoice } from "../../../common/packs/support.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { markWorld } from "../../services/newest-question.ts";
import { installSentence } from "../pack-words.ts";
import { versionKey } from "./marketplace-model.ts";
import {
  type InstallActions,
  type InstallOptions,
  type MarketplaceAccess,
  type MarketplaceData,
  UNREACHABLE,
  withoutNews,
} from "./marketplace-state.ts";
import { sayOutsidePackNews } from "./told-elsewhere.ts";
import { PACK_CHANGE, reloadWorldAfterPack } from "./world-after-pack.ts";

export type InstallPreview = Extract<PackInstallPreview, { kind: "preview" }>;

/** How many of the pack's entries meet one that the person wrote or changed. */
export function countEntriesInTheWay({ own_entry_conflicts, conflicts }: InstallPreview): number {
  // With 2 of the person's own entries in the way and 3 conflicts, one of them
  // `same-pack-modified`, the count is 3.
  const modified = conflicts.filter(({ classification }) => classification === "same-pack-modified");
  return own_entry_conflicts + modified.length;
}

/** Null when the core cannot say. */
export async function askInstallPreview(packUid: string, version: string): Promise<InstallPreview | null> {
  const answer = await bridge()
    .marketplacePreviewPackInstall(packUid, version)
    .catch(() => UNREACHABLE);
  // A failed call has the kind `unreachable`, so it ends as null like any other answer that is no
  // preview.
  return answer.kind === "preview" ? answer : null;
}

export function installActions({ get, set }: MarketplaceAccess): InstallActions {
  return {
    async installPack(packUid, version, options = {}) {
      if (get().installing !== null) return;
      const isSameWorld = markWorld();
      // Set before the first wait, so that a second call finds `installing` taken. Older questions
      // and results go at the same moment.
      set({ ...withoutNews(get()), installing: versionKey(packUid, version) });
      const preview = await askInstallPreview(packUid, version);
      // The core installs into whichever world is open by then.
      if (!isSameWorld()) return;
      // Without a preview there is nothing to ask about, and the install goes on with the careful
      // action below.
      const stop = preview && stopFor(preview, packUid, version, options);
      if (stop) {
        set({ ...stop, installing: null });
        sayOutsidePackNews(packUid, false, "The pack is not installed yet. Its page says why.");
        return;
      }

      // Nothing is replaced unless it is known that nothing of the person's is in the way.
      const landedBeside = preview ? countEntriesInTheWay(preview) : 0;
      // An unknown state counts as a conflict: a null preview gives `rename-all` although
      // `landedBeside` is 0.
      const action = preview && landedBeside === 0 ? "overwrite-all" : "rename-all";
      const answer = await asLongRun(PACK_CHANGE, () =>
        bridge()
          .marketplaceInstallPack(packUid, version, action, options.supportChoices)
          .catch(() => UNREACHABLE),
      );
      if (isSameWorld() && answer.kind === "installed") {
        await reloadWorldAfterPack(answer.staged, "Install a content pack");
      }
      // Runs after a refused install too. The world is checked again on the next line because this
      // reading is itself a wait.
      if (isSameWorld()) await get().refreshInstalled();
      if (!isSameWorld()) return;
      const replacedPictures = preview?.replaced_image_count ?? 0;
      const installResult = { packUid, answer, landedBeside, replacedPictures };
      set({ installing: null, installResult });
      sayOutsidePackNews(packUid, answer.kind === "installed", installSentence(installResult));
    },
    dismissInstallSystemWarning: () => set({ installSystemWarning: null }),
    dismissInstallSupportAsk: () => set({ installSupportAsk: null }),
  };
}

/**
 * Gives the first reason to stop, in a fixed order: clash, game system, support. The order matters
 * for repeated calls: one that answers the support question must still carry
 * `acknowledgedGameSystem`, or the earlier warning comes back.
 */
function stopFor(
  { other_pack_conflicts: clashes, game_system: check, support: plan }: InstallPreview,
  packUid: string,
  version: string,
  { acknowledgedGameSystem, supportChoices }: InstallOptions,
): Partial<MarketplaceData> | null {
  // No option gets past a clash with another pack. Three clashes with owners a, a and b give
  // `packs` a and b and an `entryCount` of 3.
  if (clashes.length > 0) {
    const owners = clashes.map((clash) => clash.owner_pack_uid ?? clash.existing_pack_id);
    return { installClash: { packUid, packs: [...new Set(owners)], entryCount: clashes.length } };
  }
  if (check && !check.matches && !acknowledgedGameSystem)
    return { installSystemWarning: { packUid, version, check } };
  if (plan && !supportChoices && supportPlanNeedsChoice(plan))
    return { installSupportAsk: { packUid, version, plan } };
  return null;
}
