/*
 * `npm run services`: starts the stand-ins of all hosted services, prints one line of JSON with the environment that a
 * Tavro needs and the accounts that exist, and runs until it is ended.
 * `npm run start:services`: the same, and opens a Tavro on them. A second one joins the services that already run.
 */
import { spawn } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { preparePackages, projectFolder } from "./prepare.mjs";

preparePackages();
const RUNNING_FILE = join(projectFolder, "node_modules/.tavro-services.json");

function servicesThatRun() {
  try {
    const running = JSON.parse(readFileSync(RUNNING_FILE, "utf8"));
    // Signal 0 only asks whether the process is there.
    process.kill(running.pid, 0);
    return { ...running, stop: async () => {} };
  } catch {
    return null;
  }
}

async function startServices() {
  const { build } = await import("esbuild");
  const program = join(projectFolder, `node_modules/.tavro-services-${process.pid}.mjs`);
  await build({
    absWorkingDir: projectFolder,
    entryPoints: ["test/services/start-all.ts"],
    outfile: program,
    bundle: true,
    platform: "node",
    target: "node20",
    format: "esm",
    packages: "external",
  });
  const { startAllServices } = await import(pathToFileURL(program).href).finally(() => rmSync(program));
  const { env, accounts, stop } = await startAllServices();
  writeFileSync(RUNNING_FILE, JSON.stringify({ pid: process.pid, env, accounts }));
  return {
    env,
    accounts,
    stop() {
      rmSync(RUNNING_FILE, { force: true });
      return stop();
    },
  };
}

const [mode, ...tavroArguments] = process.argv.slice(2);
const opensTavro = mode === "--with-tavro";
const { env, accounts, stop } = (opensTavro && servicesThatRun()) || (await startServices());
console.log(JSON.stringify({ env, accounts }));

const end = (code) => stop().finally(() => process.exit(code));
const tavro =
  opensTavro &&
  spawn(process.execPath, [join(projectFolder, "tools/start.mjs"), ...tavroArguments], {
    env: { ...process.env, ...env },
    stdio: "inherit",
  }).on("exit", (code) => end(code ?? 1));
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => (tavro ? tavro.kill(signal) : end(0)));
