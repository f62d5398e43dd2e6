/** The events of a span of time, and the span that a question names. */
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { dateRangeOfString } from "../lore/calendar-days.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

/** Those that overlap the time from the one date to the other, whichever comes first. */
export function eventsInDateRange(
  entries: readonly RetrievalEntry[],
  from: string,
  to: string,
  calendar: CalendarDefinition,
): RetrievalEntry[] {
  const one = dateRangeOfString(from, calendar);
  const other = dateRangeOfString(to, calendar);
  if (!one || !other) return [];
  const firstDay = Math.min(one.startDay, other.startDay);
  const lastDay = Math.max(one.endDay, other.endDay);
  return entries.filter(({ type, frontmatter }) => {
    if (type !== "event") return false;
    const start = dateRangeOfString(frontmatter["date_start"], calendar);
    const end = dateRangeOfString(frontmatter["date_end"], calendar) ?? start;
    return end !== null && end.endDay >= firstDay && (start ?? end).startDay <= lastDay;
  });
}

/** The first two years of the question; one alone stands for itself. */
export function detectDateRange(
  question: string,
  { era_markers: { positive, negative } }: CalendarDefinition,
): { from: string; to: string } | null {
  const markers = [positive, negative]
    .sort((one, other) => other.length - one.length)
    .map((marker) => marker.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`))
    .join("|");
  // Not `\b` after the marker: one that ends in a full stop or an accent would never be taken.
  const year = new RegExp(String.raw`(?<!\w)(\d{1,5})(?:\s*(${markers}))?(?!\w)`, "gi");
  const [from, to = from] = [...question.matchAll(year)].map(
    ([, digits, marker = positive]) => `${digits} ${marker}`,
  );
  return from === undefined || to === undefined ? null : { from, to };
}
