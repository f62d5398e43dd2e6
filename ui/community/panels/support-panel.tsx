/*
 * Draws the reader's support conversations: the list on one side, and on the other the open
 * conversation, a form for a new one, or a word on why there is neither. The list comes from a
 * reading, while the open conversation, the drafts and the refusals live in the support store. The
 * two can drift apart, so the panel compares them and fetches the open conversation again when the
 * list knows of more messages. Refusals and reply drafts are kept per conversation, so moving
 * between conversations does not mix them up.
 */
import { useEffect } from "react";

import {
  codePoints,
  isSupportBody,
  isSupportSubject,
  SUPPORT_BODY_MAX,
  SUPPORT_SUBJECT_MAX,
  type SupportMessage,
  type SupportStatus,
  type SupportThread,
} from "../../../common/community/support.ts";
import { SUPPORT_EMAIL } from "../../../common/maker.ts";
import { LOST_WITH_IT } from "../../services/close-guard.ts";
import { useEachMinute } from "../../services/each-minute.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip, type ChipTone } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { supportMailLink } from "../../widgets/support-contact.ts";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { useReading, useSupportThreadsStore } from "../model/readings.ts";
import { supportRefusalMessage } from "../model/refusal-texts.ts";
import { useIsSignedIn } from "../model/session-reset.ts";
import { NEW_CONVERSATION, useCommunitySupportStore } from "../model/support-store.ts";
import { dateAndTime } from "../../widgets/written-dates.ts";
import { Absence, Messages, overLimit, PanelHead, Refusal } from "./parts.tsx";

/**
 * The record type demands an entry for each SupportStatus, so a new status does not compile until
 * it has a label and a tone.
 */
export const SUPPORT_STATUS_BADGE: Record<SupportStatus, { label: string; tone: ChipTone }> = {
  open: { label: "Open", tone: "warn" },
  answered: { label: "Answered", tone: "ok" },
  closed: { label: "Closed", tone: "neutral" },
};

export function SupportStatusBadge({ status }: { status: SupportStatus }) {
  const { label, tone } = SUPPORT_STATUS_BADGE[status];
  return <Chip tone={tone}>{label}</Chip>;
}

export function SupportPanel() {
  const threads = useReading(useSupportThreadsStore);
  const { open, refusals, replyDrafts, select, catchUp, startNew } = useCommunitySupportStore();
  const isSignedIn = useIsSignedIn();
  // Undefined while the list is missing, when nothing in it is open, or when the open conversation
  // is not in the list. What follows has to cope with that.
  const openThread = threads.value?.find(({ ref }) => ref === open.ref);
  // The conversation that is open may have been answered since.
  const isBehind =
    open.kind === "ready" &&
    openThread !== undefined &&
    openThread.unread &&
    openThread.messageCount > open.messages.length;
  // Runs when isBehind turns true, not on each render. With 4 messages held and 5 in the list, an
  // unread conversation is fetched again; once 5 are held, isBehind is false and the fetching
  // ends.
  useEffect(() => {
    if (isBehind) void catchUp();
  }, [isBehind, catchUp]);
  // Refreshes the list, which is how a new answer is noticed. It also repeats catchUp, because an
  // attempt that failed leaves isBehind true, and the effect above does not run again for an
  // unchanged value.
  useEachMinute(() => {
    void threads.load();
    if (isBehind) void catchUp();
  });

  // A row is current when it is the very object that find returned, which works because both come
  // from the same array. "Not sent" needs a refusal and a draft that still has text: once the
  // reader empties the draft, there is nothing left to send and the mark goes. A failed fetch
  // mentions the kept reply on the same condition, but for "not-found" only the refusal's own
  // sentence is shown.
  return (
    <>
      <Absence of={threads} what="your conversations" signIn={supportRefusalMessage("signed-out")} />
      <div className="community-beside">
        <section className="community-stack community-stack--close" aria-label="Your conversations">
          <div>
            <Button icon="plus" disabled={!isSignedIn} onClick={startNew}>
              New conversation
            </Button>
          </div>
          {threads.value?.map((thread) => (
            <SupportThreadRow
              key={thread.ref}
              thread={thread}
              isCurrent={thread === openThread}
              hasRefusedReply={thread.ref in refusals && Boolean(replyDrafts[thread.ref])}
              onOpen={() => void select(thread.ref)}
            />
          ))}
          <p className="hvk-note">
            You can also write to{" "}
            <a className="community-link" href={supportMailLink("Tavro")}>
              {SUPPORT_EMAIL}
            </a>
            .
          </p>
        </section>
        <section className="community-stack">
          {open.kind === "none" && threads.value && (
            <EmptyState
              icon="life-buoy"
              title={threads.value.length === 0 ? "No conversations yet" : "Choose a conversation"}
              body="Only you and Fernhollow Games can read what you write here."
            />
          )}
          {open.kind === "new" && <NewConversationForm />}
          {open.kind === "loading" && <Spinner>Fetching the conversation…</Spinner>}
          {open.kind === "failed" && (
            <ServiceNotice why="unreachable" onRetry={() => select(open.ref)}>
              {open.word === "not-found"
                ? supportRefusalMessage(open.word)
                : `Tavro could not read this conversation just now.${replyDrafts[open.ref] ? " Your unsent reply to it is kept." : ""}`}
            </ServiceNotice>
          )}
          {open.kind === "ready" && (
            <Conversation reference={open.ref} messages={open.messages} thread={openThread} />
          )}
        </section>
      </div>
    </>
  );
}

