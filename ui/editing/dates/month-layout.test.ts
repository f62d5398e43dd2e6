/*
 * Checks that `layOutMonth` takes its row length from the calendar's own week, here three days put
 * into the Gregorian calendar.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { layOutMonth } from "./month-layout.ts";

test("a week of three days makes rows of three days under their names", () => {
  const weekdays = ["Hearth", "Field", "Rest"];
  const layout = layOutMonth(1, 1, { ...GREGORIAN_DEFINITION, weekdays });
  expect(layout).toMatchObject({ columns: 3, weekdays, days: 28 });
  // Lead and tail fill up the first and last rows.
  expect((layout.lead + layout.days + layout.tail) % 3).toBe(0);
});
