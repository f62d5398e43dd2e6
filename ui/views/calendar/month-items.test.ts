import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { calendarMonthTitle, monthItems, nearestDates } from "./month-items.ts";

const event = (id: string, fields: object) =>
  ({ type: "event", entry: { id, name: id, entry_type: "event", ...fields } }) as unknown as LoadedEntry;
const entries = [
  event("siege", { date_start: "12 BC, March 3", date_end: "12 BC, May 1" }),
  event("market", { date_start: "20 BC, March 1", recurrence: { frequency: "annually" } }),
  event("odd", { date_start: "the third age" }),
];

test("a month shows its dates by day, repeated ones too, and counts what it cannot read", () => {
  const month = { year: -12, monthIndex: 2 };
  const { byDay, unreadable } = monthItems(entries, month, GREGORIAN_DEFINITION);
  expect([...byDay].map(([day, items]) => [day, items.map(({ title }) => title)])).toEqual([
    [1, ["market"]],
    [3, ["siege"]],
  ]);
  expect(unreadable).toBe(1);
  expect(calendarMonthTitle(month, GREGORIAN_DEFINITION)).toBe("March 12 BC");
  expect(nearestDates(entries, month, GREGORIAN_DEFINITION)).toEqual({
    before: { year: -20, monthIndex: 2, day: 1 },
    after: { year: -12, monthIndex: 4, day: 1 },
  });
});
