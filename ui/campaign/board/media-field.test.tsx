// @vitest-environment happy-dom
import { fireEvent, screen, within } from "@testing-library/react";
import { expect, test, vi } from "vitest";

import { makeCampaign } from "../../../test/campaign-page.ts";
import { pageOnCore, press } from "../../../test/page-on-core.ts";
import * as pictures from "../../services/decode-picture.ts";
import { heldCampaign } from "../held-campaign.ts";
// Compiled now, and not while the test waits for its first button.
import "../campaign-screen.tsx";

// The same chooser is opened from two places. For a Scene it leaves out sounds whose extension is
// not among the known formats, while the GM screen skips that filter because nothing of it is sent
// to players.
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
  const offered = async () => {
    const list = await within(await screen.findByTestId("media-chooser-dialog")).findByLabelText(
      "From this world",
    );
    // The names are read in the order of the list, so the checks below also prove the sorting. The
    // empty option counts as the first one.
    return { list, names: [...list.querySelectorAll("option")].map(({ textContent }) => textContent) };
  };
  await makeCampaign();

  await press("Make a Scene");
  await press("Choose the sound");
  expect((await offered()).names).toEqual(["Choose one", "bell.mp3"]);
  await press("Not now");

  await press("GM screen");
  await press("Sound");
  const { list, names } = await offered();
  expect(names).toEqual(["Choose one", "bell.mp3", "rain.ogg"]);
  fireEvent.change(list, { target: { value: "sounds/rain.ogg" } });
  // The text has to match in full. A sound without a verdict shows its bare name, whereas an
  // admitted one would have its format after a dot.
  await screen.findByText("rain.ogg", { selector: "[role=status]" });
  await press("Use this sound");
  await screen.findByRole("button", { name: "Play rain" });
});

test("a map keeps the picture that was chosen last, however long another takes to load", async () => {
  const asset = (name: string) => `---\nname: ${name}\nkind: image\nfile_path: images/${name}.png\n---\n`;
  await using tavro = await pageOnCore({
    route: "/campaign",
    files: {
      "assets/cave.md": asset("cave"),
      "assets/mill.md": asset("mill"),
      "images/cave.png": "GIF89a cave",
      "images/mill.png": "GIF89a mill",
    },
  });
  const choose = async (name: string) => {
    await press("Choose the picture");
    await press(name);
    // Waiting for the dot after the name makes sure that the file has been read and admitted,
    // since until then the button that uses it cannot act.
    await screen.findByText(new RegExp(`^${name}.png · `), { selector: "[role=status]" });
    await press("Use this picture");
  };
  const sizes = vi.spyOn(pictures, "decodePicture");
  const size = { width: 100, height: 100 } as ImageBitmap;
  let loadCave = () => {};
  // The first decoding, which is the cave's, hangs until `loadCave` is called, and every later one
  // answers at once. The executor runs while the promise is made, so `loadCave` is already the
  // real one afterwards.
  sizes
    .mockReturnValueOnce(new Promise((resolve) => (loadCave = () => resolve(size))))
    .mockResolvedValue(size);

  await press("New campaign");
  await press("Create campaign");
  await screen.findByRole("tab", { name: "Maps" });
  await tavro.go("/campaign?tab=maps");
  await press("Make a map");
  await press("Make the map");
  await choose("cave");
  await choose("mill");
  // The mill must be in place before the cave is let go, or the late answer would not be late.
  await screen.findByTitle("images/mill.png");
  loadCave();
  // Nothing visible marks an answer that is ignored, so the test gives it a moment to do harm
  // before it looks.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(heldCampaign()?.maps[0]?.art.path).toBe("images/mill.png");
  sizes.mockRestore();
});
