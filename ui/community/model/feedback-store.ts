/** The report that is being written, and the diagnostics that may go with it. Nothing is prepared until the person asks. */
import { create } from "zustand";

import type { DiagnosticsPreview, FeedbackDraft } from "../../../common/community/feedback.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useMyFeedbackStore } from "./readings.ts";
import { askForAccount, keepTypedTextWithAccount, UNREACHABLE } from "./session-reset.ts";

/**
 * The usual path is `none`, `preparing`, `previewed`, `attaching`, `attached`. A failure keeps
 * `submissionUid`, and the preview where there still is one, since `attachPreparedDiagnostics`
 * needs both for another try.
 */
export type DiagnosticsState =
  | { kind: "none" | "preparing" | "unavailable" | "attached" }
  | { kind: "previewed" | "attaching"; preview: DiagnosticsPreview }
  /** Without a preview the draft is gone, and trying again cannot help. */
  | { kind: "failed"; refusal: string; preview: DiagnosticsPreview | null; submissionUid: string };

type Flash =
  | { kind: "idle" | "sending" }
  | { kind: "sent"; outcome: "created" | "duplicate"; submissionUid: string }
  | { kind: "refused"; refusal: string };

interface FeedbackState {
  draft: FeedbackDraft;
  flash: Flash;
  diagnostics: DiagnosticsState;
  edit: (change: Partial<FeedbackDraft>) => void;
  prepareDiagnostics: () => Promise<void>;
  discardDiagnostics: () => void;
  attachPreparedDiagnostics: (preview: DiagnosticsPreview, submissionUid: string) => Promise<void>;
  submit: () => Promise<void>;
  startAnother: () => void;
}

const BLANK: FeedbackDraft = { category: "bug", summary: "", detail: "", area: "" };

export const useFeedbackStore = create<FeedbackState>()((set, get) => ({
  draft: BLANK,
  flash: { kind: "idle" },
  diagnostics: { kind: "none" },

  edit: (change) => set({ draft: { ...get().draft, ...change } }),

  async prepareDiagnostics() {
    set({ diagnostics: { kind: "preparing" } });
    const answer = await askForAccount(
      () => bridge().communityPrepareDiagnostics(),
      { kind: "unavailable" },
      { outlastsArrival: true },
    );
    // An answer other than `ok` already has the shape of a state, such as `{ kind: "unavailable"
    // }`, and is stored as it is.
    if (answer)
      set({ diagnostics: answer.kind === "ok" ? { kind: "previewed", preview: answer.preview } : answer });
  },

  discardDiagnostics() {
    // Only a state with a preview has a draft to give up; after a failure with a null preview
    // there is no id to send. The answer is not waited for, so the screen returns to `none` at
    // once.
    const { diagnostics } = get();
    const draftId = "preview" in diagnostics ? diagnostics.preview?.draftId : undefined;
    if (draftId) void askForAccount(() => bridge().communityDiscardDiagnostics(draftId), null);
    set({ diagnostics: { kind: "none" } });
  },

  async attachPreparedDiagnostics(preview, submissionUid) {
    set({ diagnostics: { kind: "attaching", preview } });
    const answer = await askForAccount(
      () => bridge().communityAttachDiagnostics(submissionUid, preview.draftId),
      UNREACHABLE,
      { outlastsArrival: true },
    );
    if (!answer) return;
    if (answer.kind === "ok") return set({ diagnostics: { kind: "attached" } });
    const refusal = answer.kind;
    set({
      diagnostics: {
        kind: "failed",
        refusal,
        preview: refusal === "invalid-bundle" ? null : preview,
        submissionUid,
      },
    });
  },

  // Sends the report first and the diagnostics second, because attaching needs the `submissionUid`
  // that the answer to the report brings.
  async submit() {
    // Read once, before the wait, so that a preview which arrives while the report is on its way
    // is not attached unseen.
    const { flash, draft, diagnostics } = get();
    // A second press while the first is under way does nothing, so it cannot send the report
    // twice.
    if (flash.kind === "sending") return;
    set({ flash: { kind: "sending" } });
    const answer = await askForAccount(
      () => bridge().communitySubmitFeedback(draft.category, draft.summary, draft.detail, draft.area),
      UNREACHABLE,
      { outlastsArrival: true },
    );
    if (!answer) return;
    // The draft is left in place, so the person can correct it and send again without typing it
    // anew.
    if (answer.kind !== "ok") return set({ flash: { kind: "refused", refusal: answer.kind } });
    // `kind` comes after the spread so that "sent" replaces the "ok" of the answer, while
    // `outcome` and `submissionUid` are carried over.
    set({ draft: BLANK, flash: { ...answer, kind: "sent" } });
    // Not awaited: the list of own reports is refreshed beside the attaching, which need not wait
    // for it.
    void useMyFeedbackStore.getState().reload();
    // Only what was on screen when the person pressed Send.
    if (diagnostics.kind === "previewed")
      await get().attachPreparedDiagnostics(diagnostics.preview, answer.submissionUid);
  },

  // Leaves the draft alone. After a success `submit` has already blanked it, and `show` below puts
  // in its own afterwards.
  startAnother() {
    get().discardDiagnostics();
    set({ flash: { kind: "idle" } });
  },
}));

/**
 * Nothing is trimmed, so a single space counts as words. The category does not count.
 */
const hasWords = ({ summary, detail, area }: FeedbackDraft) => summary + detail + area !== "";

keepTypedTextWithAccount({
  name: "report",
  blank: BLANK,
  subscribe: useFeedbackStore.subscribe,
  read() {
    const { draft } = useFeedbackStore.getState();
    // A draft in which only the category was changed is answered as `BLANK` itself, the same
    // object that is registered above as the blank one.
    return hasWords(draft) ? draft : BLANK;
  },
  show(draft) {
    // Diagnostics and outcome belong to the former draft, so they are cleared before the other one
    // is shown.
    useFeedbackStore.getState().startAnother();
    useFeedbackStore.setState({ draft });
  },
});
