import { useMemo, useState } from "react";

import { BUNDLED_CALENDARS } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { counted } from "../../../common/display-words.ts";
import { UNREAD } from "../../../common/persistence.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { calendarChange, calendarRemoval, useCalendarsStore } from "../../store/calendars-store.ts";
import { newDraft, takenUpAgain, wasChangedElsewhere, type EditDraft } from "../../store/edit-drafts.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";
import {
  calendarProblems,
  editedCalendar,
  formOfCalendar,
  newCalendarForm,
  newCalendarFrom,
  resetCalendar,
  withMonths,
  type CalendarForm,
  type MonthRow,
} from "./calendar-form.ts";
import { type DatesElsewhere, findDatesElsewhere } from "./dates-elsewhere.ts";
import { changedDates, datesAfterChange, haveSameDates } from "./dates-that-follow.ts";

/** A calendar as it was loaded, with the draft that its save has to present. */
export interface OpenedCalendar {
  calendar: CalendarDefinition;
  draft: EditDraft;
}

/** The dates that follow a changed calendar. */
interface DatesThatFollow {
  /** Saved together with the calendar. */
  entries: readonly LoadedEntry[];
  elsewhere: DatesElsewhere | null;
}

/** `opened` is null for a new calendar. `leave` is called when the calendar is gone. */
export function useCalendarEditor(opened: OpenedCalendar | null, leave: () => void) {
  const [source, setSource] = useState(opened);
  const [form, setForm] = useState(() => (opened ? formOfCalendar(opened.calendar) : newCalendarForm()));
  const [savedForm, setSavedForm] = useState(form);
  const [notice, setNotice] = useState<string | null>(null);
  /** Another program saved or removed the calendar after it was opened. */
  const [hasRival, setHasRival] = useState(false);
  const { isBusy, problem: error, setProblem: setError, attempt } = useAttempt();
  const problems = useMemo(() => calendarProblems(form), [form]);
  const isDirty = form !== savedForm;
  // Kept as one: by the identity of its parts the form knows which month was which.
  const unsaved = isDirty ? { source, form, savedForm } : null;
  const builtIn = BUNDLED_CALENDARS.find((calendar) => calendar.id === source?.calendar.id);

  /** After a refusal: asks the person when the calendar is not the one that they opened any more. */
  const lookForRival = async (draft: EditDraft): Promise<void> => {
    const store = useCalendarsStore.getState;
    await store().refresh();
    setHasRival(wasChangedElsewhere(draft, store().tokens));
  };

  /** Saves the record and goes on from what the disk holds then, so that a second save is no stale one. */
  const land = async (
    record: CalendarDefinition,
    draft: EditDraft,
    { entries, elsewhere }: DatesThatFollow,
  ): Promise<CalendarDefinition> => {
    const store = useCalendarsStore.getState;
    const saving = entries.length > 0 ? saveWithDates(record, draft, entries) : store().save(record, draft);
    await saving.catch(async (refusal: unknown) => {
      await lookForRival(draft);
      throw refusal;
    });
    await elsewhere?.follow();
    const landed = store().openDraft(record.id) ?? { calendar: record, draft };
    setSource(landed);
    setHasRival(false);
    return landed.calendar;
  };

  const save = async (): Promise<boolean> => {
    if (isBusy || Object.keys(problems).length > 0) return false;
    const taken = useCalendarsStore.getState().calendars.map(({ id }) => id);
    const record = source
      ? editedCalendar(source.calendar, form)
      : newCalendarFrom(form, taken, new Date().toISOString());
    let isSaved = false;
    await attempt(async () => {
      const dated = source
        ? await datesFor(source.calendar, record, form.months)
        : { entries: [], elsewhere: null };
      if (!dated) return;
      const clean = formOfCalendar(await land(record, source?.draft ?? newDraft(), dated));
      setForm((now) => (now === form ? clean : now));
      setSavedForm(clean);
      isSaved = true;
    });
    return isSaved;
  };

  const reset = async ({ calendar, draft }: OpenedCalendar, original: CalendarDefinition): Promise<void> => {
    const message = `Reset '${calendar.name}' to the bundled defaults? Any customisations to months, weekdays, leap rule, moons, or era markers will be lost.`;
    const words = {
      title: "Reset to bundled defaults",
      okLabel: "Reset",
      cancelLabel: "Cancel",
      danger: true,
    };
    if (!(await confirmDialog(message, words))) return;
    const record = resetCalendar(calendar, original, new Date().toISOString());
    await attempt(async () => {
      const dated = await datesFor(calendar, record);
      if (!dated) return;
      const landed = await land(record, draft, dated);
      const clean = formOfCalendar(landed);
      setForm(clean);
      setSavedForm(clean);
      setNotice(null);
    });
  };

  const moveToBin = async (calendar: OpenedCalendar): Promise<void> => {
    const message = `Move '${calendar.calendar.name}' to the Bin? Any events or entries referencing this calendar's dates will keep their date strings. You can restore the calendar from the Bin.`;
    const words = {
      title: "Move calendar to the Bin",
      okLabel: "Move to Bin",
      cancelLabel: "Cancel",
      danger: true,
    };
    if (!(await confirmDialog(message, words))) return;
    const isMoved = await attempt(async () => {
      await moveCalendarToBin(calendar).catch(async (refusal: unknown) => {
        await lookForRival(calendar.draft);
        throw refusal;
      });
      // Also what was typed while it moved.
      setForm(savedForm);
    });
    if (isMoved) leave();
  };

  // While the other program is at the file again, there is nothing to choose from.
  const isChangedElsewhere = useCalendarsStore(
    ({ tokens }) => hasRival && tokens[source?.calendar.id ?? ""] !== UNREAD,
  );
  const savedElsewhere = useCalendarsStore(({ calendars }) =>
    isChangedElsewhere ? calendars.find(({ id }) => id === source?.calendar.id) : undefined,
  );
  /** Goes on from the calendar as it is saved now, or from nothing when it is gone. */
  const adopt = (): OpenedCalendar | null => {
    const saved = source && useCalendarsStore.getState().openDraft(source.calendar.id);
    setSource(saved);
    setHasRival(false);
    setError(null);
    return saved;
  };

  return {
    isChangedElsewhere,
    /** After a change elsewhere: the next save replaces it. */
    keepMine: () => void adopt(),
    /** After a change elsewhere: gives up this form for what is saved; undefined when that is nothing. */
    showSaved:
      savedElsewhere &&
      (() => {
        const clean = formOfCalendar(adopt()?.calendar ?? savedElsewhere);
        setForm(clean);
        setSavedForm(clean);
      }),
    /** Undefined until a new one has been saved. */
    savedName: source?.calendar.name,
    form,
    problems,
    notice,
    error,
    isBusy,
    isDirty,
    unsaved,
    bringBack: (kept: NonNullable<typeof unsaved>) => {
      setSource(kept.source && { ...kept.source, draft: takenUpAgain(kept.source.draft) });
      setForm(kept.form);
      setSavedForm(kept.savedForm);
    },
    change: (part: Partial<CalendarForm>) => setForm((before) => ({ ...before, ...part })),
    changeMonths: (months: readonly MonthRow[]) => {
      const next = withMonths(form, months);
      setForm(next.form);
      setNotice(next.notice);
    },
    save,
    discard: () => setForm(savedForm),
    /** Only for a calendar that Tavro brought along. */
    reset: source && builtIn ? () => reset(source, builtIn) : null,
    // The built-in calendars stand in whenever the active one is missing, so they stay.
    moveToBin: source && !builtIn ? () => moveToBin(source) : null,
  };
}