function SupportThreadRow({
  thread,
  isCurrent,
  hasRefusedReply,
  onOpen,
}: {
  thread: SupportThread;
  isCurrent: boolean;
  hasRefusedReply: boolean;
  onOpen: () => void;
}) {
  // Spans are used throughout, because a button may not contain block elements such as paragraphs.
  // For rows that are not current, undefined leaves aria-current out.
  return (
    <button
      type="button"
      className="community-choice community-thread"
      aria-current={isCurrent || undefined}
      onClick={onOpen}
    >
      <span className="community-ends">
        <span className="community-name">{thread.subject}</span>
        <SupportStatusBadge status={thread.status} />
      </span>
      {thread.unread && <span className="community-mark">New reply</span>}
      {hasRefusedReply && <span className="community-mark">Not sent</span>}
      <span className="hvk-note">
        {thread.ref} · {dateAndTime(thread.updatedAt)}
      </span>
    </button>
  );
}

function NewConversationForm() {
  // The refusal for a conversation that has no reference yet is kept under the key
  // NEW_CONVERSATION, beside those stored by thread reference.
  const {
    newDraft: { subject, body },
    flash,
    refusals: { [NEW_CONVERSATION]: refusal },
    editNew,
    openThread,
    clear,
  } = useCommunitySupportStore();
  const isSending = flash.kind === "sending";
  // There is one flash for all sending, and without a "to" it belongs to this form. While a reply
  // elsewhere is on its way, both buttons here are disabled, but the fields stay editable and the
  // busy label is not shown.
  const isBeingSent = isSending && flash.to === undefined;
  async function cancel(): Promise<void> {
    // Subject and message are joined before trimming, so a form with nothing but spaces is cleared
    // without a question. With any other text the reader is asked first, and the draft is cleared
    // only on a yes.
    if ((subject + body).trim() === "" || (await LOST_WITH_IT.confirmLeave())) clear();
  }
  // Each run of line breaks and tabs in the subject becomes one space, so a pasted "Map", line
  // break, "lost" reads "Map lost". The limits are shown for the trimmed text, while the button
  // asks isSupportSubject and isSupportBody about the text as typed.
  return (
    <>
      <PanelHead eyebrow="New conversation" title="What can we help with?" />
      {/* A one-line input would drop pasted line breaks, and run the words together. */}
      <div className="community-one-line">
        <TextAreaField
          label="Subject"
          rows={1}
          autoFocus
          placeholder="One line, so we can find it again"
          readOnly={isBeingSent}
          value={subject}
          error={overLimit(codePoints(subject.trim()), SUPPORT_SUBJECT_MAX)}
          onChange={(typed) => editNew({ subject: typed.replaceAll(/[\r\n\t]+/g, " ") })}
        />
      </div>
      <TextAreaField
        label="Message"
        rows={8}
        placeholder="What happened, what you expected, and anything you have already tried."
        hint="Text only. Please don’t include passwords or payment details."
        readOnly={isBeingSent}
        value={body}
        error={overLimit(codePoints(body.trim()), SUPPORT_BODY_MAX)}
        onChange={(typed) => editNew({ body: typed })}
      />
      {refusal !== undefined && <Refusal>{supportRefusalMessage(refusal)}</Refusal>}
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={isSending || !isSupportSubject(subject) || !isSupportBody(body)}
          busy={isBeingSent}
          busyLabel="Sending…"
          onClick={() => void openThread()}
        >
          Send to Fernhollow
        </Button>
        <Button look="quiet" disabled={isSending} onClick={() => void cancel()}>
          Cancel
        </Button>
      </div>
    </>
  );
}

function Conversation({
  reference,
  messages,
  thread,
}: {
  reference: string;
  messages: SupportMessage[];
  /**
   * Undefined when the list does not hold this conversation. It can still be read and answered:
   * the title falls back to a general one, and it is treated as not closed.
   */
  thread: SupportThread | undefined;
}) {
  const { replyDrafts, flash, refusals, editReply, reply, close } = useCommunitySupportStore();
  const refusal = refusals[reference];
  // A conversation without a draft gives an empty string, so the text field has a defined value
  // from the start.
  const draft = replyDrafts[reference] ?? "";
  const isSending = flash.kind === "sending";
  // True only for the conversation the reply is going to. If the reader opens another one
  // meanwhile, its field can be typed in, but its button waits until the sending is over.
  const isBeingSent = isSending && flash.to === reference;
  const isClosed = thread?.status === "closed";
  // Closing is not offered for a closed conversation, but the reply field stays, because a reply
  // is the way to open it again. The hint is false, and so not a text, while the conversation is
  // open.
  return (
    <>
      <PanelHead eyebrow={reference} title={thread?.subject ?? "Your conversation"}>
        {!isClosed && (
          <Button size="small" look="quiet" disabled={isSending} onClick={() => void close()}>
            Close the conversation
          </Button>
        )}
      </PanelHead>
      <Messages
        messages={messages}
        side="customer"
        names={{ owner: "⚑ Fernhollow Games", customer: "You" }}
      />
      <TextAreaField
        label="Your reply"
        hint={isClosed && "This conversation is closed. A reply opens it again."}
        readOnly={isBeingSent}
        value={draft}
        error={overLimit(codePoints(draft.trim()), SUPPORT_BODY_MAX)}
        onChange={(typed) => editReply(reference, typed)}
      />
      {refusal !== undefined && <Refusal>{supportRefusalMessage(refusal)}</Refusal>}
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={isSending || !isSupportBody(draft)}
          busy={isBeingSent}
          busyLabel="Sending…"
          onClick={() => void reply()}
        >
          Send the reply
        </Button>
      </div>
    </>
  );
}
