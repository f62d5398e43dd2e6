/*
 * Drives window recovery through a fake window: events go in by `emit`, each question is kept open
 * in a list, and a test answers it by pressing a button index. What follows an answer runs in
 * later microtasks, so tests wait a moment before looking at the mocks. Each test builds its own
 * scene, so no question or flag carries over.
 */
import { expect, test, vi } from "vitest";

import type { MessageBoxOptions } from "../../runtime/index.ts";
import { attachWindowRecovery } from "./window-recovery.ts";
import { fakeWindow } from "./window-testing.ts";

/**
 * `setImmediate` fires after the pending microtasks, so the code behind an answer, with the
 * `finally` that allows a new question, has run by then.
 */
const aMoment = () => new Promise((resolve) => setImmediate(resolve));

function scene() {
  const { window, emit, state } = fakeWindow();
  const questions: { question: MessageBoxOptions; press: (button: number) => void }[] = [];
  const quit = vi.fn<() => void>();
  const ask = (question: MessageBoxOptions) =>
    new Promise<number>((press) => void questions.push({ question, press }));
  // Both ways of asking share one list, so `questions` holds crash and stuck questions in the
  // order they were asked.
  attachWindowRecovery(window, { ask, askBeside: ask, quit });
  return { window, emit, state, questions, quit };
}

test("failures in a row ask once; a later one asks again", async () => {
  const { window, emit, questions, quit } = scene();
  emit("page-gone", { reason: "crashed" });
  emit("load-failed", { code: -6, description: "ERR_FILE_NOT_FOUND", mainFrame: true });
  expect(questions.map(({ question }) => question.message)).toEqual(["Tavro's window stopped working."]);
  expect(questions[0]?.question.detail).toMatch(/\n\n\(crashed\)$/);

  questions[0]?.press(0);
  await aMoment();
  expect(window.reload).toHaveBeenCalledOnce();

  // The answer to the first question has cleared `asking`, so this failure is not swallowed as the
  // second one was.
  emit("load-failed", { code: -6, description: "ERR_FILE_NOT_FOUND", mainFrame: true });
  expect(questions[1]?.question.detail).toMatch(/\n\n\(ERR_FILE_NOT_FOUND -6\)$/);
  questions[1]?.press(1);
  await aMoment();
  expect(quit).toHaveBeenCalledOnce();
});

test("ordinary ends and replaced loads ask nothing", () => {
  const { emit, questions } = scene();
  emit("page-gone", { reason: "clean-exit" });
  emit("load-failed", { code: -3, description: "ERR_ABORTED", mainFrame: true });
  emit("load-failed", { code: -6, description: "ERR_FILE_NOT_FOUND", mainFrame: false });
  expect(questions).toEqual([]);
});

test("an answer for a window that has gone does nothing", async () => {
  const { window, emit, state, questions, quit } = scene();
  emit("page-gone", { reason: "killed" });
  // The window goes while the question is open, so only the check made after the answer can stop
  // the quit.
  state.destroyed = true;
  questions[0]?.press(1);
  await aMoment();
  expect(window.reload).not.toHaveBeenCalled();
  expect(quit).not.toHaveBeenCalled();
});

test("a window that stands still can be closed, but not once it answers again", async () => {
  const { window, emit, questions } = scene();
  const revived = new AbortController();
  emit("page-stuck", { untilItAnswers: revived.signal });
  emit("page-stuck", { untilItAnswers: revived.signal });
  expect(questions).toHaveLength(1);
  expect(questions[0]?.question.stop).toBe(revived.signal);
  // Pressed in the very moment in which the page came back.
  revived.abort();
  questions[0]?.press(1);
  await aMoment();
  expect(window.destroy).not.toHaveBeenCalled();

  emit("page-stuck", { untilItAnswers: new AbortController().signal });
  // A crash meanwhile is asked about as ever.
  emit("page-gone", { reason: "crashed" });
  // Stuck and crash questions are guarded by separate flags, so an open one of either kind does
  // not block the other: one earlier, two now.
  expect(questions).toHaveLength(3);
  questions[1]?.press(1);
  await aMoment();
  expect(window.destroy).toHaveBeenCalledOnce();
});
