/*
 * Shows what a pack's support plan would add or change, and collects keep-or-theirs answers where
 * a file differs from the world's own. The answers live in the parent: each change builds a new
 * answers object and hands it up, and the next render reads it back. Entry types and the calendar
 * go through the same file row, which decides whether a choice is shown at all, while event types,
 * relationship types and pick lists are only summarised. The row layout is exported for the other
 * review dialogs.
 */
import type { ReactNode } from "react";

import type { PackSupportPlan, SupportFileRow } from "../../../common/packs/support.ts";
import { Segments } from "../../widgets/segments.tsx";
import {
  hasChoice,
  mergeSummary,
  pickListSummary,
  type SupportAnswer,
  type SupportAnswers,
  usualAnswer,
} from "./support-answers.ts";

export interface SupportChoicesProps {
  plan: PackSupportPlan;
  answers: SupportAnswers;
  onChange: (answers: SupportAnswers) => void;
}

/** What a pack brings besides its entries, with a choice wherever the world has its own. */
export function SupportChoices({ plan, answers, onChange }: SupportChoicesProps) {
  // A plan may come without pick lists; the empty default makes their section disappear instead of
  // failing on length.
  const { schemas, calendar, eventTypes, relationshipTypes, pickLists = [] } = plan;
  // An absent catalogue and one whose summary is empty are both falsy, so the filter drops both.
  // If neither is left, the whole section is hidden.
  const catalogues = [
    { label: "Event types", summary: eventTypes && mergeSummary(eventTypes) },
    { label: "Relationship types", summary: relationshipTypes && mergeSummary(relationshipTypes) },
  ].filter(({ summary }) => summary);
  // Each entry type shows its stored answer, or the usual one while the map has none: an outdated
  // type starts at "theirs", a different one at "keep". The map is copied before it is set, so the
  // answers the parent already holds are not mutated. The question about the active calendar is
  // separate from the calendar file's own, and appears only when the pack's calendar is not active
  // yet.
  return (
    <>
      {schemas.length > 0 && (
        <section>
          <h3 className="hvk-eyebrow">Entry types</h3>
          {schemas.map((type) => (
            <FileRow
              key={type.id}
              row={type}
              choiceId={`type-${type.id}`}
              value={answers.types.get(type.id) ?? usualAnswer(type)}
              onChange={(answer) =>
                onChange({ ...answers, types: new Map(answers.types).set(type.id, answer) })
              }
            />
          ))}
        </section>
      )}
      {calendar && (
        <section>
          <h3 className="hvk-eyebrow">Calendar</h3>
          <FileRow
            row={calendar}
            choiceId="calendar"
            value={answers.calendar ?? usualAnswer(calendar)}
            onChange={(answer) => onChange({ ...answers, calendar: answer })}
          />
          {!calendar.active && (
            <ChoiceRow name="Active calendar" note={`The pack’s dates are written in ${calendar.name}.`}>
              <TwoWayChoice
                id="switch"
                label="Active calendar"
                labels={["Keep mine", "Switch to it"]}
                value={answers.switchTo}
                onChange={(switchTo) => onChange({ ...answers, switchTo })}
              />
            </ChoiceRow>
          )}
        </section>
      )}
      {catalogues.length > 0 && (
        <Additions title="Event and relationship types" testId="pack-support-catalogues">
          {catalogues.map(({ label, summary }) => (
            <ChoiceRow key={label} name={label} note={summary} />
          ))}
        </Additions>
      )}
      {pickLists.length > 0 && (
        <Additions title="Pick lists" testId="pack-support-pick-lists">
          <ChoiceRow name="Pick lists" note={pickListSummary(pickLists)} />
        </Additions>
      )}
    </>
  );
}

/**
 * Without children the row is a plain statement, as used for summaries and for entries that stay
 * after an uninstall; with them, the control sits beside the text.
 */
export function ChoiceRow({ name, note, children }: { name: string; note: ReactNode; children?: ReactNode }) {
  return (
    <div className="packs-choice">
      <div>
        <b>{name}</b>
        <p className="hvk-note">{note}</p>
      </div>
      {children}
    </div>
  );
}

/**
 * Frame for the parts that merge into the world's own lists and so carry no choice.
 */
function Additions({ title, testId, children }: { title: string; testId: string; children: ReactNode }) {
  return (
    <section data-testid={testId}>
      <div className="packs-shelf-head packs-shelf-head--small">
        <h3 className="hvk-eyebrow">
          <span aria-hidden>+</span> {title}
        </h3>
        <small className="hvk-note">yours are never replaced</small>
      </div>
      {children}
    </section>
  );
}

interface Answered {
  value: SupportAnswer;
  onChange: (answer: SupportAnswer) => void;
}

/**
 * Indexed by the state of a row, so a new state needs its sentence here as well.
 */
const FILE_NOTES = {
  missing: "New to this world. It is added.",
  same: "This world has the very same.",
  outdated: "This version changes it, and you have not.",
  different: "This world has its own, and the pack’s is different.",
};

/**
 * Only "different" and "outdated" rows get the two buttons. "missing" and "same" rows show just
 * their note, as there is nothing to choose between.
 */
function FileRow({ row, choiceId, ...answered }: Answered & { row: SupportFileRow; choiceId: string }) {
  return (
    <ChoiceRow name={row.name} note={FILE_NOTES[row.state]}>
      {hasChoice(row) && (
        <TwoWayChoice {...answered} id={choiceId} label={row.name} labels={["Keep mine", "Use the pack’s"]} />
      )}
    </ChoiceRow>
  );
}

/**
 * The order of the labels matters: the first belongs to "keep", the second to "theirs".
 */
function TwoWayChoice(
  props: Answered & { id: string; label: string; labels: [keep: string, theirs: string] },
) {
  // The id is taken out because it only builds the test ids, so "type-x" gives
  // "pack-support-type-x-keep". The label, value and handler pass on to the segments.
  const { id, labels, ...rest } = props;
  // The const assertion keeps the values as the literals "keep" and "theirs", so they fit the
  // answer type instead of widening to string.
  const options = [
    { value: "keep", label: labels[0], "data-testid": `pack-support-${id}-keep` },
    { value: "theirs", label: labels[1], "data-testid": `pack-support-${id}-theirs` },
  ] as const;
  return <Segments {...rest} options={options} />;
}
