// @vitest-environment happy-dom
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";

test("filters are saved under a name, replaced, brought back and deleted", async () => {
  const files = { "places/mill.md": "---\nname: Mill\n---\n", "characters/ann.md": "---\nname: Ann\n---\n" };
  // `await using` takes the page down when the test ends, even if an expectation throws.
  await using tavro = await pageOnCore({ files, route: "/browser?type=character" });
  const saveAs = async (name: string, button: string) => {
    await press("Sets");
    await press("Save these filters…");
    fireEvent.change(await screen.findByLabelText("Name"), { target: { value: name } });
    await press(button);
    // The dialog closes only after the store has kept the set, so the next step can count on it.
    await waitFor(() => expect(screen.queryByTestId("filter-set-dialog")).toBeNull());
  };
  await saveAs("Mine", "Save the set");
  await tavro.go("/browser?type=place");
  // The trailing space is trimmed before names are compared, so this replaces "Mine" and the list
  // still holds one set.
  await saveAs("Mine ", "Replace the set");
  expect(await tavro.bridge.randomFilterSetsList()).toMatchObject([
    { name: "Mine", filters: { types: ["place"] } },
  ]);

  // Starts from an address without filters, so that only applying the set can bring `type=place`
  // back.
  await tavro.go("/browser");
  await press("Sets");
  await press("Mine");
  await waitFor(() => expect(tavro.address()).toBe("/browser?type=place"));

  await press("Sets");
  await press("Delete Mine");
  await press("Delete");
  await expect.poll(() => tavro.bridge.randomFilterSetsList()).toEqual([]);
});
