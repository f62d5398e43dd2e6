/*
 * Runs the real close guard against a scripted message box and a fake window, and checks which
 * questions are asked, what the page is sent and whether the close goes ahead. The helper scene
 * wires these together, and its ask starts a close whose promise settles only after the questions,
 * the page's answer or a timeout. Several tests therefore start the close first, move the fake
 * clock, and only then await the result.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { AppWindow, Dialogs } from "../../runtime/index.ts";
import { createCloseGuard, QUIET_WAIT_MS, SAVE_ANSWER_WAIT_MS } from "./close-guard.ts";
import { fakeWindow } from "./window-testing.ts";

// The guard waits up to 30 seconds for a page to save; on a fake clock that passes at once and
// ends exactly where a test puts it.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A guard whose questions get the given answers, and a window whose page was told what to finish. */
function scene({ buttons = [] as number[], disabled = false } = {}) {
  // Answers are used up in order. Once they run out the box returns -1, which no button has, so an
  // unplanned question keeps the window open.
  const showMessage = vi.fn<Dialogs["showMessage"]>(async () => buttons.shift() ?? -1);
  const guard = createCloseGuard({ dialogs: { showMessage }, disabled });
  const { window, sent, emit } = fakeWindow();
  guard.watch(window);
  const close = vi.fn<() => void>();
  return {
    guard,
    showMessage,
    window,
    sent,
    emit,
    close,
    ask: () => guard.resolveUnsavedThenClose(window, close),
  };
}

const requests = (sent: readonly unknown[][]) => sent.map(([, payload]) => payload);

test.each([
  { answer: "saved", pageAnswers: true, closes: true },
  { answer: "the save failed", pageAnswers: false, closes: false },
])("Save hands the choice to the page, and closes only when it saved: $answer", async (row) => {
  const { guard, ask, sent, close } = scene({ buttons: [0] });
  guard.setHasUnsavedChanges(true, true);
  expect(guard.letsPass).toBe(false);
  const asked = ask();
  // Moving by nothing lets the pending promise steps run, so the box is answered and the request
  // goes out, while the 30-second save timer stays unfired.
  await vi.advanceTimersByTimeAsync(0);
  expect(requests(sent)).toEqual([{ id: 1, choice: "save" }]);

  guard.answerCloseRequest(1, row.pageAnswers);
  expect(await asked).toBe(row.closes);
  expect(close).toHaveBeenCalledTimes(row.closes ? 1 : 0);
  // The changes still count as unsaved here, so true can only come from the decision that the
  // guard remembers once the close went ahead.
  expect(guard.letsPass).toBe(row.closes);
});

test.each([
  { choice: "Save", button: 0, closes: false },
  { choice: "Discard", button: 1, closes: true },
])("a page that never answers keeps the window for Save only: $choice", async ({ button, closes }) => {
  const { guard, ask, close } = scene({ buttons: [button] });
  guard.setHasUnsavedChanges(true, true);
  const asked = ask();
  // The discard wait of 1,500 ms ends within these 30,000 ms too, and counts as a yes; a save that
  // times out counts as a no.
  await vi.advanceTimersByTimeAsync(SAVE_ANSWER_WAIT_MS);
  expect(await asked).toBe(closes);
  // The timeout has already removed request 1, so a late yes finds nothing to settle and cannot
  // close the window afterwards.
  guard.answerCloseRequest(1, true);
  expect(close).toHaveBeenCalledTimes(closes ? 1 : 0);
});

test("a screen that cannot save is only asked to discard, and closes at once", async () => {
  // This question has two buttons: 1 keeps editing and 0 discards.
  const { guard, ask, sent, close, showMessage } = scene({ buttons: [1, 0] });
  // Only the boolean counts.
  guard.setHasUnsavedChanges(true, "true");
  expect(await ask()).toBe(false);
  expect(await ask()).toBe(true);
  expect(
    showMessage.mock.calls.map(([question]: unknown[]) => (question as { title: string }).title),
  ).toEqual(["Discard unsaved changes?", "Discard unsaved changes?"]);
  expect(sent).toEqual([]);
  expect(close).toHaveBeenCalledTimes(1);
});

