/** The conversation on screen, and all that was typed and not sent. One write runs at a time. */
import { create } from "zustand";

import type { SupportMessage, SupportWriteOutcome } from "../../../common/community/support.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { watchUnsavedWork } from "../../services/close-guard.ts";
import { useSupportThreadsStore } from "./readings.ts";
import {
  askForAccount,
  keepTypedTextWithAccount,
  REFUSED_UNREACHABLE,
  UNREACHABLE,
  unsentDrafts,
} from "./session-reset.ts";

type Pane =
  | { kind: "none" | "new"; ref?: undefined }
  | { kind: "loading"; ref: string }
  | { kind: "ready"; ref: string; messages: SupportMessage[] }
  | { kind: "failed"; ref: string; word: string };

type Flash =
  | { kind: "idle" }
  /** The conversation that is written to; undefined is the new one. */
  | { kind: "sending"; to: string | undefined }
  | { kind: "refused"; refusal: string };

interface SupportState {
  open: Pane;
  flash: Flash;
  newDraft: { subject: string; body: string };
  /** By reference, so that no text can reach another conversation than the one it was typed in. */
  replyDrafts: Readonly<Record<string, string>>;
  editNew: (change: Partial<SupportState["newDraft"]>) => void;
  editReply: (ref: string, text: string) => void;
  select: (ref: string) => Promise<void>;
  startNew: () => void;
  clear: () => void;
  openThread: () => Promise<void>;
  reply: () => Promise<void>;
  close: () => Promise<void>;
}

const BLANK = { subject: "", body: "" };

export const useCommunitySupportStore = create<SupportState>()((set, get) => {
  const threads = useSupportThreadsStore.getState;
  /** Only a write's own outcome ends `sending`, or a second one could start beside it. */
  const show = (open: Pane) =>
    set({ open, ...(get().flash.kind === "refused" && { flash: { kind: "idle" } }) });

  /** Answers the conversation's reference when the write went through. */
  async function write(
    send: () => Promise<SupportWriteOutcome>,
    onceSent?: () => void,
  ): Promise<string | null> {
    if (get().flash.kind === "sending") return null;
    set({ flash: { kind: "sending", to: get().open.ref } });
    const answer = await askForAccount(send, REFUSED_UNREACHABLE);
    if (answer) set({ flash: answer.kind === "ok" ? { kind: "idle" } : answer });
    if (answer?.kind !== "ok") return null;
    onceSent?.();
    void threads().reload();
    return answer.ref;
  }

  async function read(ref: string): Promise<void> {
    const answer = await askForAccount(() => bridge().communitySupportThread(ref), UNREACHABLE);
    if (!answer || get().open.ref !== ref) return;
    if (answer.kind !== "ok") return set({ open: { kind: "failed", ref, word: answer.kind } });
    set({ open: { kind: "ready", ref, messages: answer.messages } });
    if (!threads().value?.some((thread) => thread.ref === ref && thread.unread)) return;
    const marked = await askForAccount(() => bridge().communitySupportAct(ref, "read"), REFUSED_UNREACHABLE);
    if (marked?.kind === "ok") await threads().reload();
  }

  return {
    open: { kind: "none" },
    flash: { kind: "idle" },
    newDraft: BLANK,
    replyDrafts: {},

    editNew: (change) => set({ newDraft: { ...get().newDraft, ...change } }),
    editReply: (ref, text) => set({ replyDrafts: { ...get().replyDrafts, [ref]: text } }),
    startNew: () => show({ kind: "new" }),

    clear() {
      set({ newDraft: BLANK });
      show({ kind: "none" });
    },

    select(ref) {
      show({ kind: "loading", ref });
      return read(ref);
    },

    async openThread() {
      const { subject, body } = get().newDraft;
      const ref = await write(
        () => bridge().communitySupportOpen(subject, body),
        () => set({ newDraft: BLANK }),
      );
      if (ref && get().open.kind === "new") await get().select(ref);
    },

    async reply() {
      const { open, replyDrafts, editReply } = get();
      if (open.kind !== "ready") return;
      const { ref } = open;
      const wasSent = await write(
        () => bridge().communitySupportAct(ref, "reply", replyDrafts[ref]),
        () => editReply(ref, ""),
      );
      // Whoever has gone on to another conversation is not pulled back.
      if (wasSent && get().open.ref === ref) await read(ref);
    },

    async close() {
      const { open } = get();
      if (open.kind === "ready") await write(() => bridge().communitySupportAct(open.ref, "close"));
    },
  };
});

const noteUnsent = watchUnsavedWork();
useCommunitySupportStore.subscribe(({ newDraft, replyDrafts }) =>
  noteUnsent([...Object.values(newDraft), ...Object.values(replyDrafts)].some((text) => text !== "")),
);

keepTypedTextWithAccount({
  blank: { newDraft: BLANK, replyDrafts: {} },
  read() {
    const { newDraft, replyDrafts } = useCommunitySupportStore.getState();
    return { newDraft, replyDrafts: unsentDrafts(replyDrafts) };
  },
  show: (typed) =>
    useCommunitySupportStore.setState({
      ...typed,
      open: { kind: typed.newDraft === BLANK ? "none" : "new" },
      flash: { kind: "idle" },
    }),
});
