/*
 * `npm run bench` runs every file of tools/bench/features/; `npm run bench -- opening saving` only those named. Every
 * figure stands beside a floor that was measured in the same run, so that two machines, or a busy and a quiet one, can
 * be compared. A missed target fails nothing; a measure that cannot be taken does.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { prepareBrowser, preparePackages, prepareScreen, projectFolder } from "./prepare.mjs";

preparePackages();
const { bundleFeature, listFeatures } = await import("./bench/bundle.mjs");

const known = listFeatures();
const named = process.argv.slice(2);
const unknown = named.filter((name) => !known.includes(name));
if (unknown.length > 0) {
  console.error(`There is no benchmark of ${unknown.join(", ")}. There are: ${known.join(", ")}.`);
  process.exit(1);
}

let isBuilt = false;
const failed = [];
for (const feature of named.length > 0 ? named : known) {
  console.log(`\n${feature}`);
  const scratch = mkdtempSync(join(tmpdir(), "tavro-bench-"));
  // Beside the packages, so that it finds them.
  const outfile = join(projectFolder, "node_modules", `.tavro-bench-${process.pid}.mjs`);
  try {
    const { needsWindow } = await bundleFeature(feature, { outfile });
    if (needsWindow && !isBuilt) {
      prepareBrowser();
      prepareScreen();
      await (await import("./build.mjs")).buildAll();
      isBuilt = true;
    }
    // A process for each, so that none measures what another left in memory.
    const { status } = spawnSync(process.execPath, ["--expose-gc", outfile], {
      cwd: projectFolder,
      stdio: "inherit",
      env: { ...process.env, TAVRO_BENCH_SCRATCH: scratch },
    });
    if (status !== 0) failed.push(feature);
  } catch (error) {
    console.error(error.message);
    failed.push(feature);
  } finally {
    rmSync(outfile, { force: true });
    // The browser may still write for a moment after its core has ended.
    await rm(scratch, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  }
}
if (failed.length > 0) {
  console.error(`\nNot everything could be measured: ${failed.join(", ")}`);
  process.exitCode = 1;
}
