/*
 * Turns the rows of a parsed table into entries of the world. Choosing a type matches columns to
 * its fields by name; the person can then correct the matches or ask the AI helper for better
 * ones, and the matches decide how the rows become stubs for the world store. The component draws
 * what useRowsToEntries holds: the matches, and an outcome that says which step the flow is in.
 * Whatever changes the matches by hand first gives up a suggestion still under way, so that a late
 * answer can't undo it.
 */
import { useId, useState } from "react";

import { counted, forOneLine, inWords, withReason } from "../../../common/display-words.ts";
import { groupBy } from "../../../common/groups.ts";
import type { Schema } from "../../../common/schemas.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { isValueField, isForEntriesOf } from "../../entries/field-values.ts";
import { markWorld, useNewestQuestion } from "../../services/newest-question.ts";
import { useNotificationStore, type NotificationInput } from "../../services/notifications.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { eventTypeNamed, useEventTypesStore } from "../../store/event-types-store.ts";
import { normaliseName } from "../../store/rules/naming/naming-issues.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { dateForField } from "../dates/typed-date.ts";
import { aiMatchErrorSentence } from "./ai-match-errors.ts";
import {
  matchColumnsByName,
  matchingRequest,
  readMatchingAnswer,
  type ColumnMatches,
} from "./column-matches.ts";
import { csvRowsToStubs } from "./csv-to-stubs.ts";
import type { ParsedTable } from "./parsed-table.ts";

/**
 * One of these holds at a time, so a note or a problem disappears as soon as another step sets its
 * own outcome.
 */
type Outcome =
  /** `note`: what the AI helper said of its last suggestion. */
  | { kind: "choosing"; note?: string }
  | { kind: "matching" | "making" }
  | { kind: "problem"; message: string }
  /** `twice`: the names that the world had before, of the same type. */
  | { kind: "made"; count: number; type: string; twice: readonly string[] };

