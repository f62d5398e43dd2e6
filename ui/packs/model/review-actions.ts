/** The changes to an installed pack. Each is shown as a plan first, and carried out when the person agrees. */
import type { PackUninstallOutcome } from "../../../common/packs/installed.ts";
import type {
  PackUpdateDispositions,
  PackUpdateEntryItem,
  PackUpdatePlan,
  PackUpdatePreview,
} from "../../../common/packs/update.ts";
import { messageOf, ownValue } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { markWorld } from "../../services/newest-question.ts";
import { fileIdOf } from "../../store/loaded-entry.ts";
import { keepReplaced } from "../../store/replaced-texts.ts";
import { useWorldStore } from "../../store/world-store.ts";
import {
  type MarketplaceAccess,
  RESTING,
  type ReviewActions,
  type UninstallState,
  UNREACHABLE,
  withoutNews,
} from "./marketplace-state.ts";
import { PACK_CHANGE, reloadWorldAfterPack } from "./world-after-pack.ts";

/**
 * Runs two reviews over the shared state. An update or rollback goes from "previewing" to "plan",
 * then "applying", and ends as "applied" or "apply-refused". An uninstall goes from "checking" to
 * "confirm", then "removing" and "done". A preview that yields no plan ends as "refused".
 */
export function reviewActions({ get, set }: MarketplaceAccess): ReviewActions {
  async function review(packUid: string, asking: Promise<PackUpdatePreview>): Promise<void> {
    // This very object is the token of the request. The check after the wait compares by identity,
    // so even a second review of the same pack makes the first answer stale.
    const previewing = { kind: "previewing", packUid } as const;
    set({ ...withoutNews(get()), updateReview: previewing });
    const answer = await asking.catch(() => UNREACHABLE);
    // It was closed meanwhile, and the review of another pack may have been opened.
    if (get().updateReview !== previewing) return;
    if (answer.kind === "plan") set({ updateReview: { kind: "plan", packUid, plan: answer.plan } });
    else set({ updateReview: { kind: "refused", packUid, reason: answer.kind } });
  }

  // The dry run and the real removal share one call, and a rejected promise becomes the
  // UNREACHABLE answer, so callers need only look at its kind.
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
      // Only a plan on show can be applied. A second click finds "applying" here and does nothing.
      if (updateReview.kind !== "plan") return;
      const { packUid, plan } = updateReview;
      // Marked before the first wait, so that each later check compares with the world the person
      // agreed in.
      const isSameWorld = markWorld();
      set({ updateReview: { kind: "applying", packUid, plan } });
      const given = editedEntriesGiven(plan, dispositions);
      try {
        // The copies must be kept before the pack overwrites the entries. If that fails, the
        // update is not sent at all and the state tells "backup-failed" with the error's message.
        await keepCopiesOf(given, plan);
      } catch (error) {
        const refused = { kind: "apply-refused", packUid, plan, reason: "backup-failed" } as const;
        if (isSameWorld()) set({ updateReview: { ...refused, message: messageOf(error) } });
        return;
      }
      // Keeping the copies takes time. If another world was opened meanwhile, the plan must not be
      // applied to it.
      if (!isSameWorld()) return;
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
      // The world's data is read again first and the installed list second, so that "applied"
      // appears only when the screens already have the new contents.
      await reloadWorldAfterPack(answer.staged, `Move a content pack to version ${plan.to_version}`);
      await get().refreshInstalled();
      if (!isSameWorld()) return;
      // The backup folder is named only if something besides entries was replaced; with entries
      // alone, othersIn is null.
      const replaced = {
        binnedEntries: given.length,
        othersIn: replacesOthers(dispositions) ? answer.backupDir : null,
      };
      set({ updateReview: { kind: "applied", packUid, toVersion: plan.to_version, ...replaced } });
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
      // Keeps the plan in the state while the removal runs. The changed kind also stops a second
      // confirmation at the check above.
      set({ uninstall: { ...uninstall, kind: "removing" } });
      const answer = await asLongRun(PACK_CHANGE, () => askUninstall(packUid, { dryRun: false }));
      if (isSameWorld() && answer.kind === "uninstalled") {
        await reloadWorldAfterPack(answer.staged, "Remove a content pack");
      }
      // Runs after a refusal too, since the list on show may be what was out of date.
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

/** What the person has changed in the pack's entries, and lets the other version replace or remove. */
function editedEntriesGiven(
  { entries }: PackUpdatePlan,
  { entries: answers }: PackUpdateDispositions,
): PackUpdateEntryItem[] {
  // These classes mean that the person's own change is at stake. Such an entry counts only with
  // the explicit answer "take-update"; one without an answer, or with "keep-both", is not given
  // away.
  const edited = new Set(["conflict", "local-only-change", "removal-conflict"]);
  return entries.filter(
    ({ key, classification }) => edited.has(classification) && ownValue(answers, key) === "take-update",
  );
}

/** An entry that the other version does not have goes to the Bin itself. */
async function keepCopiesOf(
  given: readonly PackUpdateEntryItem[],
  { direction }: PackUpdatePlan,
): Promise<void> {
  // With two entries given, one of them without an incoming_entry_id, one copy is made here, while
  // the count shown at the end is still two.
  const replaced = given.filter(({ incoming_entry_id }) => incoming_entry_id !== null);
  // Both id and type must match, so an entry of another type that shares the id is not copied.
  const rows = useWorldStore
    .getState()
    .entries.filter((row) =>
      replaced.some(({ entry_id, entry_type }) => entry_id === fileIdOf(row) && entry_type === row.type),
    );
  await keepReplaced(rows, direction === "rollback" ? "a pack was rolled back" : "a pack was updated");
}

/**
 * True when an image is taken from the pack, or a schema or the calendar is. For instance, schemas
 * of { boat: "use-pack" } are enough. Missing support counts as nothing chosen, and an undefined
 * calendar in the list does no harm.
 */
function replacesOthers({ images, support }: PackUpdateDispositions): boolean {
  const { schemas = {}, calendar } = support ?? {};
  return (
    Object.values(images).includes("take-update") ||
    [...Object.values(schemas), calendar].includes("use-pack")
  );
}

function refusalOf(packUid: string, answer: PackUninstallOutcome | typeof UNREACHABLE): UninstallState {
  // For other kinds this is false, and spreading false adds no field, so message exists only where
  // the answer brought one.
  const message = answer.kind === "uninstall-failed" && { message: answer.message };
  return { kind: "refused", packUid, reason: answer.kind, ...message };
}
