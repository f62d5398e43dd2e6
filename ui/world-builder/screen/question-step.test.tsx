// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { flushKeptDrafts, setDraftDatabase } from "../../store/kept-drafts.ts";
import type { AnswerValue } from "../session/session.ts";
import { worldBuilderSnapshot } from "../snapshot.ts";
import { QuestionStep } from "./question-step.tsx";

/**
 * A world without entries or schemas is enough, because a long-text question looks nothing up.
 */
const NO_WORLD = worldBuilderSnapshot({
  rows: [],
  schemas: [],
  relationshipTypes: [],
  edges: [],
  threshold: "all",
});

afterEach(cleanup);

test("a half-written answer is there again after a crash, until it has been given or erased", async () => {
  // The drafts live in memory, outside the component, so they outlast each unmount in this test.
  setDraftDatabase(createMemoryDraftDatabase());
  const given: AnswerValue[] = [];
  // Plays the crash: waiting drafts are flushed, the step is unmounted and a new one is mounted
  // under the same `place`, which is how it finds the draft again.
  const startAgain = async (earlier?: AnswerValue) => {
    await flushKeptDrafts();
    cleanup();
    render(
      <QuestionStep
        place="evening first-sight"
        question={{ text: "What does one see first?", answer: { type: "long-text" } }}
        progress=""
        earlier={earlier}
        snapshot={NO_WORLD}
        isBusy={false}
        onAnswer={async (answer) => given.push(answer) > 0}
        onPass={() => undefined}
      />,
    );
    return screen.findByLabelText<HTMLTextAreaElement>("Your answer");
  };
  fireEvent.change(await startAgain(), { target: { value: "Coiling a ro" } });
  const box = await startAgain();
  // Polled, because the draft is read back after the box is already on screen.
  await expect.poll(() => box.value).toBe("Coiling a ro");
  fireEvent.click(screen.getByRole("button", { name: "Next" }));
  // `push` returns the new length, 1, so `onAnswer` reports the answer as kept and the step lets
  // its draft go.
  await expect.poll(() => box.value).toBe("");
  expect(given).toEqual([{ text: "Coiling a ro" }]);
  expect((await startAgain()).value).toBe("");

  fireEvent.change(await startAgain(given[0]), { target: { value: " " } });
  const sameBox = await startAgain(given[0]);
  // Gives a stored draft time to arrive. Without the wait, the next line could pass merely because
  // the blank had not been restored yet.
  await act(() => new Promise((resolve) => setTimeout(resolve)));
  expect(sameBox.value).toBe("Coiling a ro");
});
