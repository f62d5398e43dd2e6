/*
 * Draws the column beside a session: the way back through its subjects, what is known of the
 * current one, and the means to turn elsewhere or ask the AI. Moves between subjects leave through
 * `go` and `onTurnTo`, and a topic through `running`. An AI run is instead recorded straight in
 * the sessions store, so asking the AI does not move the session on.
 */
import { AskAiButton } from "../ai/ask-ai-dialog.tsx";
import type { Surroundings } from "../offers.ts";
import {
  changed,
  DEEPEST_STACK,
  recordAiRun,
  subjectLabel,
  type NamedEntry,
  type WorldBuilderSession,
} from "../session/session.ts";
import { useSessionsStore } from "../session/sessions-store.ts";
import { EntryFacts, SubjectPicker, TopicSelect } from "./parts.tsx";
import type { RunningSession } from "./use-session.ts";

interface SessionRailProps {
  session: WorldBuilderSession;
  running: RunningSession;
  around: Surroundings;
  go: (make: Parameters<RunningSession["moveOn"]>[0]) => Promise<void>;
  onTurnTo: (entry: NamedEntry) => void;
}

export function SessionRail({ session, running, around, go, onTurnTo }: SessionRailProps) {
  const { snapshot } = around;
  // The stack holds positions in `threads`, with the current subject last, which is why the list
  // of ways back leaves the last one out. Going back cuts the stack just after the chosen depth:
  // from [0, 2, 5], choosing depth 1 leaves [0, 2]. The threads themselves are not touched.
  const { stack, threads } = session;
  // An entry shows its facts. Without an entry but with a subject, the topic select appears
  // instead; with neither, that place stays empty.
  const { entry, isBusy } = running;
  // Disables the picker at the deepest level and shows a note. The note spells the limit out as a
  // word, so it has to be changed together with `DEEPEST_STACK`.
  const isFull = stack.length >= DEEPEST_STACK;
  return (
    <>
      {stack.length > 1 && (
        <nav aria-label="Subjects">
          <h2 className="hvk-eyebrow">Go back to</h2>
          {stack.slice(0, -1).map((position, depth) => (
            <button
              key={position}
              type="button"
              className="hvk-rail-link wb-related"
              disabled={isBusy}
              onClick={() =>
                void go((before) => changed(before, { stack: before.stack.slice(0, depth + 1) }))
              }
            >
              {subjectLabel(threads[position]!.subject)}
            </button>
          ))}
        </nav>
      )}
      {entry ? (
        <EntryFacts entry={entry} snapshot={snapshot} onTurnTo={onTurnTo} />
      ) : (
        running.hasSubject && (
          <TopicSelect
            value={running.topic}
            around={around}
            onChange={(topic) => void running.chooseTopic(topic)}
          />
        )
      )}
      {snapshot.entries.length > 0 && (
        <section className="hvk-stack">
          <SubjectPicker label="Turn to an entry" snapshot={snapshot} disabled={isFull} onPick={onTurnTo} />
          {isFull && (
            <p className="hvk-note">That is six subjects deep. Go back to one before you turn to another.</p>
          )}
          <AskAiButton
            snapshot={snapshot}
            entry={entry}
            onRun={(run) =>
              useSessionsStore.getState().change(session.id, (before) => recordAiRun(before, run))
            }
          />
        </section>
      )}
    </>
  );
}
