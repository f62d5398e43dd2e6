/*
 * Checks that YAML scalars which look like numbers, booleans or days are read as the text that was
 * written wherever a field holds text, and that they survive a save. Each test puts such values
 * into a valid file and parses it; calendar and relationship are also saved over their old text
 * and parsed again.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../common/built-in-calendars.ts";
import { parseCalendarYaml, prepareCalendarBytes, serialiseCalendarYaml } from "./calendar-format.ts";
import { parseRelationshipEdgeYaml, prepareRelationshipEdgeBytes } from "./relationship-edge-format.ts";
import {
  builtInRelationshipTypes,
  parseRelationshipTypesYaml,
  serialiseRelationshipTypesYaml,
} from "./relationship-type-format.ts";

test("a calendar whose names a person wrote without quotes is shown and saved with those names", () => {
  // A string pattern replaces only its first match, so just the first month and weekday change. As
  // a number 0x1F would be 31; the name must stay "0x1F", without the trailing comment.
  const text = serialiseCalendarYaml(GREGORIAN_DEFINITION)
    .replace("name: Gregorian", "name: 1984")
    .replace("name: January", "name: 0x1F # the first")
    .replace("- Sunday", "- true")
    .replace(/created_at: .*/, "created_at: 2026-05-07");
  const calendar = parseCalendarYaml(text)!;
  // year_zero stays a boolean: only fields that hold text are turned into text.
  expect(calendar).toMatchObject({ name: "1984", year_zero: false, created_at: "2026-05-07" });
  expect([calendar.months[0], calendar.weekdays[0]]).toEqual([
    { name: "0x1F", days: 31, season: "winter" },
    "true",
  ]);
  const saved = parseCalendarYaml(prepareCalendarBytes({ ...calendar, description: "Ours" }, text));
  expect(saved).toMatchObject({ name: "1984", description: "Ours", months: calendar.months });
});

test("a relationship and a type of them may hold numbers and days where texts belong", () => {
  const text =
    "id: 7\nfrom_entry_id: 1984\nto_entry_id: ann\ntype: mentor\nscore: 5\nvalid_from: 1204-03-15\ncreated_at: 2026-05-07\nupdated_at: 2026-05-07\n";
  const edge = parseRelationshipEdgeYaml(text);
  expect(edge).toMatchObject({ id: "7", from_entry_id: "1984", score: 5, valid_from: "1204-03-15" });
  expect(parseRelationshipEdgeYaml(prepareRelationshipEdgeBytes(edge, text)).valid_from).toBe("1204-03-15");

  // Without the g flag only the first label changes, hence the look at the first type.
  const types = serialiseRelationshipTypesYaml(builtInRelationshipTypes()).replace(/label: .*/, "label: 12");
  expect(parseRelationshipTypesYaml(types)[0]).toMatchObject({ label: "12", custom: false });
});
