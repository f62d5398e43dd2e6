/*
 * Holds the box in which a question is written, with the notices that concern it and the buttons
 * to stop or send. The text lives in the assistant store, not here: typing, dictation and the
 * example questions write to it, and `askDraft` takes the question from there. Notices are worked
 * out from the conversation, the open world and the spoiler threshold.
 */
import { type KeyboardEvent, useMemo } from "react";

import type { AssistantConversation } from "../../../common/ai/assistant.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { useShownEntries, useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { useDictation } from "../../widgets/field-frame.ts";
import { type AiAvailability, AiStatusNotice } from "../ai-status.tsx";
import { SpoilerFilterNote } from "../spoiler-filter-note.tsx";
import {
  askDraft,
  cancelAsk,
  draftOf,
  leaveDraft,
  prepareQuestion,
  setDraft,
  useAssistantStore,
} from "./assistant-store.ts";
import { usePinnedContextStore } from "./pinned-context-store.ts";
import { SanctumWaveform } from "./sanctum-chrome.tsx";
import { isAnyHeldBack } from "./written-questions.ts";

/**
 * Shared by the textarea, the dictation control and `focusComposer`, which finds the box by it.
 * The box must therefore be on the page once at most.
 */
const INPUT_ID = "halvek-question";

/**
 * Does nothing while no composer is on the page.
 */
export const focusComposer = (): void => document.getElementById(INPUT_ID)?.focus();

interface ComposerProps {
  /**
   * Undefined when the next question begins a new conversation.
   */
  conversation: AssistantConversation | undefined;
  ai: AiAvailability;
  isContextOpen: boolean;
  onToggleContext: () => void;
}

export function Composer({ conversation, ai, isContextOpen, onToggleContext }: ComposerProps) {
  const threshold = useSpoilerThreshold();
  // The store keeps a list of written questions, and the threshold takes part in choosing which
  // one stands in the box. It is empty text when none does.
  const draft = useAssistantStore((state) => draftOf(state, threshold));
  const isHeldBack = useAssistantStore(({ written }) => isAnyHeldBack(written, threshold));
  const inFlight = useAssistantStore((state) => state.inFlight);
  const pinned = usePinnedContextStore((state) => state.pinnedIds.length);
  const entries = useWorldStore((world) => world.entries);
  // Undefined without a conversation, without a focused entry, or when the open world lacks that
  // entry; the note about it is then left out.
  const focused = conversation && focusedEntryOf(conversation, entries);
  // Remembered between renders, since the composer draws again at each letter and this may search
  // for many ids.
  const isFromElsewhere = useMemo(() => drewOnOtherWorld(conversation, entries), [conversation, entries]);
  const dictate = useDictation();
  // `askDraft` tests for blank text and a running question again, but `ai.canUse` is tested here
  // alone.
  const canAsk = ai.canUse && !inFlight && draft.trim() !== "";

  // Serves both the form's submit and the Enter key. The key does not pass through the disabled
  // button, so `canAsk` is tested here too. A failed ask ends in the store's `lastError` and not
  // in a rejection, so the recheck follows it as well.
  function ask(event: { preventDefault(): void }): void {
    // Comes before the test, so that a refused question neither reloads the page nor leaves a line
    // break in the box.
    event.preventDefault();
    // The notice may be out of date by now, either way.
    if (canAsk) void askDraft().then(() => (ai.status?.kind === "eligible" ? undefined : ai.recheck()));
  }
  // Shift+Enter keeps its usual line break. While an input method is composing, Enter confirms the
  // characters and must not send the half-written question.
  function askOnEnter(event: KeyboardEvent): void {
    if (event.key === "Enter" && !event.shiftKey && !event.nativeEvent.isComposing) ask(event);
  }

  // An emptied question is cleared away on key up or on blur, not in `onChange`. Blur covers text
  // that was removed without a key, such as by a cut from the menu.
  return (
    <form className="hvk-composer" onSubmit={ask}>
      <h1 className="hvk-title">Ask your world</h1>
      <AiStatusNotice ai={ai} stillWorks="Your conversations can still be read." />
      <SpoilerFilterNote holdsBack={isHeldBack} />
      {isFromElsewhere && (
        <p className="hvk-note" data-testid="halvek-other-world">
          None of the entries that this conversation drew on is in this world. A new question is answered from
          the world that is open.
        </p>
      )}
      {focused && (
        <p className="hvk-note" data-testid="halvek-focused-entry">
          This conversation is about <LinkToEntry id={focused.entry.id} types={[focused.type]} />.
        </p>
      )}
      <textarea
        id={INPUT_ID}
        className="hvk-input hvk-input--prose"
        rows={4}
        aria-label="Your question"
        autoFocus
        value={draft}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={askOnEnter}
        onKeyUp={leaveDraft}
        onBlur={leaveDraft}
        data-testid="halvek-input"
      />
      <div className="hvk-actions">
        <Button
          look="quiet"
          icon="pin"
          className="ask-flush"
          pressed={isContextOpen}
          onClick={onToggleContext}
        >
          Context {pinned > 0 && <span className="hvk-count">{pinned}</span>}
        </Button>
        <span className="ask-composer__voice">
          {dictate?.({
            value: draft,
            onChange: setDraft,
            label: "Dictate",
            controlId: INPUT_ID,
            drawListening: (input) => <SanctumWaveform {...input} />,
          })}
        </span>
        {inFlight && (
          <Button look="quiet" onClick={cancelAsk} data-testid="halvek-cancel">
            Stop
          </Button>
        )}
        <Button look="primary" type="submit" disabled={!canAsk} data-testid="halvek-ask">
          Ask
        </Button>
      </div>
      <ExampleQuestions
        onChoose={(question) => {
          // Nothing is sent yet. The focus then goes from the clicked button to the box, where the
          // question can be changed or sent with Enter.
          prepareQuestion(question);
          focusComposer();
        }}
      />
    </form>
  );
}

