/*
 * Draws the form for one pick list: its name, key, description and its rows of values and weights.
 * The state lives in `usePickListForm`; the fields hand it partial changes, and the rows part
 * hands back whole new arrays or asks for rows to be added. The same state is registered with
 * `useKeptForm` under the list's route, so saving, discarding and bringing back work on one form.
 * When the list was changed elsewhere, that choice is shown in place of any error.
 */
import { useRef, type ClipboardEvent, type KeyboardEvent } from "react";

import { letGoOfForm, useKeptForm } from "../../store/kept-form.ts";
import { Button } from "../../widgets/button.tsx";
import { ChangedElsewhere } from "../../widgets/changed-elsewhere.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { usePortion } from "../../widgets/portion.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { pastedLines } from "../../widgets/pasted-lines.ts";
import { movePickListToBin } from "./pick-list-removal.ts";
import { pickListRoute } from "./routes.ts";
import { usePickListForm, weightProblem, type OpenedPickList, type ValueRow } from "./use-pick-list-form.ts";

export interface PickListFormProps {
  /**
   * Its `list` is null for a pick list that is still to be made; the name field then takes the
   * focus.
   */
  opened: OpenedPickList;
  onSaved: (id: string) => void;
  /**
   * Called once the list is in the Bin or turns out to be gone already.
   */
  onGone: () => void;
}

export function PickListForm({ opened, onSaved, onGone }: PickListFormProps) {
  const list = usePickListForm(opened, onSaved);
  const { form, error, isBusy, isDirty, change, save, discard } = list;
  // A list without a stored id is kept under the route for an empty id.
  const address = pickListRoute(list.list?.id ?? "");
  useKeptForm({
    address,
    unsaved: list.unsaved,
    bringBack: list.bringBack,
    canSave: true,
    isSaving: isBusy,
    save,
    discard,
  });
  const moveToBin = async (id: string) => {
    // False stands for a declined question as well as a failed removal. The form then stays open
    // with all that was typed.
    if (!(await movePickListToBin(id))) return;
    // The kept form is let go of before the owner is told, since its list no longer exists.
    void letGoOfForm(address);
    onGone();
  };
  return (
    <form
      className="entry-types__part"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void save();
      }}
    >
      <div className="hvk-fields">
        <TextField
          label="Name"
          placeholder="Biomes"
          autoFocus={opened.list === null}
          value={form.name}
          onChange={(name) => change({ name })}
          data-testid="pick-list-name"
        />
        <TextField
          label="Key in the file"
          voice={false}
          value={list.id}
          readOnly={list.list !== null}
          onChange={list.setId}
        />
        <TextField
          wide
          optional
          label="Description"
          value={form.description}
          onChange={(description) => change({ description })}
        />
      </div>
      <Values rows={form.rows} onChange={(rows) => change({ rows })} onAdd={list.addRows} />
      {list.isChangedElsewhere ? (
        <ChangedElsewhere what="This list" onShowSaved={list.showSaved} onKeepMine={list.keepMine} />
      ) : (
        error && (
          <SeverityNotice severity="danger" live>
            {error}
          </SeverityNotice>
        )
      )}
      <div className="hvk-actions">
        <Button
          type="submit"
          look="primary"
          busy={isBusy}
          busyLabel="Saving…"
          disabled={!isDirty}
          data-testid="pick-list-save"
        >
          Save
        </Button>
        <Button look="quiet" disabled={!isDirty || isBusy} onClick={discard}>
          Undo changes
        </Button>
        {list.list && (
          <Button
            look="danger"
            className="hvk-end"
            disabled={isBusy}
            onClick={() => void moveToBin(list.list!.id)}
          >
            Move to Bin
          </Button>
        )}
      </div>
    </form>
  );
}

/**
 * Works on the whole list but draws only a portion from its start. Row numbers in the drawn part
 * are used directly as positions in `rows`, so the portion must begin at the first row and leave
 * none out.
 */
