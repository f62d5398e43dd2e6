/*
 * Shows what day it is in the campaign's world, moves it by single days and sets it through a
 * dialog. Everything drawn follows from one DateStatus, worked out from the campaign, the loaded
 * calendars and the session in view; its `kind` decides between the date with its step buttons and
 * a sentence in their place. Both ways of changing the date end in setCampaignDate inside
 * changeCampaign, so the section redraws from the campaign. The dialog keeps its own draft until
 * that moment, and nothing typed there reaches the campaign before it has passed the calendar's
 * check.
 */
import { useState } from "react";

import type { CalendarDefinition } from "../../../common/calendars.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { addDays, formatCalendarDate } from "../../store/rules/calendar.ts";
import { useLoaded } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { changeCampaign, useCampaign, useSessionInView } from "../held-campaign.ts";
import { CampaignSection } from "../section-card.tsx";
import { type DateStatus, dateStatus, fitsCalendar, setCampaignDate } from "../store/campaign-date.ts";
import { wholeNumberOf } from "../store/hit-points.ts";

/**
 * The load status goes in beside the calendars, so that dateStatus can tell a list that is still
 * on its way from one that is there. SessionRow uses this hook too, to write its world days in the
 * same calendar.
 */
export function useDateStatus(): DateStatus {
  const status = useLoaded(useCalendarsStore);
  const calendars = useCalendarsStore((state) => state.calendars);
  return dateStatus(useCampaign(), { status, calendars }, useSessionInView());
}

export function DateSection() {
  const date = useDateStatus();
  const [isSetting, setSetting] = useState(false);
  // A campaign whose date is not set yet still gets the button, since this is where its first date
  // is chosen; the two kinds ruled out here do not.
  const canSet = date.kind !== "waiting" && date.kind !== "unavailable";
  const actions = canSet && (
    <Button look="quiet" size="small" icon="calendar" onClick={() => setSetting(true)}>
      Set the date…
    </Button>
  );
  // Returns the handler for a button: step(-1) goes a day back, step(1) a day on. The check on
  // `kind` also tells TypeScript that `now` and `calendar` are there.
  const step = (days: number) => () => {
    if (date.kind === "set")
      changeCampaign((campaign) =>
        setCampaignDate(campaign, date.calendar.id, addDays(date.now, days, date.calendar)),
      );
  };
  return (
    <CampaignSection title="The date in the world" actions={actions}>
      {date.kind === "set" ? (
        <div className="campaign-row">
          <p className="campaign-grow" aria-live="polite">
            <span className="hvk-heading">{date.words}</span>{" "}
            {date.sessionBegan && (
              <span className="hvk-note">
                Tonight began on {formatCalendarDate(date.sessionBegan, date.calendar)}
              </span>
            )}
          </p>
          <Button size="small" onClick={step(-1)}>
            A day back
          </Button>
          <Button size="small" onClick={step(1)}>
            Next day
          </Button>
        </div>
      ) : (
        <p className="hvk-note">{date.sentence}</p>
      )}
      {isSetting && <DateDialog onClose={() => setSetting(false)} />}
    </CampaignSection>
  );
}

/**
 * Mounted only while the date is being set, so each opening starts a new draft from the date the
 * campaign holds.
 */
function DateDialog({ onClose }: { onClose: () => void }) {
  const { worldClock } = useCampaign();
  const { calendars, activeCalendarId } = useCalendarsStore();
  // A campaign without a clock starts the form at year 1, the first month and day 1. Months are
  // counted from 0, days from 1.
  const { year = 1, monthIndex = 0, day = 1 } = worldClock?.now ?? {};
  // Numbers are kept as text, so that a half-typed year can stand in its field; set() turns them
  // into numbers.
  const [draft, setDraft] = useState({
    calendarId: worldClock?.calendarId ?? activeCalendarId,
    year: String(year),
    month: String(monthIndex),
    day: String(day),
  });
  // A calendar that is no longer in the list gives way to the first one, and set() saves the id of
  // that one, not the id in the draft. The list must hold at least one calendar.
  const calendar: CalendarDefinition = calendars.find(({ id }) => id === draft.calendarId) ?? calendars[0]!;
  // Called with a key, it returns the change handler for that field. Choosing another calendar
  // leaves month and day as they were, so they may not exist in it; the month field and set() both
  // look the month up again.
  const edit =
    (key: keyof typeof draft) =>
    (value = "") =>
      setDraft({ ...draft, [key]: value });

  // Throwing leaves before the campaign is changed and before onClose is called, so the draft is
  // still there to be corrected.
  function set(): void {
    // Commas go from the year first, so "1,492" is read as 1492. Text that is no whole number
    // becomes NaN and is left for fitsCalendar to judge.
    const now = {
      year: wholeNumberOf(draft.year.replaceAll(",", "")) ?? NaN,
      monthIndex: Number(draft.month),
      day: wholeNumberOf(draft.day) ?? NaN,
    };
    // Month index 11, kept from a calendar of twelve months, finds nothing in one of ten. This has
    // to come before fitsCalendar, so that the message names the month and not the day.
    if (!calendar.months[now.monthIndex]) throw new Error("Choose a month first.");
    if (!fitsCalendar(now, calendar)) throw new Error(`The calendar ${calendar.name} has no such day.`);
    changeCampaign((campaign) => setCampaignDate(campaign, calendar.id, now));
    onClose();
  }
  return (
    <FormDialog
      title="Set the campaign’s date"
      actLabel="Set the date"
      busyLabel="Setting…"
      onAct={set}
      onDismiss={onClose}
      testId="campaign-date"
    >
      <SelectField
        label="Calendar"
        value={calendar.id}
        onChange={edit("calendarId")}
        options={calendars.map(({ id, name }) => ({ value: id, label: name }))}
        allowEmpty={false}
      />
      <div className="campaign-numbers">
        <TextField
          label="Year"
          inputMode="numeric"
          voice={false}
          value={draft.year}
          onChange={edit("year")}
          data-autofocus
        />
        <SelectField
          label="Month"
          value={calendar.months[Number(draft.month)] && draft.month}
          onChange={edit("month")}
          options={calendar.months.map(({ name }, index) => ({ value: String(index), label: name }))}
          allowEmpty={false}
        />
        <TextField label="Day" inputMode="numeric" voice={false} value={draft.day} onChange={edit("day")} />
      </div>
    </FormDialog>
  );
}
