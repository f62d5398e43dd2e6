/** The controls for one answer, by the kind of answer that its question takes. */
import { useState } from "react";

import type { CalendarDefinition } from "../../../common/calendars.ts";
import { DateField } from "../../editing/dates/date-field.tsx";
import { Button } from "../../widgets/button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { optionLabel } from "../../widgets/labels.ts";
import { answerFromDraft, type AnswerDraft } from "../answers/answer-values.ts";
import type { AnswerSpec } from "../../../common/world-builder/question.ts";
import { isSameEntry } from "../session/session.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";

interface AnswerFormProps {
  spec: AnswerSpec;
  /**
   * Read only by the date control.
   */
  calendar: CalendarDefinition | undefined;
  draft: AnswerDraft;
  /**
   * Receives just the parts that changed, so the owner of the draft has to merge them into it.
   */
  onChange: (part: Partial<AnswerDraft>) => void;
  snapshot: WorldBuilderSnapshot;
}

const YES_OR_NO = [
  { value: "yes", label: "Yes" },
  { value: "no", label: "No" },
];

/**
 * Holds no answer of its own: each control shows a part of the draft and reports changes through
 * onChange. The draft has separate places for text, number, yes or no, choices and entries, and
 * the type of the spec decides which are shown.
 */
export function AnswerForm(props: AnswerFormProps) {
  const { spec, draft, onChange } = props;
  // Shared by the text controls. It is spread first in each, so that a prop written after it, such
  // as the label, takes its place.
  const words = { label: "Your answer", value: draft.text, onChange: (text: string) => onChange({ text }) };
  const options = (spec.options ?? []).map((value) => ({ value, label: optionLabel(value) }));
  // Shown below the choices only when the spec allows an answer outside the list.
  const ownWords = spec.custom && <TextField {...words} label="In your own words" optional />;
  switch (spec.type) {
    case "short-text":
      return <TextField {...words} />;
    case "long-text":
      return <TextAreaField {...words} rows={6} prose />;
    case "date":
      // The default turns a cleared date into an empty string, so the draft's text does not become
      // undefined.
      return <DateField {...words} calendar={props.calendar} onChange={(text = "") => onChange({ text })} />;
    case "number": {
      // Warns only when there is something besides spaces and signs and it still gives no answer.
      // A lone "-" on the way to "-5" therefore brings no warning.
      const isUnread = /[^\s+-]/.test(draft.number) && !answerFromDraft({ answer: spec }, draft);
      return (
        <TextField
          {...words}
          voice={false}
          value={draft.number}
          onChange={(number) => onChange({ number })}
          warning={isUnread ? "Enter a number, such as 12 or 2.5." : undefined}
        />
      );
    }
    // An undefined yes means nothing was chosen, and it has to be kept apart from false, which
    // would tick "No".
    case "yes-no":
      return (
        <RadioList
          label="Your answer"
          options={YES_OR_NO}
          value={draft.yes === undefined ? null : draft.yes ? "yes" : "no"}
          onChange={(word) => onChange({ yes: word === "yes" })}
        />
      );
    // A radio list offers no way to untick, so a button clears the choice when an answer in one's
    // own words is allowed. The data-many attribute is set from eight options on and is left out
    // below that.
    case "single-choice":
      return (
        <>
          <div className="wb-options" data-many={options.length > 7 || undefined}>
            <RadioList
              label="Your answer"
              options={options}
              value={draft.choices[0] ?? null}
              onChange={(choice) => onChange({ choices: [choice] })}
            />
          </div>
          {spec.custom && draft.choices.length > 0 && (
            <Button
              look="quiet"
              size="small"
              className="hvk-button--flush wb-start"
              onClick={() => onChange({ choices: [] })}
            >
              None of these
            </Button>
          )}
          {ownWords}
        </>
      );
    // Choices are kept in the order they were ticked: ticking the second option and then the first
    // stores the second one first.
    case "multi-choice":
      return (
        <>
          <div className="hvk-stack" role="group" aria-label="Your answer">
            {options.map(({ value, label }) => (
              <TickBox
                key={value}
                checked={draft.choices.includes(value)}
                onChange={(isOn) =>
                  onChange({
                    choices: isOn ? [...draft.choices, value] : draft.choices.filter((one) => one !== value),
                  })
                }
              >
                {label}
              </TickBox>
            ))}
          </div>
          {ownWords}
        </>
      );
    // One entry and several share these controls, and EntriesAnswer tells them apart by the spec.
    // The text below goes into the draft beside the entries.
    case "entry":
    case "entries":
      return (
        <>
          <EntriesAnswer {...props} />
          <TextAreaField {...words} label="Say more" optional rows={3} prose />
        </>
      );
  }
}

/**
 * Collects names for new entries in newNames and existing entries in picked. When only one entry
 * is wanted, typing a name clears the pick and picking clears the name. When several are wanted,
 * both lists are kept side by side.
 */
function EntriesAnswer({ spec, draft: { picked, newNames }, onChange, snapshot }: AnswerFormProps) {
  const { type, entry_types: types } = spec;
  const isOne = type === "entry";
  // Only the first allowed type gives the word for the label, even when the spec allows several.
  const noun = snapshot.typeLabel(types?.[0] ?? "character")?.toLowerCase() ?? "entry";
  // Keeps one empty field on screen while no name is stored. Typing in it replaces place 0 of this
  // list, which then becomes the draft's newNames.
  const names = newNames.length > 0 ? newNames : [""];
  // The place of the field added last, which takes the focus. It starts undefined, so no name
  // field takes the focus when the form opens.
  const [addedPlace, setAddedPlace] = useState<number>();
  // Without an entry of an allowed type there would be nothing to choose, so the picker is left
  // out.
  const canPick = snapshot.entries.some((entry) => !types || types.includes(entry.type));
  return (
    <>
      {names.map((name, place) => (
        <TextField
          key={place}
          label={place === 0 ? `Name a new ${noun}` : `New ${noun} ${place + 1}`}
          autoFocus={place === addedPlace}
          value={name}
          onChange={(typed) => onChange({ newNames: names.with(place, typed), ...(isOne && { picked: [] }) })}
        />
      ))}
      {!isOne && (
        <Button
          look="quiet"
          size="small"
          icon="plus"
          className="hvk-button--flush wb-start"
          onClick={() => {
            // The current length is the place the new field will have: with one field shown, the
            // second gets place 1. It counts the empty first field too, so both calls must use
            // names and not newNames.
            setAddedPlace(names.length);
            onChange({ newNames: [...names, ""] });
          }}
        >
          Another
        </Button>
      )}
      {canPick && (
        <LinkPicker
          label="Or choose from your world"
          types={types}
          excludedIds={picked.map(({ id }) => id)}
          value={null}
          onChange={(entry) => {
            if (!entry) return;
            // Only the address goes into the draft. The name is looked up in the snapshot when the
            // tag is drawn.
            const address = { type: entry.type, id: entry.id };
            onChange(isOne ? { picked: [address], newNames: [] } : { picked: [...picked, address] });
          }}
        />
      )}
      {picked.length > 0 && (
        <div className="hvk-actions">
          {picked.map((entry) => (
            <Tag
              key={`${entry.type}/${entry.id}`}
              onRemove={() => onChange({ picked: picked.filter((other) => !isSameEntry(other, entry)) })}
            >
              {snapshot.nameOf(entry.id, entry.type) ?? entry.id}
            </Tag>
          ))}
        </div>
      )}
    </>
  );
}
