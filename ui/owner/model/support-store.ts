/** The support inbox. A conversation is known by its reference alone. */
import { create } from "zustand";

import type { SupportMessage, SupportStatus } from "../../../common/community/support.ts";
import { counted } from "../../../common/display-words.ts";
import type { SupportThreadView } from "../../../common/owner/answers.ts";
import type { OwnerFailure } from "../../../common/owner/failures.ts";
import type { OwnerOperationRequest } from "../../../common/owner/operations.ts";
import { keepTypedTextWithAccount, unsentDrafts } from "../../community/model/session-reset.ts";
import { dateAndTime } from "../../widgets/written-dates.ts";
import { newestQuestion } from "../../services/newest-question.ts";
import { ownerCallsOf } from "./owner-calls.ts";

interface OwnerSupportState {
  inbox: SupportThreadView[] | null;
  loadFailure: OwnerFailure | null;
  /**
   * "none" declares `ref` as undefined so that `open.ref` can be compared without looking at the
   * kind first, as `write` does.
   */
  open:
    | { kind: "none"; ref?: undefined }
    | { kind: "loading"; ref: string }
    | { kind: "ready"; ref: string; messages: SupportMessage[] }
    | { kind: "failed"; ref: string; failure: OwnerFailure };
  /**
   * One write at a time for the whole inbox, whichever conversation it belongs to.
   */
  saving: "reply" | "status" | null;
  /** The conversation whose reply is on its way. */
  replyingTo: string | null;
  /** What became of the last write to a conversation, by reference, when it failed. */
  failures: Readonly<Record<string, OwnerFailure>>;
  /** By reference, so that no text can reach another customer than the one it was written for. */
  drafts: Readonly<Record<string, string>>;
  editDraft: (ref: string, text: string) => void;
  load: () => Promise<void>;
  select: (ref: string) => Promise<void>;
  reply: () => Promise<void>;
  setStatus: (status: SupportStatus) => Promise<void>;
}

export const useOwnerSupportStore = create<OwnerSupportState>()((set, get, store) => {
  // Drafts outlive a reset of this store. Keeping them with the right account is left to the
  // registration below, which reads and shows them.
  const { run } = ownerCallsOf(store, ({ drafts }) => ({ drafts }));
  // Two separate questions, so that reloading the inbox does not make a thread's answer unwanted,
  // or the other way round.
  const [askInbox, askThread] = [newestQuestion(), newestQuestion()];

  // Shows one thread if it is still the one last asked for, then settles a draft that turns out to
  // have been delivered.
  async function read(ref: string): Promise<void> {
    const isWanted = askThread();
    const answer = await run({ op: "support-thread", ref });
    if (!answer || !isWanted()) return;
    if (!answer.ok) return set({ open: { kind: "failed", ref, failure: answer } });
    const { messages } = answer.value;
    set({ open: { kind: "ready", ref, messages } });
    // When only the answer was lost, the reply is there. Sent again, it would reach the customer twice.
    const last = messages.at(-1);
    // The draft counts as delivered when the last message is the owner's and has the same text
    // once the draft is trimmed: " Gladly " matches "Gladly". Then the draft is emptied and the
    // failure kept for this conversation is removed. With no draft the comparison is with
    // undefined, and nothing changes.
    const { drafts, failures } = get();
    if (last?.author !== "owner" || last.body !== drafts[ref]?.trim()) return;
    const { [ref]: _untrue, ...others } = failures;
    set({ failures: others, drafts: { ...drafts, [ref]: "" } });
  }

  // Sends a reply or a new status, records how it ended under the conversation's reference, and
  // then reads again what may have changed.
  async function write(
    request: OwnerOperationRequest<"support-reply" | "support-set-status">,
  ): Promise<void> {
    // A second write is dropped without a word while one is on its way, so a double press sends
    // one reply.
    if (get().saving) return;
    const isReply = request.op === "support-reply";
    // Starting again takes away this conversation's earlier failure and keeps those of the others.
    const { [request.ref]: _earlier, ...failures } = get().failures;
    set({ saving: isReply ? "reply" : "status", replyingTo: isReply ? request.ref : null, failures });
    const answer = await run(request);
    if (!answer) return;
    set({
      saving: null,
      replyingTo: null,
      failures: answer.ok ? failures : { ...failures, [request.ref]: answer },
    });
    if (answer.ok && isReply) get().editDraft(request.ref, "");
    // After a failure nothing can be sent from there until it is known whether the reply arrived.
    const readAgain = answer.ok ? read : get().select;
    // The inbox is read again after a failure too, because the write may have arrived. The thread
    // is read again after a reply, and then only if the owner has not moved to another
    // conversation.
    await Promise.all([get().load(), isReply && get().open.ref === request.ref && readAgain(request.ref)]);
  }

  return {
    inbox: null,
    loadFailure: null,
    open: { kind: "none" },
    saving: null,
    replyingTo: null,
    failures: {},
    drafts: {},

    editDraft: (ref, text) => set({ drafts: { ...get().drafts, [ref]: text } }),

    async load() {
      const isWanted = askInbox();
      const answer = await run({ op: "support-inbox" });
      if (answer && isWanted())
        set(answer.ok ? { inbox: answer.value.inbox, loadFailure: null } : { loadFailure: answer });
    },

    select(ref) {
      // Leaving "ready" before the read starts makes reply and setStatus do nothing until the
      // messages are there.
      set({ open: { kind: "loading", ref } });
      return read(ref);
    },

    async reply() {
      // The reference and the text are taken together when the reply is called, so opening another
      // conversation afterwards does not redirect it.
      const { open, drafts } = get();
      if (open.kind === "ready")
        await write({ op: "support-reply", ref: open.ref, body: drafts[open.ref] ?? "" });
    },

    async setStatus(status) {
      const { open } = get();
      if (open.kind === "ready") await write({ op: "support-set-status", ref: open.ref, status });
    },
  };
});

keepTypedTextWithAccount<OwnerSupportState["drafts"]>({
  name: "owner-support",
  blank: {},
  subscribe: useOwnerSupportStore.subscribe,
  read: () => unsentDrafts(useOwnerSupportStore.getState().drafts),
  show: (drafts) => useOwnerSupportStore.setState({ drafts }),
});

const isWaiting = ({ status, lastAuthor }: SupportThreadView) => status === "open" && lastAuthor !== "owner";

export function waitingCount(inbox: readonly SupportThreadView[]): number {
  return inbox.filter(isWaiting).length;
}

/**
 * An open conversation whose last word was the owner's gets no turn: `whoseTurn` is false there,
 * and the filter removes it together with its separator.
 */
export function threadLine(thread: SupportThreadView): string {
  const whoseTurn = isWaiting(thread)
    ? "Waiting for you"
    : thread.status === "answered" && "Waiting for the customer";
  return [
    thread.ref,
    counted(thread.messageCount, "message"),
    `updated ${dateAndTime(thread.updatedAt)}`,
    whoseTurn,
  ]
    .filter(Boolean)
    .join(" · ");
}
