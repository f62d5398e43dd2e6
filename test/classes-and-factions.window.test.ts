/*
 * Works through a small world in one window, checking the Markdown and layout files it leaves
 * behind. A class is written with a formula and two levels, then taken and raised by a character;
 * a faction's office passes from one holder to the next and is read back at two dates; a member is
 * moved in the faction tree and given another rank. The parts share the entries on disk, so Ann's
 * term must be saved before Bo's is added from his own page.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import type { TreeLayout } from "../common/tree-layouts.ts";
import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * The fields go in as they are, so a non-empty string must end with a newline or the closing
 * dashes would join its last line.
 */
const file = (id: string, name: string, fields = "") =>
  `---\nid: ${id}\nname: ${name}\n${fields}---\nSome words.\n`;

test("a class is written and taken, and a faction's offices are held over time", async () => {
  // The id "constructor" is also a property that plain JavaScript objects inherit, so a lookup by
  // id in such an object would find something even where nothing was stored.
  await using home = await worldOnDisk({
    "characters/ann.md": file("ann", "Ann"),
    "characters/bo.md": file("bo", "Bo"),
    "classes/knight.md": file("knight", "Knight"),
    "classes/bard.md": file("bard", "Bard"),
    "spells/spark.md": file("spark", "Spark"),
    "factions/bell.md": file("bell", "The Bell"),
    "characters/constructor.md": file("constructor", "The Builder"),
    "factions/guild.md": file(
      "guild",
      "Guild",
      `leader: "[[ann]]"\nmembers: [{ character: "[[constructor]]", role: Mason, rank: 2, joined_year: 590, notes: Owes us }]\n`,
    ),
  });
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();
  const go = (route: string) => page.evaluate((to) => void (location.hash = to), route);
  const save = async () => {
    await press("Save");
    await page.getByText("Saved ✓").waitFor();
  };
  const dialog = page.getByRole("dialog");
  // For buttons that finish a dialog. Waiting until it is gone keeps the next press from meeting
  // the old dialog; buttons that open one use press.
  const act = async (name: string) => {
    await press(name);
    await dialog.waitFor({ state: "detached" });
  };

  await page.getByRole("link", { name: /Knight/ }).click();
  await press("Edit");
  await page.getByRole("tab", { name: "Stats" }).click();
  for (const name of ["Might", "Health"]) {
    await page.getByLabel("Name of a new stat").fill(name);
    await page.keyboard.press("Enter");
  }
  await page.getByLabel("Its value is").selectOption("calculated");
  // Belongs to Health, the stat added last. At level 1 it gives 1 * 10 + 0 = 10; at level 2 the
  // added effect raises Might to 1, so it gives 2 * 10 + 1 = 21.
  await page.getByLabel("Formula", { exact: true }).fill("class_level * 10 + stat.might");
  await page.getByRole("tab", { name: "Levels" }).click();
  await press("Add level 1");
  await press("Add level 2");
  // Level 2 gets one effect that applies by itself and one choice that the player has to make.
  for (const kind of [/^Affect a stat/, /^Choose from a type/]) {
    await press("Add to level 2");
    await press(kind);
  }
  await save();

  // From the editor, with unsaved work in it, to the page where a class is taken.
  await go("/entries/ann");
  await page.getByLabel(/^Pronouns/).fill("she");
  await page.getByRole("tab", { name: "Abilities" }).click();
  await press("+ Add a class");
  // The question about unsaved work may come as either kind of dialog, so both roles are accepted.
  await page.getByRole("alertdialog").or(dialog).getByRole("button", { name: /^Save/ }).click();
  await page.getByTestId("add-class-dialog").getByLabel("Class", { exact: true }).selectOption("Knight");
  await act("Add class");
  // A second class shows that the level and the choice below are recorded under Knight alone.
  await press("+ Add a class");
  await dialog.getByLabel("Class", { exact: true }).selectOption("Bard");
  await act("Add class");
  await page.getByRole("listitem", { name: "Knight" }).getByRole("button", { name: "Level up…" }).click();
  await dialog.getByText("Health: 10 → 21").waitFor();
  await act("Go up to level 2");
  await press("Choose…");
  await dialog.getByLabel("Spark").check();
  await act("Choose");
  await page.getByRole("group", { name: "Health" }).getByText("21").waitFor();
  // [^]* crosses line breaks, so this checks order as well: the pronouns saved on the way out,
  // then Knight at level 2 with Spark among its choices, then Bard.
  expect(await home.read("characters/ann.md")).toMatch(
    /pronouns: she[^]*\[\[knight\]\]'\s+level: 2\s+choices:[^]*\[\[spark\]\][^]*\[\[bard\]\]/,
  );

  await go("/entries/bell");
  await page.getByRole("heading", { name: "The Bell" }).waitFor();
  await press("Edit");
  await page.getByRole("tab", { name: "Organisation" }).click();
  await press("Add an office…");
  await dialog.getByLabel("Title").fill("Abbot");
  await act("Add office");
  await press("Add a holder…");
  await page.getByTestId("holder-character").fill("Ann");
  await page.getByRole("option", { name: "Ann" }).click();
  // The term ends in 609 and Bo's starts in 610, so the two holders do not overlap.
  await dialog.getByLabel(/^Since/).fill("600");
  await dialog.getByLabel(/^Until/).fill("609");
  await act("Add holder");
  await save();

  await go("/entries/bo");
  await page.getByRole("tab", { name: "Kin and allegiance" }).click();
  // The same kind of term, entered from the character's side instead of the faction's.
  await press("Add a service record…");
  await dialog.getByLabel("Faction").selectOption("The Bell");
  await dialog.getByLabel("Role").selectOption("Abbot");
  await dialog.getByLabel(/^Since/).fill("610");
  await act("Add record");
  await page.getByRole("group", { name: "The Bell" }).getByText("since 610").waitFor();

  await go("/faction-tree?focus=bell");
  const abbot = page.locator(".office-node");
  // The chart opens with the present holder; choosing an earlier day must bring back Ann.
  await expect.poll(() => abbot.textContent()).toMatch(/^AbbotBo/);
  await press("Day and filters");
  await page.getByLabel("Day shown").selectOption({ index: 1 });
  await expect.poll(() => abbot.textContent()).toMatch(/^AbbotAnn/);

  // A faction of members: its leader is offered once, and another rank keeps the rest of a member's row.
  const layout = async () => {
    const folder = join(home.dataFolder, "halvek-tree-layout");
    const name = (await readdir(folder).catch(() => [])).find((one) => /guild.*\.json$/.test(one));
    if (name === undefined) return null;
    const { nodePositions, leader_prompt_dismissed } = JSON.parse(
      await readFile(join(folder, name), "utf8"),
    ) as TreeLayout;
    return { moved: Object.keys(nodePositions), leader_prompt_dismissed };
  };
  await page.keyboard.press("Escape");
  await go("/faction-tree?focus=guild");
  await press("Add as a member…");
  await act("Add member");
  const builder = page.locator('.react-flow__node[data-id="constructor"]');
  const box = (await builder.boundingBox())!;
  // Grabs the node a little inside its corner and moves in several steps, so that the chart sees a
  // drag and not a jump.
  await page.mouse.move(box.x + 30, box.y + 30);
  await page.mouse.down();
  await page.mouse.move(box.x - 200, box.y + 30, { steps: 4 });
  await page.mouse.up();
  // Exact equality: the moved node is the single stored position, and the offer to add the leader
  // is marked as settled.
  await expect.poll(layout).toEqual({ moved: ["constructor"], leader_prompt_dismissed: true });
  await builder.click();
  await press("Role and rank…");
  await dialog.getByLabel(/^Rank/).fill("1");
  await act("Save member");
  // A new rank drops the position set by hand, so the chart can place the member by rank again.
  await expect.poll(layout).toMatchObject({ moved: [] });
  // The year and the notes were not touched in the dialog and must survive the change from rank 2
  // to 1.
  expect(await home.read("factions/guild.md")).toMatch(
    /role: Leader[^]*role: Mason\s+joined_year: 590\s+rank: 1\s+notes: Owes us/,
  );
});
