// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { imageServerStandIn } from "../../../test/services/image-server.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { useWorldStore } from "../../store/world-store.ts";

/**
 * Asks the page anew at each call, so that `waitFor` sees tiles come and go. It gives an empty
 * list, not an error, when there are none.
 */
const candidates = () => screen.queryAllByRole("button", { name: /^Make picture/ });

test("a server that stops in the middle says so, what it painted stays, and all goes once the person has read how much", async () => {
  await using standIns = await startStandIns();
  const painter = await standIns.use(imageServerStandIn);
  await using tavro = await pageOnCore({
    files: {
      "places/mill.md": "---\nname: The mill\n---\n",
      "_assets/generated/character/oda/batch-3/candidate-00.png": "of before",
    },
    route: "/entries/mill",
    env: standIns.env,
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  await press("Make a picture");
  fireEvent.change(await screen.findByPlaceholderText(/bell-keeper/), { target: { value: "A mill" } });
  // Must be set before Paint is pressed. It lets candidate_00 through and cuts the connection at
  // the next one.
  painter.server.fault({ kind: "drop", on: "candidate_01" });
  await press("Paint");
  await screen.findByText("Could not reach ComfyUI. Check your network and the configured host.");
  // The tile comes from a look at the disk, not from the answer of the failed order, so it may
  // come later than the message.
  await waitFor(() => expect(candidates()).toHaveLength(1));

  await press(/^Remove all candidates/);
  const question = await screen.findByRole("alertdialog");
  within(question).getByText(/^2 pictures of 2 entries, 0\.\d MB in all/);
  fireEvent.click(within(question).getByRole("button", { name: "Remove them" }));
  // The list is emptied by the page itself once the core has answered, so the file can be checked
  // right after.
  await waitFor(() => expect(candidates()).toEqual([]));
  await expect(tavro.read("_assets/generated/character/oda/batch-3/candidate-00.png")).rejects.toThrow(
    "ENOENT",
  );
});

test("whoever paints again gets other pictures, and reads which model the server lacks", async () => {
  await using standIns = await startStandIns();
  const painter = await standIns.use(imageServerStandIn);
  await using _tavro = await pageOnCore({
    files: { "places/mill.md": "---\nname: The mill\n---\n" },
    route: "/entries/mill",
    env: standIns.env,
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  await press("Make a picture");
  fireEvent.change(await screen.findByPlaceholderText(/bell-keeper/), { target: { value: "A mill" } });
  // The maker orders 4 pictures unless told otherwise. The second order adds a batch and leaves
  // the first, hence 4 and then 8.
  for (const painted of [4, 8]) {
    await press("Paint");
    await waitFor(() => expect(candidates()).toHaveLength(painted), { timeout: 30_000 });
    // The last tile can appear while the order is still running. The next press has to wait until
    // the button reads Paint again.
    await screen.findByRole("button", { name: "Paint" });
  }
  // Collects the seed of each workflow node that has one; nodes without a seed add nothing.
  const seeds = painter.workflows.flatMap((workflow) =>
    Object.values(workflow).flatMap(({ inputs }) => inputs["seed"] ?? []),
  );
  // Two orders of 4 must give 8 different seeds. If both began at the same base, the set would
  // hold only 4.
  expect(new Set(seeds).size).toBe(8);

  painter.models.clear();
  await press("Paint");
  await screen.findByText(/Model not found: sd_xl_base_1\.0/);
});

/**
 * For an entry that has a picture already: there the maker is reached through "Add a picture",
 * while an entry without one offers "Make a picture" at once.
 */
async function choose(candidate: RegExp): Promise<void> {
  await press("Add a picture");
  await press("Make a picture");
  await press(candidate);
}

test("no picture painted for a hidden entry tells its name among the assets", async () => {
  await using standIns = await startStandIns();
  await standIns.use(imageServerStandIn);
  await using tavro = await pageOnCore({
    files: {
      "places/mill.md": "---\nname: The mill\nspoiler_level: hidden\n---\n",
      "_assets/generated/place/mill/batch-0/candidate-00.png": "one",
      "_assets/generated/place/mill/batch-0/candidate-01.png": "another",
    },
    route: "/entries/mill",
    env: standIns.env,
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  // Reads as empty while the portrait does not exist, so that polling goes on instead of failing.
  const portrait = () => tavro.read("images/generated/place/mill.png").catch(() => "");
  await press("Make a picture");
  // Labels count from 1 and files from 0: picture 1 is candidate-00, which holds "one".
  await press(/^Make picture 1/);
  await expect.poll(portrait).toBe("one");
  // The file is there before the page has taken in the change. The dialog closes at the end of
  // that work, so its absence marks the point from which the next step may begin.
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  await choose(/^Make picture 2/);
  await expect.poll(portrait).toBe("another");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  // The portrait is the entry's only picture and is shown without a link, so no asset entry is
  // made. One called after the hidden mill would show up here as a second id.
  expect(useWorldStore.getState().entries.map(({ entry }) => entry.id)).toEqual(["mill"]);
});

test("nor does such a picture that is chosen for its entry again", async () => {
  const images = "images:\n  - path: images/generated/place/mill.png\n    caption: Portrait\n";
  await using tavro = await pageOnCore({
    files: {
      "places/mill.md": `---\nname: The mill\nspoiler_level: hidden\n${images}---\n`,
      "images/generated/place/mill.png": "one",
    },
    route: "/entries/mill",
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  await press("Add a picture");
  await press(/Portrait/);
  // Choosing from the existing pictures does make an asset entry, which is named after the file
  // and therefore after the entry. It has to be as hidden as the mill itself.
  await press("Put it in");
  await expect.poll(() => tavro.read("assets/mill-2.md").catch(() => "")).toContain("spoiler_level: hidden");
});

test("an entry that has a picture at its top shows the new portrait instead", async () => {
  await using standIns = await startStandIns();
  await standIns.use(imageServerStandIn);
  await using tavro = await pageOnCore({
    files: {
      "places/mill.md": "---\nname: The mill\nspoiler_level: hidden\nhero_image: '[[sails]]'\n---\n",
      "assets/sails.md": "---\nname: Sails\nfile_path: images/assets/sails.png\n---\n",
      "_assets/generated/place/mill/batch-0/candidate-00.png": "one",
      "_assets/generated/place/mill/batch-0/candidate-01.png": "another",
    },
    route: "/entries/mill",
    env: standIns.env,
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  await choose(/^Make picture 1/);
  // The entry names its top picture, so a new portrait would stay unseen behind the sails. The
  // link must now lead to an asset entry made for the portrait.
  await expect.poll(() => tavro.read("places/mill.md")).toContain("hero_image: '[[mill-2]]'");
  expect(await tavro.read("assets/mill-2.md")).toMatch(
    /spoiler_level: hidden\nfile_path: images\/generated\/place\/mill\.png/,
  );

  // A browser would go on showing what lay at the same address.
  const atTop = () => document.querySelector<HTMLImageElement>("img.editing-hero")?.src;
  await expect.poll(atTop).toContain("place/mill.png");
  // Taken only after the portrait is at the top; earlier it could be the address of the sails, and
  // the last check would pass for the wrong reason.
  const before = atTop();
  await choose(/^Make picture 2/);
  await expect.poll(() => tavro.read("images/generated/place/mill.png")).toBe("another");
  // Both portraits lie in the same file, so only a renewed address can make the two differ.
  await expect.poll(atTop).not.toBe(before);
});
