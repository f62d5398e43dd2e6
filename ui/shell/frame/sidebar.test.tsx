// @vitest-environment happy-dom
import { fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";

/**
 * Looks inside the sidebar only, as the page beside it may use the same words.
 */
const sidebar = () => within(screen.getByTestId("sidebar"));
/**
 * Only the start of the name is compared, because a count may follow the label, as in "Quests2".
 * Gives null for a row that is not drawn.
 */
const row = (name: string) => sidebar().queryByRole("link", { name: new RegExp(`^${name}`) });
const section = (name: string) => sidebar().getByRole("button", { name: new RegExp(`^${name}`) });
/**
 * Throws unless exactly one link is marked as current, so each use checks that too.
 */
const current = () => sidebar().getByRole("link", { current: "page" }).textContent;

test("a section opens for its screen, and folds again unless it was opened by hand", async () => {
  await using tavro = await pageOnCore();
  expect(row("Data table")).toBeNull();
  await tavro.go("/schema-presets");
  expect(current()).toBe("Entry types");
  await tavro.go("/place-tree");
  expect(current()).toBe("Trees");
  expect(row("Data table")).toBeNull();

  // Opened by hand while Trees is on show, so Tools must stay open after its own screen has been
  // visited and left.
  fireEvent.click(section("Tools"));
  await tavro.go("/data-table");
  await tavro.go("/calendars");
  expect(current()).toBe("Calendar");
  expect(row("Data table")).not.toBeNull();
});

test("only the story's types get rows, once they have entries, and a folded section shows their sum", async () => {
  const entry = "---\nname: Salt\n---\n";
  await using tavro = await pageOnCore({
    files: { "quests/a.md": entry, "quests/b.md": entry, "dialogues/c.md": entry, "characters/d.md": entry },
    route: "/browser?type=quest",
  });
  expect(current()).toBe("Quests2");
  await tavro.go("/entries/b");
  expect(current()).toBe("Quests2");
  expect([row("Story arcs"), row("Characters")]).toEqual([null, null]);
  // An open section shows no sum, as its rows have their own counts. Folded, it adds 2 quests and
  // 1 dialogue to 3.
  expect(section("Story").textContent).toBe("Story");
  fireEvent.click(section("Story"));
  expect(section("Story").textContent).toBe("Story3");

  // Characters have no row, so the mark falls back to the library, which counts all 4 files.
  await tavro.go("/browser?type=character");
  expect(current()).toBe("All entries4");
});
