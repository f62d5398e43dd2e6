// @vitest-environment happy-dom
import { existsSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { act, fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "./page-on-core.ts";
import { useSettingsStore } from "../ui/store/settings-store.ts";

const entry = (id: string, fields: string, body = "") => `---\nid: ${id}\n${fields}\n---\n${body}`;
/**
 * The entries are tied together: chalk is a chapter of sea, its text names Odo Pell without a
 * link, and its hidden block names Iven Marl, which the plain text export and the spoiler filter
 * must leave out.
 */
const FILES = {
  "documents/sea.md": entry("sea", "name: The Sea"),
  "documents/chalk.md": entry(
    "chalk",
    'name: Chalk\npart_of: "[[sea]]"',
    "# Low water\n\nShe met Odo Pell.\n\n> [spoiler:hidden] It was Iven Marl.\n",
  ),
  "characters/odo.md": entry("odo", "name: Odo Pell\naliases: [Odo]", "He keeps the tokens."),
};

/**
 * Takes the last match because a dialog can repeat the name of the button that opened it, as
 * "Export…" does, and the dialog's own comes later in the page.
 */
const press = async (name: string) =>
  fireEvent.click((await screen.findAllByRole("button", { name })).at(-1)!);
const choose = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });

test("whoever presses Enter again while the desk opens gets one document", async () => {
  // Loads the desk's module in advance, so that opening the desk below is not held up by the
  // import.
  await import("../ui/documents/desk/desk-page.tsx");
  await using tavro = await pageOnCore({ files: FILES, route: "/documents" });
  await press("New document");
  fireEvent.change(await screen.findByTestId("new-entry-name"), { target: { value: "Tide" } });
  const form = screen.getByTestId("new-entry-name").closest("form")!;
  fireEvent.submit(form);
  // The address is the desk's before the desk is drawn.
  await expect.poll(tavro.address, { interval: 1 }).toBe("/documents/tide");
  fireEvent.submit(form);
  await screen.findByTestId("desk-prose");
  // A second document of the same name would get the next free id, tide-2.
  expect(existsSync(join(tavro.world, "documents/tide-2.md"))).toBe(false);
});

test("every address leads to the right page, and Back leads out of the desk", async () => {
  // The address changes once the screen behind it is loaded, which takes longer than anything else here.
  await import("../ui/shell/entry-page/entry-page.tsx");
  // odo is a character, so its address under /documents has to turn into /entries/odo. Further
  // down, chalk goes the opposite way.
  await using tavro = await pageOnCore({ files: FILES, route: "/documents/odo" });
  await expect.poll(tavro.address).toBe("/entries/odo");
  await tavro.go("/documents/a%20b");
  await screen.findByRole("heading", { name: 'No document called "a b"' });
  await tavro.go("/documents");
  await tavro.go("/entries/chalk");
  await screen.findByText("Chapter 1 of 1 in");
  expect(tavro.address()).toBe("/documents/chalk");
  await press("Back to Documents");
  await expect.poll(tavro.address).toBe("/documents");
});

test("a name is linked, the format changes only on a yes, and the export takes what is not saved yet", async () => {
  await using tavro = await pageOnCore({ files: FILES, route: "/documents/chalk" });
  // While the button is missing the optional chain gives undefined, not false, so this waits until
  // it is both there and enabled.
  await expect.poll(() => screen.queryByTitle<HTMLButtonElement>("Link to Odo Pell")?.disabled).toBe(false);
  await press("Link");
  choose("Format", "screenplay");
  await press("Keep it as it is");

  await press("Export…");
  fireEvent.click(await screen.findByRole("radio", { name: "Plain text" }));
  // A target inside the world is refused and the dialog stays open, so a second location can be
  // chosen and exported to.
  tavro.choose(join(tavro.world, "chalk.md"));
  await press("Export…");
  await screen.findByText(/^Choose a location outside this world/);
  tavro.choose(join(tavro.folder, "chalk.md"));
  await press("Export…");
  await press("Done");
  // The document's name becomes the heading, the link just made reads as Odo Pell, and the hidden
  // block is gone.
  expect(await readFile(join(tavro.folder, "chalk.md"), "utf8")).toBe(
    "# Chalk\n\n# Low water\n\nShe met Odo Pell.\n",
  );

  choose("Format", "screenplay");
  await press("Make it a screenplay");
  const script = await screen.findByTestId("desk-script");
  script.focus();
  // Tab gives the next element, and leads out of the script only right after Escape, which leaves the caret where it is.
  const keys = ["Tab", "Escape", "Tab", "Tab"];
  // fireEvent returns false when a handler prevented the default. So the script takes the first
  // Tab, Escape lets the next one through, and the Tab after that is taken again.
  expect(keys.map((key) => fireEvent.keyDown(script, { key }))).toEqual([false, true, true, false]);
  expect(document.activeElement).toBe(script);
  await press("Save");
  await expect
    .poll(() => tavro.read("documents/chalk.md"))
    .toMatch(/format: screenplay[^]*She met \[\[odo\]\]\./);

  // Prose is the format without a field: going back removes the line instead of writing another
  // value.
  choose("Format", "prose");
  await press("Make it prose");
  await screen.findByTestId("desk-prose");
  await press("Save");
  await expect.poll(() => tavro.read("documents/chalk.md")).not.toContain("format");
});

