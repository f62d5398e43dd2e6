/*
 * Shows the form for a new or an existing calendar, from waiting for the calendars to leaving
 * after a save. The two screens pass through `WithCalendars`, which mounts the form only once the
 * store has been read; an existing calendar is then taken from the store a single time.
 * `CalendarEditor` gets the form, its problems and its actions from `useCalendarEditor`, and hands
 * the same `editing` object down to the sections, so that all fields work on one form. Leaving
 * after a save goes through the `isLeaving` state rather than straight to the route.
 */
import { useEffect, useState, type ReactNode } from "react";
import { useNavigate, useParams } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { useKeptForm } from "../../store/kept-form.ts";
import { useReadAnew } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { ChangedElsewhere } from "../../widgets/changed-elsewhere.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Page } from "../../widgets/page.tsx";
import { ReportProblem } from "../../widgets/report-problem.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { EditorRows } from "./calendar-editor-rows.tsx";
import { numberIn, type CalendarEditorHeader } from "./calendar-form.ts";
import { useCalendarEditor, type CalendarEditing, type OpenedCalendar } from "./use-calendar-editor.ts";

const CALENDARS_ROUTE = "/calendars";

/** The screen of a calendar that does not exist yet. */
export function NewCalendarScreen() {
  // `opened` being null is what marks a calendar as new: it picks the kept form's address and puts
  // the focus in the name field.
  return <WithCalendars>{() => <CalendarEditor opened={null} />}</WithCalendars>;
}

/**
 * The `key` matters: `ExistingCalendar` takes its draft only when it mounts, so without it a
 * change of `id` in the address would go on showing the calendar opened before.
 */
export function CalendarEditorScreen() {
  const { id = "" } = useParams();
  return <WithCalendars>{() => <ExistingCalendar key={id} id={id} />}</WithCalendars>;
}

/** Not by the store's status: a save has the calendars read again, and the form must outlive that. */
function WithCalendars({ children }: { children: () => ReactNode }) {
  const isRead = useReadAnew(useCalendarsStore);
  const { status, error, activeCalendarId } = useCalendarsStore();
  // `children` is a function, so the form's elements are made only from here on, when there is
  // something to open. Once this holds, a later change of `status` alone does not take the form
  // off the screen.
  if (isRead && activeCalendarId !== null) return children();
  // Whatever is neither ready nor failed counts as still opening, also a finished read that left
  // no active calendar. A failure is reported only when there is no form to show.
  if (status !== "error") return <Opening />;
  return (
    <Page narrow>
      <ReportProblem where="Calendars" message={`The calendars could not be read. ${error ?? ""}`} />
    </Page>
  );
}

/**
 * `getState()` reads the store without subscribing, and the `useState` initialiser runs once per
 * mount. Later reads of the calendars therefore never replace the draft under the person's hands.
 */
function ExistingCalendar({ id }: { id: string }) {
  // As it is now: the save must present the version that the person began with.
  const [opened] = useState(() => useCalendarsStore.getState().openDraft(id));
  return opened ? <CalendarEditor opened={opened} /> : <MissingCalendar />;
}

function Opening() {
  return (
    <Page narrow>
      <Spinner>Opening the calendar…</Spinner>
    </Page>
  );
}

function MissingCalendar() {
  const navigate = useNavigate();
  return (
    <Page narrow>
      <EmptyState
        icon="calendar-days"
        title="No such calendar"
        body="It may have been moved to the Bin, its file may have a new name, or Tavro could not read it."
      />
      <div className="hvk-actions">
        <Button onClick={() => void navigate(CALENDARS_ROUTE)}>Show all calendars</Button>
      </div>
    </Page>
  );
}

/**
 * Joins the editing state to the page, the kept form and the route. A save that succeeds sets
 * `isLeaving`, and the effect navigates after that render; a save that resolves to a falsy value
 * leaves the form open with what was typed.
 */
