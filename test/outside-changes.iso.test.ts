// @vitest-environment happy-dom
import { execFileSync } from "node:child_process";
import { utimes } from "node:fs/promises";
import { join } from "node:path";

import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { turnHistoryOn } from "./history-on.ts";
import { pageOnCore } from "./page-on-core.ts";
import { useWorldStore } from "../ui/store/world-store.ts";

const world = () => useWorldStore.getState();
const file = (name: string, text: string) => `---\nname: ${name}\n---\n${text}\n`;

test("who comes back from another program finds what it wrote", async () => {
  await using tavro = await pageOnCore({ files: { "characters/ann.md": file("Ann", "A cook.") } });
  fireEvent.blur(window);
  // By then it has looked at the world that is left.
  await tavro.bridge.recentFoldersMetadata(tavro.world);
  await tavro.write("characters/ann.md", file("Ann", "A boatwoman."));
  // As programs do that keep two computers in step.
  await utimes(join(tavro.world, "characters/ann.md"), 0, 0);
  fireEvent.focus(window);
  expect(await screen.findByText("A boatwoman.")).toBeDefined();
});

test("a copied file holds up no save of a world with history once it is known which is the copy", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": file("Ann", "A cook."), "characters/bo.md": file("Bo", "A boatman.") },
    prepare: turnHistoryOn,
  });
  const saveBo = (text: string) =>
    act(() => world().updateEntry({ ...world().getEntryById("bo")!, body: text }));
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], { cwd: tavro.world });
  git("init", "-q");
  git("add", "--all");
  git("commit", "-q", "-m", "All");

  await tavro.write("characters/ann copy.md", await tavro.read("characters/ann.md"));
  await saveBo("Still a boatman.");
  expect(await tavro.read("characters/bo.md")).toContain("Still a boatman.");
  await screen.findByText(/ann copy.md was a copy of/);

  // No version tells this one from its original.
  await tavro.write("characters/new.md", file("New", "Unknown."));
  await saveBo("A boatman all the same.");
  await tavro.write("characters/newer.md", await tavro.read("characters/new.md"));
  await expect(saveBo("Not yet.")).rejects.toThrow("Nothing was written");
  await screen.findByText("Two files claim to be the same thing");
});
