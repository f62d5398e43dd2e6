/**
 * Sends technical details of unexpected errors to the crash-report service, and nothing about the person or their
 * worlds: every event passes `scrubCrashEvent`. Without a configured address, and in automated runs, nothing is ever
 * started. The person's choice holds for the very next event.
 */
import { readFileSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { createStackParser, createTransport, dedupeIntegration, linkedErrorsIntegration } from "@sentry/core";
import type { ExhaustiveDataCollection } from "@sentry/core";
import { nodeStackLineParser, ServerRuntimeClient } from "@sentry/core/server";

import type { CrashReportingStatus } from "../../common/bridge/settings.ts";
import { scrubCrashEvent } from "./crash-scrub.ts";
import { writeFileAtomically } from "../base/state-files.ts";

export const CRASH_PREFS_FILENAME = "halvek-crash-reporting.json";
export const DEFAULT_CRASH_PREFS = { enabled: true };

type Env = Readonly<Record<string, string | undefined>>;

export interface CrashReportingOptions {
  readonly dataFolder: string;
  readonly env: Env;
  readonly installed: boolean;
  readonly version: string;
  /** Sends one request to the service; the real network by default. */
  readonly send?: (address: string, request: { body: string | Uint8Array }) => Promise<{ status: number }>;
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
  if (decision.active) {
    try {
      client = startClient(decision.address, options, () => enabled);
      watchProcess((error) =>
        client?.captureException(error, { mechanism: { type: "generic", handled: false } }),
      );
    } catch (error) {
      client = undefined;
      console.warn("[halvek] crash reporting could not start:", error);
    }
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
    crashReportingStarted: () => client !== undefined,
    hearWindow({ level, text }) {
      const [, report] = (level === "error" && /^Uncaught (?:\(in promise\) )?(.*)$/s.exec(text)) || [];
      if (client && report !== undefined) client.captureEvent(windowEvent(report));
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

const stackParser = createStackParser(nodeStackLineParser());

const NO_DATA_ABOUT_THE_PERSON = {
  userInfo: false,
  cookies: false,
  httpHeaders: { request: false, response: false },
  httpBodies: [],
  urlQueryParams: false,
  graphQL: { document: false, variables: false },
  genAI: { inputs: false, outputs: false },
  mcp: { inputs: false, outputs: false },
  databaseQueryData: false,
  queues: false,
  stackFrameVariables: false,
  frameContextLines: 0,
} satisfies ExhaustiveDataCollection;

function startClient(
  address: string,
  { installed, version, send = sendOverNetwork }: CrashReportingOptions,
  isEnabled: () => boolean,
): ServerRuntimeClient {
  const client = new ServerRuntimeClient({
    dsn: address,
    release: `halvek@${version}`,
    environment: installed ? "production" : "development",
    platform: "node",
    runtime: { name: "node", version: process.version },
    dataCollection: NO_DATA_ABOUT_THE_PERSON,
    attachStacktrace: true,
    maxBreadcrumbs: 0,
    beforeBreadcrumb: () => null,
    tracesSampleRate: 0,
    traceLifecycle: "static",
    beforeSendTransaction: () => null,
    beforeSend: (event) => (isEnabled() ? scrubCrashEvent(event) : null),
    // It would count the dropped events of a person who wants nothing sent, and send the count.
    sendClientReports: false,
    stackParser,
    // These two only order what was caught. Whatever looks at windows, memory, variables, source text, the console,
    // the network, sessions or timings is never installed.
    integrations: [linkedErrorsIntegration(), dedupeIntegration()],
    transport: (transport) => createTransport(transport, (request) => deliver(transport.url, request, send)),
  });
  client.init();
  return client;
}

async function deliver(
  address: string,
  request: { body: string | Uint8Array },
  send: NonNullable<CrashReportingOptions["send"]>,
): Promise<{ statusCode: number }> {
  const { status } = await send(address, request);
  return { statusCode: status };
}

async function sendOverNetwork(
  address: string,
  { body }: { body: string | Uint8Array },
): Promise<{ status: number }> {
  const request = { method: "POST", body: Buffer.from(body as string), signal: AbortSignal.timeout(30_000) };
  return fetch(address, request);
}

/** Only listens: what becomes of the process is decided elsewhere. */
function watchThisProcess(report: (error: unknown) => void): void {
  process.on("uncaughtExceptionMonitor", report);
}

function windowEvent(text: string): Parameters<ServerRuntimeClient["captureEvent"]>[0] {
  const [headline = ""] = text.split("\n    at ");
  const [, type = "Error", value = headline] = /^(\w+): (.*)$/s.exec(headline) ?? [];
  const frames = stackParser(text);
  const mechanism = { type: "window", handled: false };
  return {
    level: "error",
    tags: { "event.process": "window" },
    exception: { values: [{ type, value, mechanism, stacktrace: { frames } }] },
  };
}