export type CalendarEditing = ReturnType<typeof useCalendarEditor>;

/** Null when some dates cannot follow and the person thinks better of it. */
async function datesFor(
  before: CalendarDefinition,
  after: CalendarDefinition,
  rows?: readonly MonthRow[],
): Promise<DatesThatFollow | null> {
  // To look through a whole world, with the drawings of its maps, can take many seconds.
  if (haveSameDates(before, after)) return { entries: [], elsewhere: null };
  const dates = changedDates(before, after, rows);
  const isActive = before.id === useCalendarsStore.getState().activeCalendarId;
  const elsewhere = await findDatesElsewhere({ calendarId: before.id, isActive, dates });
  const { followed, lost } = datesAfterChange(
    isActive ? useWorldStore.getState().entries : [],
    useSchemasStore.getState().schemas,
    before,
    dates,
  );
  const allLost = lost + elsewhere.lost;
  if (allLost === 0) return { entries: followed, elsewhere };
  const message = `The changed calendar cannot read ${counted(allLost, "date")} in this world: the month, the day or the weekday is gone, or the new name of the month has several words. What is written stays as it is. Save the calendar all the same?`;
  const isMeant = await confirmDialog(message, { title: "Dates that cannot follow", okLabel: "Save anyway" });
  return isMeant ? { entries: followed, elsewhere } : null;
}

async function saveWithDates(
  calendar: CalendarDefinition,
  draft: EditDraft,
  dated: readonly LoadedEntry[],
): Promise<void> {
  await useWorldStore.getState().persistCrossFamily(calendarChange(calendar, draft, dated));
  await useCalendarsStore.getState().refresh();
}

async function moveCalendarToBin({ calendar, draft }: OpenedCalendar): Promise<void> {
  await useWorldStore.getState().persistCrossFamily(calendarRemoval(calendar, draft));
  await useCalendarsStore.getState().refresh();
}
