// @vitest-environment happy-dom
import { act, cleanup, render, screen } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { expect, onTestFinished, test } from "vitest";

import type { PersonalDefaultRecord } from "../../../common/schemas.ts";
import { useBinStore } from "../../store/bin-store.ts";
import { fakeSchema, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { PersonalDefaultsScreen } from "./personal-defaults-screen.tsx";

// The screen reads once when it mounts and again when the Bin's items change; the second read is
// the one under test.
test("a personal default that comes back from the Bin is in the list again", async () => {
  const core = installFakeBridge();
  // The screen is unmounted before the fake bridge goes, also when an expectation fails.
  onTestFinished(() => {
    cleanup();
    core.uninstall();
  });
  // The answer below looks at this variable at each call, so assigning it later changes what the
  // next read finds.
  let ids: string[] = [];
  core.answer("personalDefaultsList", () => async () => ids);
  core.answer(
    "personalDefaultsGet",
    () => async (id) => ({ schema: fakeSchema(id) }) as PersonalDefaultRecord,
  );
  render(
    <MemoryRouter>
      <PersonalDefaultsScreen />
    </MemoryRouter>,
  );
  await screen.findByText("No personal defaults yet");
  ids = ["place"];
  await act(() => useBinStore.getState().refresh());
  expect(await screen.findByText("Place")).toBeTruthy();
});
