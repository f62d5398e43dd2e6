// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";

import { SetupStepper } from "./setup-stepper.tsx";
import type { SetupStep } from "./setup-store.ts";

// Unmounts what a test rendered, so that queries in a later one cannot find it.
afterEach(cleanup);

/**
 * Holds the stage in real state, so a click comes back to the stepper as a new prop.
 */
function Steps() {
  const [stage, setStage] = useState<SetupStep>("rules");
  return <SetupStepper stepper={{ stage, furthest: 2 }} blockedAt={Infinity} onJump={setStage} />;
}

test("the step that one goes back to stays enabled, and so keeps the focus", () => {
  render(<Steps />);
  const seats = screen.getByRole("button", { name: /Seats/ });
  fireEvent.click(seats);
  // Asks the element that was clicked, not a newly queried one: a button replaced on the way would
  // have lost the focus.
  expect(seats.getAttribute("aria-current")).toBe("step");
  expect(seats).toHaveProperty("disabled", false);
  expect(screen.getByRole("button", { name: /Notes/ })).toHaveProperty("disabled", true);
});
