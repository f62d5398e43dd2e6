// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { createMemoryRouter, RouterProvider } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { setDraftDatabase } from "../../store/kept-drafts.ts";
import { useRouteTrailStore } from "../../store/route-trail.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useWindowCloseGuard, type ScreenHandlers } from "../../services/close-guard.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { Frame } from "./frame.tsx";

/**
 * Succeeds unless a test queues another result for the next call.
 */
const save = vi.fn<ScreenHandlers["save"]>(async () => true);
const discard = vi.fn<() => void>();

/** A screen with unsaved work and a way out of it. */
function Letter({ to = "/harbour" }: { to?: string }) {
  // The guard is on for as long as this screen is mounted, so each way out of it raises the
  // question.
  useWindowCloseGuard(true, { canSave: true, save, discard });
  return <a href={`#${to}`}>To the harbour</a>;
}

let core: FakeBridge;
// Each test begins with the letter on screen, its link already followed and the question waiting.
// That is why most tests answer first, even those about something else. Unmounting would not take
// the question back: the frame withdraws it only when its blocker becomes unblocked.
beforeEach(async () => {
  vi.clearAllMocks();
  setDraftDatabase(createMemoryDraftDatabase());
  // Two entries share the id "harbour" and differ only in type, which lets a test move between
  // them without a change of path.
  const harbours = ["character", "place"].map((type) => ({ type, fields: { id: "harbour" } }));
  core = installFakeBridge({ entries: harbours });
  await useWorldStore.getState().loadInto(core.settings.doverodizPath!);
  await leave("/letter");
});
afterEach(() => {
  cleanup();
  core.uninstall();
});

/** Begins on a screen and follows its link. */
async function leave(from: string) {
  const children = [
    { path: "/letter", element: <Letter /> },
    { path: "/harbour", element: "The harbour" },
    { path: "/timeline", element: null },
    { path: "/entries/:id", element: <Letter to="/entries/harbour?type=character" /> },
  ];
  // The frame is a layout route without a path, so it stays mounted while its children change. Its
  // useBlocker needs a data router, which createMemoryRouter provides.
  const router = createMemoryRouter([{ Component: Frame, children }], { initialEntries: [from] });
  render(
    <>
      <RouterProvider router={router} />
      <DialogHost />
    </>,
  );
  // A memory router does not watch the window's address, so this hash link moves it only through
  // the frame's own handling of links.
  fireEvent.click(await screen.findByText("To the harbour"));
  return router;
}

/** Presses a button of the question, and lets the frame act on the answer. */
async function answer(name: string) {
  fireEvent.click(await screen.findByRole("button", { name }));
  // The answer passes through several promises before the blocker proceeds or resets. A timer runs
  // after they have settled, and act applies the renders that follow.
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
  // Only the first save fails. The second try falls back to the default, which succeeds, so one
  // test covers both outcomes.
  save.mockResolvedValueOnce(false);
  await answer("Save");
  expect(save).toHaveBeenCalledOnce();
  expect(screen.queryByText("The harbour")).toBeNull();

  fireEvent.click(screen.getByText("To the harbour"));
  await answer("Save");
  await screen.findByText("The harbour");
});

test("the question goes when its screen is left without an answer, as an entry's is that went to the Bin", async () => {
  // Clears the question from the setup, so that the one raised below is the only one waiting.
  await answer("Discard");
  cleanup();
  const router = await leave("/letter");
  await screen.findByRole("button", { name: "Save" });
  // The navigation starts before the frame has rendered with the new path. The blocker still holds
  // the old one, sees that the store's differs and lets the change through. Its return to
  // "unblocked" is what withdraws the question.
  await act(async () => {
    // From now on nothing holds the screen.
    useWorldStore.setState({ path: "/elsewhere" });
    await router.navigate("/timeline");
  });
  expect(screen.queryByRole("button", { name: "Save" })).toBeNull();
  expect(router.state.location.pathname).toBe("/timeline");
});

test("an entry of another type under the same file name is another place", async () => {
  await answer("Discard");
  cleanup();
  // The link leads to the same path with type=character. The two addresses find different entries,
  // so isSamePlace says no and the question is asked.
  await leave("/entries/harbour?type=place");
  await answer("Keep editing");
  // So does a link from outside the window.
  act(() => core.push("onOpenEntryLink", "elsewhere"));
  await answer("Keep editing");
  cleanup();
  // Without a type, the address finds the same entry as the link's type=character does. The move
  // therefore counts as staying, and nothing is asked although the guard is on.
  await leave("/entries/harbour");
  expect(screen.queryByRole("button", { name: "Keep editing" })).toBeNull();
});

test("letters that are typed while a dialog opens are no commands", async () => {
  await answer("Discard");
  // The key is pressed straight after the store is told to open the dialog, without waiting for
  // anything in it to take the focus.
  act(() => useUiStore.getState().startNewEntry());
  fireEvent.keyDown(document.body, { key: "f" });
  expect(useSettingsStore.getState().accessibility.focusMode).toBe(false);
  act(() => useUiStore.getState().endNewEntry());
  await act(async () => void fireEvent.keyDown(document.body, { key: "f" }));
  expect(useSettingsStore.getState().accessibility.focusMode).toBe(true);
});

test("the dialog for a new entry does not stay over the screen that one goes to", async () => {
  // The question from the setup is still open here, so the new dialog appears during a departure
  // that Discard then completes.
  act(() => useUiStore.getState().startNewEntry());
  fireEvent.click(await screen.findByText("Discard"));
  await screen.findByText("The harbour");
  expect(screen.queryByTestId("new-entry")).toBeNull();
});

test("an entry that is on screen from the start leads back to the library", async () => {
  await answer("Discard");
  cleanup();
  // Stores outlive cleanup. The trail is emptied by hand so that this entry is the first place
  // visited and has nothing else to lead back to.
  useRouteTrailStore.setState({ worldPath: null, stack: [], recent: [], origin: null });
  await leave("/entries/harbour");
  expect(screen.getByRole("button", { name: "Back to Library" })).toHaveProperty("disabled", false);
});

test("a screen reader hears which entry the keyboard has come to", async () => {
  await answer("Discard");
  cleanup();
  await leave("/entries/harbour");
  // The entries were made with an id alone, and the label comes from useScreenName, which prefers
  // an entry's name to the title of its screen.
  expect(screen.getByRole("main").getAttribute("aria-label")).toBe("harbour");
});

test("a shortcut to another screen takes the keyboard there from the sidebar", async () => {
  await answer("Discard");
  const row = screen.getByRole("link", { name: "Trees" });
  row.focus();
  fireEvent.keyDown(row, { key: "3", ctrlKey: true });
  // The route for the timeline draws nothing itself, so the focus must land on a part of the frame
  // that carries the screen's title. It is polled because the focus moves after the navigation.
  await expect.poll(() => document.activeElement?.getAttribute("aria-label")).toBe("Timeline");
});
