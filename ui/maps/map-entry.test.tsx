// @vitest-environment happy-dom
import { readdir, rm } from "node:fs/promises";
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";

import { turnHistoryOn } from "../../test/history-on.ts";
import { pageOnCore, type PageOnCore, type PageOptions } from "../../test/page-on-core.ts";
import { createEntryEditController } from "../editing/form/edit-controller.ts";
import { useUiStore } from "../services/frame-state.ts";
import { createMemoryDraftDatabase } from "../store/draft-database.ts";
import { useEntryModeStore } from "../store/editing-stores.ts";
import {
  flushKeptDrafts,
  loadKeptDraft,
  recoveryDraftKey,
  replaceKeptDraft,
  setDraftDatabase,
} from "../store/kept-drafts.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { useWorldStore } from "../store/world-store.ts";
import { newDrawing } from "./drawing/drawing.ts";
import { parseMapDrawing, serialiseMapDrawing } from "./files/drawing-file.ts";
import { withBackingPicture } from "./files/import-picture.ts";
import { sessionOf } from "./maker/map-session.ts";
import { addPin, pinsOf } from "./pins/pin-edits.ts";

/**
 * The drawing that the entry isle names, unless a test passes other front matter to mapFile.
 */
const DRAWING = "images/maps/isle.map.svg";
const GOOD = serialiseMapDrawing(newDrawing());
/**
 * The argument replaces the drawing line, so mapFile("") gives a map that names no drawing at all.
 */
const mapFile = (more = `drawing: ${DRAWING}\n`) => `---\nid: isle\nname: Isle\n${more}---\n`;
const button = (name: string) => screen.findByRole("button", { name });
const press = async (name: string) => fireEvent.click(await button(name));
/**
 * Gives back what the save handler answers, or undefined when no handler is set. The async act
 * lets React settle before a test looks at the page or the files.
 */
const save = () => act(async () => useUiStore.getState().saveHandler?.());
/**
 * Undefined when the file holds no drawing that can be read, so a comparison with 4 also proves
 * that the file was written properly.
 */
const layersIn = async (tavro: PageOnCore, path: string) =>
  parseMapDrawing(await tavro.read(path)).drawing?.layers.length;

/**
 * Opens a world with the map isle in edit mode. The options are spread last, so a route given
 * there wins, and files given there would replace the whole set rather than add to it. It waits
 * for the layer button because the map maker is loaded lazily.
 */
