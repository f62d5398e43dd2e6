/*
 * Tavro without a driver attached. A driver has the browser hand it a copy of every message, and a whole world in those
 * holds the page up for longer than all its work.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { buildSchemaFolderMaps } from "../../core/schemas/schema-folder-maps.ts";
import { startCore } from "../../test/launch-tavro.ts";
import { connectDevtools } from "./devtools.mjs";
import { benchWorld } from "./kit.mjs";

/** A world that has been opened before: it has its entry types. */
export async function usedWorld(size) {
  const world = await benchWorld(size);
  await buildSchemaFolderMaps(world.root);
  return world;
}

/** What `watch(page, startedAt)` answers; `page` is a line of `devtools.mjs`. `options` are those of `startCore`. */
export async function watchTavro(options, watch) {
  const startedAt = Date.now();
  const core = await startCore(options);
  try {
    const page = await connectDevtools(core.port, (address) => address.startsWith("http://tavro"));
    try {
      await page.until("globalThis.devadidov !== undefined");
      return await watch(page, startedAt);
    } finally {
      page.close();
    }
  } finally {
    await core[Symbol.asyncDispose]();
  }
}

/** The core is the one who started the browser. */
export async function coreProcessOf(page) {
  return processFact("ppid", (await page.processes()).find(({ type }) => type === "browser").id);
}

/** In megabytes. The browser keeps spare processes for coming pages, which are smaller than the one in use. */
export function pageMemoryOf(processes) {
  const sizes = processes
    .filter(({ type }) => type === "renderer")
    .map(({ id }) => processFact("rss", id) / 1024);
  // A spare one may have ended meanwhile.
  return Math.max(...sizes.filter(Number.isFinite));
}

/** The most megabytes that the process ever held. Only Linux keeps that; elsewhere, what it holds now. */
export function peakMemoryOf(id) {
  if (process.platform !== "linux") return processFact("rss", id) / 1024;
  return Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${id}/status`, "utf8"))?.[1]) / 1024;
}

/** In milliseconds, all that the process has used. NaN on systems without `/proc`, and 0 for one that has ended. */
export function processorTimeOf(id) {
  if (process.platform !== "linux") return Number.NaN;
  if (!existsSync(`/proc/${id}`)) return 0;
  // After the program's name, which may hold spaces, the 12th and 13th figure, in hundredths of a second.
  const facts = readFileSync(`/proc/${id}/stat`, "utf8").split(") ").at(-1).split(" ");
  return (Number(facts[11]) + Number(facts[12])) * 10;
}

export function memoryOfBareNode() {
  return Number(execFileSync(process.execPath, ["-p", "process.memoryUsage.rss()"])) / 2 ** 20;
}

/** NaN on systems without `ps`. */
function processFact(name, id) {
  try {
    return Number(execFileSync("ps", ["-o", `${name}=`, "-p", String(id)], { encoding: "utf8" }));
  } catch {
    return Number.NaN;
  }
}
