// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { BootInfo } from "../../common/bridge/application.ts";
import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { armBootWatchdog } from "./boot-watchdog.ts";
import { describeOs } from "./describe-os.ts";

beforeEach(() => {
  // The date is set as well as the timers, because the quoted line carries the time: 20:05:09 plus
  // the 20 seconds of the wait gives 20:05:29. Date.UTC counts months from zero, so 4 is May.
  vi.useFakeTimers({ now: Date.UTC(2026, 4, 3, 20, 5, 9) });
  document.body.innerHTML = '<div id="root"><div id="halvek-splash"></div></div>';
});

afterEach(() => {
  vi.useRealTimers();
  // A bridge left on the global would reach the next test, and one of them needs there to be none.
  globalThis.devadidov = undefined;
  document.body.innerHTML = "";
});

/**
 * Puts a bridge on the global with just the two members that the watchdog uses. The given facts
 * win over the defaults, and the relaunch mock is returned so that a test can ask whether it was
 * called.
 */
function insideTavro(facts: Partial<BootInfo>) {
  const relaunchApp = vi.fn<() => Promise<boolean>>();
  const info = { disableWatchdog: false, buildVersion: "1.2.3", canRelaunch: false, ...facts };
  globalThis.devadidov = { bootInfo: () => info, relaunchApp } as Partial<Devadidov> as Devadidov;
  return relaunchApp;
}

const buttons = () => [...document.querySelectorAll("button")].map(({ textContent }) => textContent);

test("an application that appears in time never meets the watchdog", () => {
  armBootWatchdog();
  // One millisecond short of the limit the splash must still stand. The last millisecond then
  // fires the timer, which finds no splash and leaves the root alone.
  vi.advanceTimersByTime(19_999);
  expect(document.getElementById("halvek-splash")).not.toBeNull();
  document.getElementById("root")?.replaceChildren("the application");
  vi.advanceTimersByTime(1);
  expect(document.body.textContent).toBe("the application");
});

test("a splash that stays gives way to a way out, with a line to quote", () => {
  // The version holds markup on purpose: parsed as HTML, its tags would be gone from the text that
  // is compared below.
  const relaunchApp = insideTavro({ canRelaunch: true, buildVersion: "<b>9</b>" });
  armBootWatchdog();
  vi.advanceTimersByTime(20_000);
  expect(document.querySelector("[role=alert] p:last-child")?.textContent).toMatch(
    /^Tavro <b>9<\/b> • .+ • 2026-05-03 20:05:29 UTC$/,
  );
  expect(buttons()).toEqual(["Reload Tavro", "Restart Tavro"]);
  document.querySelectorAll("button")[1]?.click();
  expect(relaunchApp).toHaveBeenCalledOnce();
});

test("without the application's bridge it can still reload", () => {
  armBootWatchdog();
  vi.advanceTimersByTime(20_000);
  expect(buttons()).toEqual(["Reload Tavro"]);
  expect(document.body.textContent).toContain("Tavro unknown •");
});

test("developers can switch it off", () => {
  insideTavro({ disableWatchdog: true });
  armBootWatchdog();
  // Switched off means that no timer is set, not that one fires and does nothing.
  expect(vi.getTimerCount()).toBe(0);
});

// Several rows pin the order of the checks: the iPhone's text also holds "Mac OS X", and the
// Android one also holds "Linux". NT 5.1 has no row in the table of names and falls back to plain
// "Windows".
test.each([
  ["Mozilla/5.0 (Windows NT 10.0; Win64; x64)", "Windows 10 or 11"],
  ["Mozilla/5.0 (Windows NT 5.1)", "Windows"],
  ["Mozilla/5.0 (iPhone; CPU iPhone OS 17_4 like Mac OS X)", "iOS 17.4"],
  ["Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)", "macOS"],
  ["Mozilla/5.0 (Linux; Android 14; Pixel 8)", "Android 14"],
  ["Mozilla/5.0 (X11; CrOS x86_64 14541.0.0)", "ChromeOS"],
  ["Mozilla/5.0 (X11; Linux x86_64)", "Linux"],
  ["", "Unknown system"],
])("the system of %s is %s", (userAgent, label) => {
  expect(describeOs(userAgent)).toBe(label);
});
