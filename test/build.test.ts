/*
 * Puts twelve builds into the same place at once and checks that the place ends up holding exactly
 * one of them. Each build writes its own name into two files at different depths, so a mixture
 * would show as two different names.
 */
import { mkdir, mkdtemp, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";

import { removeFolder } from "./remove-folder.ts";

const builder = new URL("../tools/build.mjs", import.meta.url).href;
const { putInPlace } = (await import(builder)) as {
  putInPlace: (fresh: string, folder: string) => Promise<void>;
};

test("builds that end at the same moment all succeed, and one of them is left whole", async () => {
  const home = await mkdtemp(join(tmpdir(), "tavro-builds-"));
  onTestFinished(() => removeFolder(home));
  const names = Array.from({ length: 12 }, (_, number) => `build-${number}`);
  for (const name of names) {
    await mkdir(join(home, name, "ui/chunks"), { recursive: true });
    for (const file of ["main.js", "chunks/first.js"]) await writeFile(join(home, name, "ui", file), name);
  }
  const place = join(home, "build");
  // `Promise.all` rejects as soon as one of them fails, so this line also checks that every build
  // succeeds.
  await Promise.all(names.map((name) => putInPlace(join(home, name), place)));

  const left = ["main.js", "chunks/first.js"].map((file) => readFile(join(place, "ui", file), "utf8"));
  const [main, chunk] = await Promise.all(left);
  // Which build is left is open; what counts is that both files come from the same one.
  expect(names).toContain(main);
  expect(chunk).toBe(main);
});
