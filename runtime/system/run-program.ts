import { execFile, spawn } from "node:child_process";

export type ProgramResult =
  | { readonly kind: "ended"; readonly code: number; readonly output: string; readonly errors: string }
  /** There is no such program on this machine. */
  | { readonly kind: "missing" };

export interface ProgramOptions {
  /** What the program may read besides its arguments. Texts of strangers go this way into fixed scripts. */
  readonly env?: Readonly<Record<string, string>>;
}

/** Runs a program of the system and waits for its end. No shell ever sees the arguments. */
export function runProgram(
  program: string,
  args: readonly string[],
  { env = {} }: ProgramOptions = {},
): Promise<ProgramResult> {
  return new Promise((resolve, reject) => {
    const options = { env: { ...process.env, ...env }, maxBuffer: 16 * 1024 * 1024, windowsHide: true };
    execFile(program, args, options, (error, output, errors) => {
      if (!error) return resolve({ kind: "ended", code: 0, output, errors });
      if (isMissing(error)) return resolve({ kind: "missing" });
      if (typeof error.code === "number") return resolve({ kind: "ended", code: error.code, output, errors });
      reject(error);
    });
  });
}

/** A folder of the path that is closed to us makes every program look forbidden that is in none of the others. */
function isMissing({ code }: { readonly code?: unknown }): boolean {
  return code === "ENOENT" || code === "EACCES";
}

/** Long enough for an opener to find out that it has nothing to open with. */
const PATIENCE_MS = 4_000;

/**
 * Starts a program that may become the very program the person asked for, and so may run for hours.
 * Answers its exit code, or 0 when it still runs after a while. It outlives this process.
 */
export function startProgram(program: string, args: readonly string[]): Promise<number | "missing"> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: "ignore" });
    const stillRuns = setTimeout(() => resolve(0), PATIENCE_MS);
    child.once("error", (error: NodeJS.ErrnoException) => {
      clearTimeout(stillRuns);
      if (isMissing(error)) resolve("missing");
      else reject(error);
    });
    child.once("exit", (code) => {
      clearTimeout(stillRuns);
      resolve(code ?? 1);
    });
    child.unref();
  });
}

/**
 * Runs a fixed PowerShell script. What varies reaches it as environment variables, never as text of
 * the script. The older PowerShell is on every Windows, and it speaks UTF-8 only when told to.
 */
export function runPowerShell(
  script: string,
  variables: Readonly<Record<string, string>>,
): Promise<ProgramResult> {
  const whole = `$ErrorActionPreference = 'Stop'; [Console]::OutputEncoding = [Text.Encoding]::UTF8; ${script}`;
  const args = ["-NoLogo", "-NoProfile", "-NonInteractive", "-STA", "-Command", whole];
  return runProgram("powershell.exe", args, { env: variables });
}
