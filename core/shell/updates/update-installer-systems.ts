/**
 * Puts a verified installer to work while this process ends. Nothing here may wait: all is either done at once or left
 * to a program that outlives us.
 */
import { spawn, spawnSync } from "node:child_process";
import { chmodSync, copyFileSync, mkdtempSync, readdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";

import type { Platform } from "../../../runtime/index.ts";

export interface ReadyInstaller {
  readonly path: string;
  readonly isAdminRightsRequired: boolean;
}

export interface InstallOptions {
  readonly platform: Platform;
  readonly env: Readonly<Record<string, string | undefined>>;
  /** The running program; on macOS it lies inside the bundle that is replaced. */
  readonly executable: string;
  readonly startAfterwards: boolean;
}

export function installUpdate(installer: ReadyInstaller, options: InstallOptions): void {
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
  if (!isAdminRightsRequired) return startAndLeave(path, args);
  // Only the shell can ask the person for these rights.
  const script =
    "Start-Process -Verb RunAs -FilePath $env:UPDATE_INSTALLER -ArgumentList $env:UPDATE_ARGUMENTS.Split()";
  startAndLeave("powershell.exe", ["-NoProfile", "-WindowStyle", "Hidden", "-Command", script], {
    UPDATE_INSTALLER: path,
    UPDATE_ARGUMENTS: args.join(" "),
  });
}

/** The program is one file. The running copy keeps its own until it ends, so a rename disturbs nobody. */
function replaceAppImage({ path }: ReadyInstaller, { env, startAfterwards }: InstallOptions): void {
  const program = env["APPIMAGE"];
  if (!program) throw new Error("this copy does not run from an AppImage, so it cannot replace itself");
  const fresh = `${program}.new`;
  copyFileSync(path, fresh);
  chmodSync(fresh, 0o755);
  renameSync(fresh, program);
  if (startAfterwards) startAndLeave(program, []);
}

/** The new bundle is unpacked beside the old one, so that only renames are left to do. */
function replaceBundle({ path }: ReadyInstaller, { executable, startAfterwards }: InstallOptions): void {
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
  if (startAfterwards) startAndLeave("open", ["-n", bundle]);
}

function startAndLeave(
  program: string,
  args: readonly string[],
  env: Readonly<Record<string, string>> = {},
): void {
  const child = spawn(program, args, { detached: true, stdio: "ignore", env: { ...process.env, ...env } });
  child.on("error", (error) => console.warn("[halvek] updater error:", error));
  child.unref();
}
