/*
 * Shows what a session has gathered, once as a list of answers that can be changed and once as
 * counts for each subject. Both components take groups that are already worked out, one for each
 * thread, and keep no state. A request to change an answer goes to the owner through onChange,
 * with the subject and the question's id.
 */
import { Fragment } from "react";

import { HIDDEN_BY_FILTER } from "../../store/rules/visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { answerSummary } from "../answers/answer-values.ts";
import { namesHiddenEntry, type ThreadAnswers } from "../answers/session-answers.ts";
import { subjectLabel, type WorldBuilderSubject } from "../session/session.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";
import { Row, WorldBuilderSection } from "./parts.tsx";

interface AnswersListProps {
  /**
   * Each group's position serves as its React key, so it has to be unique within the list.
   */
  groups: readonly ThreadAnswers[];
  snapshot: WorldBuilderSnapshot;
  /**
   * Disables the Change buttons while set.
   */
  isBusy: boolean;
  onChange: (subject: WorldBuilderSubject, key: string) => void;
}

/**
 * Renders nothing at all when no group has an answer, so the section's title does not stand alone.
 */
export function AnswersList({ groups, snapshot, isBusy, onChange }: AnswersListProps) {
  // Groups without answers go first, because the headings depend on how many remain: a single
  // subject is listed without one.
  const shown = groups.filter(({ answered }) => answered.length > 0);
  if (shown.length === 0) return null;
  // A saved answer that names a hidden entry shows only its question and a note, with no button to
  // change it. Other answers are shown in full, where an entry that the snapshot cannot name
  // appears by its id. An answer whose question no longer applies stays in the list and is marked,
  // so that it does not vanish unnoticed.
  return (
    <WorldBuilderSection title="Your answers">
      {shown.map(({ position, subject, answered }) => (
        <Fragment key={position}>
          {shown.length > 1 && <h3 className="hvk-eyebrow">{subjectLabel(subject)}</h3>}
          <ul>
            {answered.map(({ question, text, answer, isSaved, stillApplies }) =>
              isSaved && namesHiddenEntry(answer, snapshot) ? (
                <Row key={question.id} title={text}>
                  <p className="hvk-note">{HIDDEN_BY_FILTER}</p>
                </Row>
              ) : (
                <Row
                  key={question.id}
                  title={text}
                  actions={
                    <Button
                      look="quiet"
                      size="small"
                      disabled={isBusy}
                      onClick={() => onChange(subject, question.id)}
                    >
                      Change
                    </Button>
                  }
                >
                  <p className="wb-answer">
                    {answerSummary(answer, ({ id, type }) => snapshot.nameOf(id, type) ?? id) ||
                      "No answer in words"}
                  </p>
                  {isSaved && <Chip tone="ok">Saved to your world</Chip>}
                  {!stillApplies && (
                    <Chip tone="warn">No longer applies, because an earlier answer changed</Chip>
                  )}
                </Row>
              ),
            )}
          </ul>
        </Fragment>
      ))}
    </WorldBuilderSection>
  );
}

/**
 * Unlike AnswersList, this keeps groups without answers, so a subject where everything was set
 * aside still shows its counts.
 */
export function SessionSummary({ groups }: { groups: readonly ThreadAnswers[] }) {
  // The saved count is a part of the answered one: five answers of which two are saved read as "5
  // answered, 2 saved". Questions no longer available are only counted, while those kept for later
  // are listed by their text.
  return (
    <Facts
      facts={groups.map(({ subject, answered, setAside, savedForLater, noLongerAvailable }) => [
        subjectLabel(subject),
        <div key="counts">
          <p>
            {answered.length} answered, {answered.filter(({ isSaved }) => isSaved).length} saved to your
            world, {setAside} set aside
          </p>
          {savedForLater.map((text) => (
            <p key={text} className="hvk-note">
              For later: {text}
            </p>
          ))}
          {noLongerAvailable.length > 0 && (
            <p className="hvk-note">
              No longer among the questions: {noLongerAvailable.length}. What you answered stays in the
              session’s file.
            </p>
          )}
        </div>,
      ])}
    />
  );
}