function CalendarEditor({ opened }: { opened: OpenedCalendar | null }) {
  const navigate = useNavigate();
  const [isLeaving, setLeaving] = useState(false);
  const editing = useCalendarEditor(opened, () => setLeaving(true));
  const { form, problems, error, isBusy, isDirty, change, save, reset, moveToBin } = editing;
  // Counts every problem, also those that `problem` below still holds back from the fields because
  // nothing has been changed yet.
  const canSave = Object.keys(problems).length === 0;
  // The address tells one kept form from another, so each calendar has its own and all new ones
  // share `/new-calendar`. The id is encoded so that a slash in it cannot split the path.
  useKeptForm({
    address: opened ? `/calendars/${encodeURIComponent(opened.calendar.id)}` : "/new-calendar",
    unsaved: editing.unsaved,
    bringBack: editing.bringBack,
    canSave,
    isSaving: isBusy,
    save,
    discard: editing.discard,
  });
  // One step later, so that the guard already knows that nothing is unsaved.
  useEffect(() => {
    if (isLeaving) void navigate(CALENDARS_ROUTE);
  }, [isLeaving, navigate]);

  const { header } = form;
  // Hands over a complete header, since the part alone would lack the other fields: typing a name
  // sends the old description, eras and year zero along with it.
  const changeHeader = (part: Partial<CalendarEditorHeader>) => change({ header: { ...header, ...part } });
  // A form that was only just opened is not full of mistakes.
  const problem = (field: string) => (isDirty ? problems[field] : undefined);
  // Save needs both a valid form and a change. The note at the end shows just the first problem in
  // the order the record was filled, or "Unsaved changes" when there is none. Cancel goes to the
  // route directly and leaves `isLeaving` alone, so unsaved input still counts as unsaved. Reset
  // and Move to Bin appear only when the editing state offers them.
  const footer = (
    <>
      <Button
        look="primary"
        busy={isBusy}
        busyLabel="Saving…"
        disabled={!canSave || !isDirty}
        onClick={() => void save().then((saved) => saved && setLeaving(true))}
      >
        Save
      </Button>
      <Button look="quiet" onClick={() => void navigate(CALENDARS_ROUTE)}>
        Cancel
      </Button>
      {reset && (
        <Button look="quiet" disabled={isBusy} onClick={() => void reset()}>
          Reset to bundled defaults
        </Button>
      )}
      {moveToBin && (
        <Button look="danger" disabled={isBusy} onClick={() => void moveToBin()}>
          Move to Bin
        </Button>
      )}
      {isDirty && <span className="hvk-note hvk-end">{Object.values(problems)[0] ?? "Unsaved changes"}</span>}
    </>
  );
  // A change made elsewhere takes the place of the error, as the person must first choose between
  // the saved calendar and their own.
  return (
    <Page narrow foot={footer} className="hvk-calendar-editor">
      <RouteHero eyebrow="Calendars" title={editing.savedName ?? "New calendar"} />
      {editing.isChangedElsewhere ? (
        <ChangedElsewhere
          what="This calendar"
          onShowSaved={editing.showSaved}
          onKeepMine={editing.keepMine}
        />
      ) : (
        error && (
          <SeverityNotice severity="danger" live>
            {error}
          </SeverityNotice>
        )
      )}
      <div className="hvk-fields">
        <TextField
          wide
          label="Name"
          value={header.name}
          onChange={(name) => changeHeader({ name })}
          error={problem("name")}
          autoFocus={!opened}
        />
        <TextAreaField
          wide
          optional
          label="Description"
          rows={2}
          value={header.description}
          onChange={(description) => changeHeader({ description })}
        />
        <TextField
          label="Years of the era"
          placeholder="AD"
          value={header.positive_era}
          onChange={(positive_era) => changeHeader({ positive_era })}
          error={problem("positive_era")}
        />
        <TextField
          label="Years before it"
          placeholder="BC"
          value={header.negative_era}
          onChange={(negative_era) => changeHeader({ negative_era })}
          error={problem("negative_era")}
        />
        <div className="hvk-wide">
          <TickBox checked={header.year_zero} onChange={(year_zero) => changeHeader({ year_zero })}>
            There is a year 0
          </TickBox>
        </div>
      </div>
      <TimeSections editing={editing} problem={problem} />
    </Page>
  );
}

/**
 * `problem` is the held-back lookup from `CalendarEditor`, not `editing.problems`. Using the
 * latter in a section would mark the fields of an untouched form.
 */
interface SectionsProps {
  editing: CalendarEditing;
  problem: (field: string) => string | undefined;
}

/**
 * Months go through `changeMonths` and not `change`, because the leap rule refers to its month by
 * index and an added, moved or removed month can shift it; `notice` then appears below the list.
 * Weekdays are plain strings in the form, so they are wrapped as `{ name }` rows for the list and
 * unwrapped again on each change.
 */
