// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { createMemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { RESTING_CAPTURE_STATUS } from "../../common/capture/capture-wire.ts";
import type { WorldRecoveryOutcome } from "../../common/world.ts";
import { hearCaptureStatus } from "../capture/capture-stores.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { FAKE_WORLD, installFakeBridge, type FakeBridge } from "../store/testing/fake-bridge.ts";
import { useWorldStore } from "../store/world-store.ts";
import { App } from "./app.tsx";

let core: FakeBridge;
beforeEach(() => {
  // A second folder, for the tests that go from one world to another.
  core = installFakeBridge({ worlds: { "/worlds/other": [] } });
  // With no licence to agree to, the gate opens without a dialog and each test starts at its
  // world.
  core.answer("eulaStatus", () => async () => ({ state: "not-needed" }));
});
// The stores live in their modules and outlast a test, so the world is closed and the notices are
// reset here. The page is unmounted before that, and the bridge goes last, after the store has
// finished closing.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  useNotificationStore.setState(useNotificationStore.getInitialState());
  core.uninstall();
});

/** Inside `act`, because a screen can be drawn a moment before it listens to its store. */
const start = (lastWorld: string | null) =>
  act(async () => {
    // The input is uncontrolled: its text lives in the DOM element alone. It survives only while
    // the element stays mounted, which is what the tests about unsaved work look at.
    const router = createMemoryRouter([{ path: "/", element: <input aria-label="A draft" /> }]);
    render(<App lastWorld={lastWorld} router={router} />);
  });

/**
 * Sets what the next opening hears about interrupted saves. An `Error` is thrown, so the call
 * rejects; anything else is the answer. It can be called again in the middle of a test to change
 * how the next load ends.
 */
const recoverWith = (outcome: WorldRecoveryOutcome | Error) =>
  core.answer("recoverInterruptedSaves", () => async () => {
    if (outcome instanceof Error) throw outcome;
    return outcome;
  });

test("shows the welcome screen when no world was open", async () => {
  core.answer("invitationLinkReady", () => async () => ({ outcome: "ok" }));
  // Without a last world nothing is loaded: the store stays idle with no path, and that leads to
  // the welcome screen.
  await start(null);
  expect(await screen.findByText("Welcome to Tavro")).toBeTruthy();
});

test("keeps unsaved work when the world is read again and cannot be opened", async () => {
  await start(FAKE_WORLD);
  const draft = await screen.findByLabelText<HTMLInputElement>("A draft");
  // Written straight into the element, so no store and no React state could bring the text back if
  // the screen were mounted anew.
  draft.value = "The sea went out.";

  recoverWith({ state: "blocked", detail: "its note cannot be read." });
  await act(() => useWorldStore.getState().reload());
  expect(screen.getByRole("alert").textContent).toContain("its note cannot be read.");

  // The same world is read again, this time with success. The error must go, and the draft must
  // still be the one typed before the failure.
  recoverWith({ state: "nothing-to-do", lease: { root: FAKE_WORLD, epoch: 1 } });
  await act(() => useWorldStore.getState().reload());
  expect(screen.getByLabelText<HTMLInputElement>("A draft").value).toBe("The sea went out.");
  expect(screen.queryByRole("alert")).toBeNull();
});

// Each row gives the words for the title, how the recovery ends, the button on the error screen,
// and the button that confirms in the dialog. The second row rejects instead of answering, and
// must still offer the way past a save.
test.each<[string, WorldRecoveryOutcome | Error, string, string]>([
  ["the save", { state: "blocked", detail: "why" }, "Go on without that save", "Go on"],
  [
    "the save whose file is locked",
    new Error("Another program holds ann.md at the moment, or Tavro has no permission for it (EPERM)."),
    "Go on without that save",
    "Go on",
  ],
  [
    "the part of its history",
    {
      state: "recovery-required",
      records: { ordinary: 0, legacy: 0, tracked: 1, unreadable: 0 },
      detail: "why",
    },
    "Open it anyway",
    "Open the world",
  ],
])("opens a world without %s that kept it closed, and says where it is", async (_what, outcome, way, yes) => {
  recoverWith(outcome);
  // Setting the saves aside also changes the next recovery answer to a good one. The world can
  // therefore open only if the button really makes this call before it loads again.
  core.answer("setInterruptedSavesAside", () => async (path: string) => {
    recoverWith({ state: "nothing-to-do", lease: { root: path, epoch: 2 } });
    return { ok: true, keptFiles: ["ann.md.other-version-1.txt"] };
  });
  await start(FAKE_WORLD);
  await act(async () => fireEvent.click(screen.getByRole("button", { name: way })));
  await act(async () => fireEvent.click(screen.getByRole("button", { name: yes })));
  expect(await screen.findByLabelText("A draft")).toBeTruthy();
  expect(screen.getByText(/kept in ann\.md\.other-version-1\.txt/)).toBeTruthy();
});

