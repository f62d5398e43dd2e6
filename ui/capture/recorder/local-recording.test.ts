// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { createElement } from "react";
import { expect, test } from "vitest";

import type { CaptureState } from "../../../common/capture/capture-states.ts";
import { RESTING_CAPTURE_STATUS } from "../../../common/capture/capture-wire.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { mayLeaveWorld } from "../../services/long-runs.ts";
import { hearCaptureStatus } from "../capture-stores.ts";
import "./local-recording.ts";

/**
 * Only the product and the state differ from the resting status. The product must be "campaign",
 * for a capture of another product does not count as a recording here.
 */
const hear = (state: CaptureState) =>
  hearCaptureStatus({ ...RESTING_CAPTURE_STATUS, product: "campaign", state });

// The real status store, long-run guard and dialog host work together here, and only the statuses
// are fed by hand.
test("whoever opens another world is asked first while a recording runs", async () => {
  render(createElement(DialogHost));
  for (const state of ["preparing", "awaiting-consent", "active"] as const) hear(state);
  // It is not awaited yet: the answer comes only after the dialog has been clicked.
  const answer = mayLeaveWorld();
  await screen.findByText(/^The recording is not finished/);
  fireEvent.click(screen.getByText("Stay until it is done"));
  expect(await answer).toBe(false);

  // Once listening is over, nothing holds the world back. The run ends through a promise, a little
  // after the status changes, hence the poll.
  for (const state of ["stopping", "processing"] as const) hear(state);
  await expect.poll(() => mayLeaveWorld()).toBe(true);
});
