/* `npm test` and CI: everything that must hold before a change lands: the checks, the build and the tests. */
import { spawn, spawnSync } from "node:child_process";
import { chmodSync, mkdtempSync, readFileSync, rmSync, statfsSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { asOrdinaryUser } from "./ordinary-user.mjs";
import { prepareInstallers } from "./package/fetched-packages.mjs";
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
const missing = [prepareScreen, prepareReaders, preparePackagers].flatMap((prepare) => prepare());
if (missing.length > 0)
  console.log(`Not installed: ${missing.join(", ")}. The tests that need them are skipped.`);

const started = performance.now();
const scratch = mkdtempSync(join(tmpdir(), "tavro-test-"));
// Another user may write a report there.
chmodSync(scratch, 0o777);
/** A run that is interrupted leaves no step of it behind, nor the copy of the project that the window is tested in. */
const stop = new AbortController();
for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, () => stop.abort());
/** A program that cannot start, or is stopped, reports an error first and closes then. */
const statusOf = (child) => new Promise((ended) => child.on("error", () => {}).once("close", ended));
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
  const child = spawn(command, args, {
    cwd: projectFolder,
    shell: process.platform === "win32",
    signal: stop.signal,
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding("utf8").on("data", (text) => (output += text));
  const status = await statusOf(child);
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

/** Answers how many tests passed and failed. Its output goes through a pipe, for two runs cannot both draw their progress. */
async function runTests(name, options, { cwd = projectFolder, env = process.env, ...user } = {}) {
  const report = join(scratch, `${name}.json`);
  const vitest = join(cwd, "node_modules/.bin/vitest");
  const child = spawn(vitest, ["run", ...reporters, `--outputFile.json=${report}`, ...options], {
    ...user,
    cwd,
    env: { ...env, TAVRO_WHOLE_RUN: "1" },
    stdio: ["ignore", "pipe", "inherit"],
    shell: process.platform === "win32",
    signal: stop.signal,
  });
  child.stdout.pipe(process.stdout, { end: false });
  const status = await statusOf(child);
  try {
    const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, "utf8"));
    // A run can also fail between its tests.
    return { passed: numPassedTests, failed: status === 0 ? 0 : Math.max(numFailedTests, 1) };
  } catch {
    return { passed: 0, failed: 1 };
  }
}

async function testWindow() {
  const [isBuilt] = await Promise.all([quietly(build), prepareInstallers()]);
  if (!isBuilt) return { passed: 0, failed: 1 };
  const { options, leave } = asOrdinaryUser();
  try {
    return await runTests("windows", ["--project=window"], options);
  } finally {
    leave();
  }
}

// A driven window waits often, and the other tests compute: at once they leave no processor idle.
const others = runTests("others", ["--project=unit", "--maxWorkers=50%"]);
const checked = Promise.all(checks.map(quietly));
const runs = await Promise.all([others, testWindow()]);
const count = (kind) => runs.reduce((sum, run) => sum + run[kind], 0);
const hasPassed = (await checked).every(Boolean) && count("failed") === 0;
console.log(`In ${((performance.now() - started) / 1000).toFixed(0)} s:`);
console.log(`${count("passed")} passed, ${count("failed")} failed`);
rmSync(scratch, { recursive: true, force: true });
process.exit(hasPassed ? 0 : 1);
