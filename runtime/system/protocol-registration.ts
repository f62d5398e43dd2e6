/** Makes the system hand addresses of a scheme, such as `halvek://…`, to this application. */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";

import type { Platform } from "../application-types.ts";
import type { ProtocolRegistration } from "../system-types.ts";
import { runProgram } from "./run-program.ts";

/** Answers whether the system took it. */
export async function registerProtocol(
  platform: Platform,
  registration: ProtocolRegistration,
  env: Readonly<Record<string, string | undefined>> = process.env,
): Promise<boolean> {
  if (!/^[a-z][a-z0-9+.-]*$/.test(registration.scheme))
    throw new Error("A scheme is a plain lower-case word.");
  switch (platform) {
    case "linux":
      return registerOnLinux(registration, env);
    case "win32":
      return registerOnWindows(registration);
    case "darwin":
      // Only the list inside an application's own bundle counts there, and the system reads it by itself.
      return registration.executable.includes(".app/Contents/");
    default:
      return platform satisfies never;
  }
}

async function registerOnLinux(
  { scheme, applicationName, executable, args, icon }: ProtocolRegistration,
  env: Readonly<Record<string, string | undefined>>,
): Promise<boolean> {
  const dataHome = env["XDG_DATA_HOME"];
  const data = dataHome?.startsWith("/") ? dataHome : join(env["HOME"] ?? homedir(), ".local", "share");
  const folder = join(data, "applications");
  const name = `${scheme}-links.desktop`;
  const type = `x-scheme-handler/${scheme}`;
  const entry = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${applicationName.replaceAll(/[\r\n]/g, " ")}`,
    `Exec=${[executable, ...args].map(quoteForDesktopEntry).join(" ")} %u`,
    ...(icon
      ? [`Icon=${icon.replaceAll(/[\r\n]/g, "")}`, "Categories=Office;", `StartupWMClass=${applicationName}`]
      : ["NoDisplay=true"]),
    "Terminal=false",
    `MimeType=${type};`,
    "",
  ].join("\n");

  await mkdir(folder, { recursive: true });
  const file = join(folder, name);
  const current = await readFile(file, "utf8").catch(() => "");
  if (current !== entry) await writeFile(file, entry);
  const set = await runProgram("xdg-mime", ["default", name, type]);
  return set.kind === "ended" && set.code === 0;
}

/**
 * An argument in quotes, whose backslashes the file's own reader halves once more; `%` begins a field code. One that
 * needs no quotes gets none: where no desktop is running, the system's opener takes them for a part of the name.
 */
export function quoteForDesktopEntry(argument: string): string {
  if (/[\r\n]/.test(argument)) throw new Error("A desktop entry cannot hold a line break in an argument.");
  if (/^[^\s"'`\\$%&*?#~;|<>()]+$/.test(argument)) return argument;
  const quoted = argument.replaceAll(/["`$\\]/g, String.raw`\$&`).replaceAll("%", "%%");
  return `"${quoted.replaceAll("\\", "\\\\")}"`;
}

async function registerOnWindows({
  scheme,
  applicationName,
  executable,
  args,
}: ProtocolRegistration): Promise<boolean> {
  const key = ["HKCU", "Software", "Classes", scheme].join("\\");
  const command = [executable, ...args, "%1"].map((argument) => `"${argument}"`).join(" ");
  const values = [
    [key, "/ve", "/d", `URL:${applicationName}`],
    [key, "/v", "URL Protocol", "/d", ""],
    [[key, "shell", "open", "command"].join("\\"), "/ve", "/d", command],
  ];
  for (const value of values) {
    const added = await runProgram("reg.exe", ["add", ...value, "/t", "REG_SZ", "/f"]);
    if (added.kind === "missing" || added.code !== 0) return false;
  }
  return true;
}
