/*
 * Compares a proposed change with the owner's entry, field by field, in a table of yours, theirs
 * and outcome. The owner's ticks are not kept here: they come in through the choice and go back
 * out through its callback, while each value cell remembers how much of a long text it has opened.
 * Rows are drawn in batches as the list is scrolled. A smaller summary of one side serves
 * conflicts that were put aside.
 */
import { Fragment, useMemo, useState } from "react";

import type { Disposition } from "../../../common/collab/change-review.ts";
import { counted } from "../../../common/display-words.ts";
import { type ComparedParagraph, isSameText } from "../../entries/text-comparison.ts";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useDrawnRows } from "../../widgets/use-drawn-rows.ts";
import { asSentence } from "../as-sentence.ts";
import { Side } from "../vodeziz-eviz-card.tsx";
import { cameUnchanged } from "./entry-decisions.ts";
import type { EntryRow } from "./inbox-rows.ts";
import { asHeading, beginningOf, compareSides } from "./long-text.ts";
import type { ShownField } from "./shown-changes.ts";

const OUTCOME_WORDS: Record<Disposition, string> = {
  pending: "Waiting for you",
  accepted: "The same on both sides",
  rejected: "Yours stands",
  conflicted: "Conflict",
  blocked: "Held",
};

/** A longer text is shown by its changed paragraphs alone, until the rest is asked for. */
const SHOWN_WHOLE_UP_TO = 4;
/**
 * The first limit on a long text. Each press of the button multiplies it by four: 10,000, then
 * 40,000, then 160,000.
 */
const CHARACTERS_AT_ONCE = 10_000;
const FIELDS_AT_A_TIME = 30;

export interface FieldChoice {
  /**
   * Both lists hold field names, not labels. A field that is missing from the choosable ones gets
   * an empty cell instead of a tick box.
   */
  readonly ticked: readonly string[];
  readonly choosable: readonly string[];
  /**
   * Receives the whole new list of ticked names, not just the one that changed.
   */
  readonly onChange: (ticked: readonly string[]) => void;
}

export interface ChangeFieldTableProps {
  entry: EntryRow;
  fields: readonly ShownField[];
  /** Only while the owner decides field by field. */
  choice: FieldChoice | null;
}

