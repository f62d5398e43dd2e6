// @vitest-environment happy-dom
import { fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
// Compiled now, and not while the test waits for its first button.
import "../campaign-screen.tsx";

// Plays through the whole page with two sound files in the world, an Ogg and an MP3. The chooser
// opened from a Scene must list the MP3 alone, while the one on the GM screen must list both.
// Choosing the Ogg there must end in a button that plays it.
test("one's own room takes every sound, and a Scene is offered only what its players can hear", async () => {
  const asset = (name: string) => `---\nname: ${name}\nkind: audio\nfile_path: sounds/${name}\n---\n`;
  await using _tavro = await pageOnCore({
    route: "/campaign",
    files: {
      "assets/rain.md": asset("rain.ogg"),
      "assets/bell.md": asset("bell.mp3"),
      "sounds/rain.ogg": "OggS rain",
      "sounds/bell.mp3": "",
    },
  });
  const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));
  // Hands back the list element as well as its names, so that the later choice is made in the very
  // list that was checked.
  const offered = async () => {
    const list = await within(await screen.findByTestId("media-chooser-dialog")).findByLabelText(
      "From this world",
    );
    return { list, names: [...list.querySelectorAll("option")].map(({ textContent }) => textContent) };
  };
  await press("New campaign");
  fireEvent.change(await screen.findByLabelText("Name"), { target: { value: "Days" } });
  await press("Create campaign");

  await press("Make a Scene");
  await press("Choose the sound");
  expect((await offered()).names).toEqual(["Choose one", "bell.mp3"]);
  // Closes the first chooser before the next one opens, since finding by test id fails when two
  // match.
  await press("Not now");

  await press("GM screen");
  await press("Sound");
  const { list, names } = await offered();
  expect(names).toEqual(["Choose one", "bell.mp3", "rain.ogg"]);
  fireEvent.change(list, { target: { value: "sounds/rain.ogg" } });
  await screen.findByText("rain.ogg", { selector: "[role=status]" });
  await press("Use this sound");
  await screen.findByRole("button", { name: "Play rain" });
});
