/** The conversation on screen, and all that was typed and not sent. One write runs at a time. */
import { create } from "zustand";

import type {
  SupportMessage,
  SupportThread,
  SupportWriteOutcome,
} from "../../../common/community/support.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { newestQuestion } from "../../services/newest-question.ts";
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
  | { kind: "sending"; to: string | undefined };

/** Stands for the new conversation, which has no reference yet. */
export const NEW_CONVERSATION = "";

interface SupportState {
  open: Pane;
  flash: Flash;
  /** Why the last write did not go through, by reference: whoever has gone elsewhere finds it when they come back. */
  refusals: Readonly<Record<string, string>>;
  newDraft: { subject: string; body: string };
  /** By reference, so that no text can reach another conversation than the one it was typed in. */
  replyDrafts: Readonly<Record<string, string>>;
  editNew: (change: Partial<SupportState["newDraft"]>) => void;
  editReply: (ref: string, text: string) => void;
  select: (ref: string) => Promise<void>;
  /** Fetches what has been added to the open conversation. A failure leaves it as it is. */
  catchUp: () => Promise<void>;
  startNew: () => void;
  clear: () => void;
  openThread: () => Promise<void>;
  reply: () => Promise<void>;
  close: () => Promise<void>;
}

const BLANK = { subject: "", body: "" };

/** The answer may be lost after the text has arrived. Whoever is told that it was not sent would send it twice. */
async function unlessItArrived(
  outcome: SupportWriteOutcome,
  findSent: () => Promise<string | undefined>,
): Promise<SupportWriteOutcome> {
  if (outcome.kind === "ok" || outcome.refusal !== "unreachable") return outcome;
  const ref = await findSent();
  return ref === undefined ? outcome : { kind: "ok", ref };
}

export const useCommunitySupportStore = create<SupportState>()((set, get) => {
  const threads = useSupportThreadsStore.getState;
  const askThread = newestQuestion();
  function noteRefusal(to = NEW_CONVERSATION, refusal?: string): void {
    const { [to]: _earlier, ...others } = get().refusals;
    set({ refusals: refusal === undefined ? others : { ...others, [to]: refusal } });
  }

  /** Answers the conversation's reference when the write went through. */
  async function write(
    send: () => Promise<SupportWriteOutcome>,
    onceSent?: () => void,
  ): Promise<string | null> {
    if (get().flash.kind === "sending") return null;
    const to = get().open.ref;
    set({ flash: { kind: "sending", to } });
    noteRefusal(to);
    const answer = await askForAccount(send, REFUSED_UNREACHABLE, { outlastsArrival: true });
    if (!answer) return null;
    set({ flash: { kind: "idle" } });
    if (answer.kind !== "ok") {
      noteRefusal(to, answer.refusal);
      return null;
    }
    onceSent?.();
    void threads().reload();
    return answer.ref;
  }

  async function read(ref: string, { isAsked = true } = {}): Promise<void> {
    const isWanted = askThread();
    const answer = await askForAccount(() => bridge().communitySupportThread(ref), UNREACHABLE);
    if (!isWanted() || get().open.ref !== ref) return;
    // The service has only now said who is here.
    if (!answer) return read(ref, { isAsked });
    if (answer.kind !== "ok") {
      if (isAsked) set({ open: { kind: "failed", ref, word: answer.kind } });
      return;
    }
    set({ open: { kind: "ready", ref, messages: answer.messages } });
    const row = () => threads().value?.find((thread) => thread.ref === ref);
    // The list may be older than a reply that was just read, which would be called new for ever after.
    if (row()?.messageCount !== answer.messages.length) await threads().reload();
    if (!row()?.unread) return;
    const marked = await askForAccount(() => bridge().communitySupportAct(ref, "read"), REFUSED_UNREACHABLE);
    if (marked?.kind === "ok") await threads().reload();
  }

  return {
    open: { kind: "none" },
    flash: { kind: "idle" },
    refusals: {},
    newDraft: BLANK,
    replyDrafts: {},

    editNew: (change) => set({ newDraft: { ...get().newDraft, ...change } }),
    editReply: (ref, text) => set({ replyDrafts: { ...get().replyDrafts, [ref]: text } }),
    startNew: () => set({ open: { kind: "new" } }),

    clear() {
      set({ newDraft: BLANK, open: { kind: "none" } });
      noteRefusal();
    },

    select(ref) {
      set({ open: { kind: "loading", ref } });
      return read(ref);
    },

    async catchUp() {
      const { open } = get();
      if (open.kind === "ready") await read(open.ref, { isAsked: false });
    },

    async openThread() {
      const { subject, body } = get().newDraft;
      const known = threads().value;
      const findSent = async () => {
        const now = await bridge().communitySupportThreads();
        const isNew = ({ ref, subject: given }: SupportThread) =>
          given === subject.trim() && known?.every((thread) => thread.ref !== ref);
        return now.kind === "ok" ? now.threads.find(isNew)?.ref : undefined;
      };
      const ref = await write(
        async () => unlessItArrived(await bridge().communitySupportOpen(subject, body), findSent),
        () => set({ newDraft: BLANK }),
      );
      if (ref && get().open.kind === "new") await get().select(ref);
    },

    async reply() {
      const { open, replyDrafts, editReply } = get();
      if (open.kind !== "ready") return;
      const { ref, messages } = open;
      const text = replyDrafts[ref];
      const findSent = async () => {
        const now = await bridge().communitySupportThread(ref);
        const later = now.kind === "ok" ? now.messages.slice(messages.length) : [];
        return later.some(({ author, body }) => author === "customer" && body === text?.trim())
          ? ref
          : undefined;
      };
      const wasSent = await write(
        async () => unlessItArrived(await bridge().communitySupportAct(ref, "reply", text), findSent),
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

keepTypedTextWithAccount({
  name: "support",
  blank: { newDraft: BLANK, replyDrafts: {} },
  subscribe: useCommunitySupportStore.subscribe,
  read() {
    const { newDraft, replyDrafts } = useCommunitySupportStore.getState();
    return { newDraft, replyDrafts: unsentDrafts(replyDrafts) };
  },
  show: (typed) =>
    useCommunitySupportStore.setState({
      ...typed,
      open: { kind: typed.newDraft.subject + typed.newDraft.body === "" ? "none" : "new" },
      flash: { kind: "idle" },
      refusals: {},
    }),
});
