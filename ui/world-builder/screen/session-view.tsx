/*
 * Runs the screen of one session, from its questions to the review of what they would change.
 * `useSession` supplies the session and two ways to alter it: `change` for edits in place, and
 * `moveOn`, wrapped here as `go`, for steps that leave the current question. Answers kept in the
 * session are turned into proposed changes on the way, and these reach the world only through
 * `ReviewView`. Whether the review, an AI suggestion or the saved notice is showing is local state
 * and not part of the session.
 */
import { useMemo, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { ownCalendarOf } from "../../store/rules/calendar.ts";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page, SplitPage, WizardPage } from "../../widgets/page.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { AiSuggestions } from "../ai/ai-suggestions.tsx";
import { proposeChanges } from "../answers/proposed-changes.ts";
import { threadAnswerGroups } from "../answers/session-answers.ts";
import { isDevelopable } from "../library/field-questions.ts";
import { questionText } from "../../../common/world-builder/question.ts";
import { entryQuestionSuggestions, filledField, type Surroundings } from "../offers.ts";
import { WORLD_BUILDER_ROUTE } from "../route.ts";
import {
  changed,
  changeSuggestions,
  currentThread,
  entrySubject,
  markSaved,
  openSubject,
  reopenQuestion,
  settleQuestion,
  subjectLabel,
  withCurrentQuestion,
  type NamedEntry,
  type WorldBuilderSession,
} from "../session/session.ts";
import { AnswersList, SessionSummary } from "./answers-list.tsx";
import { Problem, QuestionRows, WorldBuilderSection } from "./parts.tsx";
import { QuestionStep } from "./question-step.tsx";
import { ReviewView } from "./review-view.tsx";
import { SessionRail } from "./session-rail.tsx";
import { useSession, type RunningSession } from "./use-session.ts";

interface SessionViewProps {
  session: WorldBuilderSession;
  sessions: readonly WorldBuilderSession[];
  around: Surroundings;
  /** The spoiler filter holds back some of what the AI asked. */
  isHeldBack: boolean;
}

