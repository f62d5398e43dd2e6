/** Hands addresses and files to the programs that the person uses for them. */
import { stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { pathToFileURL } from "node:url";

import type { Platform } from "../application-types.ts";
import { runPowerShell, runProgram, startProgram } from "./run-program.ts";

const NO_PROGRAM = "This computer has no program that opens it.";

/** Answers whether the system took the address. */
export async function openAddress(platform: Platform, address: string): Promise<boolean> {
  // The parsed form begins with a scheme, so no opener can take it for one of its own switches.
  if (!URL.canParse(address)) return false;
  return (await openWithSystem(platform, new URL(address).href)) === "";
}

/** Empty text, or what went wrong. */
export async function openFile(platform: Platform, path: string): Promise<string> {
  const whole = resolve(path);
  try {
    await stat(whole);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT"
      ? "There is no such file any more."
      : "The file cannot be read.";
  }
  return openWithSystem(platform, whole);
}

async function openWithSystem(platform: Platform, target: string): Promise<string> {
  switch (platform) {
    case "linux": {
      const code = await startProgram("xdg-open", [target]);
      if (code === "missing") return "The program xdg-open is missing on this computer.";
      return code === 0 ? "" : NO_PROGRAM;
    }
    case "darwin": {
      const opened = await runProgram("open", [target]);
      return opened.kind === "ended" && opened.code === 0 ? "" : NO_PROGRAM;
    }
    case "win32": {
      const opened = await runPowerShell(
        "$start = New-Object Diagnostics.ProcessStartInfo; $start.FileName = $env:OPEN_TARGET; " +
          "$start.UseShellExecute = $true; [void][Diagnostics.Process]::Start($start)",
        { OPEN_TARGET: target },
      );
      return opened.kind === "ended" && opened.code === 0 ? "" : NO_PROGRAM;
    }
    default:
      return platform satisfies never;
  }
}

/** Shows the file, selected, in the folder it lies in; or at least the folder. */
export async function showInFolder(platform: Platform, path: string): Promise<void> {
  const whole = resolve(path);
  switch (platform) {
    case "linux":
      if (!(await showInLinuxFileManager(whole))) await startProgram("xdg-open", [dirname(whole)]);
      return;
    case "darwin":
      await runProgram("open", ["-R", whole]);
      return;
    case "win32":
      // The explorer reads its command line in a way of its own: quotes only around the path, which cannot hold any.
      await runPowerShell(
        "$start = New-Object Diagnostics.ProcessStartInfo 'explorer.exe'; " +
          "$start.Arguments = '/select,' + [char]34 + $env:SHOW_TARGET + [char]34; " +
          "[void][Diagnostics.Process]::Start($start)",
        { SHOW_TARGET: whole },
      );
      return;
    default:
      platform satisfies never;
  }
}

/** Every common file manager answers to this one name on the session's bus. */
async function showInLinuxFileManager(path: string): Promise<boolean> {
  // The address goes into a list written as text, where a quote would end it.
  const address = pathToFileURL(path).href.replaceAll("'", "%27");
  const name = "org.freedesktop.FileManager1";
  const shown = await runProgram("gdbus", [
    "call",
    "--session",
    "--timeout",
    "5",
    "--dest",
    name,
    "--object-path",
    `/${name.replaceAll(".", "/")}`,
    "--method",
    `${name}.ShowItems`,
    `['${address}']`,
    "",
  ]);
  return shown.kind === "ended" && shown.code === 0;
}