/** The entry that the conversation is about, if the open world has it. */
export const focusedEntryOf = (
  { focusedEntryId, focusedEntryType }: AssistantConversation,
  entries: readonly AnyEntry[],
): AnyEntry | undefined =>
  focusedEntryId ? findEntryById(entries, focusedEntryId, focusedEntryType) : undefined;

/** Conversations belong to the person, and are in the rail whichever world is open. */
function drewOnOtherWorld(
  conversation: AssistantConversation | undefined,
  entries: readonly AnyEntry[],
): boolean {
  // Messages without retrieved ids, such as a question still waiting for its answer, add nothing.
  const ids = conversation?.messages.flatMap(({ retrievedEntryIds = [] }) => retrievedEntryIds) ?? [];
  // One entry found is enough to keep the notice away: of three ids, one match gives false and
  // none gives true. A conversation that drew on nothing gives false too.
  return ids.length > 0 && !ids.some((id) => findEntryById(entries, id));
}

function exampleQuestions(entries: readonly AnyEntry[]): string[] {
  // The names on the left must keep the order of the types on the right.
  const [character, event, place] = ["character", "event", "place"].map((type) => {
    const rows = entryIndexOf(entries).byType.get(type) ?? [];
    // With 3 rows, a random 0.5 gives floor(1.5) = 1, the second row. With no rows the index is 0,
    // the lookup is undefined and the bracketed placeholder is used below.
    return rows[Math.floor(Math.random() * rows.length)]?.entry.name;
  });
  return [
    `Who is ${character ?? "[a character from your world]"}?`,
    `What happened during ${event ?? "[an event]"}?`,
    `Which characters live in ${place ?? "[a place]"}?`,
    `What faction is ${character ?? "[character]"} aligned with?`,
  ];
}

function ExampleQuestions({ onChoose }: { onChoose: (question: string) => void }) {
  // Names come from the shown entries, not from the world's full list that `Composer` uses for its
  // lookups.
  const entries = useShownEntries();
  // The picks are random, so without the memo the examples would change at each letter typed. They
  // are drawn again when the shown entries change.
  const questions = useMemo(() => exampleQuestions(entries), [entries]);
  return (
    <div className="hvk-examples" data-testid="halvek-example-list">
      <span className="hvk-note">Try:</span>
      {questions.map((question, place) => (
        <button
          key={question}
          type="button"
          title="Put this question in the box (it is not sent until you press Ask)"
          onClick={() => onChoose(question)}
          data-testid={`halvek-example-${place}`}
        >
          {question}
        </button>
      ))}
    </div>
  );
}
