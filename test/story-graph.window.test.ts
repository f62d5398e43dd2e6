/*
 * Draws a branching dialogue in the real window, once by mouse and once by keys alone, then saves
 * it, reloads the page and plays it to both ends. The scenario is written once against `Hands`,
 * and each way of working supplies its own pressing, picking and connecting. The world on disk
 * brings a variable, a second dialogue to step into and a long graph. The steps build on one
 * another: nodes must exist before they are connected, and the text saved is compared with the
 * file after playing. At the end the long graph is opened to see where the view begins and whether
 * focus survives moving a card.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";

import { dump } from "../common/yaml.ts";
import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const at = (y: number) => ({ x: 0, y });
/**
 * Makes the text of an entry file. Without a graph the key is left out altogether, so the toll
 * starts with nothing drawn. The quest below is built with it too.
 */
const dialogue = (id: string, name: string, graph?: object) =>
  `---\n${dump({ id, name, ...(graph && { graph }) })}---\n`;
/**
 * Gold starts at 3, and the condition drawn later asks for more than 3. An untouched variable
 * therefore leads to "poorer", and any rise to "richer".
 */
const FILES = {
  "_world/variables.yaml": dump({
    version: 1,
    variables: [{ name: "gold", type: "integer", scope: "global", default: 3 }],
  }),
  "dialogues/toll.md": dialogue("toll", "The toll"),
  "dialogues/haggle.md": dialogue("haggle", "The haggle", {
    nodes: [
      { id: "start-1", type: "start", position: at(0) },
      { id: "line-1", type: "dialogue-line", position: at(100), data: { text: "Half, then." } },
      { id: "end-1", type: "end", position: at(250) },
    ],
    edges: [
      { id: "a", source: "start-1", target: "line-1" },
      { id: "b", source: "line-1", target: "end-1" },
    ],
  }),
  "quests/siege.md": dialogue("siege", "The long siege", {
    nodes: Array.from({ length: 120 }, (_, place) => {
      // One column of cards, 150 apart: the last stands at 119 × 150 = 17,850, far too long to be
      // shown whole at a readable size.
      return { id: `line-${place}`, type: "dialogue-line", position: at(place * 150), data: {} };
    }),
  }),
};

/** How a person gets things done: by the pointer, or by the keys alone. */
interface Hands {
  press(control: Locator): Promise<void>;
  pick(select: Locator, label: string): Promise<void>;
  /**
   * The output is given in two ways because each hand needs another: the mouse finds the handle by
   * its place on the card, the keys find a select by its label.
   */
  connect(from: string, output: { place: number; label: string }, to: string): Promise<void>;
}

const card = (page: Page, id: string) => page.locator(`.react-flow__node[data-id="${id}"]`);

const mouse = (page: Page): Hands => ({
  press: (control) => control.click(),
  async pick(select, label) {
    await select.selectOption({ label });
  },
  // Handles are counted from 0 in the order in which they stand on the card.
  connect: (from, { place }, to) =>
    card(page, from).locator(".source").nth(place).dragTo(card(page, to).locator(".target")),
});

const keyboard = (page: Page): Hands => ({
  press: (control) => control.press("Enter"),
  // Home goes to the first option, and the arrow is then pressed once for each step to the wanted
  // one: three times for index 3. The beginning of the label is enough, so `connect` can pass a
  // bare node id.
  async pick(select, label) {
    const labels = await select.locator("option").allTextContents();
    await select.press("Home");
    for (let place = labels.findIndex((one) => one.startsWith(label)); place > 0; place--)
      await select.press("ArrowDown");
  },
  // Pressing the card brings up its fields, where the target is chosen from a list. It uses
  // `this`, so it has to be called on the object and not taken out of it.
  async connect(from, { label }, to) {
    await this.press(card(page, from));
    await this.pick(page.getByLabel(label, { exact: true }), to);
  },
});

