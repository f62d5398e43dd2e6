/*
 * Checks on which days of a month moonPhasesOf places the quarters of a 20-day moon, one every
 * five days.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { moonPhasesOf } from "./moon-phases.ts";

test("each quarter of a moon stands on its day, before the first year too", () => {
  const moons = [{ name: "Ash", cycle_days: 20, phase_symbols: undefined }] as never;
  const phases = (year: number, monthIndex: number) =>
    [...moonPhasesOf({ year, monthIndex }, { ...GREGORIAN_DEFINITION, moons })].flatMap(([day, [phase]]) =>
      phase ? `${day} ${phase.words}` : [],
    );
  expect(phases(1, 0)).toEqual([
    "1 Ash: new moon",
    "6 Ash: first quarter",
    "11 Ash: full moon",
    "16 Ash: last quarter",
    "21 Ash: new moon",
    "26 Ash: first quarter",
    "31 Ash: full moon",
  ]);
  // December 27 lies five days before year 1 begins, so its quarter number is -1, which has to
  // wrap round to the last quarter.
  expect(phases(-1, 11).at(-1)).toBe("27 Ash: last quarter");
});
