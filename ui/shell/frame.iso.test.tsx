// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { createMemoryRouter, RouterProvider } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { installFakeBridge, type FakeBridge } from "../store/testing/fake-bridge.ts";
import { useDoverodizStore } from "../store/world-store.ts";
import { useWindowCloseGuard, type ScreenHandlers } from "./close-guard.ts";
import { DialogHost } from "./dialogs.tsx";
import { Frame } from "./frame.tsx";

/**
 * Saving succeeds unless a test queues another answer for one call.
 */
const save = vi.fn<ScreenHandlers["save"]>(async () => true);
const discard = vi.fn<() => void>();

/**
 * Stands for a screen with unsaved work. Its link is a plain anchor and not the router's own, so
 * the memory router does not follow it by itself.
 */
function Letter() {
  useWindowCloseGuard(true, { canSave: true, save, discard });
  return <a href="#/harbour">To the harbour</a>;
}

let core: FakeBridge;
// The bridge has to be there before the world is loaded. Each test then begins after the first
// press of the link, with the question already asked.
beforeEach(async () => {
  // Both mocks are shared by the tests, and toHaveBeenCalledOnce would count the calls of an
  // earlier one.
  vi.clearAllMocks();
  core = installFakeBridge();
  await useDoverodizStore.getState().loadInto("/worlds/tavro");
  const children = [
    { path: "/letter", Component: Letter },
    { path: "/harbour", element: "The harbour" },
  ];
  const router = createMemoryRouter([{ Component: Frame, children }], { initialEntries: ["/letter"] });
  render(
    <>
      <RouterProvider router={router} />
      <DialogHost />
    </>,
  );
  fireEvent.click(await screen.findByText("To the harbour"));
});
// The screen goes before the bridge, so that nothing still mounted is left without it.
afterEach(() => {
  cleanup();
  core.uninstall();
});

/** Presses a button of the question, and lets the frame act on the answer. */
async function answer(name: string) {
  fireEvent.click(await screen.findByRole("button", { name }));
  // A timer runs after the promises that are already settled, so the answer has taken effect
  // before a test checks that the harbour did not appear. Without the wait, such a check could
  // pass too early.
  await act(() => new Promise((resolve) => setTimeout(resolve)));
}

test("a link away from unsaved work asks first, and leaves nothing when the person stays", async () => {
  await answer("Keep editing");
  expect(screen.queryByText("The harbour")).toBeNull();
  expect(save).not.toHaveBeenCalled();
  expect(discard).not.toHaveBeenCalled();

  // The question comes back with the next try.
  fireEvent.click(screen.getByText("To the harbour"));
  await answer("Discard");
  await screen.findByText("The harbour");
  expect(discard).toHaveBeenCalledOnce();
});

test("stays when the work could not be saved, and leaves when it was", async () => {
  // Holds for one call only: the first Save fails and keeps the letter open, the second gets the
  // default true and leaves.
  save.mockResolvedValueOnce(false);
  await answer("Save");
  expect(save).toHaveBeenCalledOnce();
  expect(screen.queryByText("The harbour")).toBeNull();

  fireEvent.click(screen.getByText("To the harbour"));
  await answer("Save");
  await screen.findByText("The harbour");
});
