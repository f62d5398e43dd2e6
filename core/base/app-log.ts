/**
 * The core's record of problems on this computer: a start line for every launch and a copy of every warning and error,
 * scrubbed as it is written and kept small by one older file. It never raises an error into its callers.
 */
import { appendFileSync, mkdirSync } from "node:fs";
import { appendFile, mkdir, readFile, rename, stat } from "node:fs/promises";
import { join } from "node:path";

import type { AppLogRecent } from "../../common/settings.ts";
import { isNotFound } from "./file-presence.ts";
import { scrubLogText } from "./log-scrub.ts";
import { withoutNames } from "./log-without-names.ts";
import { inSourcePlaces } from "./source-places.ts";

export const APP_LOG_FILE = "halvek.log";
export const APP_LOG_OLD_FILE = "halvek.1.log";
const MAX_BYTES = 262_144;
const COPY_LINES = 200;

export type LogLevel = "info" | "warn" | "error";
/** The core process, or any page it shows. */
export type LogSource = "main" | "window";

export interface AppLog {
  readonly file: string;
  write: (level: LogLevel, source: LogSource, text: string) => void;
  /** The newest lines, oldest first, once everything written so far has reached the disk. */
  recent: (limit?: number) => Promise<string[]>;
  flushed: () => Promise<void>;
  /** The process is ending, and nothing can wait any more: what is left, and all that follows, is written at once. */
  finish: () => void;
}

export interface AppLogOptions {
  /** Hosts of our own services, in lower case: the paths of their addresses may stay. */
  ownHosts?: readonly string[];
  /** Holds the bundles with their source maps. */
  buildFolder?: string | undefined;
  maxBytes?: number;
  now?: () => Date;
}

export function createAppLog(folder: string, options: AppLogOptions = {}): AppLog {
  const { ownHosts = [], buildFolder, maxBytes = MAX_BYTES, now = () => new Date() } = options;
  const file = join(folder, APP_LOG_FILE);
  const olderFile = join(folder, APP_LOG_OLD_FILE);
  let size: number | undefined;
  let queue = Promise.resolve();
  const unwritten: string[] = [];
  let isEnding = false;

  function finish(): void {
    isEnding = true;
    try {
      if (unwritten.length === 0) return;
      mkdirSync(folder, { recursive: true });
      appendFileSync(file, unwritten.splice(0).join(""));
    } catch {
      // There is nobody left to tell.
    }
  }

  async function append(line: string): Promise<void> {
    size ??= await prepare(folder, file);
    const length = Buffer.byteLength(line);
    if (size > 0 && size + length > maxBytes) {
      // After a failed rename the file grows on; the next rotation is tried when as much again was written.
      await rename(file, olderFile).catch(() => undefined);
      size = 0;
    }
    await appendFile(file, line);
    size += length;
  }

  return {
    file,
    write(level, source, text) {
      let line: string;
      try {
        const placed = buildFolder === undefined ? text : inSourcePlaces(text, buildFolder);
        line = `${formatLogLine(now(), level, source, placed, ownHosts)}\n`;
      } catch {
        return;
      }
      unwritten.push(line);
      if (isEnding) return finish();
      queue = queue.then(async () => {
        if (!isEnding) await append(line).catch(() => (size = undefined));
        unwritten.shift();
      });
    },
    finish,
    async recent(limit = COPY_LINES) {
      await queue;
      const texts = await Promise.all(
        [olderFile, file].map((path) => readFile(path, "utf8").catch(() => "")),
      );
      const lines = texts.flatMap((text) => text.split("\n")).filter((line) => line !== "");
      return limit > 0 ? lines.slice(-limit) : [];
    },
    flushed: () => queue,
  };
}

async function prepare(folder: string, file: string): Promise<number> {
  await mkdir(folder, { recursive: true });
  try {
    return (await stat(file)).size;
  } catch (error) {
    if (isNotFound(error)) return 0;
    throw error;
  }
}

