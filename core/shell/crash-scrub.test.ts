/*
 * Checks the cleaning of crash reports from the inside out: first free text, then the path of a
 * stack frame, then whole events, which run through both. The tables give the exact text that must
 * come back, so they also pin the order in which patterns and markers are tried.
 */
import type { ErrorEvent } from "@sentry/core";
import { expect, test } from "vitest";

import { scrubCrashEvent, scrubFramePath, scrubMessage } from "./crash-scrub.ts";

/**
 * With 77 characters and no quote, slash or @, this passes every pattern and falls only to the
 * rule for tails longer than 60 after a colon.
 */
const prose = "the heir of Avenmoor was never the child that everyone had believed her to be";

// Quotes go first, then addresses, paths and emails. After "(path" the equals sign lets a path
// begin and the bracket ends it; "/single" stays, as a path needs a second slash.
test.each([
  [`could not open "The Last King" in C:\\Users\\Anna\\Worlds`, `could not open "…" in <path>`],
  [`‘one’ “two's” \`three\` 'four'`, `"…" "…" "…" "…"`],
  ["GET https://anna.example/x?token=1) failed", "GET https://…) failed"],
  [String.raw`read \\nas\anna: denied`, "read <path>: denied"],
  ["ENOENT, open /home/anna/world/a.md", "ENOENT, open <path>"],
  ["(path=/home/anna) /single and ~/world", "(path=<path>) /single and <path>"],
  ["asked anna@home.example for it", "asked <email> for it"],
  [`bad value: ${prose}`, "bad value: …"],
  ["bad value: short", "bad value: short"],
  ["x".repeat(300), `${"x".repeat(240)}…`],
])("a message loses what a person wrote or named: %s", (message, scrubbed) => {
  expect(scrubMessage(message)).toBe(scrubbed);
});

test("a very long message is cleaned without a stop", { timeout: 60_000 }, () => {
  // One that looks back over it at every letter takes minutes, and fails by the time limit.
  for (const sign of ["a", "a@", "/a", "a.b", "://"])
    expect(scrubMessage(sign.repeat(400_000)).length).toBeLessThan(300);
});

// The order of the markers decides, not their place in the path: the Windows path holds both
// tavro-app/ and build/core/, and is cut at the first of these in the list. Without a marker,
// /assets/ is tried next.
test.each([
  ["/home/anna/code/tavro/build/core/main.js", "app:///build/core/main.js"],
  [String.raw`C:\Users\Anna\tavro-app\build\core\main.js`, "app:///tavro-app/build/core/main.js"],
  ["http://tavro.localhost/chunks/a.js", "app:///tavro.localhost/chunks/a.js"],
  ["node:internal/fs", "app:///node:internal/fs"],
  ["http://127.0.0.1:5173/assets/main.js", "app:///assets/main.js"],
  ["<anonymous>", "<anonymous>"],
  ["/home/anna/secret.js", "<external>"],
  ["", ""],
  [undefined, undefined],
])("a frame's path %j is told as %j", (path, told) => {
  expect(scrubFramePath(path)).toBe(told);
});

test("an event keeps only what is allowed, at every depth", () => {
  // There is no abs_path here, yet the result has one: the cleaned filename is written to both
  // fields.
  const frame = { function: "f".repeat(200), filename: "/home/anna/x.js", lineno: 3, in_app: true };
  // An allowed name is not enough: event_type holds an object and the version of os an array, so
  // both drop out. The device has only a name, which its list lacks, and an emptied context goes
  // altogether.
  const event = {
    event_id: "1",
    user: { id: "anna" },
    extra: { text: prose },
    breadcrumbs: [{}],
    server_name: "annas-pc",
    request: { url: "https://x" },
    message: {
      formatted: 'no "king"',
      params: ["king"],
    },
    tags: {
      level: "error",
      world: "Avenmoor",
      event_type: { deep: "Avenmoor" },
    },
    contexts: {
      os: {
        name: "Linux",
        version: ["Avenmoor"],
        user: "anna",
      },
      device: { name: "annas-pc" },
      world: { name: "Avenmoor" },
    },
    exception: {
      values: [
        {
          type: "Error",
          value: "at /home/anna/w",
          module: "Avenmoor",
          mechanism: {
            type: "generic",
            handled: false,
            data: { text: prose },
          },
          stacktrace: {
            frames: [
              {
                ...frame,
                vars: { king: "anna" },
                context_line: prose,
              },
            ],
            registers: {},
          },
        },
      ],
    },
  };
  expect(scrubCrashEvent(event as unknown as ErrorEvent)).toEqual({
    event_id: "1",
    message: 'no "…"',
    tags: { level: "error" },
    contexts: { os: { name: "Linux" } },
    exception: {
      values: [
        {
          type: "Error",
          value: "at <path>",
          mechanism: {
            type: "generic",
            handled: false,
          },
          stacktrace: {
            frames: [
              {
                function: "f".repeat(120),
                filename: "<external>",
                abs_path: "<external>",
                lineno: 3,
                in_app: true,
              },
            ],
          },
        },
      ],
    },
  });
});

test("a message without text goes, and an event that cannot be cleaned is not sent", () => {
  // Params alone give no text, so the message is deleted; contexts and tags are written even when
  // empty.
  expect(scrubCrashEvent({ message: { params: [prose] } } as unknown as ErrorEvent)).toEqual({
    contexts: {},
    tags: {},
  });
  // Taking fields out of null throws, and the catch around the whole cleaning turns that into
  // null.
  expect(scrubCrashEvent({ exception: { values: [null] } } as unknown as ErrorEvent)).toBeNull();
});