test("opens a world without the entry types that kept it closed, and says where their texts are", async () => {
  // The recovery passes here and the reading of the world fails. The path from `schemasUnreadable`
  // is what the error screen names, and having one is what brings up the button.
  core.answer("loadWorldSnapshot", () => async () => Promise.reject(new Error("unknown field type")));
  core.answer("schemasUnreadable", () => async () => ["_schemas/place.yaml"]);
  // The snapshot can be read only after this call, so the draft appears only if the types were set
  // aside first.
  core.answer("schemasSetUnreadableAside", () => async () => {
    core.answer("loadWorldSnapshot", () => async () => ({ ok: true, entries: [] }));
    return { ok: true, keptFiles: ["_schemas/place.yaml.unreadable-1"] };
  });
  await start(FAKE_WORLD);
  expect(screen.getByRole("alert").textContent).toContain("in _schemas/place.yaml. It is damaged");
  await act(async () => fireEvent.click(screen.getByRole("button", { name: "Open it anyway" })));
  await act(async () => fireEvent.click(screen.getByRole("button", { name: "Open the world" })));
  expect(await screen.findByLabelText("A draft")).toBeTruthy();
  expect(screen.getByText(/kept in _schemas\/place\.yaml\.unreadable-1/)).toBeTruthy();
});

test("shows the first cards of a large world while it is read, and none that the spoiler filter hides", async () => {
  // Kept to be put back at the end, since the settings store is shared with the other tests here.
  const settings = useSettingsStore.getState();
  useSettingsStore.setState({ view: { ...settings.view, spoilerThreshold: "public" } });
  const entryOf = (name: string, level: string) => ({
    type: "character",
    id: name.toLowerCase(),
    relativePath: `characters/${name.toLowerCase()}.md`,
    frontmatter: { id: name.toLowerCase(), name, spoiler_level: level },
    body: "",
    parseErrors: [],
    byteHash: "",
  });
  // With the threshold at "public", Ann may be shown and Odo may not.
  const entries = [entryOf("Odo", "hidden"), entryOf("Ann", "public")];
  core.answer("loadFirstEntries", () => async () => ({ ok: true, entries }));
  let endReading = () => {};
  // The world's reading stays open until `endReading` is called, which holds the loading screen in
  // place while the first cards are checked. The promise runs its function at once, so
  // `endReading` is set before anybody can call it.
  const reading = new Promise<{ ok: true; entries: [] }>((resolve) => {
    endReading = () => resolve({ ok: true, entries: [] });
  });
  core.answer("loadWorldSnapshot", () => () => reading);
  await start(FAKE_WORLD);
  expect(await screen.findByRole("link", { name: /Ann/ })).toBeTruthy();
  expect(screen.queryByText("Odo")).toBeNull();
  await act(async () => endReading());
  expect(await screen.findByLabelText("A draft")).toBeTruthy();
  useSettingsStore.setState(settings);
});

test("says that the microphone is on while an error covers the frame, and turns it off", async () => {
  const stopped = { ...RESTING_CAPTURE_STATUS, product: "campaign", state: "complete" } as const;
  // Announces the stopped state as a status message and also returns it as the answer to the call.
  core.answer("sessionCaptureStop", () => async () => (hearCaptureStatus(stopped), stopped));
  await start(FAKE_WORLD);
  await screen.findByLabelText("A draft");
  // The capture is running before the reload fails, so the error covers a frame whose microphone
  // is on.
  hearCaptureStatus({ ...stopped, state: "active" });
  recoverWith({ state: "blocked", detail: "its note cannot be read." });
  await act(() => useWorldStore.getState().reload());
  expect(screen.getByText("The microphone is still on.")).toBeTruthy();
  await act(async () => fireEvent.click(screen.getByRole("button", { name: "Turn it off" })));
  expect(screen.queryByText("The microphone is still on.")).toBeNull();
});

test("takes the screens of one world away before another is shown", async () => {
  await start(FAKE_WORLD);
  await screen.findByLabelText("A draft");
  // This recovery never ends, so the second world stays in its loading state for the rest of the
  // test.
  core.answer("recoverInterruptedSaves", () => () => new Promise(() => undefined));
  // Not awaited, because the load never settles. The draft must be gone as soon as this `act` has
  // drawn, not only when the new world is ready.
  act(() => void useWorldStore.getState().loadInto("/worlds/other", { activate: true }));
  expect(screen.queryByLabelText("A draft")).toBeNull();
  await screen.findByText("Loading your world…");
});

test("offers a way out when a world takes long, and begins the wait anew with another folder", async () => {
  core.answer("recoverInterruptedSaves", () => () => new Promise(() => undefined));
  await start(FAKE_WORLD);
  expect(screen.getByText("Loading your world…")).toBeTruthy();
  // Switched on after the first screen is there, so only the waits that begin from here on run on
  // the fake clock.
  vi.useFakeTimers();
  try {
    act(() => void useWorldStore.getState().loadInto("/worlds/slow"));
    act(() => void vi.advanceTimersByTime(10_000));
    expect(screen.getByTestId("world-loading-stalled").textContent).toContain("/worlds/slow");
    // Another folder starts its own wait at zero, so the notice about the slow one must vanish at
    // once.
    act(() => void useWorldStore.getState().loadInto("/worlds/other"));
    expect(screen.queryByTestId("world-loading-stalled")).toBeNull();
  } finally {
    // Done in `finally`, so that a failed expectation does not leave the fake clock to the
    // clean-up and the tests after it.
    vi.useRealTimers();
  }
});
