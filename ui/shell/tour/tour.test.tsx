// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { createMemoryRouter, RouterProvider } from "react-router";
import { afterEach, beforeEach, expect, test } from "vitest";

import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { Tour } from "./tour.tsx";

/**
 * Each test gets its own bridge from the hook below, and the first one reads it again at its end
 * to see what the tour reported.
 */
let core: FakeBridge;
beforeEach(() => void (core = installFakeBridge()));
afterEach(() => {
  cleanup();
  // The store lives outside the rendered tree, so unmounting does not close the tour. Left open,
  // it would still be running when the next test starts.
  useUiStore.getState().endTour();
  core.uninstall();
});

const title = () => screen.queryByRole("heading")?.textContent;

test("whoever goes to write meanwhile is not called back, and the tour ends by itself", async () => {
  const router = createMemoryRouter([{ path: "*", element: <Tour /> }], { initialEntries: ["/settings"] });
  useUiStore.getState().startTour();
  render(<RouterProvider router={router} />);
  const goTo = (path: string) => act(() => router.navigate(path));
  // The first step shows its own screen.
  await expect.poll(() => router.state.location.pathname).toBe(LIBRARY_ROUTE);
  expect(title()).toBe("This is your world");

  // Leaving the first step's screen goes to the next step without a route. The second step has
  // one, so the tour lands on the third.
  await goTo("/entries/low-bridge");
  expect(title()).toBe("Find it again");
  expect(router.state.location.pathname).toBe("/entries/low-bridge");
  // Each move passes one more step without a route: four of these paths use up the fourth to the
  // seventh step, and the fifth finds none left, which ends the tour.
  for (const path of ["/calendar", "/trash", "/schemas", "/assets", "/timeline"]) await goTo(path);
  expect(title()).toBeUndefined();
  expect(useUiStore.getState().tourSection).toBeNull();
  expect(core.requestsOf("setTutorialCompleted")).toEqual([[true]]);
});

test("Escape ends it", async () => {
  const router = createMemoryRouter([{ path: "*", element: <Tour /> }], { initialEntries: [LIBRARY_ROUTE] });
  useUiStore.getState().startTour();
  render(<RouterProvider router={router} />);
  fireEvent.keyDown(await screen.findByTestId("tour-next"), { key: "Escape" });
  expect(title()).toBeUndefined();
});
