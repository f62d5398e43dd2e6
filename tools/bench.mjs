/*
 * `npm run bench`: how quick Tavro is in worlds of 1,000 and 10,000 entries. Every figure stands beside a floor that
 * was measured in the same run, so that two machines, or a busy and a quiet one, can be compared. Nothing here fails.
 */
import { spawnSync } from "node:child_process";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { prepareBrowser, preparePackages, projectFolder } from "./prepare.mjs";

preparePackages();
prepareBrowser();

const { build } = await import("esbuild");
const { buildAll } = await import("./build.mjs");
await buildAll();

// The figures come from the core's own modules, which Node cannot run as they are.
const outfile = join(projectFolder, "node_modules", `.tavro-bench-${process.pid}.mjs`);
try {
  await build({
    absWorkingDir: projectFolder,
    entryPoints: ["tools/bench/figures.mjs"],
    outfile,
    bundle: true,
    platform: "node",
    format: "esm",
    packages: "external",
    logLevel: "warning",
  });
  process.exitCode =
    spawnSync(process.execPath, [outfile], { cwd: projectFolder, stdio: "inherit" }).status ?? 1;
} finally {
  rmSync(outfile, { force: true });
}
