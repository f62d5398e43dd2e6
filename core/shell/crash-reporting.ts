/**
 * Sends technical details of unexpected errors to the crash-report service, and nothing about the person or their
 * worlds: every event passes `scrubCrashEvent`. Without a configured address, and in automated runs, nothing is ever
 * started. The person's choice holds for the very next event.
 */
import { readFileSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { ServerRuntimeClient } from "@sentry/core/server";

import type { CrashReportingStatus } from "../../common/bridge/settings.ts";
import type * as CrashClient from "./crash-client.ts";
import { writeFileAtomically } from "../base/state-files.ts";

export const CRASH_PREFS_FILENAME = "halvek-crash-reporting.json";
export const DEFAULT_CRASH_PREFS = { enabled: true };

type Env = Readonly<Record<string, string | undefined>>;

export interface CrashReportingOptions extends CrashClient.CrashClientOptions {
  readonly dataFolder: string;
  readonly env: Env;
  /** Hears of errors that nothing has caught; this process by default. Returns its undo. */
  readonly watchProcess?: (report: (error: unknown) => void) => void;
}

export interface CrashReporting {
  getCrashReportingStatus(): CrashReportingStatus;
  /** Rejects when the choice could not be stored; it holds for this run all the same. */
  setCrashReportingEnabled(enabled: unknown): Promise<CrashReportingStatus>;
  crashReportingStarted(): boolean;
  /** Hears what the window's console says; the browser tells there of errors that nothing in the page has caught. */
  hearWindow(message: { readonly level: string; readonly text: string }): void;
}

export type CrashReportingDecision =
  | { readonly active: true; readonly address: string }
  | { readonly active: false; readonly reason: "automated" | "not-configured" };

export function decideCrashReporting(env: Env): CrashReportingDecision {
  const names = Object.keys(env).filter((name) => env[name] !== undefined);
  // The test runner sets the last one for everything that it starts, browsers included.
  const isAutomated = names.some((name) => /^DEVADIDOV_.*_STUB$|^DEVADIDOV_TEST$|^VITEST$/.test(name));
  if (isAutomated) return { active: false, reason: "automated" };
  const address = env["HALVEK_SENTRY_DSN"]?.trim() ?? "";
  return isServiceAddress(address) ? { active: true, address } : { active: false, reason: "not-configured" };
}

function isServiceAddress(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, username, password, search, hash, pathname } = new URL(text);
  return (
    protocol === "https:" &&
    /^[0-9a-f]{32}$/.test(username) &&
    [password, search, hash].every((part) => part === "") &&
    /^\/\d+$/.test(pathname)
  );
}

/** Runs before the app log and the rest of the start, so that their errors are reported too. */
export function initCrashReporting(options: CrashReportingOptions): CrashReporting {
  const { dataFolder, env, watchProcess = watchThisProcess } = options;
  const decision = decideCrashReporting(env);
  let enabled = readChoice(dataFolder);
  let client: ServerRuntimeClient | undefined;
  const report = async (capture: (to: ServerRuntimeClient, library: typeof CrashClient) => void) => {
    if (!decision.active || !enabled) return;
    try {
      const library = await import("./crash-client.ts");
      client ??= library.startClient(decision.address, options, () => enabled);
      capture(client, library);
    } catch (error) {
      console.warn("[halvek] crash reporting could not start:", error);
    }
  };
  if (decision.active) {
    watchProcess(
      (error) =>
        void report((to) => to.captureException(error, { mechanism: { type: "generic", handled: false } })),
    );
  }

  const getCrashReportingStatus = () => ({ enabled, configured: decision.active });
  return {
    getCrashReportingStatus,
    async setCrashReportingEnabled(next) {
      enabled = next === true;
      await mkdir(dataFolder, { recursive: true });
      const file = join(dataFolder, CRASH_PREFS_FILENAME);
      await writeFileAtomically(file, `${JSON.stringify({ enabled }, null, 2)}\n`);
      return getCrashReportingStatus();
    },
    crashReportingStarted: () => decision.active,
    hearWindow({ level, text }) {
      const [, uncaught] = (level === "error" && /^Uncaught (?:\(in promise\) )?(.*)$/s.exec(text)) || [];
      if (uncaught !== undefined)
        void report((to, { windowEvent }) => to.captureEvent(windowEvent(uncaught)));
    },
  };
}

function readChoice(dataFolder: string): boolean {
  try {
    const value: unknown = JSON.parse(readFileSync(join(dataFolder, CRASH_PREFS_FILENAME), "utf8"));
    const { enabled } = value as { enabled?: unknown };
    return typeof enabled === "boolean" ? enabled : DEFAULT_CRASH_PREFS.enabled;
  } catch {
    return DEFAULT_CRASH_PREFS.enabled;
  }
}

/** Only listens: what becomes of the process is decided elsewhere. */
function watchThisProcess(report: (error: unknown) => void): void {
  process.on("uncaughtExceptionMonitor", report);
}
