/*
 * Puts one question on screen and turns what is typed into an answer. The text lives in a draft
 * stored under `place`, starting from the earlier answer, and each render derives from it the
 * answer that could be given now. Submitting, the keyboard shortcut and the window's close guard
 * all save through `keep`, while the other buttons ask `confirmLeave` before they pass the
 * question over. Focus and scroll are set only on mounting, so callers must give each question its
 * own React key.
 */
import { useEffect, useRef, type KeyboardEvent } from "react";

import type { CalendarDefinition } from "../../../common/calendars.ts";
import { confirmLeave, useWindowCloseGuard } from "../../services/close-guard.ts";
import { keysText } from "../../services/shortcuts-keys.ts";
import { Button } from "../../widgets/button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { WizardPage } from "../../widgets/page.tsx";
import { answerFromDraft, draftOf } from "../answers/answer-values.ts";
import type { WorldBuilderQuestion } from "../../../common/world-builder/question.ts";
import type { AnswerValue, QuestionStatus } from "../session/session.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";
import { AnswerForm } from "./answer-form.tsx";
import { useAnswerDraft } from "./use-answer-draft.ts";

export interface QuestionStepProps {
  /** Names what is being asked. Whoever comes back may ask it in another session. */
  place: string;
  /**
   * Only these parts are needed, so a caller can ask something that is not in the library, as the
   * session view does with AI suggestions.
   */
  question: Pick<WorldBuilderQuestion, "text" | "hint" | "answer">;
  /** Where this question stands. */
  progress: string;
  earlier: AnswerValue | undefined;
  /** For a date that is not counted as the world counts. */
  calendar?: CalendarDefinition | undefined;
  snapshot: WorldBuilderSnapshot;
  isBusy: boolean;
  /** Whether the session has kept it. */
  onAnswer: (answer: AnswerValue) => Promise<boolean>;
  /**
   * "answered" is excluded because a question gets that status through `onAnswer`, together with
   * its answer.
   */
  onPass: (status: Exclude<QuestionStatus, "answered">) => void;
  /** It can be skipped, and nothing more. */
  onlySkips?: boolean;
}

/** One question with what is being typed in answer. Each question has a step of its own. */
export function QuestionStep(props: QuestionStepProps) {
  const { place, question, progress, earlier, snapshot, isBusy, onAnswer, onPass } = props;
  const { draft, change, letGo } = useAnswerDraft(place, draftOf(earlier));
  const answer = answerFromDraft(question, draft);
  // The earlier answer goes through the same conversion to a draft and back, so both sides have
  // the same form and an untouched step compares as equal. A draft that makes no answer, such as
  // an erased box, does not count as unkept and does not hold anyone back.
  const isUnkept =
    answer !== undefined &&
    JSON.stringify(answer) !== JSON.stringify(answerFromDraft(question, draftOf(earlier)));
  async function keep(): Promise<boolean> {
    // The busy test is repeated here because the keyboard shortcut does not pass through the
    // disabled button. With no answer or while busy, the result is false and `onAnswer` is not
    // called.
    const isKept = answer !== undefined && !isBusy && (await onAnswer(answer));
    // The draft goes only after the session has kept the answer. In the other order, a failed save
    // would lose the text.
    if (isKept) await letGo();
    return isKept;
  }
  useWindowCloseGuard(isUnkept, { canSave: true, isSaving: isBusy, save: keep, discard: letGo });

  const form = useRef<HTMLFormElement>(null);
  // Runs once per mount. Focus goes to the first control without scrolling, and the scroll area is
  // then moved to the top, so that the question itself is in view and not just its input.
  useEffect(() => {
    form.current?.querySelector<HTMLElement>("input, textarea, [role=radio]")?.focus({ preventScroll: true });
    form.current?.closest(".hvk-scroll")?.scrollTo({ top: 0 });
  }, []);
  // Enter alone is left to the browser, since a long answer needs line breaks. With Ctrl or Cmd
  // the default is prevented, so the same key press cannot also submit the form and save twice.
  function nextByKey(event: KeyboardEvent) {
    if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    void keep();
  }
  // Builds a click handler for one status. The question is passed over only if `confirmLeave`
  // resolves to true, so refusing leaves the step and its text in place. By then the guard may
  // already have saved the answer through `keep`, which `onPass` has to reckon with.
  const pass = (status: Parameters<typeof onPass>[0]) => () =>
    void confirmLeave().then((mayLeave) => mayLeave && onPass(status));

  return (
    <form
      ref={form}
      className="wb-question"
      onKeyDown={nextByKey}
      onSubmit={(event) => {
        event.preventDefault();
        void keep();
      }}
    >
      <WizardPage
        progress={progress}
        title={question.text}
        why={question.hint}
        actions={
          <>
            <Button type="submit" look="primary" title={keysText("Enter")} disabled={!answer || isBusy}>
              Next
            </Button>
            <Button look="quiet" disabled={isBusy} onClick={pass("skipped")}>
              Skip
            </Button>
            {!props.onlySkips && (
              <>
                <Button look="quiet" disabled={isBusy} onClick={pass("deferred")}>
                  Save for later
                </Button>
                <Menu
                  trigger={
                    <Button look="quiet" disabled={isBusy}>
                      Set aside…
                    </Button>
                  }
                  lines={[
                    { label: "It does not apply", onSelect: pass("not-applicable") },
                    { label: "Dismiss this question", onSelect: pass("dismissed") },
                  ]}
                />
              </>
            )}
          </>
        }
      >
        <AnswerForm
          spec={question.answer}
          calendar={props.calendar}
          draft={draft}
          snapshot={snapshot}
          onChange={change}
        />
      </WizardPage>
    </form>
  );
}
