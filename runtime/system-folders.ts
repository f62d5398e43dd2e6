import { existsSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";

import type { Platform, SystemFolder } from "./application-types.ts";

type Env = Readonly<Record<string, string | undefined>>;

const PERSONAL = {
  desktop: ["Desktop", "XDG_DESKTOP_DIR"],
  documents: ["Documents", "XDG_DOCUMENTS_DIR"],
  downloads: ["Downloads", "XDG_DOWNLOAD_DIR"],
  music: ["Music", "XDG_MUSIC_DIR"],
  pictures: ["Pictures", "XDG_PICTURES_DIR"],
  videos: ["Videos", "XDG_VIDEOS_DIR"],
} as const;

export function systemFolder(which: SystemFolder, platform: Platform, env: Env): string | undefined {
  const home = (platform === "win32" ? env.USERPROFILE : env.HOME) || homedir();
  if (which === "home") return home;
  if (which === "temp") return tmpdir();
  if (which === "application-data") return applicationData(platform, home, env);
  const [usualName, key] = PERSONAL[which];
  const name = platform === "darwin" && which === "videos" ? "Movies" : usualName;
  const folder = (platform === "linux" && linuxFolder(key, home, env)) || join(home, name);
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
