import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { calendarDayNumber } from "../../store/rules/calendar.ts";
import { axisPlaceText } from "./timeline-axis.ts";

test.each([
  ["day", { year: 1210, monthIndex: 9, day: 2 }, 8, "1210 AD, October"],
  // The name of the next month lies under the words, and only its days are to be seen.
  ["day", { year: 1210, monthIndex: 9, day: 30 }, 8, "1210 AD, November"],
  ["month", { year: 1210, monthIndex: 11, day: 20 }, 2, "1211 AD"],
] as const)("the left edge names the %s marks beside it", (unit, date, scale, words) => {
  const start = calendarDayNumber(date, GREGORIAN_DEFINITION);
  expect(axisPlaceText(start, scale, unit, GREGORIAN_DEFINITION)).toBe(words);
});
