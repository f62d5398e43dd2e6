/*
 * Brings what a fresh machine lacks: the packages of the lock file, a Chromium-family browser, and the programs that
 * the tests and the installers need. Plain JavaScript without imports of ours or of any package, because it runs before
 * there are any.
 */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const projectFolder = fileURLToPath(new URL("..", import.meta.url));

/** Installs the packages when there are none, or when the lock file changed since the last time. */
export function preparePackages() {
  const lock = createHash("sha256")
    .update(readFileSync(join(projectFolder, "package-lock.json")))
    .digest("hex");
  const stamp = join(projectFolder, "node_modules", ".installed-lock");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === lock) return;
  console.log("Fetching the packages that Tavro is built from. The first time, this takes a minute or two…");
  // npm is a script of its own on Windows, which only a shell can start; no argument comes from outside.
  const { status } = spawnSync("npm", ["ci", "--no-fund", "--no-audit"], {
    cwd: projectFolder,
    stdio: ["ignore", "inherit", "inherit"],
    shell: process.platform === "win32",
  });
  if (status !== 0) {
    console.error("The packages could not be installed. npm says above what was in the way.");
    process.exit(1);
  }
  writeFileSync(stamp, lock);
}

const linuxBrowsers = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge",
  "brave-browser",
];

function onPath(names) {
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    for (const name of names) {
      try {
        accessSync(join(folder, name), constants.X_OK);
        return join(folder, name);
      } catch {
        // Not in this folder.
      }
    }
  }
  return null;
}

export const browserOfLinux = () => process.env.TAVRO_BROWSER || onPath(linuxBrowsers);

let knowsPackages = false;

/** Debian's package manager, where we may use it without asking anybody. */
function installPackages(names) {
  if (process.platform !== "linux" || process.getuid?.() !== 0 || !onPath(["apt-get"])) return;
  console.log(`Installing ${names.join(", ")} with the system's package manager…`);
  const quiet = {
    stdio: ["ignore", "ignore", "inherit"],
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
  };
  if (!knowsPackages) spawnSync("apt-get", ["update"], quiet);
  knowsPackages = true;
  spawnSync("apt-get", ["install", "-y", "--no-install-recommends", ...names], quiet);
}

/**
 * Makes sure that a browser is there. Windows and macOS bring or find theirs when the application
 * starts; on Linux the system's package manager can help where we may use it.
 */
export function prepareBrowser() {
  if (process.platform !== "linux" || browserOfLinux()) return;
  installPackages(["chromium"]);
  if (browserOfLinux()) return;
  console.error("Tavro needs Chromium. Install it with your package manager, then start again.");
  process.exit(1);
}

/** `packages` are named by the program that each brings. Answers those that could not be installed. */
function installMissing(packages) {
  const missing = () =>
    Object.entries(packages)
      .filter(([program]) => !onPath([program]))
      .map(([, name]) => name);
  if (missing().length > 0) installPackages(missing());
  return missing();
}

/** A screen and a window manager, for the tests of a window that can be seen. Without them those tests are skipped. */
export function prepareScreen() {
  return installMissing({ Xvfb: "xvfb", openbox: "openbox", wmctrl: "wmctrl", xdotool: "xdotool" });
}

/** Readers that we did not write, with which the tests read our exports back. */
export function prepareReaders() {
  return installMissing({ pdftotext: "poppler-utils", xmllint: "libxml2-utils", unzip: "unzip" });
}

/** What makes the installers for Windows and macOS, and what the tests look into the first with. */
export function preparePackagers() {
  return installMissing({ makensis: "nsis", zip: "zip", "7z": "p7zip-full" });
}