async function editing(files: Record<string, string>, options: PageOptions = {}) {
  const tavro = await pageOnCore({
    files: { "maps/isle.md": mapFile(), ...files },
    route: "/entries/isle",
    ...options,
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  await button("Add a layer");
  return tavro;
}

// In the first row the file cannot be read from the start; in the second it is good when opened
// and is overwritten before the save. The first word of a row is also part of the kept file's
// name, as in isle-damaged-.
test.each([
  ["damaged", '<svg data-tavro-map="1">half a kingdom', undefined],
  ["replaced", GOOD, "what a friend drew meanwhile"],
])(
  "a %s drawing is kept beside the new one, and only once something is changed",
  async (why, opened, meanwhile) => {
    await using tavro = await editing({ [DRAWING]: opened });
    // Nothing has been changed yet, so this save must leave the file exactly as it was, even when
    // it is damaged.
    await save();
    expect(await tavro.read(DRAWING)).toBe(opened);
    if (meanwhile) await tavro.write(DRAWING, meanwhile);
    await press("Add a layer");
    await save();
    const kept = (await readdir(`${tavro.world}/images/maps`)).filter((name) =>
      name.startsWith(`isle-${why}-`),
    );
    // Comparing the whole list proves that there is exactly one kept file, and that it holds what
    // stood on the disk last: the friend's text where there is one, else the text that was opened.
    expect(await Promise.all(kept.map((name) => tavro.read(`images/maps/${name}`)))).toEqual([
      meanwhile ?? opened,
    ]);
    expect(await tavro.read(DRAWING)).toContain('"name": "Layer ');
  },
);

test("a drawing that arrived after an unsaved one was begun is kept when that one is restored and saved", async () => {
  // Drafts go to a database in memory, from which the test can take one out and put it back later.
  setDraftDatabase(createMemoryDraftDatabase());
  await using tavro = await editing({ [DRAWING]: GOOD });
  await press("Add a layer");
  // The draft must be written out before it can be loaded below.
  await flushKeptDrafts();
  // Still a good drawing, but with a different text from the one that the draft was begun on.
  const arrived = GOOD.replace("<svg", '<svg id="from-the-laptop"');
  await tavro.write(DRAWING, arrived);
  // As after a crash, nothing but the draft is left of the first editing.
  const key = recoveryDraftKey(tavro.world, "map", "isle");
  // Taken before Cancel and Discard end the first editing, and put back once the page has been
  // left, so that the entry opens with a draft that nobody let go of.
  const draft = await loadKeptDraft(key);
  await press("Cancel");
  await press("Discard");
  await tavro.go("/browser");
  await replaceKeptDraft(key, draft!);
  await tavro.go("/entries/isle");
  await press("Restore changes");
  // A new drawing begins with three layers, so the one added before the interruption is the
  // fourth. Its button shows that the draft is back.
  await button("Layer 4");
  await save();
  const kept = (await readdir(`${tavro.world}/images/maps`)).find((name) =>
    name.startsWith("isle-replaced-"),
  );
  // The save meets a file that the draft never knew, and has to set it aside before writing its
  // own.
  expect(await tavro.read(`images/maps/${kept}`)).toBe(arrived);
  expect(await tavro.read(DRAWING)).toContain('"name": "Layer 4"');
});

// The entry names no drawing, yet the file that it would take first is already there and belongs
// to something else. The new drawing must therefore go to isle-2, and the copy to a third file.
test("in a world with history, a first drawing and its copy each take a file that nobody has", async () => {
  await using tavro = await editing(
    { "maps/isle.md": mapFile(""), [DRAWING]: "of a map in the Bin" },
    { prepare: turnHistoryOn },
  );
  await press("Add a layer");
  // Only false counts as a failed save here.
  expect(await save()).not.toBe(false);
  expect(await tavro.read("maps/isle.md")).toContain("drawing: images/maps/isle-2.map.svg");
  // The key under which an unsaved drawing is held must not end up in the entry's file.
  expect(await tavro.read("maps/isle.md")).not.toContain("unsaved");
  fireEvent.click(screen.getByTestId("generic-entry-duplicate"));
  await waitFor(() => expect(tavro.address()).toMatch(/entries\/isle-/));
  // The inner pattern takes the id of the copy from the address, the outer one the drawing's path
  // from that entry's file. Without a match the path is empty, and reading the layers fails the
  // test.
  const copy =
    /drawing: (.*)/.exec(
      await tavro.read(`maps/${/entries\/([\w-]+)/.exec(tavro.address())?.[1]}.md`),
    )?.[1] ?? "";
  expect(copy).not.toBe("images/maps/isle-2.map.svg");
  // Three layers and the added one reached the copy, while the stranger's file kept its text.
  expect([await layersIn(tavro, copy), await tavro.read(DRAWING)]).toEqual([4, "of a map in the Bin"]);
});

test("a copy made in the library is drawn on without changing the original", async () => {
  await using tavro = await pageOnCore({ files: { "maps/isle.md": mapFile(), [DRAWING]: GOOD } });
  // The dialog is confirmed as it stands, so the copy gets the suggested id, isle-copy.
  fireEvent.contextMenu(await screen.findByText("Isle"));
  fireEvent.click(await screen.findByTestId("browser-entry-menu-copy"));
  fireEvent.click(await screen.findByTestId("new-entry-confirm"));
  // The map maker is fetched first.
  await waitFor(() => screen.getByRole("button", { name: "Add a layer" }), { timeout: 20_000 });
  await press("Add a layer");
  await save();
  expect([await layersIn(tavro, "images/maps/isle-copy.map.svg"), await tavro.read(DRAWING)]).toEqual([
    4,
    GOOD,
  ]);
});

test("a map whose entry was copied outside Tavro is drawn on without changing the original", async () => {
  // Only the entry file was copied, so holm still names the drawing of isle. The first save has to
  // give it a file of its own, named after its id.
  const copy = { "maps/holm.md": `---\nid: holm\nname: Holm\ndrawing: ${DRAWING}\n---\n` };
  await using tavro = await editing({ ...copy, [DRAWING]: GOOD }, { route: "/entries/holm" });
  await press("Add a layer");
  await save();
  expect(await tavro.read("maps/holm.md")).toContain("drawing: images/maps/holm.map.svg");
  expect([await layersIn(tavro, "images/maps/holm.map.svg"), await tavro.read(DRAWING)]).toEqual([4, GOOD]);
});

test("a drawing that was not written stays unsaved until Cancel lets go of it", async () => {
  await using tavro = await editing({ [DRAWING]: GOOD });
  await press("Add a layer");
  // A folder now stands where the drawing's file was, with something in it, so writing the drawing
  // fails.
  await rm(`${tavro.world}/${DRAWING}`);
  await tavro.write(`${DRAWING}/in-the-way`, "");
  await save();
  expect(screen.getByTestId("generic-entry-problem").textContent).toContain("The drawing was not saved");
  // The added layer is still in the editor after the failed save, and goes only with Discard.
  await button("Layer 4");
  await press("Cancel");
  await press("Discard");
  await waitFor(() => expect(screen.queryByRole("button", { name: "Layer 4" })).toBeNull());
});

// Lair links to a hidden entry alone, so its pin must vanish. Quay links to an open entry and a
// hidden one and wears a hidden asset's picture, so its pin stays but must betray neither.
test("a pin of a hidden entry is shown nowhere, and outlasts the editing of its neighbour", async () => {
  const pin = (label: string, links: string) =>
    `  - { id: ${label}, label: ${label}, icon: cave, position: { x: 0.5, y: 0.5 }, ${links} }\n`;
  await using tavro = await editing({
    "maps/isle.md": mapFile(
      `pins:\n${pin("Lair", 'linked_entry: "[[lair]]"')}${pin("Quay", "linked_entries: [quay, lair], icon_image: images/dragon.png")}`,
    ),
    "assets/scales.md":
      "---\nid: scales\nname: Scales\nspoiler_level: hidden\nfile_path: images/dragon.png\n---\n",
    "places/lair.md": "---\nid: lair\nname: The Lair\nspoiler_level: hidden\n---\nA dragon.\n",
    "places/quay.md": "---\nid: quay\nname: The quay\n---\n",
  });
  // The pin is in view until the threshold is lowered to public on the next line.
  await button("Lair");
  act(() => useSettingsStore.setState(({ view }) => ({ view: { ...view, spoilerThreshold: "public" } })));
  act(() => useEntryModeStore.getState().setMode("edit"));
  await press("Select (V)");
  await press("Quay");
  // The whole markup is searched, so a name left in a link, a title or a picture's address fails
  // the test as well as one in the text.
  expect(document.body.innerHTML).not.toMatch(/lair|dragon/i);
  await press("Port");
  await save();
  // The pattern runs across lines: Lair is still in the file, and the new icon of Quay follows it.
  expect(await tavro.read("maps/isle.md")).toMatch(/label: Lair[^]*icon: port/);
  act(() => useEntryModeStore.getState().setMode("read"));
  await screen.findByRole("figure");
  // Each mark has its icon's name as its title, so a hidden pin would show up here even without a
  // label.
  expect(screen.getAllByTitle(/^(Port|Cave)$/).map(({ textContent }) => textContent)).toEqual(["Quay"]);
  expect(document.body.innerHTML).not.toMatch(/lair|dragon/i);

  // The rail leads along the pins, there and back.
  const railLink = (name: string) => screen.findByRole<HTMLAnchorElement>("link", { name });
  expect((await railLink("The quay")).hash).toBe("#/entries/quay");
  await press("Quay");
  await screen.findByText("Mentioned in");
  await railLink("Isle");
});

// The uid belongs to the file a.png and goes with it. The caption and the spoiler level describe
// the place in the entry and stay, as does the second picture.
test("another backing picture keeps the caption, and not the identity of the old file", () => {
  const old = { path: "a.png", asset_uid: "a", caption: "Isle", spoiler_level: "teased" };
  expect(withBackingPicture([old, "b"], { path: "c.png" })).toEqual([
    { path: "c.png", caption: "Isle", spoiler_level: "teased" },
    "b",
  ]);
});

test("Undo takes back a pin after it was saved, but none that came from elsewhere since", async () => {
  const pin = "  - id: far-tower\n    position: { x: 0.5, y: 0.5 }\n";
  await using tavro = await pageOnCore({
    files: { "maps/isle.md": mapFile(`pins:\n${pin}`), [DRAWING]: GOOD },
    route: "/browser",
  });
  // The controller is made by hand and the page stays on the library, so the test can reach the
  // editor of the session directly.
  const { getState } = useWorldStore;
  const row = getState().getEntryById("isle", "map")!;
  const controller = createEntryEditController(row, {
    openEntry() {},
    moveToBin: () => Promise.resolve(false),
    leave() {},
  });
  controller.connect();
  const { editor } = await sessionOf(controller);
  const pins = () => pinsOf(editor.get().pins).length;
  editor.commit({ pins: addPin(editor.get().pins, { x: 0.123, y: 0.2 }).pins });
  expect(await act(() => controller.handleSave())).toBe(true);
  // The reload brings the saved pins back from the file; the undo after it must still know which
  // pin was added here.
  await act(() => getState().reload());
  editor.undo();
  expect(pins()).toBe(1);
  // Back to two pins, the tower from the file and the one added here.
  editor.redo();

  const saved = await tavro.read("maps/isle.md");
  // A third pin, new-tower, is written into the file from outside, ahead of the other two.
  await tavro.write("maps/isle.md", saved.replace("pins:\n", `pins:\n${pin.replace("far", "new")}`));
  await act(() => getState().reload());
  expect(pins()).toBe(3);
  // Taking the step back now would touch pins that came from elsewhere, so the count has to stay
  // at three.
  editor.undo();
  expect(pins()).toBe(3);
});
