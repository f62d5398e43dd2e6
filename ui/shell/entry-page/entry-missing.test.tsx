// @vitest-environment happy-dom
import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";

// The id in the route has a space and capitals, while the new file is called old-mill. All three
// ways of linking have to follow: a front matter value, a bare link and one with its own words,
// which keeps "wheel".
test("links by a name that no file can have lead to the entry once it is written", async () => {
  const ann = "---\nname: Ann\nbirthplace: '[[Old Mill]]'\n---\n";
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": `${ann}Born in [[Old Mill]], by the [[Old Mill|wheel]].` },
    route: "/entries/Old%20Mill",
  });
  fireEvent.click(await screen.findByTestId("entry-missing-make"));
  fireEvent.change(await screen.findByTestId("new-entry-type"), { target: { value: "place" } });
  fireEvent.click(screen.getByTestId("new-entry-confirm"));
  await screen.findByTestId("generic-entry-save");
  // "wheel" does not become the name, for its slug is not the id that was linked.
  expect(await tavro.read("places/old-mill.md")).toContain("name: Old Mill");
  const linking = await tavro.read("characters/ann.md");
  expect(linking).toContain("birthplace: '[[old-mill]]'");
  expect(linking).toContain("Born in [[old-mill]], by the [[old-mill|wheel]].");
});
