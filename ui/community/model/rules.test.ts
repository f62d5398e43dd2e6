/*
 * Pins down the wording of week ranges and countdowns, and the step states of open and closed
 * reports.
 */
import { expect, test } from "vitest";

import { reportSteps } from "./report-steps.ts";
import { countdown, weekDateRange } from "./times.ts";

// The end is exclusive: one millisecond before 9 March in UTC is still 8 March, and 1 April gives
// 31 March, so the month is named once.
test.each([
  ["2026-03-02", "2026-03-09", "2 to 8 March"],
  ["2026-02-27", "2026-03-06", "27 February to 5 March"],
  ["2026-03-25", "2026-04-01", "25 to 31 March"],
  ["2026-03-02", null, "Since 2 March"],
  ["soon", "2026-03-09", null],
  ["2026-03-02", "later", null],
])("a week from %s to %s reads %s", (start, end, range) => {
  expect(weekDateRange(start, end)).toBe(range);
});

test("a countdown rounds down, and ends with its time", () => {
  // With now at 0, the end time in milliseconds is also the time left.
  const inHours = (hours: number) => countdown(new Date(hours * 3_600_000).toISOString(), 0);
  expect([95, 24, 5.9, 0.5, 0].map(inHours)).toEqual([
    "3 days left",
    "1 day left",
    "5 hours left",
    "under an hour left",
    null,
  ]);
});

test("a closed report shows only the steps that it went through", () => {
  const updates = [{ status: "received" as const, note: null, at: "" }];
  const states = (status: "planned" | "wont_fix") =>
    reportSteps({ status, updates })
      .map(({ state }) => state)
      .join(" ");
  expect(states("planned")).toBe("done done done now next");
  // Only received is in the history, and the closing step is added as a sixth.
  expect(states("wont_fix")).toBe("done next next next next now");
});
