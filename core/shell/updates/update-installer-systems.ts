/**
 * Puts a verified installer to work while this process ends. Nothing here may wait: all is either done at once or left
 * to a program that outlives us.
 */
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  chmodSync,
  closeSync,
  copyFileSync,
  fsyncSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
} from "node:fs";
import { dirname, join } from "node:path";

import type { Platform } from "../../../runtime/index.ts";

export interface ReadyInstaller {
  readonly path: string;
  /** Base64, as the feed gave it. */
  readonly sha512: string;
  readonly isAdminRightsRequired: boolean;
}

export interface InstallOptions {
  readonly platform: Platform;
  readonly env: Readonly<Record<string, string | undefined>>;
  /** The running program; on macOS it lies inside the bundle that is replaced. */
  readonly executable: string;
  /** On Windows the installer starts the new version; elsewhere that is left to the caller. */
  readonly startAfterwards: boolean;
  /** One that was named on the command line. */
  readonly dataFolder?: string | undefined;
}

export function installUpdate(installer: ReadyInstaller, options: InstallOptions): void {
  // It has lain on the disk since it was checked, perhaps for days.
  if (createHash("sha512").update(readFileSync(installer.path)).digest("base64") !== installer.sha512)
    throw new Error("the downloaded update is damaged, so it was not installed");
  switch (options.platform) {
    case "win32":
      return runWindowsInstaller(installer, options);
    case "darwin":
      return replaceBundle(installer, options);
    case "linux":
      return replaceAppImage(installer, options);
    default:
      options.platform satisfies never;
  }
}

/** The installer waits until we have ended, and shows no window of its own. */
function runWindowsInstaller({ path, isAdminRightsRequired }: ReadyInstaller, options: InstallOptions): void {
  const args = ["/S", "--updated", ...(options.startAfterwards ? ["--force-run"] : [])];
  const env = { TAVRO_RESTART_DATA_FOLDER: options.dataFolder ?? "" };
  if (!isAdminRightsRequired) return startAndLeave(path, args, env);
  // Only the shell can ask the person for these rights.
  const script =
    "Start-Process -Verb RunAs -FilePath $env:UPDATE_INSTALLER -ArgumentList $env:UPDATE_ARGUMENTS.Split()";
  startAndLeave("powershell.exe", ["-NoProfile", "-WindowStyle", "Hidden", "-Command", script], {
    ...env,
    UPDATE_INSTALLER: path,
    UPDATE_ARGUMENTS: args.join(" "),
  });
}

/** The program is one file. The running copy keeps its own until it ends, so a rename disturbs nobody. */
function replaceAppImage({ path }: ReadyInstaller, { env }: InstallOptions): void {
  const program = env["APPIMAGE"];
  if (!program) throw new Error("this copy does not run from an AppImage, so it cannot replace itself");
  const fresh = `${program}.new`;
  copyFileSync(path, fresh);
  chmodSync(fresh, 0o755);
  // After a power cut the name must not stand for bytes that never reached the disk.
  const file = openSync(fresh, "r+");
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  renameSync(fresh, program);
}

/** The new bundle is unpacked beside the old one, so that only renames are left to do. */
function replaceBundle({ path }: ReadyInstaller, { executable }: InstallOptions): void {
  const [bundle] = /^.*\.app(?=\/Contents\/)/.exec(executable) ?? [];
  if (!bundle)
    throw new Error("this copy does not run from an application bundle, so it cannot replace itself");
  const workshop = mkdtempSync(join(dirname(bundle), ".tavro-update-"));
  try {
    const unpacked = spawnSync("ditto", ["-x", "-k", path, workshop]);
    const fresh = unpacked.status === 0 && readdirSync(workshop).find((name) => name.endsWith(".app"));
    if (!fresh) throw new Error("the downloaded update could not be unpacked");
    const old = join(workshop, "old");
    renameSync(bundle, old);
    try {
      renameSync(join(workshop, fresh), bundle);
    } catch (error) {
      renameSync(old, bundle);
      throw error;
    }
  } finally {
    rmSync(workshop, { recursive: true, force: true });
  }
}

function startAndLeave(
  program: string,
  args: readonly string[],
  env: Readonly<Record<string, string>>,
): void {
  const child = spawn(program, args, { detached: true, stdio: "ignore", env: { ...process.env, ...env } });
  child.on("error", (error) => console.warn("[halvek] updater error:", error));
  child.unref();
}
