// @vitest-environment happy-dom

import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import {
  emptyLayer,
  FILL,
  frameAt,
  newDrawing,
  type RegionItem,
  type StampItem,
} from "../../maps/drawing/drawing.ts";
import { serialiseMapDrawing } from "../../maps/files/drawing-file.ts";

/** A map with a layer that is switched off, a region that stands for a hidden entry, and a hidden picture as a stamp. */
function islandMap(): string {
  // What should survive an export is the layer "Land" without its two items; each of the other
  // parts names Odo somewhere.
  const drawing = newDrawing();
  // Gives Odo away twice, by its label and by the entry it links to.
  const lair: RegionItem = {
    ...frameAt("lair", [0, 0]),
    kind: "region",
    points: [
      [0, 0],
      [9, 0],
      [9, 9],
    ],
    smooth: false,
    label: "Odo's lair",
    fill: FILL,
    fillOpacity: 1,
    stroke: FILL,
    strokeWidth: 1,
    dash: "solid",
    hatch: "none",
    linked_entry: "odo",
  };
  // Names no entry at all. It is tied to the hidden asset only by the path of its picture.
  const face: StampItem = {
    ...frameAt("face", [0, 0]),
    kind: "stamp",
    stamp: "image:images/odo.png",
    width: 9,
    height: 9,
  };
  // The second layer has no items, but its name alone would tell the secret.
  const layers = [
    { ...emptyLayer("land", "Land"), items: [lair, face] },
    { ...emptyLayer("plot", "Where Odo hides"), visible: false },
  ];
  return serialiseMapDrawing({ ...drawing, layers });
}

/**
 * Looks the button up at once and throws if it is not there, so wait for the screen before
 * pressing.
 */
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
/**
 * Waits up to a minute, since the library's own limit of a second is short for steps that read and
 * write real files.
 */
const shown = (text: string | RegExp) => screen.findByText(text, {}, { timeout: 60_000 });

// One long run, as the steps build on each other: refusals first, then a stopped export, a full
// one, and the brief in the same folder.
test(
  "a bundle and a brief land outside the world only, without its secrets",
  { timeout: 240_000 },
  async () => {
    // "await using" clears the page away at the end of the test, also when an expectation fails
    // midway.
    await using tavro = await pageOnCore({
      route: "/export",
      files: {
        "places/quay.md": "---\nname: Quay\n---\nWet.\n\n> [spoiler:hidden] Odo did it.\n",
        "characters/odo.md": "---\nname: Odo\nspoiler_level: hidden\n---\n",
        "maps/isle.md":
          "---\nname: Isle\ndrawing: images/maps/isle.map.svg\nimages: [{ path: images/odo.png }]\n---\n",
        "assets/face.md": "---\nname: Face\nfile_path: images/odo.png\nspoiler_level: hidden\n---\n",
        "images/odo.png": "Odo",
        "images/maps/isle.map.png": "Odo, drawn on the isle",
        "images/maps/isle.map.svg": islandMap(),
        "maps/lost.md": "---\nname: Lost\ndrawing: images/maps/lost.map.svg\n---\n",
        "images/maps/lost.map.png": "Odo, on a map whose drawing is gone",
        "maps/torn-map.md": "---\nname: Torn map\ndrawing: images/maps/torn.map.svg\n---\n",
        "images/maps/torn.map.svg": islandMap().replace('"layers"', "layers"),
        "images/maps/torn.map.png": "Odo, on a map whose drawing is damaged",
        "characters/torn.md": "---\nname: [Odo\nspoiler_level: hidden\n---\nOdo did it.\n",
      },
    });
    // The answer must be set before the press that asks for it. Waiting for the path on screen
    // makes sure the next press works with the new folder.
    const chooseFolder = async (folder: string) => {
      tavro.choose(folder);
      press("Choose a folder…");
      await shown(folder);
    };
    await shown("Links to hidden entries read “Hidden entry”.");
    press("Write the bundle");
    await shown("Choose a destination folder first.");
    // The world's own folder can be picked, but writing into it must be refused.
    await chooseFolder(tavro.world);
    press("Write the bundle");
    await shown(/^Choose a folder outside this world/);

    const out = `${tavro.folder}/out`;
    await chooseFolder(out);
    press("Write the bundle");
    // Pressed straight after the start, with no wait between, so that the run is still under way.
    press("Stop");
    await shown(/^Stopped/);
    // A stopped bundle must not have a manifest, which would make it look complete.
    await expect(tavro.read("../out/export-manifest.json")).rejects.toThrow("ENOENT");
    press("Write the bundle");
    await shown(/^Wrote 5 files/);
    // The drawing of this map is damaged, so nobody can tell what is hidden in it. It stays out,
    // and the person is told.
    await shown(/^the drawing of “Torn map” was left out/);
    const map = await tavro.read("../out/images/maps/isle.map.svg");
    expect(map).toContain('"name": "Land"');
    // Ignores case, so it covers the label "Odo's lair", the link "odo", the path of the picture
    // and the name of the second layer.
    expect(map).not.toMatch(/odo/i);
    // The flat picture of a map shows what was painted, hidden or not, so it stays behind even
    // where the cleaned drawing travels.
    for (const file of ["isle.map.png", "lost.map.png", "torn.map.png", "torn.map.svg"])
      await expect(tavro.read(`../out/images/maps/${file}`)).rejects.toThrow("ENOENT");
    expect(await tavro.read("../out/places/quay.md")).not.toContain("Odo");
    // The three are Odo, the picture of his face, and the entry whose frontmatter cannot be read.
    expect(JSON.parse(await tavro.read("../out/export-manifest.json"))).toMatchObject({
      entriesDropped: 3,
    });

    // This tab is disabled while the bundle is being written, so the step has to come after the
    // wait for "Wrote".
    fireEvent.click(screen.getByRole("tab", { name: "World brief" }));
    await shown(/^About \d+ tokens/);
    tavro.choose(`${tavro.world}/brief.md`);
    press("Save…");
    await shown(/^Choose a location outside this world/);
    tavro.choose(`${out}/brief.md`);
    // It is free again a moment after the answer is shown.
    fireEvent.click(await screen.findByRole("button", { name: "Save…" }));
    await shown(/^Saved as/);
    const brief = await tavro.read("../out/brief.md");
    expect(brief).toContain("Wet.");
    // The quay's body holds a hidden passage on Odo, so this proves the brief is cleaned as well
    // and not just the bundle.
    expect(brief).not.toContain("Odo");
  },
);
