/*
 * Bundles a small throwing script twice, writes stacks that point into both bundles to the log,
 * and expects source places in the file. The log must be flushed before it is read.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { build } from "esbuild";
import { expect, onTestFinished, test } from "vitest";

import { createAppLog } from "./app-log.ts";

test("a stack in the log names our files, of the core and of the page", async () => {
  const folder = await mkdtemp(join(tmpdir(), "source-places-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const stdin = { contents: "\n\nthrow new Error();", sourcefile: "core/tide/high-water.ts" };
  for (const bundle of ["core/main.js", "ui/chunks/tide-A1.js"]) {
    await build({ stdin, outfile: join(folder, bundle), minify: true, sourcemap: true });
  }
  const log = createAppLog(folder, { buildFolder: folder });
  log.write("error", "main", `Error\n at rise (file://${folder}/core/main.js:1:1)`);
  // No map lies beside gone.js, so its place is not translated.
  log.write(
    "error",
    "window",
    "Error\n at http://tavro.localhost/chunks/tide-A1.js:1:1\n at http://tavro.localhost/gone.js:1:1",
  );
  await log.flushed();
  const lines = await readFile(log.file, "utf8");
  expect(lines).toContain("main Error at rise (high-water.ts:3)");
  expect(lines).toContain("window Error at high-water.ts:3 at http://tavro.localhost/…");
});
