/*
 * Makes, changes, removes and restores one relationship in the window, and after each step reads
 * from disk whether its two sides agree. A relationship is stored as two YAML files, one from each
 * entry's side, with opposite types but the same score and notes. `sides` reads them into plain
 * rows and `both` builds the rows expected, so each poll waits until the two files are right. In
 * between, keys and presses must close only the list or question on top, not the form under it.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import type { RelationshipEdge } from "../common/relationships.ts";
import { yamlCompat } from "../common/yaml.ts";
import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("both sides of a relationship are made, changed, removed and brought back together", async () => {
  await using home = await worldOnDisk({
    "characters/ann.md": "---\nid: ann\nname: ann\n---\n",
    "characters/bo.md": "---\nid: bo\nname: bo\n---\n",
  });
  /** What each side's file says, the one of ann first. */
  const sides = async () => {
    // Only names of 36 hex digits and dashes count, so another file in the folder is not parsed as
    // an edge. A read that fails halfway through a write is tried again by the poll.
    const files = (await readdir(join(home.world, "relationships"))).filter((name) =>
      /^[0-9a-f-]{36}\.yaml$/.test(name),
    );
    const edges = await Promise.all(
      files.map(
        async (name) => yamlCompat.load(await home.read(`relationships/${name}`)) as RelationshipEdge,
      ),
    );
    // The file names come in no useful order, so the rows are sorted by the entry they start from,
    // and fields that are not compared are dropped.
    return edges
      .toSorted((one, other) => (one.from_entry_id < other.from_entry_id ? -1 : 1))
      .map(({ from_entry_id: from, type, score, notes }) => ({ from, type, score, notes }));
  };
  const both = (score: number, notes: string) => [
    { from: "ann", type: "vassal", score, notes },
    { from: "bo", type: "overlord", score, notes },
  ];

  await using tavro = await launchTavro(home);
  const { page } = tavro;
  await page.waitForSelector(".hvk-main");
  await page.evaluate(() => void (location.hash = "#/entries/ann"));
  await page.getByTestId("entry-mode-edit").click();
  await page.getByTestId("add-relationship-open").click();
  await page.getByTestId("add-relationship-target").fill("bo");
  await page.getByRole("option", { name: "bo" }).click();
  // Escape, or a press beside the form, closes only the list that is open in it.
  const type = page.getByTestId("add-relationship-type");
  // Each way gets a freshly opened list. If one closed the form as well, the next click on `type`
  // would find nothing.
  for (const closeList of [() => page.keyboard.press("Escape"), () => page.mouse.click(30, 400)]) {
    await type.click();
    await page.locator("select:open").waitFor();
    await closeList();
    await page.locator("select:open").waitFor({ state: "detached" });
  }
  await type.selectOption("vassal");
  const notes = page.getByRole("dialog").getByRole("textbox", { name: "Notes" });
  await notes.fill("Since the flood.");
  await page.getByTestId("add-relationship-save").click();
  // The slider has not been touched, so 30 is the score the form starts with.
  await expect.poll(sides).toEqual(both(30, "Since the flood."));

  const open = () => page.getByTestId("edit-relationship-open").first().click();
  await open();
  await notes.fill("Never mind.");
  // A press beside it would lose the words.
  await page.mouse.click(400, 300);
  await page.getByRole("button", { name: "Discard" }).click();
  // Opening it again works only once "Discard" has closed the form.
  await open();
  await notes.fill("Since the war.");
  // Escape answers the question, and does not ask it again.
  const question = page.getByRole("alertdialog");
  await page.keyboard.press("Escape");
  await question.waitFor();
  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  // One step to the left takes the score from 30 to 20. The slider is still there only because the
  // second Escape closed the question and not the form.
  await page.getByRole("slider").press("ArrowLeft");
  await page.getByTestId("edit-relationship-save").click();
  await expect.poll(sides).toEqual(both(20, "Since the war."));

  // The files are written before the window for the last change has gone.
  await page.getByTestId("edit-relationship-save").waitFor({ state: "hidden" });
  await open();
  await page.getByTestId("edit-relationship-remove").click();
  await expect.poll(sides).toEqual([]);
  await page.getByTestId("bin-toast-undo").click();
  // Undo must bring back both files as last saved, with 20 and the new notes, not as first made.
  await expect.poll(sides).toEqual(both(20, "Since the war."));
  await page.getByText("Overlord").waitFor();
});
