/*
 * Tests the gate that decides whether development switches count. Each test imports the module
 * afresh and sets every switch to 1, so a switch that reads as unset was held back by the gate.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type * as Switches from "./development-switches.ts";

// The decision is kept for the life of the process, so every test is a process of its own.
let switches: typeof Switches;
beforeEach(async () => {
  // Without this the import would return the cached module, with the decision of the test before.
  vi.resetModules();
  switches = await import("./development-switches.ts");
  for (const name of switches.TEST_SWITCHES) vi.stubEnv(name, "1");
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test("an installed copy honours no switch", () => {
  switches.enterDesktopShell(() => true);
  expect(switches.TEST_SWITCHES.filter((name) => switches.testSwitch(name) !== undefined)).toEqual([]);
  expect(Object.values(switches.readDevFlags()).filter(Boolean)).toEqual([]);
});

test("a copy that cannot tell whether it is installed honours no switch", () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  switches.enterDesktopShell(() => {
    throw new Error("no answer");
  });
  // The failed question leaves `installed` at null, and inside the shell only a plain false opens
  // the gate.
  expect(switches.isTestBuild()).toBe(false);
});

test("a run from source honours them, when their value is exactly 1", () => {
  switches.enterDesktopShell(() => false);
  expect(switches.readDevFlags()).toMatchObject({ crashHarness: true, namingBackgroundIntervalMs: 1 });
  for (const value of ["true", "yes", " 1"]) {
    // Only the decision is kept; values are read from the environment at each call.
    vi.stubEnv("HALVEK_DISABLE_MOTION", value);
    expect(switches.testSwitchOn("HALVEK_DISABLE_MOTION")).toBe(false);
  }
});

test("a switch that was read too early stops the start instead of opening the gate", () => {
  // This read settles the decision, so the later declaration must throw.
  switches.testSwitch("HALVEK_DISABLE_MOTION");
  expect(() => switches.enterDesktopShell(() => true)).toThrow("before the shell had declared itself");
});

// `parseInt` takes the leading digits, so "2.9" gives 2. Zero, negatives and NaN fail the test for
// more than 0 and become null.
test.each([
  ["1500ms", 1500],
  ["2.9", 2],
  ["0", null],
  ["-5", null],
  ["soon", null],
])("a naming interval of %j is read as %j", (value, interval) => {
  vi.stubEnv("DEVADIDOV_NAMING_BACKGROUND_INTERVAL_MS", value);
  expect(switches.readDevFlags().namingBackgroundIntervalMs).toBe(interval);
});
