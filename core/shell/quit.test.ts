/*
 * Drives the quit sequence together with the real close guard, on a fake application whose `quit`
 * emits `before-quit` and then, unless that was prevented, `will-quit`. The sequence calls the
 * same `quit` again when a dialog or held work is over, so one request may take several rounds. A
 * quit that gets through adds an entry to `ended`, with the relaunch wish as it stood at that
 * moment.
 */
import { expect, onTestFinished, test, vi } from "vitest";

import { cancellable, EventHub } from "../../runtime/events.ts";
import type { ApplicationEvents } from "../../runtime/index.ts";
import { createCloseGuard } from "./close-guard.ts";
import { installQuitSequence } from "./quit.ts";
import { fakeWindow } from "./window-testing.ts";

/**
 * `setImmediate` fires after the pending promise callbacks, so by then the dialog's answer has
 * taken effect.
 */
const aMoment = () => new Promise((resolve) => setImmediate(resolve));

/** An application that quits in the runtime's order, as far as it is let. */
function scene({ installed = true, buttons = [] as number[] } = {}) {
  const events = new EventHub<ApplicationEvents>();
  const ended: { relaunches: boolean }[] = [];
  let relaunches = false;
  const quit = () => {
    const asked = cancellable();
    events.emit("before-quit", asked);
    if (asked.defaultPrevented) return;
    events.emit("will-quit", cancellable());
    ended.push({ relaunches });
  };
  const closeGuard = createCloseGuard({
    dialogs: { showMessage: async () => buttons.shift() ?? -1 },
    disabled: false,
  });
  const { window } = fakeWindow();
  closeGuard.watch(window);
  const sequence = installQuitSequence({
    application: {
      installed,
      on: events.on.bind(events),
      quit,
      setRelaunchOnExit: (wanted) => void (relaunches = wanted),
    },
    windows: { all: () => [window] },
    closeGuard,
  });
  return { ...sequence, events, ended, quit, closeGuard };
}

test("a restart that the person called off does not happen at a later quit", async () => {
  const { relaunchApp, quit, closeGuard, ended } = scene({ buttons: [1, 0] });
  closeGuard.setHasUnsavedChanges(true, false);
  // True means only that the quit was asked for: it is answered before the dialog is, and button 1
  // then calls the quit off.
  expect(relaunchApp()).toBe(true);
  await aMoment();
  expect(ended).toEqual([]);

  quit();
  await aMoment();
  expect(ended).toEqual([{ relaunches: false }]);
});

test("a restart goes ahead when nothing is unsaved, and never in a run from source", () => {
  const installed = scene();
  expect(installed.relaunchApp()).toBe(true);
  expect(installed.ended).toEqual([{ relaunches: true }]);

  const fromSource = scene({ installed: false });
  expect(fromSource.relaunchApp()).toBe(false);
  expect(fromSource.ended).toEqual([]);
});

test.each([
  ["three seconds", undefined, 3000],
  ["as long as the work may need", 8000, 8000],
])("a quit is held for work that never ends, but only once and for %s", async (_what, longest, held) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { holdFor, quit, ended } = scene();
  // The limit starts when the quit asks for the work, not here. The rejected work below counts as
  // finished and does not cut this wait short.
  holdFor(() => new Promise(() => undefined), longest);
  holdFor(() => Promise.reject(new Error("failed")));
  quit();
  await vi.advanceTimersByTimeAsync(held - 1);
  // One millisecond before the limit, a second quit is held back too and starts no new wait.
  quit();
  expect(ended).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(ended).toHaveLength(1);
});
