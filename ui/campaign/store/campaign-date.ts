/** The campaign's own date, on one of the world's calendars, and the days on which its sessions began and ended. */
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { calendarDayNumber, formatCalendarDate, isValidCalendarDate } from "../../store/rules/calendar.ts";
import type { LoadStatus } from "../../store/world-data.ts";
import type { Campaign } from "./campaign-record.ts";
import type { CampaignDay, SessionMark } from "./play-records.ts";
import { sessionOf } from "./sessions.ts";

/**
 * Each kind carries just what can be relied on in that state: "stranded" has only the id of its
 * calendar, and "set" alone has a day number and a date in words.
 */
export type DateStatus =
  | { kind: "waiting" | "unavailable" | "unset"; sentence: string }
  | { kind: "stranded"; sentence: string; calendarId: string }
  | { kind: "unfit"; sentence: string; calendar: CalendarDefinition }
  | {
      kind: "set";
      calendar: CalendarDefinition;
      now: CampaignDay;
      day: number;
      words: string;
      sessionBegan: CampaignDay | null;
    };

export function fitsCalendar({ year, monthIndex, day }: CampaignDay, calendar: CalendarDefinition): boolean {
  return isValidCalendarDate(year, monthIndex, day, calendar);
}

/**
 * The order of the checks matters: until the calendars have been read, an empty list says nothing
 * about the world, so the load status comes before any search in it.
 */
export function dateStatus(
  { worldClock }: Campaign,
  { status, calendars }: { status: LoadStatus; calendars: readonly CalendarDefinition[] },
  sessionUid: string | null,
): DateStatus {
  if (status === "idle" || status === "loading") {
    return { kind: "waiting", sentence: "Reading this world’s calendars…" };
  }
  if (status === "error") {
    const sentence = "Tavro could not read this world’s calendars, so it cannot show the date.";
    return { kind: "unavailable", sentence };
  }
  if (!worldClock) {
    // Without a date, the sentence depends on whether there is a calendar to choose or one must be
    // made first.
    if (calendars.length > 0) return { kind: "unset", sentence: "No date is set for this campaign yet." };
    const sentence =
      "This world has no calendar yet. Make one on the Calendar screen, then set the date here.";
    return { kind: "unavailable", sentence };
  }
  const { calendarId, now, marks } = worldClock;
  const calendar = calendars.find(({ id }) => id === calendarId);
  if (!calendar) {
    const sentence = `This campaign’s calendar, ${calendarId}, is no longer in this world. Choose a calendar.`;
    return { kind: "stranded", calendarId, sentence };
  }
  // Has to come before the date is counted and put into words below, which would otherwise get a
  // day that the calendar lacks.
  if (!fitsCalendar(now, calendar)) {
    const sentence = `This campaign’s date no longer fits the calendar ${calendar.name}. A month or some days may have been removed. Set the date again.`;
    return { kind: "unfit", calendar, sentence };
  }
  // With no session, or one that has no mark, this is undefined and ends as null. So does a
  // beginning that no longer fits the calendar, which does not spoil the date itself.
  const began = marks?.find((mark) => mark.sessionUid === sessionUid)?.began;
  return {
    kind: "set",
    calendar,
    now,
    day: calendarDayNumber(now, calendar),
    words: formatCalendarDate(now, calendar),
    sessionBegan: began && fitsCalendar(began, calendar) ? began : null,
  };
}

/** The marks are days of the old calendar, and would name other days in a new one. */
export function setCampaignDate(campaign: Campaign, calendarId: string, now: CampaignDay): Campaign {
  // On the same calendar the marks are kept and only the date moves; on another, the clock starts
  // without them.
  const kept = campaign.worldClock?.calendarId === calendarId ? campaign.worldClock : {};
  return { ...campaign, worldClock: { ...kept, calendarId, now } };
}

/** Marks, at the campaign's date, each session that a change began or ended. */
export function followSessions(before: Campaign, after: Campaign): Campaign {
  const clock = after.worldClock;
  // Compares the lists by identity, so edits have to make a new list when a session changes.
  // Sessions that begin while no date is set get no mark.
  if (!clock || before.sessions === after.sessions) return after;
  // Keyed by session, so each has one mark at most. A changed mark keeps its place, and new ones
  // go to the end.
  const marks = new Map<string, SessionMark>(clock.marks?.map((mark) => [mark.sessionUid, mark]));
  let hasMarked = false;
  for (const { sessionUid, endedAtIso } of after.sessions) {
    const earlier = sessionOf(before, sessionUid);
    // A session that arrives already ended counts as ended, not begun, so the two are never true
    // together. Reopening an ended session is neither.
    const begins = !earlier && endedAtIso === undefined;
    const ends = endedAtIso !== undefined && earlier?.endedAtIso === undefined;
    if (!begins && !ends) continue;
    // Spreads the earlier mark first, so that ending a session keeps its beginning: begun on day 3
    // and ended on day 5, it holds both. Ending it again replaces the old end.
    marks.set(sessionUid, { ...marks.get(sessionUid), sessionUid, [begins ? "began" : "ended"]: clock.now });
    hasMarked = true;
  }
  // Returns `after` itself when nothing was marked, so its identity stays the same.
  return hasMarked ? { ...after, worldClock: { ...clock, marks: [...marks.values()] } } : after;
}
