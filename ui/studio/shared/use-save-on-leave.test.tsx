// @vitest-environment happy-dom
import { render } from "@testing-library/react";
import { expect, test, vi } from "vitest";

import { confirmLeaveWorld } from "../../services/close-guard.ts";
import { useDialogsStore } from "../../services/dialogs.tsx";
import { useSaveOnLeave } from "./use-save-on-leave.ts";

// Saving fails each time and the person agrees to discard, yet `discard` may run only once the
// callback lets them go.
test("what could not be saved is still there when something else keeps the person", async () => {
  const discard = vi.fn<() => void>();
  function Form() {
    useSaveOnLeave(true, async () => false, discard);
    return null;
  }
  render(<Form />);
  for (const mayGo of [false, true]) {
    // Not awaited yet, since it waits for the dialog that is answered below.
    const leaving = confirmLeaveWorld(async () => mayGo);
    const question = await vi.waitUntil(() => useDialogsStore.getState().active);
    if (question.kind === "confirm") question.resolve(true);
    // The count runs across both rounds: 0 after the refusal, 1 after the consent.
    expect([await leaving, discard.mock.calls.length]).toEqual([mayGo, mayGo ? 1 : 0]);
  }
});