test.each([
  ["mouse", mouse],
  ["keyboard", keyboard],
])("a dialogue is drawn by %s, saved, reopened and played to both its ends", async (_, handsOn) => {
  await using home = await worldOnDisk(FILES);
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  const hands = handsOn(page);
  const press = (name: string) => hands.press(page.getByRole("button", { name, exact: true }));
  // The sidebar has a group of the same name.
  const play = () =>
    hands.press(
      page
        .getByRole("complementary", { name: "Simulator" })
        .getByRole("button", { name: "Play", exact: true }),
    );
  // Looks in the inspector alone. It shows the node added last, so each `add` is followed at once
  // by the filling of that node's fields.
  const field = (label: string | RegExp) =>
    page.getByRole("complementary", { name: "Inspector" }).getByLabel(label, { exact: true });
  const add = (name: string) =>
    hands.press(page.getByRole("group", { name: "Node types" }).getByRole("button", { name, exact: true }));

  await hands.press(page.getByRole("link", { name: /The toll/ }));
  await press("Edit");
  await press("+ Add node");
  await press("Node types ▾");
  await add("Choice");
  await field("Option 1").fill("Pay");
  await press("+ Add option");
  await field("Option 2").fill("Haggle");
  await add("Subgraph reference");
  await hands.pick(field("Target type"), "Dialogue");
  await field(/^Target entry/).fill("hagg");
  // Enter may be pressed only once the search has offered the entry.
  await page.getByRole("option", { name: /The haggle/ }).waitFor();
  await page.keyboard.press("Enter");
  await add("Consequence");
  await press("+ Add consequence");
  await hands.pick(field("Kind of consequence"), "Adjust variable");
  await hands.pick(field("Target variable"), "gold (integer · global)");
  await add("Condition");
  await press("Edit as text");
  // A bare number on the right side is refused with a message that names the place. The same
  // number wrapped as a literal is accepted afterwards.
  await field("Condition as text").fill('{"op": ">", "left": {"var": "gold"}, "right": 3}');
  await press("Apply");
  await page.getByText("At right side: not an object.").waitFor();
  await field("Condition as text").fill('{"op": ">", "left": {"var": "gold"}, "right": {"literal": 3}}');
  await press("Try again");
  // The order matters: "richer" becomes end-1 and "poorer" end-2, and the connections below rely
  // on these ids.
  for (const outcome of ["richer", "poorer"]) {
    await add("End");
    await field(/^Outcome/).fill(outcome);
  }
  await press("Node types ▴");
  // Brings the cards into view before the mouse has to drag between them.
  await press("Fit");

  const next = { place: 0, label: "Next" };
  await hands.connect("start-1", next, "choice-1");
  // Paying leads straight to the condition. Haggling goes through the other dialogue and the
  // consequence first, and both ways meet at the same condition.
  await hands.connect("choice-1", { place: 0, label: "After “Pay”" }, "condition-1");
  await hands.connect("choice-1", { place: 1, label: "After “Haggle”" }, "reference-1");
  await hands.connect("reference-1", next, "consequence-1");
  await hands.connect("consequence-1", next, "condition-1");
  await hands.connect("condition-1", { place: 0, label: "If true" }, "end-1");
  await hands.connect("condition-1", { place: 1, label: "If false" }, "end-2");
  await press("Lay out the graph");
  await press("Save");
  await page.getByText("Saved ✓").waitFor();
  // Kept for comparison after both runs, as playing must not change the entry.
  const saved = await home.read("dialogues/toll.md");

  await page.reload();
  await press("Edit");
  await press("Simulate");
  await play();
  // Gold is still 3 here, and 3 > 3 is false, so the run takes "If false" to end-2.
  await press("Pay");
  await page.getByText("The run has ended: poorer").waitFor();
  await press("Play again");
  await play();
  // The consequence raises gold before the condition is asked, so this run takes "If true" to
  // end-1.
  await press("Haggle");
  await page.getByText("The run has ended: richer").waitFor();
  await page.getByText("“Half, then.”").waitFor();
  await page.getByText("→ Entered graph The haggle").waitFor();
  expect(await page.getByRole("region", { name: "Problems" }).count()).toBe(0);
  expect(await page.getByTestId("generic-entry-status").textContent()).toBe("");
  expect(await home.read("dialogues/toll.md")).toBe(saved);
  // The run changed gold only for itself; the default in the file stays as it was.
  expect(await home.read("_world/variables.yaml")).toBe(FILES["_world/variables.yaml"]);

  // A long graph opens on its beginning, large enough to be read, and a card that the keys move stays in sight.
  await page.evaluate(() => (location.hash = "#/entries/siege"));
  const first = card(page, "line-0");
  await expect.poll(async () => (await first.boundingBox())?.width).toBeGreaterThan(100);
  await first.focus();
  for (let step = 0; step < 60; step++) await page.keyboard.press("ArrowRight");
  // An element taken out of the page loses the focus, so this also shows that the card was never
  // removed while it moved.
  expect(await page.locator(":focus").getAttribute("data-id")).toBe("line-0");
});
