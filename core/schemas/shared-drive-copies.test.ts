/*
 * Tests that calendar and relationship lists pass over the copies a shared drive makes. The first
 * test lists files that lie beside their copies. The second trashes a calendar through the bin and
 * then moves the copy's modification time, which decides whether the calendar is listed again.
 */
import { utimes } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../common/built-in-calendars.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { serialiseCalendarYaml } from "../formats/calendar-format.ts";
import { prepareRelationshipEdgeBytes } from "../formats/relationship-edge-format.ts";
import { createBinTestWorld } from "../world/bin/bin-testing.ts";
import { listCalendars } from "./calendars.ts";
import { listRelationshipEdges } from "./relationship-edges.ts";

/**
 * The id is fixed, so files built here differ only in the name they carry, and a listed name tells
 * which file was read.
 */
const calendar = (name: string) => serialiseCalendarYaml({ ...GREGORIAN_DEFINITION, id: "tides", name });

// A copy that was listed as well would be edited in the place of the file, and saved over it.
test("the copies that a shared drive leaves beside calendars and relationships are not listed", async () => {
  const edge = (notes: string) =>
    prepareRelationshipEdgeBytes(
      { id: "e", from_entry_id: "ann", to_entry_id: "bo", type: "allied", score: 60, notes },
      null,
    );
  await using home = await worldOnDisk({
    "calendars/tides (conflicted copy).yaml": calendar("Old"),
    "calendars/tides.yaml": calendar("Tides"),
    "calendars/tides_2.yaml": calendar("Older"),
    "relationships/e (conflicted copy).yaml": edge("old"),
    "relationships/e.yaml": edge("new"),
    "relationships/e_2.yaml": edge("older"),
  });
  // Gregorian has no file in this world, yet it is listed as a built-in calendar.
  expect((await listCalendars(home.world)).map(({ name }) => name)).toEqual(["Gregorian", "Tides"]);
  expect((await listRelationshipEdges(home.world)).map(({ notes }) => notes)).toEqual(["new"]);
});

test("a copy does not bring a deleted calendar back, unless it was changed since", async () => {
  const copy = "calendars/tides (conflicted copy).yaml";
  await using world = await createBinTestWorld({ [copy]: calendar("Old") });
  const names = async () => (await listCalendars(world.root)).map(({ name }) => name);
  // With no `tides.yaml` beside it, the copy is listed as the calendar itself.
  expect(await names()).toEqual(["Gregorian", "Old"]);

  await world.put("calendars/tides.yaml", calendar("Tides"));
  const answer = await world.change({
    family: "one-file-lifecycle",
    action: "trash",
    address: { kind: "calendar", id: "tides" },
    expected: await world.tokenOf("calendars/tides.yaml"),
  });
  expect(answer).toMatchObject({ ok: true });
  // Positive seconds lie in the past, negative ones in the future.
  const setAge = (seconds: number) => {
    const time = new Date(Date.now() - seconds * 1000);
    return utimes(join(world.root, copy), time, time);
  };
  await setAge(3600);
  expect(await names()).toEqual(["Gregorian"]);
  // An hour ahead makes the copy newer than the deletion just made.
  await setAge(-3600);
  expect(await names()).toEqual(["Gregorian", "Old"]);
});
