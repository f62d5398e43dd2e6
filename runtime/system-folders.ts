import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";

import type { Platform, SystemFolder } from "./application-types.ts";

type Env = Readonly<Record<string, string | undefined>>;

/** Their usual names, and those under which a Linux desktop and Windows write down where they are. */
const PERSONAL = {
  desktop: ["Desktop", "XDG_DESKTOP_DIR", "Desktop"],
  documents: ["Documents", "XDG_DOCUMENTS_DIR", "Personal"],
  downloads: ["Downloads", "XDG_DOWNLOAD_DIR", "{374DE290-123F-4565-9164-39C4925E467B}"],
  music: ["Music", "XDG_MUSIC_DIR", "My Music"],
  pictures: ["Pictures", "XDG_PICTURES_DIR", "My Pictures"],
  videos: ["Videos", "XDG_VIDEOS_DIR", "My Video"],
} as const;

export function systemFolder(which: SystemFolder, platform: Platform, env: Env): string | undefined {
  const home = (platform === "win32" ? env.USERPROFILE : env.HOME) || homedir();
  if (which === "home") return home;
  if (which === "temp") return tmpdir();
  if (which === "application-data") return applicationData(platform, home, env);
  const [usualName, linuxKey, windowsKey] = PERSONAL[which];
  const name = platform === "darwin" && which === "videos" ? "Movies" : usualName;
  const chosen =
    (platform === "linux" && linuxFolder(linuxKey, home, env)) ||
    (platform === "win32" && windowsFolder(windowsKey));
  const folder = chosen || join(home, name);
  // A folder set to the home folder itself means that there is none.
  return folder !== home && existsSync(folder) ? folder : undefined;
}

function applicationData(platform: Platform, home: string, env: Env): string {
  if (platform === "win32") return env.APPDATA || join(home, "AppData", "Roaming");
  if (platform === "darwin") return join(home, "Library", "Application Support");
  return env.XDG_CONFIG_HOME || join(home, ".config");
}

/** Linux desktops write down where a person's folders are, in the person's own language. */
function linuxFolder(key: string, home: string, env: Env): string | undefined {
  try {
    const text = readFileSync(join(applicationData("linux", home, env), "user-dirs.dirs"), "utf8");
    const line = new RegExp(`^\\s*${key}="(.*)"`, "m").exec(text)?.[1];
    return line?.replace(/^\$HOME(?=\/|$)/, home).replace(/(.)\/$/, "$1");
  } catch {
    return undefined;
  }
}

const SHELL_FOLDERS = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders";
let shellFolders: string | undefined;

/** A person can move these folders to another disk, and OneDrive moves them into its own folder. */
function windowsFolder(key: string): string | undefined {
  shellFolders ??= readShellFolders();
  const line = shellFolders.split(/\r?\n/).find((text) => text.startsWith(`"${key}"="`));
  return line?.slice(key.length + 4, -1).replaceAll("\\\\", "\\");
}

/** By way of a file: what the program prints lacks every letter that old consoles did not have. */
function readShellFolders(): string {
  const file = join(tmpdir(), `shell-folders-${randomUUID()}.reg`);
  try {
    spawnSync("reg.exe", ["export", SHELL_FOLDERS, file, "/y"], { windowsHide: true, timeout: 5_000 });
    return readFileSync(file, "utf16le");
  } catch {
    return "";
  } finally {
    rmSync(file, { force: true });
  }
}
