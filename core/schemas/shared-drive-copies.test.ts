import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../common/built-in-calendars.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { serialiseCalendarYaml } from "../formats/calendar-format.ts";
import { prepareRelationshipEdgeBytes } from "../formats/relationship-edge-format.ts";
import { listCalendars } from "./calendars.ts";
import { listRelationshipEdges } from "./relationship-edges.ts";

// A copy that was listed as well would be edited in the place of the file, and saved over it.
test("the copies that a shared drive leaves beside calendars and relationships are not listed", async () => {
  const calendar = (name: string) => serialiseCalendarYaml({ ...GREGORIAN_DEFINITION, id: "tides", name });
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
  expect((await listCalendars(home.world)).map(({ name }) => name)).toEqual(["Gregorian", "Tides"]);
  expect((await listRelationshipEdges(home.world)).map(({ notes }) => notes)).toEqual(["new"]);
});