export function SessionView({ session: stored, sessions, around, isHeldBack }: SessionViewProps) {
  // From here on the session is the one `useSession` returns, not the `stored` prop, so that what
  // is shown and what is changed are the same.
  const running = useSession(stored, sessions, around);
  const { session, isBusy, change, moveOn, entry } = running;
  const [isReviewing, setIsReviewing] = useState(false);
  // Null means no notice. An empty list still shows "Saved to your world", just without buttons to
  // develop a new entry.
  const [justCreated, setJustCreated] = useState<readonly NamedEntry[] | null>(null);
  // Holds the key and not the suggestion, which is looked up again on each render. If the
  // suggestion is no longer in the session, the lookup gives undefined and the ordinary question
  // returns.
  const [suggestionKey, setSuggestionKey] = useState<string>();
  // Worked out again only when the session or its surroundings are new objects, so an edit must
  // produce a new session and not alter the old one in place.
  const changes = useMemo(() => proposeChanges(session, around), [session, around]);
  const groups = threadAnswerGroups(session, around);
  const isEnded = session.state === "ended";

  // Comes after the hooks, whose order must not vary between renders. Each opening mounts a new
  // `ReviewView`, which therefore starts from the changes as they are at that moment.
  if (isReviewing) {
    return (
      <ReviewView
        changes={changes}
        snapshot={around.snapshot}
        onBack={() => setIsReviewing(false)}
        onSaved={async (answers, created) => {
          // All saved answers are marked in a single change: the session is passed from one
          // `markSaved` to the next, so with two answers the second builds on the result of the
          // first. Separate changes would mean a write for each answer.
          await change((before) =>
            answers.reduce((now, { thread, questionId }) => markSaved(now, thread, [questionId]), before),
          );
          // Created entries of a kind that has no questions are left out, since the notice offers
          // a button to develop each one it is given.
          setJustCreated(created.filter(({ type }) => isDevelopable(type)));
          setIsReviewing(false);
        }}
      />
    );
  }

  async function go(make: Parameters<typeof moveOn>[0]): Promise<void> {
    // If the move did not happen, the open suggestion and the saved notice stay as they were.
    // After a successful move both are cleared, because an open suggestion would otherwise cover
    // the question just moved to.
    if (!(await moveOn(make))) return;
    setSuggestionKey(undefined);
    setJustCreated(null);
  }
  // Setting the state to active lets someone turn to an entry from a session that has ended: it
  // resumes with that entry as its subject.
  const turnTo = (other: NamedEntry) =>
    void go((before) => openSubject({ ...before, state: "active" }, entrySubject(other)));
  const suggestion = session.ai.flatMap((run) => run.suggestions).find(({ key }) => key === suggestionKey);
  // Offered only for an entry in a session that is still going. The question already on screen is
  // filtered out; row keys are question ids here, which is also why a key can go straight to
  // `withCurrentQuestion`.
  const suggested =
    entry && !isEnded
      ? entryQuestionSuggestions(entry, around, sessions).filter(({ key }) => key !== running.question?.id)
      : [];

  // `confirmLeave` resolves to a boolean that is passed directly to `setIsReviewing`: true opens
  // the review, false stays with the unkept text. The review button is disabled while there are no
  // changes, and becomes the primary one once the session has ended.
  const foot = (
    <>
      <Button
        look={isEnded ? "primary" : "plain"}
        disabled={isBusy || changes.length === 0}
        onClick={() => void confirmLeave().then(setIsReviewing)}
      >
        Review and save…
      </Button>
      <span className="hvk-note" role="status">
        {changes.length > 0
          ? `${counted(changes.length, "change")} not yet in your world`
          : "Nothing waits to be saved"}
      </span>
      {!isEnded && (
        <Button
          look="quiet"
          className="hvk-end"
          disabled={isBusy}
          onClick={() => void go((before) => changed(before, { state: "ended" }))}
        >
          End session
        </Button>
      )}
    </>
  );
  // An open suggestion comes first, even in an ended session, then the closing summary, then the
  // current question. Skipping a suggestion only closes it and records nothing, which is why its
  // step has `onlySkips` and its `onPass` ignores the status.
  return (
    <Page foot={foot}>
      <SplitPage
        rail={<SessionRail session={session} running={running} around={around} go={go} onTurnTo={turnTo} />}
      >
        <div className="wb-sections">
          {running.problem && (
            <div className="hvk-stack">
              <Problem>{running.problem}</Problem>
              <Button size="small" className="wb-start" onClick={() => void running.openAgain()}>
                Open it again
              </Button>
            </div>
          )}
          {justCreated && (
            <SeverityNotice severity="ok" live>
              <p>Saved to your world.</p>
              <div className="hvk-actions">
                {justCreated.map((one) => (
                  <Button key={one.id} look="link" onClick={() => turnTo(one)}>
                    Develop {one.name}
                  </Button>
                ))}
              </div>
            </SeverityNotice>
          )}
          {suggestion ? (
            <QuestionStep
              key={suggestion.key}
              place={`${session.id} ${suggestion.key}`}
              onlySkips
              question={{ text: suggestion.question, hint: suggestion.why, answer: { type: "long-text" } }}
              progress={`Suggested by Tavro AI · ${suggestion.entries[0]?.name ?? ""}`}
              earlier={suggestion.answer === undefined ? undefined : { text: suggestion.answer }}
              snapshot={around.snapshot}
              isBusy={isBusy}
              onPass={() => setSuggestionKey(undefined)}
              onAnswer={async ({ text }) => {
                // The status is set along with the text, so a suggestion that had been dismissed
                // is open again once it is answered.
                const isKept = await change((before) =>
                  changeSuggestions(before, [suggestion.key], { answer: text, status: "open" }),
                );
                // Closed only if the answer was kept. Otherwise the step stays mounted, and the
                // false returned below makes it hold on to its draft.
                if (isKept) setSuggestionKey(undefined);
                return isKept;
              }}
            />
          ) : isEnded ? (
            <div className="wb-question">
              <WizardPage
                title="This session has ended"
                actions={
                  <>
                    <Button
                      disabled={isBusy}
                      onClick={() => void change((before) => changed(before, { state: "active" }))}
                    >
                      Carry on
                    </Button>
                    <LinkButton look="quiet" href={`#${WORLD_BUILDER_ROUTE}`}>
                      Back to World Builder
                    </LinkButton>
                  </>
                }
              >
                <SessionSummary groups={groups} />
              </WizardPage>
            </div>
          ) : (
            <CurrentQuestion running={running} around={around} />
          )}
          <AiSuggestions
            runs={session.ai}
            isBusy={isBusy}
            onAnswer={(key) => void confirmLeave().then((mayLeave) => mayLeave && setSuggestionKey(key))}
            onDismiss={(key) =>
              void change((before) => changeSuggestions(before, [key], { status: "dismissed" }))
            }
          />
          {isHeldBack && (
            <p className="hvk-note" data-testid="wb-held-back">
              The spoiler filter holds back what Tavro AI asked while it showed more, and your answers to
              that.
            </p>
          )}
          {suggested.length > 0 && (
            <WorldBuilderSection title="Or go straight to">
              <QuestionRows
                rows={suggested}
                isBusy={isBusy}
                onAnswer={({ key }) => void go((before) => withCurrentQuestion(before, key))}
              />
            </WorldBuilderSection>
          )}
          <AnswersList
            groups={groups}
            snapshot={around.snapshot}
            isBusy={isBusy}
            onChange={(subject, key) => void go((before) => reopenQuestion(before, subject, key))}
          />
        </div>
      </SplitPage>
    </Page>
  );
}

