/** The events of the years that a question names. */
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { dateRangeOfString } from "../lore/calendar-days.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

/** One year stands for itself, two for the span between them, whichever comes first. */
export function eventsOfYearsIn(
  question: string,
  entries: readonly RetrievalEntry[],
  calendar: CalendarDefinition,
): RetrievalEntry[] {
  const [firstYear, secondYear = firstYear] = yearsIn(question, calendar);
  const one = dateRangeOfString(firstYear, calendar);
  const other = dateRangeOfString(secondYear, calendar);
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

function yearsIn(question: string, { era_markers: { positive, negative } }: CalendarDefinition): string[] {
  const markers = [positive, negative]
    .sort((one, other) => other.length - one.length)
    .map((marker) => marker.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`))
    .join("|");
  // Not `\b` after the marker: one that ends in a full stop or an accent would never be taken.
  const year = new RegExp(String.raw`(?<!\w)(\d{1,5})(?:\s*(${markers}))?(?!\w)`, "gi");
  return [...question.matchAll(year)].map(([, digits, marker = positive]) => `${digits} ${marker}`);
}
