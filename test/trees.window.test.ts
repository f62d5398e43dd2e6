/*
 * Drives the tree pages of a launched application with mouse and keys, and checks what the page
 * shows as well as what lands in the world's Markdown files. Each test first writes a world and a
 * settings file that points to it into a temporary folder, then launches, then moves between the
 * trees by changing the location hash. The steps inside a test build on each other: the parent
 * given to one card decides which cards a later step expects to see. Files and drawing follow the
 * input with some delay, so checks that would race against them poll.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import type { TreeLayout } from "../common/tree-layouts.ts";
import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { launchTavro } from "./launch-tavro.ts";

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "tavro-trees-"))));
// The retries help when a process that is just ending still holds or writes files in the folder,
// which would otherwise make the removal fail. With force, a folder that is already gone is no
// error.
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

test("a tree is read, arranged and grown, with the mouse and with the keys alone", async () => {
  const world = join(folder, "world");
  const dataFolder = join(folder, "data");
  const write = async (path: string, fields: string) => {
    // Joining ".." to the file's path gives its folder: "places/sea.md" leads to "places". With
    // recursive, a folder that an earlier entry made is accepted.
    await mkdir(join(world, path, ".."), { recursive: true });
    await writeFile(join(world, path), `---\n${fields}\n---\n`);
  };
  await write("places/sea.md", "id: sea\nname: The Sea");
  // The quotes matter: bare [[sea]] would be a list within a list in YAML, not a text.
  await write("places/isle.md", 'id: isle\nname: The Isle\nparent_place: "[[sea]]"');
  await write("places/gate.md", "id: gate\nname: Sundry Gate");
  await write("characters/ann.md", "id: ann\nname: Ann");
  await write("characters/bo.md", "id: bo\nname: Bo");
  await write("factions/bell.md", "id: bell\nname: The Ninth Bell");
  await mkdir(dataFolder);
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: world }));
  const fileOf = (path: string) => readFile(join(world, path), "utf8");
  // Gives the ids of the cards with a stored position, in the order of the layout file. A missing
  // folder, an empty one and a layout without positions all give an empty list. Just the first
  // file of the folder is read, so this fits as long as one tree has been arranged.
  const places = async () => {
    const layouts = join(dataFolder, "halvek-tree-layout");
    const [name] = await readdir(layouts).catch(() => []);
    if (name === undefined) return [];
    const layout = JSON.parse(await readFile(join(layouts, name), "utf8")) as TreeLayout;
    return Object.keys(layout.nodePositions);
  };

  // Disposed of when the test function is left, thus before afterEach removes the folder it works
  // in.
  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  const go = (route: string) => page.evaluate((to) => void (location.hash = to), route);
  const card = (id: string) => page.locator(`.react-flow__node[data-id="${id}"]`);
  // Takes the card 30 pixels inside its top left corner. The eight steps send moves in between, so
  // that the page sees a drag and not one jump.
  const drag = async (id: string, x: number, y: number) => {
    const box = (await card(id).boundingBox())!;
    await page.mouse.move(box.x + 30, box.y + 30);
    await page.mouse.down();
    await page.mouse.move(box.x + 30 + x, box.y + 30 + y, { steps: 8 });
    await page.mouse.up();
  };

  await page.getByTestId("sidebar").waitFor();
  await go("/place-tree");
  await card("isle").waitFor();
  // Of the three places only the isle names a parent, hence one line.
  await expect.poll(() => page.locator(".react-flow__edge").count()).toBe(1);

  // Two cards moved one right after the other both keep their places.
  await drag("isle", 260, 40);
  // Follows without waiting for the isle to reach the disk. A save that knew only the latest move
  // would leave one id here instead of two.
  await drag("sea", -120, 0);
  await expect.poll(places).toEqual(["isle", "sea"]);

  // Undo takes back the latest move alone, so the sea loses its position and the isle keeps its
  // own; redo then brings the sea back.
  await page.keyboard.press("Control+z");
  await expect.poll(places).toEqual(["isle"]);
  await page.keyboard.press("Control+Shift+z");
  await expect.poll(places).toEqual(["isle", "sea"]);

  // From the first card the arrows lead to every other one; Enter chooses it.
  await card("sea").focus();
  // The gate has no parent and no children yet, so the arrows must also reach cards that no line
  // connects.
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("ArrowRight");
  await expect
    .poll(() => page.evaluate(() => (document.activeElement as HTMLElement).dataset["id"]))
    .toBe("gate");
  await page.keyboard.press("Enter");
  await page.getByTestId("tree-parent").fill("isle");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await expect.poll(() => fileOf("places/gate.md")).toContain("parent_place: '[[isle]]'");
  // The isle under the sea and now the gate under the isle make two lines.
  await expect.poll(() => page.locator(".react-flow__edge").count()).toBe(2);

  await page.getByTestId("tree-reset").click();
  await expect.poll(places).toEqual([]);

  // Around one entry only what is near it is shown, and Back leads out again.
  await card("gate").click();
  await page.getByTestId("tree-focus-entry").click();
  // The gate's parent is the isle and the sea is one step further up, too far to be shown. Going
  // back works because focusing an entry added a step to the browser's history.
  await expect.poll(() => card("sea").count()).toBe(0);
  await page.goBack();
  await card("sea").waitFor();

  await go("/family-tree");
  await card("bo").click();
  await page.getByTestId("kin-person").fill("Ann");
  await page.getByRole("option", { name: "Ann" }).click();
  await page.getByTestId("kin-type").selectOption("custom");
  await page.getByTestId("kin-label").fill("sworn sister");
  // Looking at another card takes no words away.
  await card("ann").click();
  await card("bo").click();
  expect(await page.getByTestId("kin-label").inputValue()).toBe("sworn sister");
  // The type is changed before adding, so the relation is stored as a parent and not under the
  // words typed for the custom type.
  await page.getByTestId("kin-type").selectOption("parent");
  await page.getByTestId("kin-add").click();
  // One press of the button writes both files: Ann becomes the parent in Bo's, and Bo the child in
  // hers. The \s+ spans the line break and indentation between the two fields. The two records are
  // still drawn as one line.
  await expect.poll(() => fileOf("characters/bo.md")).toMatch(/\[\[ann\]\]'\s+type: parent/);
  await expect.poll(() => fileOf("characters/ann.md")).toMatch(/\[\[bo\]\]'\s+type: child/);
  await expect.poll(() => page.locator(".react-flow__edge").count()).toBe(1);

  await go("/faction-tree");
  await page.getByRole("link", { name: /The Ninth Bell/ }).click();
  await page.getByTestId("faction-add-office").click();
  await page.getByRole("dialog").getByLabel("Title").fill("Ringer");
  await page.keyboard.press("Enter");
  await page.locator(".office-node").click();
  await page.getByTestId("office-add-holder").click();
  await page.getByTestId("holder-character").fill("Bo");
  await page.getByRole("option", { name: "Bo" }).click();
  await page.getByRole("button", { name: "Add holder" }).click();
  await expect.poll(() => page.locator(".office-node").textContent()).toContain("Bo");
  // [^]* also runs across line breaks, which a dot would not, and it requires the holder to come
  // after the title.
  expect(await fileOf("factions/bell.md")).toMatch(/title: Ringer[^]*character: '\[\[bo\]\]/);

  // Whoever wants the whole chart in sight need not know the screen.
  const scale = () =>
    page
      .locator(".react-flow__viewport")
      .evaluate((view) => new DOMMatrix(getComputedStyle(view).transform).a);
  // The wheel acts where the pointer is, so it has to be over the chart first. The scale is read
  // from the first number of the view's transform matrix.
  await page.locator(".office-node").hover();
  await page.mouse.wheel(0, 9999);
  await expect.poll(scale).toBeLessThan(0.1);
  await page.evaluate(() => void dispatchEvent(new Event("faction-tree-fit")));
  // With a single office the chart is small, so fitting it must bring the scale back from under
  // 0.1 to above 0.5.
  await expect.poll(scale).toBeGreaterThan(0.5);
});

test("a large tree is seen whole, and a card of it is chosen from afar and near by", async () => {
  const world = join(folder, "world");
  const dataFolder = join(folder, "data");
  await mkdir(join(world, "characters"), { recursive: true });
  // The text in kin goes straight before the closing dashes, so it has to end with a line break of
  // its own; otherwise the frontmatter would not be closed.
  const write = (number: number, kin = "") =>
    writeFile(
      join(world, `characters/c${number}.md`),
      `---\nid: c${number}\nname: Cy ${number}\n${kin}---\n`,
    );
  for (let number = 100; number < 700; number += 1) await write(number);
  await mkdir(dataFolder);
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: world }));

  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  await page.getByTestId("sidebar").waitFor();
  await page.evaluate(() => void (location.hash = "/family-tree"));
  const cards = page.locator(".react-flow__node");
  await expect.poll(() => cards.count()).toBeGreaterThan(5);
  await page.getByRole("button", { name: "Fit" }).click();
  // Seen from afar the page holds a single card element, and the rest of the tree is found in the
  // specks that the next step clicks on.
  await expect.poll(() => cards.count()).toBe(1);

  const { x, y } = (await page.locator(".tree-specks path").first().boundingBox())!;
  // The offset is tied to the layout: from the corner of the first path's box it lands on Cy 101.
  // The pointer then stays there, so the wheel zooms in around that spot.
  await page.mouse.click(x + 12, y + 3);
  await page.getByTestId("tree-inspector").getByRole("heading", { name: "Cy 101" }).waitFor();
  await page.mouse.wheel(0, -2000);
  await expect.poll(() => cards.count()).toBeGreaterThan(5);
  await expect.poll(() => page.locator(".tree-specks").count()).toBe(0);

  // The keys go on where they were, however far away that is.
  const last = cards.last();
  await last.focus();
  // Read before zooming out, because the locator looks for the last card anew each time and could
  // then find a different one.
  const id = await last.getAttribute("data-id");
  for (let press = 0; press < 20; press += 1) await page.keyboard.press("-");
  await page.locator(".tree-specks").waitFor({ state: "attached" });
  expect(await page.evaluate(() => document.activeElement?.getAttribute("data-id"))).toBe(id);

  // Of two hundred siblings, the one that the tree is drawn for is in sight.
  for (let number = 101; number <= 300; number += 1)
    await write(number, 'relationships: [{ person: "[[c100]]", type: parent }]\n');
  // The 200 files from c101 to c300 were rewritten behind the application's back, and the focus
  // event has it look at the disk again. The wait for "Parent and child" makes sure that the new
  // relations are in before the tree is drawn around c290.
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await page.getByText("Parent and child").waitFor();
  await page.evaluate(() => void (location.hash = "/family-tree?focus=c290"));
  await expect
    .poll(async () => {
      // A card that is not drawn has no box, which counts as not yet in sight. The limits describe
      // the middle of the window: a card at x 950 would fail even if part of it could be seen.
      const box = await page.locator('.react-flow__node[data-id="c290"]').boundingBox();
      return box !== null && box.x > 300 && box.x < 900 && box.y > 100 && box.y < 600;
    })
    .toBe(true);
});