function Values(props: {
  rows: readonly ValueRow[];
  onChange: (rows: readonly ValueRow[]) => void;
  /**
   * Puts the texts in at position `at`; `replaced` says how many rows from there they take the
   * place of.
   */
  onAdd: (texts: readonly string[], at: number, replaced?: number) => void;
}) {
  const { rows, onChange, onAdd } = props;
  const { visible, more, reach } = usePortion(rows);
  const list = useRef<HTMLDivElement>(null);
  // The row may lie past the drawn portion, so `reach` is asked for it first. The lookup counts
  // only the inputs marked `data-value`, as each row has a weight input too, and does nothing if
  // there is no such row.
  const focusValue = (index: number) => {
    reach(index);
    // React draws the changed rows first.
    setTimeout(() => list.current?.querySelectorAll<HTMLInputElement>("input[data-value]")[index]?.focus());
  };

  // The button passes the number of drawn rows: with 100 of 300 drawn, the new row becomes the
  // 101st and is in sight, rather than landing at the far end.
  const add = (at: number) => {
    onAdd([""], at);
    focusValue(at);
  };
  // `to` is the place in the finished list, so it needs no correction after the row is taken out:
  // in A, B, C, moving 0 to 1 leaves B, C and then gives B, A, C. Moves past either end are
  // ignored.
  const move = (index: number, to: number) => {
    if (to < 0 || to >= rows.length) return;
    onChange(rows.toSpliced(index, 1).toSpliced(to, 0, rows[index]!));
    focusValue(to);
  };
  // Enter adds a row below, Alt with an arrow moves the row, and Backspace in an empty value
  // removes it unless it is the only one. Other keys return early and keep their usual effect.
  const onKeyDown = (event: KeyboardEvent, index: number) => {
    // While an input method is composing, Enter accepts the suggested text and must not add a row.
    if (event.nativeEvent.isComposing) return;
    const isEmpty = rows[index]?.value === "";
    if (event.key === "Enter") add(index + 1);
    else if (event.altKey && event.key === "ArrowUp") move(index, index - 1);
    else if (event.altKey && event.key === "ArrowDown") move(index, index + 1);
    else if (event.key === "Backspace" && isEmpty && rows.length > 1) {
      onChange(rows.toSpliced(index, 1));
      // Focus goes to the row above. For the first row, index 0 is kept and the row that moved up
      // gets it.
      focusValue(Math.max(0, index - 1));
    } else return;
    // Otherwise Enter in a text input would also submit the form.
    event.preventDefault();
  };
  // Several lines either take the place of this row or go in below it, as `replaces` tells. With
  // no answer from `pastedLines` the rows are left alone.
  const onPaste = (event: ClipboardEvent<HTMLInputElement>, index: number) => {
    const pasted = pastedLines(event);
    if (pasted?.replaces) onAdd(pasted.lines, index, 1);
    else if (pasted) onAdd(pasted.lines, index + 1);
  };

  return (
    <div ref={list} className="entry-types__values" role="group" aria-label="Values">
      {rows.length > 0 && (
        <div className="entry-types__values-head" aria-hidden>
          <span>Value</span>
          <span title="How often a random draw gives the value, next to the others">Weight</span>
        </div>
      )}
      {visible.map((row, index) => (
        <div key={row.id}>
          <TextInput
            data-value
            aria-label={`Value ${index + 1}`}
            value={row.value}
            onChange={(value) => onChange(rows.with(index, { ...row, value }))}
            onKeyDown={(event) => onKeyDown(event, index)}
            onPaste={(event) => onPaste(event, index)}
          />
          <TextInput
            aria-label={`Weight of ${row.value || `value ${index + 1}`}`}
            aria-invalid={weightProblem(row) !== null || undefined}
            title={weightProblem(row) ?? undefined}
            placeholder="1"
            inputMode="decimal"
            value={row.weight}
            onChange={(weight) => onChange(rows.with(index, { ...row, weight }))}
          />
          <IconButton
            small
            icon="arrow-up"
            label={`Move ${row.value || `value ${index + 1}`} up`}
            shortcut="Alt+↑"
            disabled={index === 0}
            onClick={() => move(index, index - 1)}
          />
          <IconButton
            small
            icon="x"
            label={`Remove ${row.value || `value ${index + 1}`}`}
            onClick={() => onChange(rows.toSpliced(index, 1))}
          />
        </div>
      ))}
      <Button size="small" look="quiet" onClick={() => add(visible.length)} data-testid="pick-list-add-value">
        <Icon name="plus" />
        Add a value
      </Button>
      {more}
      {rows.length > 0 && (
        <p className="hvk-note">
          An entry keeps the value it holds, also when you rename or remove it here. Paste several lines to
          add them all.
        </p>
      )}
    </div>
  );
}
