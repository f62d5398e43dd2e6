// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";

import type { CreateWorldOutcome } from "../../../common/schemas.ts";
import { type LeaveGuard, pushLeaveGuard } from "../../services/close-guard.ts";
import { useDialogsStore } from "../../services/dialogs.tsx";
import { useSettingsStore } from "../../store/settings-store.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { NewWorldDialogHost } from "./new-world-dialog.tsx";
import { templateAdditionsLine } from "./new-world-template-card.tsx";

let core: FakeBridge;
beforeEach(() => {
  core = installFakeBridge({ openWorld: null });
  // Set before the render, because the dialog asks for both lists as soon as it is mounted. With
  // empty lists neither the template cards nor the preset field appear.
  core.answer("gameSystemListTemplates", () => async () => []);
  core.answer("schemaPresetsList", () => async () => []);
  // With the tour not yet taken, its box starts out ticked.
  useSettingsStore.setState({ tutorialCompleted: false });
  // The folder is not empty, so the name field starts blank and each test types its own.
  const offer = { folder: "/home/nell", folderName: "nell", empty: false, ownFolderRequired: true };
  useWorldStore.setState({ newWorld: offer });
  render(<NewWorldDialogHost />);
});
// The stores outlive a test, so the tour and the world are ended by hand. The bridge goes last, as
// closing the world may still need it.
afterEach(async () => {
  cleanup();
  useUiStore.getState().endTour();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

/**
 * The name has to be typed before the click, since the form cannot be confirmed while it is blank.
 */
const make = (outcome: CreateWorldOutcome) => {
  core.answer("gameSystemCreateWorld", () => async () => outcome);
  fireEvent.change(screen.getByTestId("new-world-name"), { target: { value: "The Tessmark" } });
  fireEvent.click(screen.getByTestId("new-world-confirm"));
};

test("a refused world leaves the questions, the reason, the tour as it was, and what is unsaved in the open one", async () => {
  const discard = vi.fn<() => void>();
  // Hands the discarding to whoever asks to leave, who decides when it runs. Without such a caller
  // it happens at once.
  const confirmLeave: LeaveGuard["confirmLeave"] = async (letGo = (now) => now()) => {
    await letGo(discard);
    return true;
  };
  // pushLeaveGuard returns the function that removes the guard, and it runs here even when the
  // test fails.
  onTestFinished(pushLeaveGuard({ confirmLeave, save: async () => false, discard }));
  // Unticks the tour, so true is stored before the world is attempted. The false expected below
  // therefore shows that the old value was put back.
  fireEvent.click(screen.getByTestId("new-world-tour"));
  make({
    status: "refused",
    reason: "target-exists",
    detail: 'a folder called "The Tessmark" is already there',
  });
  expect((await screen.findByTestId("new-world-problem")).textContent).toBe(
    'The world was not created: a folder called "The Tessmark" is already there. Choose another name. Nothing has been made.',
  );
  // The offer is what keeps the dialog on the page, so the answers given so far are still there.
  expect(useWorldStore.getState().newWorld).not.toBeNull();
  expect(core.settings.tutorialCompleted).toBe(false);
  expect(discard).not.toHaveBeenCalled();
});

test("a new world opens, with its type kept and the tour begun", async () => {
  fireEvent.click(screen.getByTestId("world-profile-genre-horror"));
  make({ status: "created", path: "/home/nell/The Tessmark" } as CreateWorldOutcome);
  // Saving the profile is the last step of createWorld. Once this request is seen, the world is
  // open and the tour has been started.
  await expect.poll(() => core.requestsOf("worldProfileSet").length).toBe(1);
  expect(core.requestsOf("worldProfileSet")[0]?.[0]).toMatchObject({ genre: "horror" });
  expect(useWorldStore.getState()).toMatchObject({ path: "/home/nell/The Tessmark", newWorld: null });
  expect(useUiStore.getState().tourOpen).toBe(true);
});

test("a folder of notes does not become a world unasked when a new one was wanted", async () => {
  core.answer("chooseDoverodizFolder", () => async () => "/home/nell/Notes");
  core.answer("gameSystemInspectFolder", () => async () => ({ state: "doverodiz" }));
  // Not awaited yet, for it waits on the question that is answered below. Awaiting it here would
  // never end.
  const picking = useWorldStore.getState().pickFolder("new-world");
  await expect.poll(() => useDialogsStore.getState().active?.kind).toBe("confirm");
  const { active } = useDialogsStore.getState();
  // Checking the kind also narrows the type, so that resolve takes a boolean.
  if (active?.kind === "confirm") active.resolve(false);
  await picking;
  expect(useWorldStore.getState().path).toBeNull();
});

test("for a folder inside a world, that world opens once the person agrees", async () => {
  core.answer("chooseDoverodizFolder", () => async () => "/home/nell/Sea/characters");
  core.answer("gameSystemInspectFolder", () => async () => ({
    state: "part-of-world",
    world: "/home/nell/Sea",
  }));
  const picking = useWorldStore.getState().pickFolder();
  await expect.poll(() => useDialogsStore.getState().active?.kind).toBe("confirm");
  const { active } = useDialogsStore.getState();
  if (active?.kind === "confirm") active.resolve(true);
  // The answer opens a world while the dialog host is mounted, so the resulting renders belong
  // inside act.
  await act(() => picking);
  // The world's own folder is opened, not the "characters" folder that was picked in it.
  expect(useWorldStore.getState().path).toBe("/home/nell/Sea");
});

test("a new world takes the chosen folder's name, and with it the folder itself, only where nothing else lies", async () => {
  // Both rounds use the same mounted host. It keys the dialog by folder, so the second starts with
  // fresh state and not with the blank name of the first.
  for (const [folderName, empty, name] of [
    ["Papers", false, ""],
    ["Mira", true, "Mira"],
  ] as const) {
    core.answer("chooseDoverodizFolder", () => async () => `/home/nell/${folderName}`);
    core.answer("gameSystemInspectFolder", () => async () => ({ state: "new", folderName, empty }));
    await act(() => useWorldStore.getState().pickFolder("new-world"));
    expect(screen.getByTestId<HTMLInputElement>("new-world-name").value).toBe(name);
  }
});

test("a name that no folder can have says what the world will be called", () => {
  const hintFor = (value: string) => {
    fireEvent.change(screen.getByTestId("new-world-name"), { target: { value } });
    return screen.getByText(/^Tavro makes a folder/).textContent;
  };
  // The colon and the question mark each become a hyphen, which makes the name differ from what
  // was typed. In the next case only the space at the end differs, and that is not worth a notice.
  expect(hintFor("Mira: part 1?")).toContain("your world will be called “Mira- part 1-”.");
  expect(hintFor("Mira, part 1 ")).toBe("Tavro makes a folder of its own for it in /home/nell");
});

test("a template says what it adds", () => {
  // Only the names appear in the sentence. The ids are there because the type asks for them.
  const type = (name: string) => ({ id: name.toLowerCase(), name });
  const replaced_types = [type("Character"), type("Spell")];
  expect(templateAdditionsLine({ added_types: [type("Monster")], replaced_types })).toBe(
    "Adds Monster; Character and Spell gain game statistics.",
  );
  expect(templateAdditionsLine({ added_types: [], replaced_types: [] })).toContain("No game statistics.");
});
