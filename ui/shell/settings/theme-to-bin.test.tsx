// @vitest-environment happy-dom
import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import { newCustomTheme } from "./themes.ts";

// Vellum is the base, so it is what must be selected once the theme is gone.
test("a theme of one's own goes to the Bin, gives way to its base, and comes back with Undo", async () => {
  const theme = newCustomTheme("Low tide", "vellum", new Date());
  // await using clears the page away when the test ends, also after a failed check.
  await using tavro = await pageOnCore({
    route: "/settings",
    prepare: (bridge) => bridge.updateCustomThemes([theme]),
  });
  // Asks the bridge, not the page, so the test sees what the settings really hold.
  const stored = async () => {
    const { customThemes, accessibility } = await tavro.bridge.getSettings();
    return [customThemes.map(({ name }) => name), accessibility.theme];
  };
  fireEvent.click(await screen.findByTestId(`theme-tile-custom:${theme.id}`));
  fireEvent.click(await screen.findByTestId("theme-move-to-bin"));
  // Polled, because the change reaches the settings some time after the click.
  await expect.poll(stored).toEqual([[], "vellum"]);
  fireEvent.click(await screen.findByTestId("bin-toast-undo"));
  await screen.findByTestId(`theme-tile-custom:${theme.id}`);
});

test("a theme that finds no room is not dropped in silence", async () => {
  // 200 themes fill the list, so that a further one finds no room.
  const themes = Array.from({ length: 200 }, (_, place) =>
    newCustomTheme(`Tide ${place}`, "vellum", new Date()),
  );
  await using tavro = await pageOnCore({
    route: "/settings",
    prepare: (bridge) => bridge.updateCustomThemes(themes),
  });
  // A file with little more than a name gets as far as the check for room.
  const file = new File([JSON.stringify({ format: "halvek-theme", schema: 1, name: "Ebb" })], "ebb.json");
  fireEvent.change(await screen.findByTestId("theme-import"), { target: { files: [file] } });
  await screen.findByText(/^“Ebb” was not added: there is no room for another theme/);
  // The message alone would not show that the stored themes were left as they were.
  expect((await tavro.bridge.getSettings()).customThemes).toHaveLength(200);
});
