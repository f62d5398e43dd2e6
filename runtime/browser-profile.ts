/** The browser's own folder: what must lie in it before the browser starts. */
import { isMapping } from "../common/unknown-values.ts";
import { readlinkSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";

import type { Json } from "./devtools.ts";

export interface WindowSize {
  readonly width: number;
  readonly height: number;
}

export interface ProfileWishes {
  /** The size in which a window with this address opens; the address without its scheme. */
  readonly windowSizes: Readonly<Record<string, WindowSize>>;
  readonly spellingLanguages: readonly string[];
}

const BEYOND_THE_SCREEN = { left: 10_000, top: 10_000, right: 10_001, bottom: 10_001, maximized: false };

/** Writes our wishes into the browser's preferences and keeps all else that stands there. */
export async function prepareProfile(folder: string, wishes: ProfileWishes): Promise<void> {
  const file = join(folder, "Default", "Preferences");
  await mkdir(join(folder, "Default"), { recursive: true });
  const preferences = await readPreferences(file);
  const browser = branch(preferences, "browser");
  const placements = branch(browser, "app_window_placement");
  for (const [address, size] of Object.entries(wishes.windowSizes)) {
    // The browser reads a placement by the whole name, but writes it as if the dots were branches.
    placements[address] = placementOf(size, address.split(".").reduce(branch, placements));
  }
  // The browser's settings open where its last ordinary window stood, before they go where they are told to.
  browser["window_placement"] = BEYOND_THE_SCREEN;
  // Windows have the frame of the system, as every other program's.
  browser["custom_chrome_frame"] = false;
  preferences["credentials_enable_service"] = false;
  branch(preferences, "autofill")["profile_enabled"] = false;
  branch(preferences, "translate")["enabled"] = false;
  // Calls from page to page go past the proxy otherwise. The switch for it has another name in each browser.
  branch(preferences, "webrtc")["ip_handling_policy"] = "disable_non_proxied_udp";
  // On macOS the system knows the language itself, and none is named here.
  browser["enable_spellchecking"] = true;
  branch(preferences, "spellcheck")["dictionaries"] = [...wishes.spellingLanguages];
  await writeFile(file, JSON.stringify(preferences));
}

/** Preferences hold nothing that a person would miss, so unreadable ones begin anew. */
async function readPreferences(file: string): Promise<Json> {
  try {
    const value: unknown = JSON.parse(await readFile(file, "utf8"));
    return isMapping(value) ? value : {};
  } catch {
    return {};
  }
}

/** In the middle of the screen, once an earlier run has told how large that is. */
function placementOf({ width, height }: WindowSize, earlier: Json): Json {
  const edge = (name: string, otherwise: number) => {
    const value = earlier[`work_area_${name}`];
    return typeof value === "number" ? value : otherwise;
  };
  const [areaLeft, areaTop] = [edge("left", 0), edge("top", 0)];
  const [areaRight, areaBottom] = [edge("right", areaLeft + width), edge("bottom", areaTop + height)];
  const left = Math.max(areaLeft, Math.round((areaLeft + areaRight - width) / 2));
  const top = Math.max(areaTop, Math.round((areaTop + areaBottom - height) / 2));
  return {
    left,
    top,
    right: left + width,
    bottom: top + height,
    maximized: false,
    work_area_left: areaLeft,
    work_area_top: areaTop,
    work_area_right: areaRight,
    work_area_bottom: areaBottom,
  };
}

/**
 * After a crash of the core, its browser needs a moment to notice and end. Two of them on one folder
 * would damage it, and a mark left behind by a browser that is long gone would keep ours from starting.
 * Resolves when the folder is free, or after the given time.
 */
export async function freeProfile(folder: string, patience: number): Promise<void> {
  const deadline = performance.now() + patience;
  while (ownerIsAlive(folder) && performance.now() < deadline)
    await new Promise((done) => setTimeout(done, 50));
  if (ownerIsAlive(folder)) return;
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"]) {
    await rm(join(folder, name), { force: true });
  }
}

function ownerIsAlive(folder: string): boolean {
  let owner: string;
  try {
    owner = readlinkSync(join(folder, "SingletonLock"));
  } catch {
    return false;
  }
  const [, host, processId] = /^(.*)-(\d+)$/.exec(owner) ?? [];
  if (host !== hostname()) return false;
  try {
    process.kill(Number(processId), 0);
    return true;
  } catch {
    return false;
  }
}

function branch(parent: Json, name: string): Json {
  const found = parent[name];
  if (isMapping(found)) return found;
  const made: Json = {};
  parent[name] = made;
  return made;
}
