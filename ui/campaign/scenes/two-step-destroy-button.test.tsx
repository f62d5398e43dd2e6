// @vitest-environment happy-dom
import { createEvent, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { expect, test, vi } from "vitest";

import { TwoStepDestroyButton } from "./two-step-destroy-button.tsx";

// Three presses must not destroy: the one that arms, the second half of a double click, and one
// made before the arming.
test("a double click asks, as do two slow presses on a slow machine, and only a press of its own destroys", () => {
  const onDestroy = vi.fn<() => void>();
  function Row() {
    // Holds the armed key as a list would, so the first press draws the button again with its
    // second label.
    const [armed, setArmed] = useState<string | null>(null);
    const words = { label: "Remove", armedLabel: "Remove for good", cancelLabel: "Keep" };
    return <TwoStepDestroyButton armedKey="a" {...{ armed, setArmed, onDestroy, ...words }} />;
  }
  render(<Row />);
  const button = screen.getByRole("button");
  // Made before the first click but sent after it. Its detail of 1 passes the double-click check,
  // so its age alone has to turn it away.
  const heldUp = createEvent.click(button, { detail: 1 });
  Object.defineProperty(heldUp, "timeStamp", { value: performance.now() });
  fireEvent.click(button, { detail: 1 });
  fireEvent.click(button, { detail: 2 });
  fireEvent(button, heldUp);
  expect(onDestroy).not.toHaveBeenCalled();
  fireEvent.click(screen.getByText("Remove for good"), { detail: 1 });
  expect(onDestroy).toHaveBeenCalledOnce();
});