test("work that would be cut short is asked about first, and only while it runs", async () => {
  // The first close uses 1, keep working. The second uses 0 and then 2: stop the import, but keep
  // editing. The third has no unsaved changes left, so 0 alone closes.
  const { guard, ask, close, showMessage } = scene({ buttons: [1, 0, 2, 0] });
  guard.setLongRuns(["The import is not finished: 3 of 9 done."]);
  expect(guard.letsPass).toBe(false);
  expect(await ask()).toBe(false);
  guard.setHasUnsavedChanges(true, true);
  expect(await ask()).toBe(false);
  guard.setHasUnsavedChanges(false, false);
  expect(close).not.toHaveBeenCalled();
  expect(await ask()).toBe(true);
  expect(showMessage.mock.calls.map(([{ title }]) => title)).toEqual([
    "Close before it is done?",
    "Close before it is done?",
    "Save your changes?",
    "Close before it is done?",
  ]);
});

test("a window closes without a question once its work is done", () => {
  const { guard } = scene();
  guard.setLongRuns(["The import is not finished."]);
  guard.setLongRuns([]);
  expect(guard.letsPass).toBe(true);
});

test.each([
  { until: "it has arrived", arrives: true, buttons: [], closes: true },
  { until: "the person waits no longer", arrives: false, buttons: [0], closes: true },
  { until: "the person stays", arrives: false, buttons: [1], closes: false },
])("a close waits for what is on its way, until $until", async ({ arrives, buttons, closes }) => {
  const { guard, ask, showMessage } = scene({ buttons });
  // A box that never answers leaves the arrival as the only way to end the wait.
  if (arrives) showMessage.mockReturnValue(new Promise(() => {}));
  guard.setAwaited("Your players are yet to see it.");
  expect(guard.letsPass).toBe(false);
  const asked = ask();
  await vi.advanceTimersByTimeAsync(QUIET_WAIT_MS);
  expect(showMessage.mock.lastCall?.[0].message).toBe("Your players are yet to see it.");
  if (arrives) guard.setAwaited(null);
  expect(await asked).toBe(closes);
});

test("a second press of the close button asks nothing while the first is being settled", async () => {
  const { guard, ask, showMessage } = scene({ buttons: [0, 2] });
  guard.setHasUnsavedChanges(true, true);
  const first = ask();
  expect(await ask()).toBe(false);
  // The save runs out unanswered and counts as refused, which ends the first close; the next press
  // then asks again and takes 2, keep editing.
  await vi.advanceTimersByTimeAsync(SAVE_ANSWER_WAIT_MS);
  expect(await first).toBe(false);
  expect(await ask()).toBe(false);
  expect(showMessage).toHaveBeenCalledTimes(2);
});

test.each(["load-begun", "page-gone", "closed"] as const)(
  "unsaved changes are forgotten with their page: %s",
  (event) => {
    const { guard, emit } = scene();
    guard.setHasUnsavedChanges(true, true);
    guard.setLongRuns(["The import is not finished."]);
    emit(event);
    expect(guard.letsPass).toBe(true);
  },
);

test.each([
  {
    name: "no update",
    ready: false,
    unsaved: [true, true],
    choice: undefined,
    outcome: { outcome: "not-ready" },
  },
  { name: "all saved", ready: true, unsaved: [false], choice: undefined, outcome: { outcome: "restarting" } },
  {
    name: "no choice",
    ready: true,
    unsaved: [true, true],
    choice: undefined,
    outcome: { outcome: "unsaved", canSave: true },
  },
  {
    name: "cannot save",
    ready: true,
    unsaved: [true, false],
    choice: "save",
    outcome: { outcome: "unsaved", canSave: false },
  },
  {
    name: "nothing to tidy",
    ready: true,
    unsaved: [true, false],
    choice: "discard",
    outcome: { outcome: "restarting" },
  },
  {
    name: "refused",
    ready: true,
    unsaved: [false],
    choice: undefined,
    refuses: true,
    outcome: { outcome: "not-ready" },
  },
])("a restart into an update: $name", async ({ ready, unsaved, choice, refuses = false, outcome }) => {
  const { guard, window } = scene();
  guard.setHasUnsavedChanges(unsaved[0], unsaved[1]);
  // A refused restart answers false after the guard has already let closes pass, so the guard has
  // to take that back.
  const update = { isReady: () => ready, restart: () => !refuses };
  expect(await guard.restartIntoUpdate(choice, window as AppWindow, update)).toEqual(outcome);
  // Only a restart that is under way lets a window with unsaved changes close.
  guard.setHasUnsavedChanges(true, true);
  expect(guard.letsPass).toBe(outcome.outcome === "restarting");
});