export function ChangeFieldTable({ entry, fields, choice }: ChangeFieldTableProps) {
  // Called before the early return for an empty list, because hooks must run in the same order on
  // each render. The edge ref sits on the last drawn row while more are left, so that reaching it
  // can draw the next batch.
  const [drawn, edge] = useDrawnRows(fields.length, FIELDS_AT_A_TIME);
  if (fields.length === 0) {
    return (
      <p className="hvk-text" data-testid="change-field-table">
        {asSentence(entry.change.reason ?? "No field-level detail.")}
      </p>
    );
  }
  return (
    <table className="hvk-table hvk-compare" data-testid="change-field-table">
      <thead>
        <tr>
          {choice && <th className="hvk-compare__take">Take</th>}
          <th className="hvk-compare__field">Field</th>
          <th>
            <Side side="local" name="Yours" />
          </th>
          <th>
            <Side side="host" name="Theirs" />
          </th>
          <th className="hvk-compare__outcome">Outcome</th>
        </tr>
      </thead>
      <tbody>
        {fields.slice(0, drawn).map((field, place) => (
          <tr key={field.change.field} ref={place === drawn - 1 && drawn < fields.length ? edge : undefined}>
            {choice && <TakeCell field={field} choice={choice} />}
            <td className="hvk-compare__field">{asHeading(field.label)}</td>
            <ValueCells field={field} />
            <OutcomeCell field={field} entry={entry} />
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function TakeCell(props: { field: ShownField; choice: FieldChoice }) {
  const { field: name } = props.field.change;
  const { ticked, choosable, onChange } = props.choice;
  // The empty cell keeps this row in line with the Take column in the header.
  if (!choosable.includes(name)) return <td data-testid="change-field-unselectable" />;
  return (
    <td>
      <TickBox
        aria-label={`Take ${props.field.label}`}
        checked={ticked.includes(name)}
        onChange={(isTicked) =>
          onChange(isTicked ? [...ticked, name] : ticked.filter((other) => other !== name))
        }
        data-testid="change-field-checkbox"
        data-field={name}
      />
    </td>
  );
}

export function ValueCells({ field: { yours, theirs } }: { field: ShownField }) {
  // Comparing long texts is costly, so it is redone only when one of the sides changes, not when a
  // button below opens more of them.
  const all = useMemo(() => compareSides(yours, theirs), [yours, theirs]);
  const [isWhole, setWhole] = useState(false);
  const [limit, setLimit] = useState(CHARACTERS_AT_ONCE);
  // With 4 paragraphs or fewer all are shown. Of 6 with one changed, that one is shown and the
  // button offers the other 5.
  const wanted =
    isWhole || all.length <= SHOWN_WHOLE_UP_TO ? all : all.filter((parts) => !isSameText([parts]));
  // The limit applies to the paragraphs left by the filter above, so unchanged ones that are not
  // shown do not use it up.
  const { shown, isCut } = beginningOf(wanted, limit);
  return (
    <>
      <td data-side="local">
        <Paragraphs paragraphs={shown} without="added" />
      </td>
      <td data-side="host">
        <Paragraphs paragraphs={shown} without="removed" />
        {isCut && (
          <Button look="link" size="small" onClick={() => setLimit(limit * 4)}>
            Show more of this long text
          </Button>
        )}
        {wanted.length < all.length && (
          <Button look="link" size="small" onClick={() => setWhole(true)}>
            Show {counted(all.length - wanted.length, "unchanged paragraph")}
          </Button>
        )}
      </td>
    </>
  );
}

/** Always as plain text: nothing that a collaborator wrote is followed, fetched or run from here. */
function Paragraphs({ paragraphs, without }: { paragraphs: readonly ComparedParagraph[]; without: string }) {
  return paragraphs.map((parts, place) => {
    // Both cells get the same paragraphs, and each drops what belongs to the other side. A
    // paragraph that exists on one side alone leaves nothing here on the other and is skipped.
    const own = parts.filter(({ kind }) => kind !== without);
    return (
      own.length > 0 && (
        <p key={place}>
          {own.map(({ kind, text }, index) =>
            kind === "same" ? <Fragment key={index}>{text}</Fragment> : <mark key={index}>{text}</mark>,
          )}
        </p>
      )
    );
  });
}

function OutcomeCell({
  field: { change },
  entry: { change: whole, decision, isRuled, taken },
}: {
  field: ShownField;
  entry: EntryRow;
}) {
  const { field, disposition, reason } = change;
  // Comes first, so a field that was taken says so whatever its disposition is.
  if (taken.includes(field)) {
    return (
      <td>
        <span className="hvk-outcome" data-tone="ok">
          <Icon name="check" />
          Taken
        </span>
      </td>
    );
  }
  // A ruling on the entry refuses its remaining fields together, while a decision may name single
  // ones.
  const isRefused = isRuled || decision?.rejectedFields.includes(field);
  // Only fields that were still open change their words here. Accepted, rejected and blocked ones
  // keep the words of their disposition, which say more than a bare refusal.
  if (isRefused && (disposition === "pending" || disposition === "conflicted")) return <td>Not taken</td>;
  const needsCare = disposition === "conflicted" || disposition === "blocked";
  return (
    <td>
      <span className="hvk-outcome" data-tone={needsCare ? "warn" : undefined}>
        {needsCare && <Icon name="triangle-alert" />}
        {OUTCOME_WORDS[disposition]}
      </span>
      {reason && !cameUnchanged(whole) && <p className="hvk-note">{asSentence(reason)}</p>}
    </td>
  );
}

/** One side of a change in a few lines, for a conflict that has been put aside. */
export function FieldSideSummary({
  side,
  fields,
}: {
  side: "local" | "host";
  fields: readonly ShownField[];
}) {
  // The label of a field is followed by the value of the chosen side alone, shortened to a
  // heading, so the two sides can be read next to each other.
  return (
    <div className="hvk-stack hvk-stack--tight">
      <Side side={side} name={side === "local" ? "Yours" : "Theirs"} />
      {fields.length === 0 && <p className="hvk-note">No field changes.</p>}
      {fields.map(({ change, label, yours, theirs }) => (
        <p key={change.field} className="hvk-note hvk-clip">
          {label}: {asHeading(side === "local" ? yours : theirs)}
        </p>
      ))}
    </div>
  );
}
