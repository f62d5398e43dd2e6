// @vitest-environment happy-dom
import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";

/**
 * A one-entry file whose sole date is `start`, so a test can tell by that one line whether the
 * entry followed.
 */
const event = (start: string) => `---\nname: Flood\ndate_start: ${start}\n---\n`;

test("dates follow a renamed month, and those that cannot are told of before anything is saved", async () => {
  const files = {
    "events/flood.md": event("1204 AD, March 15"),
    "events/ebb.md": event("1204 AD, April 30"),
  };
  await using tavro = await pageOnCore({ files, route: "/calendars/gregorian" });
  fireEvent.change(await screen.findByDisplayValue("March"), { target: { value: "Thaw" } });
  // April.
  fireEvent.change(screen.getAllByDisplayValue("30")[0]!, { target: { value: "29" } });
  await press("Save");
  // April now ends on day 29, so April 30 in ebb.md is the 1 date counted here, while March 15
  // needs no more than its new month name. "Not now" has to leave the calendar file as it was.
  await screen.findByText(/cannot read 1 date in this world/);
  await press("Not now");
  expect(await tavro.read("calendars/gregorian.yaml")).toContain("March");

  await press("Save");
  await press("Save anyway");
  await screen.findByRole("heading", { name: "Calendars" });
  expect(await tavro.read("calendars/gregorian.yaml")).toContain("Thaw");
  expect(await tavro.read("events/flood.md")).toContain("date_start: 1204 AD, Thaw 15");
  // The file is compared whole: after "Save anyway" a date the calendar has no day for stays as it
  // was written.
  expect(await tavro.read("events/ebb.md")).toBe(files["events/ebb.md"]);
});
