/*
 * Draws one conversation: its messages, the answer that is still coming, and a notice when an
 * answer failed or is missing. What is under way comes from the assistant store and is shown only
 * in the conversation where the question was asked. Messages held back by the spoiler filter are
 * drawn as a placeholder bubble. A long thread is drawn in part, beginning with its newest
 * messages, and the scroller follows the end unless the reader has gone back.
 */
import { useEffect, useRef, useState } from "react";

import type { AssistantConversation, AssistantMessage } from "../../../common/ai/assistant.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { useDrawnRows } from "../../widgets/use-drawn-rows.ts";
import { AiErrorNotice } from "../ai-error-actions.tsx";
import { MarkdownPreview } from "../wiki-linked-text.tsx";
import { AskTavroScene } from "./ask-tavro-scene.tsx";
import { askUnanswered, awaitsAnswer, retryFailedAsk, useAssistantStore } from "./assistant-store.ts";
import { heldBackMessages } from "./held-back-messages.ts";
import { HeldBackBubble, MessageBubble } from "./message-bubble.tsx";
import { useIsLargeWindow } from "./sanctum-chrome.tsx";

/** Years of questions in one conversation would take seconds to draw, and again with every answer. */
const MESSAGES_AT_A_TIME = 30;

interface ThreadProps {
  conversation: AssistantConversation | undefined;
  onOpenRail: () => void;
}

export function Thread({ conversation, onOpenRail }: ThreadProps) {
  const messages = conversation?.messages ?? [];
  // The store keeps one running question and one last error for all conversations. Without this
  // comparison, a wait or an error would show up in whichever conversation is open.
  const wasAskedHere = useAssistantStore((state) => state.askedConversationId === state.activeConversationId);
  const isWaiting = useAssistantStore((state) => state.inFlight) && wasAskedHere;
  const error = useAssistantStore((state) => (wasAskedHere ? state.lastError : null));
  const errorKind = useAssistantStore((state) => state.lastErrorKind);
  const entries = useWorldStore((world) => world.entries);
  const heldBack = heldBackMessages(messages, entries, useSpoilerThreshold());
  const isLarge = useIsLargeWindow();
  const scroller = useEndKeptInView(isWaiting, messages.length > 0);
  // The length is taken once, so a new message does not move the window. With 100 messages at
  // first and 30 of them drawn, 70 are skipped, and the 101st is drawn as the 31st. The count
  // lasts as long as this mount, so another conversation needs a new mount to get its own.
  const [lengthAtFirst] = useState(messages.length);
  const [drawn, edge] = useDrawnRows(lengthAtFirst, MESSAGES_AT_A_TIME);
  const notDrawn = lengthAtFirst - drawn;

  return (
    <section ref={scroller} className="hvk-ask__work" aria-label="Conversation">
      <div className="hvk-thread" data-testid="halvek-thread">
        <div className="ask-thread__rail-button">
          <Button size="small" icon="panel-left" onClick={onOpenRail}>
            Conversations
          </Button>
        </div>
        {messages.length === 0 && !isWaiting && error === null && (
          <div className="ask-thread__empty">
            {!isLarge && <AskTavroScene compact />}
            <EmptyState
              icon="feather"
              title="Nothing asked yet"
              body="Tavro answers from your entries alone, and shows which ones it drew on. The entries that bear on a question are sent with it."
            />
          </div>
        )}
        {notDrawn > 0 && <span ref={edge} />}
        {messages
          .slice(notDrawn)
          .map((message, place) =>
            heldBack.has(message.id) ? (
              <HeldBackBubble key={message.id} role={message.role} />
            ) : (
              <MessageBubble
                key={message.id}
                message={message}
                proceeded={
                  message.breadthWarning !== undefined && wasAnsweredLater(messages, notDrawn + place)
                }
              />
            ),
          )}
        {isWaiting && <ComingAnswer />}
        {!isWaiting && error === null && conversation && awaitsAnswer(conversation, heldBack) && (
          <Unanswered />
        )}
        {error !== null && (
          <AiErrorNotice
            kind={errorKind}
            message={error}
            testId="halvek-error"
            where="Tavro AI · Ask Tavro"
            onRetry={() => void retryFailedAsk()}
          />
        )}
      </div>
    </section>
  );
}

