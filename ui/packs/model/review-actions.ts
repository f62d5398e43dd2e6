/** The changes to an installed pack. Each is shown as a plan first, and carried out when the person agrees. */
import type { PackUninstallOutcome } from "../../../common/packs/installed.ts";
import type { PackUpdatePreview } from "../../../common/packs/update.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { markWorld } from "../../services/newest-question.ts";
import {
  type MarketplaceAccess,
  RESTING,
  type ReviewActions,
  type UninstallState,
  UNREACHABLE,
  withoutNews,
} from "./marketplace-state.ts";
import { PACK_CHANGE, reloadWorldAfterPack } from "./world-after-pack.ts";

export function reviewActions({ get, set }: MarketplaceAccess): ReviewActions {
  async function review(packUid: string, asking: Promise<PackUpdatePreview>): Promise<void> {
    const previewing = { kind: "previewing", packUid } as const;
    set({ ...withoutNews(get()), updateReview: previewing });
    const answer = await asking.catch(() => UNREACHABLE);
    // It was closed meanwhile, and the review of another pack may have been opened.
    if (get().updateReview !== previewing) return;
    if (answer.kind === "plan") set({ updateReview: { kind: "plan", packUid, plan: answer.plan } });
    else set({ updateReview: { kind: "refused", packUid, reason: answer.kind } });
  }

  const askUninstall = (packUid: string, { dryRun }: { dryRun: boolean }) =>
    bridge()
      .marketplaceUninstallPack(packUid, dryRun)
      .catch(() => UNREACHABLE);

  return {
    previewUpdate: (packUid, toVersion) =>
      review(packUid, bridge().marketplacePreviewPackUpdate(packUid, toVersion)),
    previewRollback: (packUid) => review(packUid, bridge().marketplacePreviewPackRollback(packUid)),

    async applyUpdate(dispositions) {
      const { updateReview } = get();
      if (updateReview.kind !== "plan") return;
      const { packUid, plan } = updateReview;
      const isSameWorld = markWorld();
      set({ updateReview: { kind: "applying", packUid, plan } });
      const answer = await asLongRun(PACK_CHANGE, () =>
        bridge()
          .marketplaceApplyPackUpdate(plan, dispositions)
          .catch(() => UNREACHABLE),
      );
      if (!isSameWorld()) return;
      if (answer.kind !== "updated") {
        set({ updateReview: { kind: "apply-refused", packUid, plan, reason: answer.kind } });
        return;
      }
      await reloadWorldAfterPack(answer.staged, `Move a content pack to version ${plan.to_version}`);
      await get().refreshInstalled();
      if (isSameWorld()) set({ updateReview: { kind: "applied", packUid, toVersion: plan.to_version } });
    },
    closeUpdateReview: () => set({ updateReview: RESTING }),

    async startUninstall(packUid) {
      const checking = { kind: "checking", packUid } as const;
      set({ ...withoutNews(get()), uninstall: checking });
      const answer = await askUninstall(packUid, { dryRun: true });
      if (get().uninstall !== checking) return;
      if (answer.kind === "preview") set({ uninstall: { kind: "confirm", packUid, plan: answer.plan } });
      else set({ uninstall: refusalOf(packUid, answer) });
    },

    async confirmUninstall() {
      const { uninstall } = get();
      if (uninstall.kind !== "confirm") return;
      const { packUid } = uninstall;
      const isSameWorld = markWorld();
      set({ uninstall: { ...uninstall, kind: "removing" } });
      const answer = await asLongRun(PACK_CHANGE, () => askUninstall(packUid, { dryRun: false }));
      if (isSameWorld() && answer.kind === "uninstalled") {
        await reloadWorldAfterPack(answer.staged, "Remove a content pack");
      }
      await get().refreshInstalled();
      if (!isSameWorld()) return;
      if (answer.kind !== "uninstalled") {
        set({ uninstall: refusalOf(packUid, answer) });
        return;
      }
      const { remove, kept, images } = answer.plan;
      set({
        uninstall: {
          kind: "done",
          packUid,
          removed: remove.length,
          kept: kept.length,
          images: images.length,
        },
      });
    },
    closeUninstall: () => set({ uninstall: RESTING }),
  };
}

function refusalOf(packUid: string, answer: PackUninstallOutcome | typeof UNREACHABLE): UninstallState {
  const message = answer.kind === "uninstall-failed" && { message: answer.message };
  return { kind: "refused", packUid, reason: answer.kind, ...message };
}
