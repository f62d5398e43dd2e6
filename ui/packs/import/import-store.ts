/** Importing a pack file, step by step. It needs no service, and the world keeps no record of such a pack. */
import { create } from "zustand";

import type { PackImportAction, PackImportPreview, PackImportResult } from "../../../common/packs/import.ts";
import type { PackSupportChoices } from "../../../common/packs/support.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { keepReplaced } from "../../store/replaced-texts.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { PACK_CHANGE, reloadWorldAfterPack } from "../model/world-after-pack.ts";
import { PACK_IMPORT_ROUTE } from "../pack-routes.ts";

/**
 * `path` travels with the preview into `importing`, so that `commit` imports the very file that
 * was previewed. A `done` step can still hold a result that is not ok; a `refused` one comes from
 * an unusable preview or from work that threw.
 */
export type PackImportStep =
  | { kind: "resting" | "choosing" | "reading" }
  | { kind: "refused"; message: string }
  | { kind: "preview" | "importing"; path: string; preview: PackImportPreview }
  | { kind: "done"; result: PackImportResult };

interface PackImportState {
  step: PackImportStep;
  choose: () => Promise<void>;
  commit: (action: PackImportAction, supportChoices: PackSupportChoices | undefined) => Promise<void>;
  /** Work that is under way goes on. */
  putAway: () => void;
}

/** The world's entries that are not as the pack has them. */
function inTheWay({ conflicts }: PackImportPreview): LoadedEntry[] {
  const { entries } = useWorldStore.getState();
  // A conflict with equal content gives `false`, and an entry that is not found gives nothing;
  // both become an empty list, which `flatMap` drops. Of three conflicts where one is equal and
  // one is not found, a single entry comes back.
  return conflicts.flatMap(
    ({ classification, entry_id, entry_type }) =>
      (classification !== "content-equal" && findEntryById(entries, entry_id, entry_type)) || [],
  );
}

const RESTING = { kind: "resting" } as const;
/**
 * In these steps `choose` does nothing and `putAway` leaves the step alone, so two runs do not
 * start on top of each other.
 */
const isAtWork = ({ kind }: PackImportStep) =>
  kind === "choosing" || kind === "reading" || kind === "importing";

export const usePackImportStore = create<PackImportState>()((set, get) => {
  // Replacing the step is also what cuts off work under way: `advance` then no longer finds its
  // own waiting step.
  resetWithWorld(() => set({ step: RESTING }));

  /** Shows `waiting` while the work runs. What it answers is dropped when another world was opened meanwhile. */
  async function advance(waiting: PackImportStep, work: () => Promise<PackImportStep>): Promise<void> {
    // This very object is the mark of the run, compared by identity below. Callers therefore pass
    // a fresh object each time; a shared constant would let an old run pass for a newer one.
    set({ step: waiting });
    const next = await work().catch(
      (error: unknown) => ({ kind: "refused", message: messageOf(error) }) as const,
    );
    if (get().step === waiting) set({ step: next });
  }

  return {
    step: RESTING,

    async choose() {
      const before = get().step;
      if (isAtWork(before)) return;
      // The two calls of `advance` are nested. The inner one replaces `choosing` with `reading`
      // and then with its outcome, so the outer one no longer finds its waiting step and sets
      // nothing.
      await advance({ kind: "choosing" }, async () => {
        const path = await bridge().packImportPickArchive();
        // A closed file picker brings back what was shown before, such as an earlier preview with
        // its path.
        if (path === null) return before;
        if (get().step.kind !== "choosing") return RESTING;
        await advance({ kind: "reading" }, async () => {
          const preview = await bridge().packImportPreview(path);
          return preview.ok
            ? { kind: "preview", path, preview }
            : { kind: "refused", message: preview.message };
        });
        return get().step;
      });
    },

    async commit(action, supportChoices) {
      const { step } = get();
      // Also stops a second press, since the step is `importing` by then.
      if (step.kind !== "preview") return;
      const importing = { ...step, kind: "importing" } as const;
      await advance(importing, async () => {
        // Has to come before the commit, which overwrites these entries. If keeping them fails,
        // the error ends the work as `refused` and the pack is not written.
        if (action === "overwrite-all") await keepReplaced(inTheWay(step.preview), "a pack was imported");
        const result = await asLongRun(PACK_CHANGE, () =>
          bridge().packImportCommit(step.path, action, supportChoices),
        );
        // A reload would cut into the opening of the world that has taken this one's place.
        if (result.ok && get().step === importing) {
          await reloadWorldAfterPack(result.staged, "Import a content pack");
        }
        return { kind: "done", result };
      });
      const { step: after } = get();
      const isDone = after.kind === "done" && after.result.ok;
      // Another world was opened.
      if (after.kind !== "done" && after.kind !== "refused") return;
      // Reached after success and failure alike. A result that is not ok counts as a problem, just
      // as a refusal does.
      sayIfElsewhere({
        kind: isDone ? "product" : "problem",
        message: isDone ? "The pack file was imported." : "The import of the pack file did not go through.",
        to: PACK_IMPORT_ROUTE,
      });
    },

    putAway() {
      if (!isAtWork(get().step)) set({ step: RESTING });
    },
  };
});
