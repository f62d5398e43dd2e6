/*
 * Drives crash reporting through the real client library with both ends replaced: the process
 * watcher hands its report function to the tests as crash, and the sender collects request bodies
 * in sent instead of using the network. A temporary folder per test holds the stored choice, so
 * one test's choice cannot reach the next. Events are captured asynchronously, so the tests poll
 * or pause before they look at what was sent.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";

import { CRASH_PREFS_FILENAME, decideCrashReporting, initCrashReporting } from "./crash-reporting.ts";

/**
 * The address check wants a user name of exactly 32 lower-case hexadecimal digits, and a path of
 * digits only, such as /42.
 */
const key = "0123456789abcdef0123456789abcdef";
const HALVEK_SENTRY_DSN = `https://${key}@reports.example/42`;

let dataFolder: string;
let sent: string[];
let crash: (error: unknown) => void;

// Loaded at the first error otherwise, which takes longer than the steps that the tests wait for.
beforeAll(() => import("./crash-client.ts").then(() => undefined));

beforeEach(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), "crash-"));
  sent = [];
});

afterEach(() => rm(dataFolder, { recursive: true, force: true }));

/**
 * The environment is passed in rather than read from the process: the test runner's own variable
 * there would switch reporting off as automated.
 */
const start = (env: Record<string, string> = { HALVEK_SENTRY_DSN }) =>
  initCrashReporting({
    dataFolder,
    env,
    installed: true,
    version: "1.2.3",
    watchProcess: (report) => void (crash = report),
    send: async (_address, { body }) => {
      sent.push(typeof body === "string" ? body : Buffer.from(body).toString());
      return { status: 200 };
    },
  });

/** The client hands an event on in steps of its own. */
const settled = () => new Promise((done) => setTimeout(done, 50));

test.each([
  ["a good address", { HALVEK_SENTRY_DSN: ` ${HALVEK_SENTRY_DSN}\n` }, "active"],
  ["none", {}, "not-configured"],
  ["no encryption", { HALVEK_SENTRY_DSN: HALVEK_SENTRY_DSN.replace("https", "http") }, "not-configured"],
  [
    "a key in capitals",
    { HALVEK_SENTRY_DSN: HALVEK_SENTRY_DSN.replace(key, key.toUpperCase()) },
    "not-configured",
  ],
  ["a password", { HALVEK_SENTRY_DSN: HALVEK_SENTRY_DSN.replace("@", ":secret@") }, "not-configured"],
  ["a slash at the end", { HALVEK_SENTRY_DSN: `${HALVEK_SENTRY_DSN}/` }, "not-configured"],
  ["a query", { HALVEK_SENTRY_DSN: `${HALVEK_SENTRY_DSN}?a` }, "not-configured"],
  ["a canned answer of any kind", { HALVEK_SENTRY_DSN, DEVADIDOV_ANY_STUB: "" }, "automated"],
])("crash reporting with %s", (_name, env, expected) => {
  // The names of variables decide about automation before the address is looked at, so a good
  // address does not help in the last row.
  const decision = decideCrashReporting(env);
  expect(decision.active ? "active" : decision.reason).toBe(expected);
});

test("an error of the core and one of the window arrive cleaned, and nothing else is ever sent", async () => {
  const reporting = start();
  crash(new Error('no entry "The Last King"', { cause: new Error("in /home/anna/world") }));
  const text = `Uncaught (in promise) TypeError: x of "Avenmoor" is undefined\n    at draw (http://tavro.localhost/main.js:7:9)`;
  reporting.hearWindow({ level: "error", text });
  reporting.hearWindow({ level: "error", text: "a plain message of the page about Avenmoor" });
  // Two events are due, and the pause after them gives a third one time to show up: the plain page
  // message does not begin with Uncaught and must be dropped.
  await expect.poll(() => sent.length).toBeGreaterThanOrEqual(2);
  await settled();

  expect(sent).toHaveLength(2);
  expect(sent.join()).not.toMatch(/King|anna|Avenmoor/);
  // An envelope is lines of JSON: its header, the item's header, then the event itself at index 2.
  const [core, window] = sent.map(
    (envelope) => JSON.parse(envelope.split("\n")[2] ?? "") as Record<string, unknown>,
  );
  expect(core).toMatchObject({ release: "halvek@1.2.3", environment: "production" });
  expect(window).toMatchObject({
    exception: {
      values: [
        {
          type: "TypeError",
          value: 'x of "…" is undefined',
          stacktrace: {
            frames: [
              {
                function: "draw",
                filename: "app:///tavro.localhost/main.js",
                lineno: 7,
              },
            ],
          },
        },
      ],
    },
  });
});

test("the person's choice holds for the next event, and for the next start", async () => {
  const reporting = start();
  expect(reporting.getCrashReportingStatus()).toEqual({ enabled: true, configured: true });
  // Only the boolean true turns reporting on, so this text turns it off and is stored as false.
  await expect(reporting.setCrashReportingEnabled("true")).resolves.toEqual({
    enabled: false,
    configured: true,
  });
  crash(new Error("first"));
  await settled();
  expect(sent).toEqual([]);
  await expect(readFile(join(dataFolder, CRASH_PREFS_FILENAME), "utf8")).resolves.toBe(
    '{\n  "enabled": false\n}\n',
  );
  // A second start on the same folder reads the file that was just written.
  expect(start().getCrashReportingStatus().enabled).toBe(false);

  await reporting.setCrashReportingEnabled(true);
  crash(new Error("second"));
});

test("without an address nothing starts, but the choice can be made", async () => {
  // The stored text is no boolean, so the default of true applies.
  await writeFile(join(dataFolder, CRASH_PREFS_FILENAME), '{ "enabled": "false" }');
  const reporting = start({});
  expect(reporting.crashReportingStarted()).toBe(false);
  expect(reporting.getCrashReportingStatus()).toEqual({ enabled: true, configured: false });
  await expect(reporting.setCrashReportingEnabled(false)).resolves.toEqual({
    enabled: false,
    configured: false,
  });
});
