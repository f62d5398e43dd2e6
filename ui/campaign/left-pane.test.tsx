// @vitest-environment happy-dom
import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { makeCampaign } from "../../test/campaign-page.ts";
import { pageOnCore, press } from "../../test/page-on-core.ts";
// Compiled now, and not while the test waits for its first button.
import "./campaign-screen.tsx";

test("the left pane does not stay on top of what was chosen or made", async () => {
  // `await using` puts the page away when the test ends, also when an expectation fails.
  await using _tavro = await pageOnCore({ route: "/campaign" });
  const open = async (tab: string) => fireEvent.click(await screen.findByRole("tab", { name: tab }));
  // Reads the button anew at each call. The attribute is text, hence the comparisons with "true"
  // and "false".
  const isPaneOpen = () => screen.getByRole("button", { name: "Show the list" }).getAttribute("aria-pressed");
  await makeCampaign();

  await open("Players");
  await press("Add a player");
  // Without an open pane here, the next check would pass although the change of tab had closed
  // nothing.
  expect(isPaneOpen()).toBe("true");
  await open("Scene");
  expect(isPaneOpen()).toBe("false");

  // The pane was closed by the change of tab, so it is opened again to show that making a Scene
  // closes it.
  await press("Show the list");
  await press("Make a Scene");
  expect(isPaneOpen()).toBe("false");
  await open("Encounters");
  await press("Show the list");
  await press("New encounter");
  expect(isPaneOpen()).toBe("false");
});