function CurrentQuestion({ running, around }: { running: RunningSession; around: Surroundings }) {
  const { session, question, entry, firstSkipped, isBusy, change } = running;
  const { subject, answers, order, statuses } = currentThread(session);
  // The entry's present name comes first, so a rename shows at once. The name noted with the
  // subject serves for the world and for an entry that is gone.
  const name = entry?.name ?? subject.name;
  // Either the questions have run out or the subject no longer exists, and `hasSubject` decides
  // which title is shown. If something was skipped, the first such question can be brought back.
  if (!question) {
    return (
      <div className="wb-question">
        <WizardPage
          title={running.hasSubject ? `No more questions about ${name}` : `${name} is no longer in the world`}
          why="Review what you have answered, or turn to something else."
          actions={
            firstSkipped && (
              <Button
                disabled={isBusy}
                onClick={() => void change((before) => withCurrentQuestion(before, firstSkipped.id))}
              >
                Ask one that I skipped
              </Button>
            )
          }
        >
          {null}
        </WizardPage>
      </div>
    );
  }
  // Looks back through the order for an answered question that names this one among its
  // follow-ups. Keys the library no longer has are passed over. Only whether one was found
  // matters, since it merely replaces the count of open questions as the reason shown.
  const led = order.findLast(
    (key) => statuses[key] === "answered" && around.library.byId.get(key)?.follow_ups.includes(question.id),
  );
  const reason = led ? "Follows from your answer" : `${running.left} still open`;
  // What is typed stays with its subject, which may have another place in a session that changed elsewhere.
  const key = `${subject.kind === "world" ? "" : `${subject.type}/${subject.id}`} ${question.id}`;
  // `onPass` compares the answer seen at render with the one in the session when the change runs.
  // If leaving saved the text, the first may be undefined and the second a new object; they
  // differ, and returning undefined leaves the session as it is. Without the test, "skipped" would
  // be settled over the fresh answer. The calendar is looked up only when there is an entry whose
  // field the question fills.
  return (
    <QuestionStep
      key={key}
      place={key}
      question={{ ...question, text: questionText(question, name) }}
      progress={`${entry ? name : subjectLabel(subject)} · ${entry ? "" : `${humanizeLabel(question.category)} · `}${reason}`}
      earlier={answers[question.id]}
      calendar={ownCalendarOf(entry && filledField(around, entry, question))}
      snapshot={around.snapshot}
      isBusy={isBusy}
      onAnswer={(answer) => change((before) => settleQuestion(before, question.id, answer))}
      // Asked whether to keep what was typed, the person may have made it the answer: that then stands.
      onPass={(status) =>
        void change((before) =>
          currentThread(before).answers[question.id] === answers[question.id]
            ? settleQuestion(before, question.id, status)
            : undefined,
        )
      }
    />
  );
}