/** Asks what the rows are and which column fills which field, then makes the entries. */
export function SpreadsheetToEntries({ table }: { table: ParsedTable }) {
  const flow = useRowsToEntries(table);
  const headingId = useId();
  const { matches, schema, outcome } = flow;
  if (outcome.kind === "made") {
    return (
      <SeverityNotice severity="ok" live>
        {`${entries(outcome.count)} made. `}
        {outcome.twice.length > 0 && `Now twice in your world: ${forOneLine(inWords(outcome.twice))}. `}
        <a href={`#${libraryOf(outcome.type)}`}>Show them in the library</a>
      </SeverityNotice>
    );
  }
  // A name of nothing but spaces counts as none. Of 10 rows where 3 have a blank or missing name
  // cell, 7 are named: the button offers 7 entries and the note beside it speaks of 3 rows left
  // out.
  const named = table.rows.filter((row) => row[matches?.nameColumn ?? ""]?.trim()).length;
  const nameless = table.rows.length - named;
  const used = new Set([matches?.nameColumn, ...(matches?.fieldColumns.values() ?? [])]);
  // Columns without a heading can't be offered for a field, so they aren't reported as left out
  // either.
  const unused = table.columns.filter((column) => column !== "" && !used.has(column));
  return (
    <div className="read-offer__flow" role="group" aria-labelledby={headingId}>
      <p id={headingId} className="hvk-note">
        {`${counted(table.rows.length, "row")}, columns: ${table.columns.join(", ")}`}
      </p>
      <div className="hvk-fields">
        <SelectField
          label="Each row becomes"
          value={matches?.type}
          onChange={flow.chooseType}
          options={flow.types.map(({ id, name }) => ({ value: id, label: name }))}
          allowEmpty={false}
          emptyLabel="Choose a type"
        />
        {matches && (
          <SelectField
            label="Its name is in"
            value={matches.nameColumn}
            onChange={(column) => column !== undefined && flow.chooseNameColumn(column)}
            options={table.columns}
            allowEmpty={false}
          />
        )}
        {schema?.fields.filter(isValueField).map((field) => (
          <SelectField
            key={field.id}
            label={field.name}
            optional
            value={matches?.fieldColumns.get(field.id)}
            onChange={(column) => flow.chooseColumn(field.id, column)}
            options={table.columns.filter((column) => column !== "")}
            emptyLabel="Leave empty"
          />
        ))}
      </div>
      {matches && unused.length > 0 && (
        <p className="hvk-note">{`Left out, because they fill no field: ${unused.join(", ")}.`}</p>
      )}
      {outcome.kind === "choosing" && outcome.note && (
        <p className="hvk-note" role="status">
          {outcome.note}
        </p>
      )}
      {outcome.kind === "problem" && (
        <SeverityNotice severity="warn" live>
          {outcome.message}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={!matches || named === 0}
          busy={outcome.kind === "making"}
          busyLabel="Making entries…"
          onClick={flow.makeEntries}
        >
          {named === 0 || !matches ? "Make entries" : `Make ${entries(named)}`}
        </Button>
        <Button
          look="quiet"
          icon="sparkles"
          disabled={outcome.kind === "making"}
          busy={outcome.kind === "matching"}
          busyLabel="Looking…"
          onClick={flow.suggestMatches}
        >
          Suggest matches
        </Button>
        {outcome.kind === "matching" && (
          <Button size="small" onClick={flow.stopMatching}>
            Stop
          </Button>
        )}
        {matches && nameless > 0 && (
          <span className="hvk-note">
            {nameless === 1
              ? "1 row has no name and is left out."
              : `${nameless} rows have no name and are left out.`}
          </span>
        )}
      </div>
    </div>
  );
}

/**
 * The type's id is encoded because it may hold characters that would end or split the query.
 */
const libraryOf = (type: string): string => `/browser?type=${encodeURIComponent(type)}`;
const entries = (count: number): string => counted(count, "entry", "entries");

function useRowsToEntries(table: ParsedTable) {
  const schemas = useSchemasStore((state) => state.schemas);
  // Assets can't be made from rows. The type list, the request to the AI helper and the reading of
  // its answer use this same list.
  const types = schemas.filter(({ id }) => id !== "asset");
  const [matches, setMatches] = useState<ColumnMatches | null>(null);
  const [outcome, setOutcome] = useState<Outcome>({ kind: "choosing" });
  // Looked up again on each render rather than kept in state, so it follows changes to the schemas
  // store.
  const schema: Schema | undefined = matches ? schemaOf(schemas, matches.type) : undefined;
  /** Whoever chooses for themselves, or has waited enough, no longer wants the answer that is still to come. */
  const ask = useNewestQuestion();
  // Separate from `ask`, since stopMatching asks that one anew; a column changed while entries are
  // being made must not make the running work look abandoned.
  const come = useNewestQuestion();
  function stopMatching(): void {
    ask();
    // Only a running match goes back to choosing. A problem stays readable while the person
    // changes a column, and "making" isn't cut short on screen while the work goes on.
    setOutcome((now) => (now.kind === "matching" ? { kind: "choosing" } : now));
  }
  function change(part: Partial<ColumnMatches>): void {
    stopMatching();
    // Before a type is chosen there is nothing to change, and null stays null.
    setMatches((now) => now && { ...now, ...part });
  }

  function chooseType(type: string | undefined): void {
    stopMatching();
    const chosen = types.find(({ id }) => id === type);
    // Starts over from the names of the columns, so columns picked by hand for the earlier type
    // are dropped. An id that isn't among the types leaves the matches as they were.
    if (chosen) setMatches(matchColumnsByName(chosen, table.columns));
  }

  async function suggestMatches(): Promise<void> {
    // Taken before the request goes out, so that a stop, a choice by hand or a second request
    // during the wait makes this answer unwanted.
    const isWanted = ask();
    setOutcome({ kind: "matching" });
    // A failed call becomes undefined and goes through readMatchingAnswer like any other answer,
    // instead of leaving the form stuck in "matching".
    const answer: unknown = await bridge()
      .mappingPropose(matchingRequest(table, types))
      .catch(() => undefined);
    // Must come before any state is set: by now the outcome may belong to another step, such as
    // "making".
    if (!isWanted()) return;
    const reading = readMatchingAnswer(answer, table, types);
    if (!reading.ok) {
      return setOutcome({ kind: "problem", message: aiMatchErrorSentence(reading.errorKind) });
    }
    // With a proposed type, matching by name gives the base and the answer is laid over it.
    // Without one, the answer is laid over the present matches, and if there are none, null stays.
    // The spread is shallow: a fieldColumns in the answer replaces the whole map.
    setMatches((now) => {
      const proposed = types.find(({ id }) => id === reading.matches.type);
      const before = proposed ? matchColumnsByName(proposed, table.columns) : now;
      return before && { ...before, ...reading.matches };
    });
    const whatItSaid = reading.reasoning && `The AI helper says: ${reading.reasoning}`;
    const nothingFits = "The AI helper found no entry type for these rows. Choose one yourself.";
    setOutcome({
      kind: "choosing",
      note: reading.matches.type === undefined ? `${nothingFits} ${whatItSaid}`.trim() : whatItSaid,
    });
  }

  async function makeEntries(): Promise<void> {
    if (!matches || !schema) return;
    // An answer arriving later would otherwise replace the "making" or "made" outcome.
    stopMatching();
    setOutcome({ kind: "making" });
    // Both marks are taken before the long wait and asked after it, when the form may be gone or
    // another world open.
    const [isHere, isSameWorld] = [come(), markWorld()];
    /** Thousands of rows take a while. Whoever has gone on and heard nothing would make them all again. */
    const tellElsewhere = (notice: NotificationInput) => {
      // While the form is still here its own notice says enough, and news of a world that is no
      // longer open would mislead.
      if (!isHere() && isSameWorld()) useNotificationStore.getState().push({ ...notice, isResult: true });
    };
    // Read once, before anything is made: ids, names and `twice` below are all compared with the
    // world as it was then.
    const { entries: rows, bulkCreateEntries } = useWorldStore.getState();
    const calendar = useCalendarsStore.getState().activeCalendar();
    const { types: eventTypes } = useEventTypesStore.getState();
    // Ids are compared without regard to case, here and in isExistingId, so "Ann" is taken when
    // "ann" exists. Both sides have to be lowered alike.
    const existing = new Set(rows.map((row) => row.entry.id.toLowerCase()));
    const named = groupBy(rows, (row) => normaliseName(row.entry.name));
    try {
      const made = await bulkCreateEntries(
        csvRowsToStubs(table.rows, {
          ...matches,
          fields: schema.fields,
          isExistingId: (id) => existing.has(id.toLowerCase()),
          // Several entries can share a name; the first whose type suits the field is linked, so a
          // place called Ann is passed over for a field that takes characters.
          idOfEntryNamed: (name, field) =>
            named.get(normaliseName(name))?.find(({ type }) => isForEntriesOf(type, field))?.entry.id,
          // Dates are read by the active calendar, and the type of an event by the names of the
          // event types. For other fields undefined says that the world has no term of its own.
          termOfWorld(text, field) {
            if (field.type === "date") return dateForField(text, field, calendar);
            const isEventType = schema.id === "event" && field.id === "type";
            return isEventType ? eventTypeNamed(eventTypes, text) : undefined;
          },
        }),
      );
      // The names were grouped before the entries were made, so a new entry never counts as its
      // own double. An older entry of another type with the same name doesn't count either.
      const twice = made
        .map(({ entry }) => entry.name)
        .filter((name) => named.get(normaliseName(name))?.some(({ type }) => type === matches.type));
      setOutcome({ kind: "made", count: made.length, type: matches.type, twice });
      const message = `${entries(made.length)} made from the spreadsheet.`;
      tellElsewhere({ kind: "product", message, to: libraryOf(matches.type) });
    } catch (error) {
      setOutcome({ kind: "problem", message: withReason("No entries were made.", error) });
      const message = withReason("No entries were made from the spreadsheet.", error);
      tellElsewhere({ kind: "problem", message });
    }
  }

  return {
    types,
    matches,
    schema,
    outcome,
    chooseType,
    chooseNameColumn: (nameColumn: string) => change({ nameColumn }),
    chooseColumn(field: string, column: string | undefined) {
      // Copied, because the map in state must not change under React. Undefined is the choice
      // "Leave empty" and removes the field.
      const fieldColumns = new Map(matches?.fieldColumns);
      if (column === undefined) fieldColumns.delete(field);
      else fieldColumns.set(field, column);
      change({ fieldColumns });
    },
    suggestMatches: () => void suggestMatches(),
    stopMatching,
    makeEntries: () => void makeEntries(),
  };
}