export function formatLogLine(
  instant: Date,
  level: LogLevel,
  source: LogSource,
  text: string,
  ownHosts: readonly string[],
): string {
  return `${instant.toISOString()} ${level.toUpperCase()} ${source} ${scrubLogText(text, ownHosts)}`;
}

/** The hosts of the service addresses that the environment configures. */
export function ownServiceHosts(env: Readonly<Record<string, string | undefined>>): string[] {
  const hosts = Object.entries(env)
    .filter(([name]) => /^HALVEK_[A-Z0-9_]*URL$/.test(name))
    .flatMap(([, value]) => (value !== undefined && URL.canParse(value) ? [new URL(value)] : []))
    .filter(({ protocol }) => protocol === "http:" || protocol === "https:")
    .map(({ hostname }) => hostname.toLowerCase());
  return [...new Set(hosts)];
}

export function joinConsoleArgs(args: readonly unknown[]): string {
  return args.map(describe).join(" ");
}

function describe(value: unknown): string {
  if (typeof value === "string") return value;
  // The stack would fill the line with places in our own code.
  if (value instanceof Error) return `${value.name}: ${value.message}`;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

/** Copies the core's own warnings and errors into the log. Returns its undo. */
export function captureConsole(log: AppLog): () => void {
  const original = { warn: console.warn, error: console.error };
  let handingOver = false;

  const capture =
    (level: "warn" | "error") =>
    (...args: unknown[]) => {
      original[level].apply(console, args);
      // If writing to the log warns, that warning must not be written to the log in turn.
      if (handingOver) return;
      handingOver = true;
      try {
        log.write(level, "main", joinConsoleArgs(args));
      } catch {
        // What cannot be put into words is dropped.
      } finally {
        handingOver = false;
      }
    };

  console.warn = capture("warn");
  console.error = capture("error");
  return () => Object.assign(console, original);
}

export interface SystemFacts {
  readonly installed: boolean;
  readonly version: string;
  readonly platform: string;
  readonly processor: string;
  readonly runtimeName: string;
  readonly runtimeVersion: string;
}

export interface PageMessage {
  level: string;
  text: string;
}

export interface AppLogServices extends Pick<AppLogOptions, "buildFolder"> {
  dataFolder: string;
  env: Readonly<Record<string, string | undefined>>;
  system: SystemFacts;
  /** Hears the console of every page that the core shows from now on. */
  onPageMessage: (listener: (message: PageMessage) => void) => void;
}

/** Starts the core's one log. The service addresses must be in the environment and the data folder settled. */
export function startAppLog({ dataFolder, buildFolder, env, system, onPageMessage }: AppLogServices): AppLog {
  const log = createAppLog(join(dataFolder, "logs"), { ownHosts: ownServiceHosts(env), buildFolder });
  captureConsole(log);
  process.once("exit", log.finish);
  const origin = system.installed ? "" : ", run from source";
  log.write(
    "info",
    "main",
    `[halvek] started: version ${system.version}, ${describeSystem(system)}${origin}`,
  );
  onPageMessage(({ level, text }) => {
    if (level === "error") log.write("error", "window", text);
    if (level === "warning") log.write("warn", "window", text);
  });
  return log;
}

/** What the window's copy of the diagnostics shows. It is made to be sent to somebody. */
export async function recentLog(log: AppLog, system: SystemFacts): Promise<AppLogRecent> {
  return { lines: (await log.recent()).map(withoutNames), system: describeSystem(system) };
}

function describeSystem({ platform, processor, runtimeName, runtimeVersion }: SystemFacts): string {
  // The browser tells its version once it runs, and the log starts long before.
  const runtime = runtimeVersion ? `${runtimeName} ${runtimeVersion}` : `Node.js ${process.versions.node}`;
  return `${platform} ${processor}, ${runtime}`;
}
