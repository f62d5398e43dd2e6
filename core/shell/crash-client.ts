/** The crash-report library and how it is set up. Loaded with the first error: most runs have none. */
import { createStackParser, createTransport, dedupeIntegration, linkedErrorsIntegration } from "@sentry/core";
import type { ExhaustiveDataCollection } from "@sentry/core";
import { nodeStackLineParser, ServerRuntimeClient } from "@sentry/core/server";

import { scrubCrashEvent } from "./crash-scrub.ts";

export interface CrashClientOptions {
  readonly installed: boolean;
  readonly version: string;
  /** Sends one request to the service; the real network by default. */
  readonly send?: (address: string, request: { body: string | Uint8Array }) => Promise<{ status: number }>;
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

export function startClient(
  address: string,
  { installed, version, send = sendOverNetwork }: CrashClientOptions,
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
  send: NonNullable<CrashClientOptions["send"]>,
): Promise<{ statusCode: number }> {
  const { status } = await send(address, request);
  return { statusCode: status };
}

async function sendOverNetwork(
  address: string,
  { body }: { body: string | Uint8Array },
): Promise<{ status: number }> {
  const signal = AbortSignal.timeout(30_000);
  return fetch(address, { method: "POST", body: Buffer.from(body as string), signal, redirect: "error" });
}

export function windowEvent(text: string): Parameters<ServerRuntimeClient["captureEvent"]>[0] {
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