test("an export goes on when its desk is left, and says where the file is", async () => {
  await using tavro = await pageOnCore({ files: FILES, route: "/documents/chalk" });
  await press("Export…");
  fireEvent.click(await screen.findByRole("radio", { name: "Plain text" }));
  tavro.choose(join(tavro.folder, "chalk.md"));
  await press("Export…");
  // Leaves without waiting for the export to finish, so the message has to appear away from the
  // desk.
  await tavro.go("/browser");
  await screen.findByText(/^“Chalk” was exported to .*chalk\.md$/);
  expect(await readFile(join(tavro.folder, "chalk.md"), "utf8")).toContain("Odo Pell");
});

test("who chose not to see what is hidden finds none of it on the desk", async () => {
  const plan = entry("plan", "name: The Plan\nspoiler_level: hidden", "Marl did it.");
  await using tavro = await pageOnCore({ files: { ...FILES, "documents/plan.md": plan } });
  act(() => useSettingsStore.setState(({ view }) => ({ view: { ...view, spoilerThreshold: "public" } })));
  await tavro.go("/documents/chalk");
  // The lookahead fails if Marl comes up, and the rest demands the open sentence, so an empty desk
  // cannot pass.
  expect((await screen.findByTestId("desk")).textContent).toMatch(/^(?!.*Marl).*She met Odo Pell/);
  // Writing works on the full text, so the hidden block shows there despite the filter.
  await press("Write");
  expect((await screen.findByTestId("desk-prose")).textContent).toContain("Marl");
  await tavro.go("/documents/plan");
  await screen.findByText("The spoiler filter hides this document");
  expect(document.getElementById("main")!.textContent).not.toMatch(/Plan|Marl/);
  await press("Edit");
  expect((await screen.findByTestId("desk-prose")).textContent).toContain("Marl did it");
});

test("a Fountain script becomes a document with all its text, and its cast opens beside the page", async () => {
  await using tavro = await pageOnCore({ files: FILES, route: "/documents" });
  await writeFile(join(tavro.folder, "a.fdx"), '<?xml version="1.0"?>\n<FinalDraft DocumentType="Script">');
  tavro.choose(join(tavro.folder, "a.fdx"));
  await press("Open a Fountain script…");
  await screen.findByText(/^The script was not opened\. This is a Final Draft file/);

  const text = "title: _Chalk_\n\n# Act one\n\nODO  \nEight.\n";
  await writeFile(join(tavro.folder, "a.fountain"), text);
  tavro.choose(join(tavro.folder, "a.fountain"));
  await press("Open a Fountain script…");
  await screen.findByText(/^This script has sections that begin with #\./);
  // The title leads to the id chalk, which FILES already uses, hence chalk-2. The text must arrive
  // unchanged, down to the two spaces after ODO.
  expect(await tavro.read("documents/chalk-2.md")).toContain(text);
  await press("ODO");
  // ODO fits the alias in odo.md, not the full name. getByText throws when nothing matches, so it
  // serves as the check.
  within(await screen.findByRole("region", { name: "Beside the page" })).getByText("He keeps the tokens.");
});
