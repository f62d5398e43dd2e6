/*
 * Finds the program file of a browser by listing places where one may be and taking the first that
 * exists. The list depends on the platform: known install folders on Windows and macOS, the
 * folders of `PATH` elsewhere. Nothing is started to try it out.
 */
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

import type { Platform } from "./application-types.ts";

/** Names a browser of the Chromium family goes by, the plainest first. */
const COMMANDS = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
  "brave-browser",
];

const MAC_PROGRAMS = [
  "Chromium.app/Contents/MacOS/Chromium",
  "Google Chrome.app/Contents/MacOS/Google Chrome",
  "Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  "Brave Browser.app/Contents/MacOS/Brave Browser",
];

const WINDOWS_PROGRAMS = [
  "Microsoft\\Edge\\Application\\msedge.exe",
  "Google\\Chrome\\Application\\chrome.exe",
  "Chromium\\Application\\chrome.exe",
];

export interface Machine {
  readonly platform: Platform;
  readonly env: Readonly<Record<string, string | undefined>>;
}

/**
 * The browser that shows the windows: the one that `TAVRO_BROWSER` names, else the first that this
 * machine has. Undefined when there is none.
 */
export function findBrowser({ platform, env }: Machine): string | undefined {
  // Taken as it is, without a look at the disk, so a wrong path comes back to the caller and is
  // not quietly replaced by another browser.
  if (env.TAVRO_BROWSER) return env.TAVRO_BROWSER;
  return candidates(platform, env).find((path) => existsSync(path));
}

function candidates(platform: Platform, env: Machine["env"]): string[] {
  if (platform === "win32") {
    const roots = [env["ProgramFiles(x86)"], env.ProgramFiles, env.LOCALAPPDATA];
    // The program is the outer loop: the first one is sought under all roots before the second is
    // tried. Roots that are not set drop out.
    return WINDOWS_PROGRAMS.flatMap((program) =>
      roots.flatMap((root) => (root ? [join(root, program)] : [])),
    );
  }
  if (platform === "darwin") {
    const roots = ["/Applications", ...(env.HOME ? [join(env.HOME, "Applications")] : [])];
    return MAC_PROGRAMS.flatMap((program) => roots.map((root) => join(root, program)));
  }
  const folders = (env.PATH ?? "").split(delimiter).filter((folder) => folder !== "");
  // The order of names outranks that of folders. With a `PATH` of "/usr/bin:/bin" the list begins
  // "/usr/bin/chromium", "/bin/chromium", and then goes on to the next name.
  return COMMANDS.flatMap((command) => folders.map((folder) => join(folder, command)));
}
