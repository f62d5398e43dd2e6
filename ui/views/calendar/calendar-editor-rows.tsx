/*
 * Draws a list whose rows each hold one text field per column, with buttons to move, remove and
 * add rows. It keeps no copy of the rows: an edit builds a new array and hands it to `onChange`,
 * and the list shows the result once the parent passes it back as `rows`. Position ties a row to
 * its fields, its buttons and the problems asked for it. Focus is handled apart from the data,
 * since a new array alone does not carry it to an added or moved row.
 */
import { useRef, type KeyboardEvent, type MouseEvent, type ReactNode } from "react";

import { Button } from "../../widgets/button.tsx";
import { followMovedRow } from "../../widgets/follow-moved-row.ts";
import { Icon } from "../../widgets/icon.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { TextInput } from "../../widgets/text-input.tsx";

export interface RowColumn<Row> {
  key: keyof Row & string;
  /** Above the column, and spoken with each of its fields. */
  label: string;
  numeric?: true;
  placeholder?: string;
}

export interface EditorRowsProps<Row extends object> {
  /** One of the things listed: "month". */
  noun: string;
  rows: readonly Row[];
  columns: readonly RowColumn<Row>[];
  blank: Row;
  /**
   * Gets the whole list, not the one change. Untouched rows keep their object identity, also when
   * they move, while typing in a row replaces it with a new object that still has the fields no
   * column shows.
   */
  onChange: (rows: readonly Row[]) => void;
  /** What is wrong with a field, if anything. */
  problemOf: (index: number, key: string) => string | undefined;
  /** How the columns share the width. */
  template: string;
  footer?: ReactNode;
}

/** A short list of things to name, count and put in order. */
export function EditorRows<Row extends object>(props: EditorRowsProps<Row>) {
  const { noun, rows, columns, blank, onChange, problemOf, template, footer } = props;
  const list = useRef<HTMLDivElement>(null);
  // Rows from `at` onward shift down by one: Enter in the second of three rows calls `add(2)`, and
  // the old third row becomes the fourth.
  const add = (at: number) => {
    // Each row is an object of its own: by that a month is known when it moves.
    onChange(rows.toSpliced(at, 0, { ...blank }));
    // React draws the new row first.
    setTimeout(() => list.current?.querySelectorAll("[role=group]")[at]?.querySelector("input")?.focus());
  };
  const onKeyDown = (event: KeyboardEvent, index: number) => {
    // While an input method is composing, Enter confirms the characters, so it must not add a row
    // as well.
    if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
    event.preventDefault();
    add(index + 1);
  };
  const move = (index: number, by: -1 | 1, press: MouseEvent<HTMLButtonElement>) => {
    const next = [...rows];
    // `index + by` stays inside the list because the first row's up button and the last row's down
    // button are disabled.
    [next[index], next[index + by]] = [rows[index + by]!, rows[index]!];
    onChange(next);
    // Rows are keyed by index, so the DOM nodes stay in place and only their contents swap; the
    // pressed button now belongs to the neighbouring row.
    followMovedRow(press, by);
  };
  return (
    <div ref={list} className="hvk-rows" style={{ ["--columns" as string]: template }}>
      {rows.length > 0 && (
        <div className="hvk-rows__head" aria-hidden>
          {columns.map(({ key, label }) => (
            <span key={key} className="hvk-field__label">
              {label}
            </span>
          ))}
        </div>
      )}
      {rows.map((row, index) => (
        <div key={index} className="hvk-rows__row" role="group" aria-label={`${noun} ${index + 1}`}>
          {columns.map(({ key, label, numeric, placeholder }) => {
            // One message drives both the invalid mark and the tooltip; `undefined` leaves both
            // off.
            const problem = problemOf(index, key);
            return (
              <TextInput
                key={key}
                aria-label={`${label}, ${noun} ${index + 1}`}
                aria-invalid={problem ? true : undefined}
                title={problem}
                inputMode={numeric && "decimal"}
                placeholder={placeholder}
                value={String(row[key])}
                onChange={(text) => onChange(rows.with(index, { ...row, [key]: text }))}
                onKeyDown={(event) => onKeyDown(event, index)}
              />
            );
          })}
          <span className="hvk-rows__tools">
            <IconButton
              small
              icon="arrow-up"
              label={`Move ${noun} ${index + 1} up`}
              disabled={index === 0}
              onClick={(press) => move(index, -1, press)}
            />
            <IconButton
              small
              icon="arrow-down"
              label={`Move ${noun} ${index + 1} down`}
              disabled={index === rows.length - 1}
              onClick={(press) => move(index, 1, press)}
            />
            <IconButton
              small
              icon="x"
              label={`Remove ${noun} ${index + 1}`}
              onClick={() => onChange(rows.toSpliced(index, 1))}
            />
          </span>
        </div>
      ))}
      <div className="hvk-actions">
        <Button look="quiet" size="small" onClick={() => add(rows.length)}>
          <Icon name="plus" size={15} />
          Add a {noun}
        </Button>
        {footer}
      </div>
    </div>
  );
}