/** Under the warning itself or, when other questions came first, under its own question once more. */
function wasAnsweredLater(messages: readonly AssistantMessage[], place: number): boolean {
  // The place is that of the warning in the whole thread, not in the drawn part. Its question is
  // the nearest message of the user before it.
  const question = messages.slice(0, place).findLast(({ role }) => role === "user")?.content;
  return messages.slice(place + 1).some(({ role, content }, later) => {
    // The slice begins one after the warning, so this is the message directly before the one being
    // tested. Take question Q at 0, its warning at 1, R at 2, an answer at 3, Q again at 4 and an
    // answer at 5. The answer at 3 follows R and does not count, while the one at 5 follows Q and
    // does. An empty answer never counts.
    const before = messages[place + later];
    const isItsAnswer = later === 0 || (before?.role === "user" && before.content === question);
    return role === "assistant" && content !== "" && isItsAnswer;
  });
}

function Unanswered() {
  // Read without regard to the conversation: a question running in another one disables the button
  // here too.
  const inFlight = useAssistantStore((state) => state.inFlight);
  return (
    <div className="ask-line" data-testid="halvek-unanswered">
      <span className="hvk-note">Your last question still waits for its answer.</span>
      <Button size="small" disabled={inFlight} onClick={() => void askUnanswered()}>
        Ask it again
      </Button>
    </div>
  );
}

/** The only part of the screen that is drawn again while an answer grows. */
function ComingAnswer() {
  // The growing text is read here and not in Thread, so a new piece of it does not by itself draw
  // the whole list of messages again.
  const text = useAssistantStore((state) => state.streamingAnswer);
  if (!text) {
    return (
      <p className="hvk-message" role="status" data-testid="halvek-thinking-indicator">
        <em className="hvk-message__text">Reading your world…</em>
      </p>
    );
  }
  return (
    <article
      className="hvk-message"
      aria-live="polite"
      aria-busy="true"
      data-testid="halvek-streaming-answer"
    >
      <p className="hvk-message__text">
        <MarkdownPreview compact value={withoutUnfinishedLink(text)} />
        <span className="hvk-caret" />
      </p>
    </article>
  );
}

/** Half a link would show a file name, perhaps that of a hidden entry. */
function withoutUnfinishedLink(text: string): string {
  const opened = text.lastIndexOf("[[");
  // "See [[hu" is cut to "See ", because its last opening has no closing after it. A lone bracket
  // at the very end goes too, since the next piece may make it a link.
  return opened > text.lastIndexOf("]]") ? text.slice(0, opened) : text.replace(/\[$/, "");
}

/** Follows the thread as it grows, unless the person has gone back to read. Asking returns to the end. */
function useEndKeptInView(isWaiting: boolean, hasBegun: boolean) {
  const scroller = useRef<HTMLElement>(null);
  // Before the first question, what stands there is read from its beginning.
  const isFollowing = useRef(hasBegun);
  // Somebody who has scrolled up and then asks is taken back to the end. When the wait is over
  // nothing is reset, so scrolling up during an answer still holds.
  useEffect(() => {
    if (isWaiting) isFollowing.current = true;
  }, [isWaiting]);

  // Works through refs alone, so one observer and one listener serve for the whole mount.
  useEffect(() => {
    const { current: element } = scroller;
    if (!element?.firstElementChild) return undefined;
    let lastTop = 0;
    const noteScroll = () => {
      // A few pixels of slack, because scroll positions can be fractions and need not meet the end
      // exactly.
      const isAtEnd = element.scrollHeight - element.scrollTop - element.clientHeight < 8;
      // Only a move upwards stops the following. When the thread has grown past a scroll that was
      // going down, the position is short of the end although nobody went back. Reaching the end
      // starts it again.
      if (isAtEnd || element.scrollTop < lastTop) isFollowing.current = isAtEnd;
      lastTop = element.scrollTop;
    };
    const growth = new ResizeObserver(() => {
      if (isFollowing.current) element.scrollTop = element.scrollHeight;
    });
    // The content is observed and not the scroller, whose own box need not change when the thread
    // grows. An observer also reports once at the start, which brings a thread that has messages
    // to its end.
    growth.observe(element.firstElementChild);
    element.addEventListener("scroll", noteScroll);
    return () => {
      growth.disconnect();
      element.removeEventListener("scroll", noteScroll);
    };
  }, []);
  return scroller;
}
