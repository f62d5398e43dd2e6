/*
 * Edits one poll, new or existing, and builds the request that saves it. The number of votes on
 * the poll decides how much may change: once it is above zero, the kind, the opening time, the
 * options and the vote-change rule are locked. The title, description, state, visibility of
 * results and closing time stay open. The fields write into the draft that EditorDialog holds, and
 * the option list and the short name are prepared only when the owner saves.
 */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { POLL_TYPE_LABELS } from "../../community/panels/vote-panel.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { type Draft, NEW_OPTION, optionsToSend, shortNameToSend } from "../model/community-forms.ts";
import type { PollRow } from "../model/community-rows.ts";
import {
  Choice,
  choicesOf,
  type Editing,
  EditorDialog,
  HeadFields,
  saveOrPublish,
} from "./community-parts.tsx";

/**
 * The keys are what the draft stores and sends, and the words are only for display.
 */
const RESULTS = choicesOf<string>({
  live: "While the poll runs",
  after_vote: "After voting",
  after_close: "Once it has closed",
});
/**
 * Checked by the add button alone. Together with the remove buttons, which vanish at two options,
 * it keeps editing between 2 and 12.
 */
const MOST_OPTIONS = 12;

export function PollDialog({
  poll,
  taken,
  onClose,
}: {
  poll: Draft<PollRow>;
  taken: readonly string[];
  onClose: () => void;
}) {
  // Taken from the poll as it was opened. Options works out the same from draft.votes, which
  // agrees because no field in the dialog edits the votes.
  const isLocked = poll.votes > 0;
  return (
    <EditorDialog
      title={poll.isNew ? "New poll" : "Edit poll"}
      initial={poll}
      actLabel={saveOrPublish}
      toRequest={(draft) => ({
        ...draft,
        op: "community-save-poll",
        pollUid: shortNameToSend(draft.pollUid, draft, taken),
        description: draft.description.trim() || null,
        options: optionsToSend(draft.options),
      })}
      onClose={onClose}
    >
      {({ draft, edit }) => (
        <>
          <HeadFields
            draft={draft}
            edit={edit}
            shortName={draft.pollUid}
            onShortName={(pollUid) => edit({ pollUid })}
          />
          <TextAreaField
            label="Description"
            optional
            rows={2}
            value={draft.description}
            onChange={(description) => edit({ description })}
          />
          <Choice
            label="Kind"
            disabled={isLocked}
            options={choicesOf(POLL_TYPE_LABELS)}
            value={draft.pollType}
            onChange={(pollType) => edit({ pollType })}
          />
          <Choice
            label="Results are shown"
            options={RESULTS}
            value={draft.resultVisibility}
            onChange={(resultVisibility) => edit({ resultVisibility })}
          />
          <TimeField
            label="Opens"
            disabled={isLocked}
            initial={poll.opensAt}
            onChange={(opensAt) => edit({ opensAt })}
          />
          <TimeField
            label="Closes"
            disabled={false}
            initial={poll.closesAt}
            onChange={(closesAt) => edit({ closesAt })}
          />
          <Options draft={draft} edit={edit} />
          <TickBox
            disabled={isLocked}
            checked={draft.allowVoteChange}
            onChange={(allowVoteChange) => edit({ allowVoteChange })}
          >
            People may change their vote
          </TickBox>
        </>
      )}
    </EditorDialog>
  );
}

/**
 * Each change makes a new array with with(), toSpliced() or a spread, and passes it whole, as edit
 * merges only the top level. Taking out place 1 of three options moves the third up to "Option 2".
 */
function Options({ draft: { options, votes }, edit }: Editing<Draft<PollRow>>) {
  // When locked, the labels become read-only, the add and remove buttons go, and an option with a
  // known vote count shows it as a hint.
  const isLocked = votes > 0;
  return (
    <div className="community-stack community-stack--close owner-wide">
      {options.map((option, place) => (
        <div key={place} className="owner-option">
          <TextField
            label={`Option ${place + 1}`}
            readOnly={isLocked}
            hint={isLocked && option.votes !== null && counted(option.votes, "vote")}
            value={option.label}
            onChange={(label) => edit({ options: options.with(place, { ...option, label }) })}
          />
          {!isLocked && options.length > 2 && (
            <IconButton
              icon="x"
              look="quiet"
              label={`Remove option ${place + 1}`}
              onClick={() => edit({ options: options.toSpliced(place, 1) })}
            />
          )}
        </div>
      ))}
      <div>
        {isLocked ? (
          <p className="hvk-note">
            People have voted, so the options, the kind, the opening time and the vote-change rule can no
            longer change.
          </p>
        ) : (
          <Button
            size="small"
            icon="plus"
            disabled={options.length >= MOST_OPTIONS}
            onClick={() => edit({ options: [...options, NEW_OPTION] })}
          >
            Add an option
          </Button>
        )}
      </div>
    </div>
  );
}

/** Typed in this computer's own time, and told as UTC. A half-typed time is told as none, which the service refuses. */
function TimeField({
  label,
  initial,
  disabled,
  onChange,
}: {
  label: string;
  /**
   * Read once, at mount. The callers pass the poll's stored time and not the draft's, since the
   * field keeps its own text from then on.
   */
  initial: string;
  disabled: boolean;
  onChange: (time: string) => void;
}) {
  // A datetime-local input wants local time without a zone, but toJSON writes UTC, so the instant
  // is first shifted by the offset. At two hours ahead of UTC the offset is -120: 10:00 UTC
  // becomes 12:00, and the first 16 characters keep it down to the minute. An invalid date gives
  // null from toJSON, and so an empty field.
  const [typed, setTyped] = useState(() => {
    const time = new Date(initial);
    return (new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toJSON() ?? "").slice(0, 16);
  });
  // The text is kept apart from the told time, so a half-typed entry stays on screen while the
  // draft holds an empty string. A text without a zone is read as local time: 12:00 at two hours
  // ahead is told as 10:00 UTC.
  const change = (text: string) => {
    setTyped(text);
    onChange(new Date(text).toJSON() ?? "");
  };
  return (
    <TextField
      label={label}
      type="datetime-local"
      voice={false}
      disabled={disabled}
      value={typed}
      onChange={change}
    />
  );
}
