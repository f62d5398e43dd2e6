/*
 * Checks that a damaged record is read as far as it is usable.
 */
import { expect, test } from "vitest";

import { readWritingRecord } from "./writing-record.ts";

// Of the four days one remains, with 2.6 rounded to 3: the others have a malformed date, no words,
// or text for a number.
test.each([
  ["{", { dailyTarget: null, days: {} }],
  ["[1]", { dailyTarget: null, days: {} }],
  [
    '{"dailyTarget":-5,"days":{"2026-1-1":4,"2026-01-02":0,"2026-01-03":"7","2026-01-04":2.6}}',
    { dailyTarget: null, days: { "2026-01-04": 3 } },
  ],
])("the stored record %s", (stored, record) => {
  expect(readWritingRecord({ getItem: () => stored, setItem: () => {} })).toEqual(record);
});
