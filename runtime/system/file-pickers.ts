/** The system's own windows for choosing files and folders. */
import { basename } from "node:path";

import type { Platform } from "../application-types.ts";
import type { FilePickers, OpenDialogOptions, SaveDialogOptions } from "../dialog-types.ts";
import { runPowerShell, runProgram } from "./run-program.ts";
import type { ProgramResult } from "./run-program.ts";

/**
 * Undefined tells the caller that this system has no pickers, so that case has to be handled. The
 * default branch makes the compiler refuse a new platform until it gets a case here.
 */
export function createFilePickers(platform: Platform): FilePickers | undefined {
  switch (platform) {
    case "linux":
      // What its desktops offer to other programs stands behind the window that asks, outlives it, and forgets endings.
      return undefined;
    case "darwin":
      return macPickers;
    case "win32":
      return windowsPickers;
    default:
      return platform satisfies never;
  }
}

/**
 * Shared by both systems whose pickers are driven by a fixed script: one JSON text in, one JSON list out. A system whose
 * window may not open with a name that it refuses says which signs those are.
 */
function scriptedPickers(
  run: (request: string) => Promise<ProgramResult>,
  refusedInNames?: RegExp,
): FilePickers {
  // Closing the window without a choice is no failure: both scripts then print `[]` and end with
  // code 0. A script that breaks ends with another code and rejects here with its error text.
  async function pick(request: object): Promise<string[]> {
    const result = await run(JSON.stringify(request));
    if (result.kind === "missing" || result.code !== 0) {
      const reason = result.kind === "missing" ? "its program is missing" : result.errors.trim();
      throw new Error(`The window for choosing files failed: ${reason}`);
    }
    return JSON.parse(result.output) as string[];
  }
  return {
    showOpen: (options: OpenDialogOptions) => pick(options),
    // Splits "/home/a/Map.png" into the name "Map.png" and the folder "/home/a/". Refused signs
    // are replaced in the name alone, so the colon of a drive survives in the folder. Without a
    // folder `startIn` is left out, and an empty answer becomes null.
    showSave: async ({ proposedPath = "", ...options }: SaveDialogOptions) => {
      const proposed = basename(proposedPath);
      const startIn = proposedPath.slice(0, proposedPath.length - proposed.length);
      const name = refusedInNames ? proposed.replaceAll(refusedInNames, "-") : proposed;
      return (await pick({ ...options, choose: "new-file", name, ...(startIn && { startIn }) }))[0] ?? null;
    },
  };
}

/**
 * Error -128 is the system's sign for a cancelled window, hence the empty list. A single choice
 * comes back bare and several as a list; `[].concat` makes a list of both. An extension "*" among
 * the filters lifts the restriction altogether.
 */
const MAC_SCRIPT = `
function run([text]) {
  const request = JSON.parse(text);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  const options = {};
  if (request.title) options.withPrompt = request.title;
  if (request.startIn) options.defaultLocation = Path(request.startIn);
  const types = (request.filters || []).flatMap(({ extensions }) => extensions);
  try {
    app.activate();
    if (request.choose === "new-file") {
      if (request.name) options.defaultName = request.name;
      return JSON.stringify([String(app.chooseFileName(options))]);
    }
    if (request.many) options.multipleSelectionsAllowed = true;
    if (request.choose === "file" && types.length && !types.includes("*")) options.ofType = types;
    const chosen = request.choose === "folder" ? app.chooseFolder(options) : app.chooseFile(options);
    return JSON.stringify([].concat(chosen).map(String));
  } catch (error) {
    if (error.errorNumber === -128) return "[]";
    throw error;
  }
}`;

/**
 * The request follows the script as its own argument, which `run` receives as `text`.
 */
const macPickers = scriptedPickers((request) =>
  runProgram("osascript", ["-l", "JavaScript", "-e", MAC_SCRIPT, request]),
);

/**
 * The topmost form owns the window, which would otherwise open behind others. A filter reads like
 * `Images|*.png;*.jpg`, so a bar inside its name becomes a space. `-InputObject` keeps a single
 * path a list; through a pipe it would come out as a bare string.
 */
const WINDOWS_SCRIPT = `
Add-Type -AssemblyName System.Windows.Forms
$request = $env:PICK_REQUEST | ConvertFrom-Json
$front = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($request.choose -eq 'folder') {
  $box = New-Object Windows.Forms.FolderBrowserDialog
  $box.ShowNewFolderButton = [bool]$request.canCreateFolder
  if ($request.title) { $box.Description = $request.title }
  if ($request.startIn) { $box.SelectedPath = $request.startIn }
} else {
  if ($request.choose -eq 'file') {
    $box = New-Object Windows.Forms.OpenFileDialog
    $box.Multiselect = [bool]$request.many
  } else {
    $box = New-Object Windows.Forms.SaveFileDialog
    $box.FileName = $request.name
  }
  if ($request.title) { $box.Title = $request.title }
  if ($request.startIn) { $box.InitialDirectory = $request.startIn }
  $box.Filter = (@($request.filters) | Where-Object { $_ } | ForEach-Object {
    ($_.name -replace '\\|', ' ') + '|' + ((@($_.extensions) | ForEach-Object { '*.' + $_ }) -join ';')
  }) -join '|'
}
$chosen = @()
if ($box.ShowDialog($front) -eq 'OK') {
  if ($request.choose -eq 'folder') { $chosen = @($box.SelectedPath) } else { $chosen = @($box.FileNames) }
}
ConvertTo-Json -Compress -InputObject @($chosen)`;

/**
 * Slashes are missing from the pattern because `basename` on Windows has already cut the name at
 * them.
 */
const windowsPickers = scriptedPickers(
  (request) => runPowerShell(WINDOWS_SCRIPT, { PICK_REQUEST: request }),
  /[<>:"|?*]/g,
);
