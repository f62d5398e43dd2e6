/*
 * Draws one message of a conversation: a question as plain text, an answer as Markdown with its
 * sources and whatever follow-up cards it carries. A separate bubble stands in for a message that
 * the spoiler filter holds back and takes only the role, so the content cannot reach it. The
 * sources are worked out at render from the message and the entries shown at present, so they
 * follow the filter.
 */
import { useState } from "react";

import type { AssistantMessage } from "../../../common/ai/assistant.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { entryRoute } from "../../store/entry-route.ts";
import { entryKey, type AnyEntry } from "../../store/loaded-entry.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { classNames } from "../../widgets/class-names.ts";
import { MarkdownPreview } from "../wiki-linked-text.tsx";
import { useAssistantStore } from "./assistant-store.ts";
import { BreadthPanel } from "./breadth-panel.tsx";
import { entriesReadFor } from "./held-back-messages.ts";
import { MissingEntities } from "./missing-entities.tsx";
import { ProposalCard } from "./proposal-card.tsx";

interface MessageBubbleProps {
  message: AssistantMessage;
  /** Its breadth warning was followed by an answer. */
  proceeded?: boolean;
}

export function MessageBubble({ message, proceeded = false }: MessageBubbleProps) {
  const { id, role, content, breadthWarning, proposedEntry } = message;
  // The initialiser runs once, on mount, and reads the store without subscribing. The value
  // therefore outlasts the stream: were it read live, an answer that the person had watched being
  // written would gain the arrival class as soon as the streaming ended.
  const [wasWatched] = useState(() => useAssistantStore.getState().streamedMessageId === id);
  const common = { "data-role": role, "data-testid": `halvek-message-${role}` };
  // The text of a question goes in as it was typed, so Markdown signs in it stay visible.
  if (role === "user") {
    return (
      <p {...common} className="hvk-message">
        {content}
      </p>
    );
  }
  return (
    <article {...common} className={classNames("hvk-message", !wasWatched && "hvk-arrive")}>
      {content !== "" && (
        <>
          <p className="hvk-message__text">
            <MarkdownPreview compact value={content} />
          </p>
          <DrawnFromRow message={message} />
        </>
      )}
      {content === "" && breadthWarning && !proceeded && (
        <em className="hvk-message__text">Holding on the answer until you choose how to filter…</em>
      )}
      <MissingEntities message={message} />
      {proposedEntry && <ProposalCard messageId={id} proposal={proposedEntry} />}
      {breadthWarning && <BreadthPanel messageId={id} warning={breadthWarning} proceeded={proceeded} />}
    </article>
  );
}

/** Stands for a message that may tell what the spoiler filter hides. */
export function HeldBackBubble({ role }: Pick<AssistantMessage, "role">) {
  // Picks the wording and the test id, and gives the inner text class to answers alone.
  const isAnswer = role === "assistant";
  return (
    <p
      className="hvk-message"
      data-role={role}
      data-testid={isAnswer ? "halvek-message-held-back" : "halvek-question-held-back"}
    >
      <em className={isAnswer ? "hvk-message__text" : undefined}>
        The spoiler filter holds back this {isAnswer ? "answer" : "question"}, because it may tell what is
        hidden. {isAnswer ? "Ask again for one that does not." : "Type it again to ask it."}
      </em>
    </p>
  );
}

/** The entries that the answer cites, or else those that the model was given. */
function sourcesOf(message: AssistantMessage, entries: readonly AnyEntry[]): AnyEntry[] {
  // These rows come first in settling what a link means, and they are the fallback where the
  // answer cites nothing that can be found.
  const read = entriesReadFor(message, entries);
  const cited = extractWikiLinks(message.content).flatMap(({ id }) => {
    // A link tells no type, but the answer can only mean what the model was given.
    const meant = read.filter(({ entry }) => entry.id === id);
    // A link to something outside what the model was given is looked up among the entries passed
    // in; one that is not found there adds nothing.
    return meant.length > 0 ? meant : (findEntryById(entries, id) ?? []);
  });
  // The Set drops repeats while keeping the order of first mention. Given A, B and C, an answer
  // that links B twice yields just B, and one without links yields all three.
  return [...new Set(cited.length > 0 ? cited : read)];
}

function DrawnFromRow({ message }: { message: AssistantMessage }) {
  // Passing the shown entries keeps a hidden one out of the row, whether it was cited or merely
  // read. If none is left, the row says that no entries matched.
  const sources = sourcesOf(message, useShownEntries());
  return (
    <div className="hvk-sources" data-testid="halvek-drawn-from">
      <span className="hvk-note">Drawn from</span>
      {sources.length === 0 && (
        <em data-testid="halvek-drawn-from-none">No entries in your world matched this question.</em>
      )}
      {sources.map(({ type, entry: { id, name } }) => (
        <a
          key={entryKey(type, id)}
          className="hvk-filter"
          href={`#${entryRoute(id, type)}`}
          data-entry-type={type}
          data-testid={`halvek-source-${id}`}
        >
          <span className="hvk-dot" />
          {name}
        </a>
      ))}
    </div>
  );
}
