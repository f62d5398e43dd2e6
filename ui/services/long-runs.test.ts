// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { createElement } from "react";
import { expect, test, vi } from "vitest";

import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { DialogHost } from "./dialogs.tsx";
import { asLongRun, mayLeaveWorld, tellWhatWasCutShort } from "./long-runs.ts";
import { useNotificationStore } from "./notifications.ts";

const IMPORT = { name: "The import", remedy: "Import it again." };

test("work that the page did not live to finish is told by the next one, and finished work is not", async () => {
  const setLongRuns = vi.fn<Devadidov["setLongRuns"]>(async () => undefined);
  globalThis.devadidov = {
    setLongRuns,
    setHasUnsavedChanges: async () => false,
  } as Partial<Devadidov> as Devadidov;
  // The error reaches the caller unchanged, and the failed run still leaves the recorded list
  // empty.
  await expect(asLongRun(IMPORT, () => Promise.reject(new Error("disk full")))).rejects.toThrow("disk full");
  expect(setLongRuns.mock.lastCall).toEqual([[]]);

  await asLongRun(IMPORT, async (reach) => {
    reach(2200, 3000);
    // The record is already a full sentence, with the counts grouped by thousands and the remedy
    // at its end.
    expect(setLongRuns.mock.lastCall).toEqual([
      ["The import is not finished: 2,200 of 3,000 done. Import it again."],
    ]);
    // Lets the write of 2,200 succeed before the mock starts to reject.
    await setLongRuns.mock.results.at(-1)?.value;
    vi.spyOn(console, "warn").mockReturnValue();
    // From here no write gets through, so the later 3,000 is not recorded and the notice below
    // still says 2,200.
    setLongRuns.mockRejectedValue(new Error("The application has ended."));
    reach(3000, 3000);
  });
  tellWhatWasCutShort();
  // The second call must add nothing: the match below also fixes the number of events at one.
  tellWhatWasCutShort();
  expect(useNotificationStore.getState().events).toMatchObject([
    { kind: "problem", message: "The import was cut short: 2,200 of 3,000 done. Import it again." },
  ]);
});

test("whoever leaves the world that work goes into is asked first", async () => {
  // No host is mounted yet, so a question asked here would never be answered and the test would
  // hang.
  expect(await mayLeaveWorld()).toBe(true);
  render(createElement(DialogHost));
  await asLongRun(IMPORT, async () => {
    // Not awaited yet, since the answer comes only with the click below, while the run is still
    // going.
    const answer = mayLeaveWorld();
    await screen.findByText(/The import is not finished/);
    fireEvent.click(screen.getByText("Stay until it is done"));
    expect(await answer).toBe(false);
  });
});
