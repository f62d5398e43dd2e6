/** The speech model: what people are offered, and what waits to be published. */
import { create } from "zustand";

import type { DictationCheck, DictationPublication } from "../../../common/owner/answers.ts";
import type { OwnerFailure } from "../../../common/owner/failures.ts";
import { ownerCallsOf } from "./owner-calls.ts";

/**
 * Shared by publishing and checking. A failed publication also keeps its revision and reason, so
 * that the same request can be made again without asking the owner for them.
 */
type Failed = { phase: "failed"; failure: OwnerFailure };

interface OwnerDictationState {
  status: DictationPublication | null;
  loadFailure: OwnerFailure | null;
  publication:
    | { phase: "idle" | "publishing" | "published" | "already-published" }
    | (Failed & { revision: string; reason: string });
  check: { phase: "idle" | "checking" } | { phase: "done"; result: DictationCheck } | Failed;
  load: () => Promise<void>;
  publish: (revision: string, reason: string) => Promise<void>;
  checkNow: () => Promise<void>;
}

export const useOwnerDictationStore = create<OwnerDictationState>()((set, get, store) => {
  const { run } = ownerCallsOf(store);
  return {
    status: null,
    loadFailure: null,
    publication: { phase: "idle" },
    check: { phase: "idle" },

    async load() {
      // The status is remembered before the question and compared by identity afterwards. If
      // checkNow puts a new status in place while this is waiting, the late answer is dropped,
      // even when it is a failure.
      const { status } = get();
      const answer = await run({ op: "dictation-status" });
      // A check or a publication may have brought a newer one meanwhile.
      if (get().status !== status) return;
      // A failed load leaves the earlier status standing beside the failure.
      if (answer)
        set(answer.ok ? { status: answer.value.dictation, loadFailure: null } : { loadFailure: answer });
    },

    async publish(revision, reason) {
      set({ publication: { phase: "publishing" } });
      const answer = await run({ op: "publish-dictation", revision, reason });
      // Null means that the store was reset meanwhile. The reset has already put the phase back to
      // idle, so nothing may be written here.
      if (!answer) return;
      if (!answer.ok) return set({ publication: { phase: "failed", failure: answer, revision, reason } });
      const { outcome, dictation } = answer.value.result;
      // The answer carries the status after publishing, so no second load is needed. Every outcome
      // other than "published" is shown as already published.
      set({
        status: dictation,
        publication: { phase: outcome === "published" ? outcome : "already-published" },
      });
    },

    async checkNow() {
      // A new check also clears what the last publication came to, so that an old result does not
      // stand beside a new version.
      set({ check: { phase: "checking" }, publication: { phase: "idle" } });
      const answer = await run({ op: "stage-dictation" });
      if (!answer) return;
      if (!answer.ok) return set({ check: { phase: "failed", failure: answer } });
      // "done" means that the service answered. Its result may still have the outcome "failed",
      // which checkResultMessage words; the phase "failed" is for a call that did not succeed.
      set({ status: answer.value.result.dictation, check: { phase: "done", result: answer.value.result } });
    },
  };
});

export function checkResultMessage({ outcome, revision, reason }: DictationCheck): string {
  const which = revision ? ` (${revision.slice(0, 12)})` : "";
  return {
    staged: `Found a new version${which} and staged it. Every file was copied and checksum-verified. Review it above, then publish.`,
    already_staged: `The newest version${which} is already staged and waiting for you to publish.`,
    up_to_date: `Up to date. The published version${which} is the newest one upstream.`,
    failed: `The check could not finish${reason ? `: ${reason}` : ""}. Nothing was offered for publishing. Try again later.`,
  }[outcome];
}
