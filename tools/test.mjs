/* `npm test` and CI: everything that must hold before a change lands: the checks at once, then the tests. */
import { spawn, spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, statfsSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  prepareBrowser,
  preparePackagers,
  preparePackages,
  prepareReaders,
  prepareScreen,
  projectFolder,
} from "./prepare.mjs";

preparePackages();
prepareBrowser();
prepareScreen();
prepareReaders();
preparePackagers();

const started = performance.now();
const scratch = mkdtempSync(join(tmpdir(), "tavro-test-"));
const report = join(scratch, "results.json");
const bin = (name) => join(projectFolder, "node_modules/.bin", name);

/** Tests flush thousands of small files, and a folder in memory has no disk to wait for. */
function useMemoryForTemporaryFiles() {
  if (process.env.TMPDIR !== undefined) return;
  const trial = `/dev/shm/tavro-trial-${process.pid}`;
  try {
    // In a container it may be tiny, or forbid programs, of which some tests write their own.
    const { bavail, bsize } = statfsSync("/dev/shm");
    writeFileSync(trial, "#!/bin/sh\n", { mode: 0o700, flag: "wx" });
    if (bavail * bsize >= 2 ** 30 && spawnSync(trial).status === 0) process.env.TMPDIR = "/dev/shm";
    rmSync(trial);
  } catch {
    // This system has none.
  }
}
useMemoryForTemporaryFiles();

/** Its output comes in one piece, for several steps may run at once. */
async function quietly([title, command, args]) {
  const begun = performance.now();
  const child = spawn(command, args, { cwd: projectFolder, shell: process.platform === "win32" });
  let output = "";
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding("utf8").on("data", (text) => (output += text));
  const status = await new Promise((ended) => child.once("close", ended).once("error", ended));
  console.log(`${output}${title}: ${((performance.now() - begun) / 1000).toFixed(1)} s`);
  return status === 0;
}

const checks = [
  ["Types", process.execPath, ["tools/check-types.mjs"]],
  ["Floors", process.execPath, ["tools/check-floors.mjs"]],
  ["Unreached", bin("knip"), ["--production", "--no-progress"]],
  ["Format", bin("oxfmt"), ["--check", "."]],
  ["Lint", bin("oxlint"), ["--type-aware", "--deny-warnings", "runtime", "core", "ui", "common", "test"]],
];
const build = ["Build", process.execPath, ["tools/build.mjs"]];
const reporters = ["default", "json", "./test/second-tries.ts"].map((name) => `--reporter=${name}`);

const [isBuilt, ...checked] = await Promise.all([build, ...checks].map(quietly));
let passed = isBuilt && checked.every(Boolean);
// Tests still tell more about a change that does not type-check, but nothing runs without a build.
if (isBuilt) {
  const { status } = spawnSync(bin("vitest"), ["run", ...reporters, `--outputFile.json=${report}`], {
    cwd: projectFolder,
    stdio: ["ignore", "inherit", "inherit"],
    shell: process.platform === "win32",
  });
  passed &&= status === 0;
}

try {
  const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, "utf8"));
  console.log(`In ${((performance.now() - started) / 1000).toFixed(0)} s:`);
  console.log(`${numPassedTests} passed, ${numFailedTests} failed`);
} catch {
  console.log("0 passed, 1 failed");
  passed = false;
}
rmSync(scratch, { recursive: true, force: true });
process.exit(passed ? 0 : 1);