function TimeSections({ editing, problem }: SectionsProps) {
  const { form, notice, change, changeMonths } = editing;
  // A text that is no number counts as 0, so the sum stays a number while someone types: "30", "x"
  // and "31" give 61. Leap days are not part of it.
  const yearDays = form.months.reduce((sum, { days }) => sum + numberIn(days), 0);
  return (
    <>
      <Group title="Months" note={`${yearDays} days in a common year`} problem={problem("months")}>
        <EditorRows
          noun="month"
          rows={form.months}
          columns={[
            { key: "name", label: "Name" },
            { key: "days", label: "Days", numeric: true },
            { key: "season", label: "Season", placeholder: "spring" },
          ]}
          template="minmax(0, 2fr) 72px minmax(0, 1fr)"
          blank={{ name: "", days: "30", season: "" }}
          onChange={changeMonths}
          problemOf={(index, key) => problem(`months.${index}.${key}`)}
        />
        {notice && (
          <SeverityNotice severity="info" live>
            {notice}
          </SeverityNotice>
        )}
      </Group>
      <Group
        title="Weekdays"
        note={`A week of ${counted(form.weekdays.length, "day")}`}
        problem={problem("weekdays")}
      >
        <EditorRows
          noun="weekday"
          rows={form.weekdays.map((name) => ({ name }))}
          columns={[{ key: "name", label: "Name" }]}
          template="minmax(0, 1fr)"
          blank={{ name: "" }}
          onChange={(rows) => change({ weekdays: rows.map(({ name }) => name) })}
          problemOf={(index) => problem(`weekdays.${index}`)}
        />
      </Group>
      <Group title="Leap years">
        <LeapRuleFields editing={editing} problem={problem} />
      </Group>
      <Group title="Moons">
        <EditorRows
          noun="moon"
          rows={form.moons}
          columns={[
            { key: "name", label: "Name" },
            { key: "cycle_days", label: "Days from full to full", numeric: true },
          ]}
          template="minmax(0, 2fr) minmax(0, 1fr)"
          blank={{ name: "", cycle_days: "28" }}
          onChange={(moons) => change({ moons })}
          problemOf={(index, key) => problem(`moons.${index}.${key}`)}
        />
      </Group>
    </>
  );
}

function LeapRuleFields({ editing, problem }: SectionsProps) {
  const { form, change } = editing;
  // As a constant, `rule` keeps its narrowed type inside the handlers below, which is what lets
  // them spread it and set `n` or `leap_days`.
  const rule = form.leapRule;
  // Every kind but the two named ones, `undefined` included, becomes "none". "Every few years"
  // starts at one day every 4 years in the last month: index 11 for twelve months, and 0 when the
  // list is empty, where the length alone would give -1. Switching to another kind drops these
  // numbers, so coming back starts from them again.
  const chooseKind = (kind: string | undefined) => {
    if (kind === "every_n_years") {
      change({
        leapRule: { kind, n: 4, leap_month_index: Math.max(0, form.months.length - 1), leap_days: 1 },
      });
    } else change({ leapRule: { kind: kind === "gregorian" ? kind : "none" } });
  };
  // Keeps digits only, and at most six: "12 years" gives 12, "1234567" gives 123456. An emptied
  // field gives 0, which the fields show as empty again instead of as a "0" to delete first.
  const count = (text: string) => Number(text.replace(/\D/g, "").slice(0, 6));
  return (
    <div className="hvk-fields">
      <SelectField
        label="Rule"
        value={rule.kind}
        onChange={chooseKind}
        allowEmpty={false}
        options={[
          { value: "none", label: "All years are alike" },
          { value: "gregorian", label: "As in the Gregorian calendar" },
          { value: "every_n_years", label: "Every few years" },
        ]}
      />
      {rule.kind === "every_n_years" && (
        <>
          <TextField
            label="Years from one to the next"
            inputMode="numeric"
            voice={false}
            value={rule.n ? String(rule.n) : ""}
            onChange={(text) => change({ leapRule: { ...rule, n: count(text) } })}
            error={problem("leap.n")}
          />
          <SelectField
            label="Month that grows"
            value={String(rule.leap_month_index)}
            onChange={(index) => change({ leapRule: { ...rule, leap_month_index: Number(index) } })}
            allowEmpty={false}
            options={form.months.map(({ name }, index) => ({
              value: String(index),
              label: name.trim() || `Month ${index + 1}`,
            }))}
          />
          <TextField
            label="Days it gains"
            inputMode="numeric"
            voice={false}
            value={rule.leap_days ? String(rule.leap_days) : ""}
            onChange={(text) => change({ leapRule: { ...rule, leap_days: count(text) } })}
            error={problem("leap.leap_days")}
          />
        </>
      )}
    </div>
  );
}

/**
 * `problem` here is about the list as a whole, such as having no months at all, when there is no
 * row that could carry the message.
 */
function Group(props: { title: string; note?: string; problem?: string | undefined; children: ReactNode }) {
  const { title, note, problem, children } = props;
  return (
    <section>
      <header className="hvk-group-head">
        <h2 className="hvk-heading">{title}</h2>
        {note && <span className="hvk-note">{note}</span>}
      </header>
      {problem && <p className="hvk-field__warning hvk-field__warning--error">{problem}</p>}
      {children}
    </section>
  );
}
