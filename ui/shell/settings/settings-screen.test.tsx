// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { createMemoryRouter, RouterProvider } from "react-router";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { TemplateSwitchOutcome, TemplateSwitchPlan } from "../../../common/template-switch.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { SettingsScreen } from "./settings-screen.tsx";

let core: FakeBridge;
beforeEach(async () => {
  core = installFakeBridge({ entries: [] });
  // With neither a recorded template nor any in the list, the template section has nothing to
  // offer; a test that needs a switch replaces the list.
  core.answer("gameSystemRead", () => async () => ({
    source: "default-implicit",
    config: null,
    template: null,
  }));
  core.answer("gameSystemListTemplates", () => async () => []);
  // The world is opened last, so that the answers set above are in place before anything asks for
  // them.
  await useWorldStore.getState().loadInto(core.settings.doverodizPath ?? "");
});
afterEach(async () => {
  // Unmounting comes first, so that no component of the screen reacts to the closing of the world
  // or misses the bridge.
  cleanup();
  // They outlive the window, and the next test would find them.
  useNotificationStore.getState().clear();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

/**
 * Renders the screen in a memory router, so that its topic and other parameters come from the
 * given address.
 */
function show(address: string): void {
  const router = createMemoryRouter([{ path: "/settings", Component: SettingsScreen }], {
    initialEntries: [address],
  });
  render(
    <>
      <RouterProvider router={router} />
      <DialogHost />
    </>,
  );
}

test("an address that names no topic opens the themes, and the arrows choose among them", async () => {
  // No topic has this id, so normaliseSettingsTopic answers "appearance", which holds the themes.
  show("/settings?topic=plumbing");
  const hearth = await screen.findByRole("radio", { name: "Hearth theme, dark" });
  hearth.focus();
  fireEvent.keyDown(hearth, { key: "ArrowRight" });
  const deepwell = screen.getByRole("radio", { name: "Deepwell theme, dark" });
  expect(deepwell.getAttribute("aria-checked")).toBe("true");
  expect(document.activeElement).toBe(deepwell);
  // The radio shows the choice at once, whereas the settings held by the fake follow later and
  // have to be waited for.
  await waitFor(() => expect(core.settings.accessibility.theme).toBe("deepwell"));
});

test("reduced motion that is switched off leaves no trace in the settings", async () => {
  show("/settings?topic=accessibility");
  const reduce = await screen.findByLabelText("Reduce motion");
  fireEvent.click(reduce);
  expect(useSettingsStore.getState().accessibility.reduceMotion).toBe(true);
  fireEvent.click(reduce);
  // Looks for the name of the key in the stored text, so a stored false would fail as well: the
  // key itself must be gone.
  await waitFor(() => expect(JSON.stringify(core.settings.accessibility)).not.toContain("reduceMotion"));
});

test("a choice about crash reports that is not kept jumps back, and says why", async () => {
  core.answer("getCrashReporting", () => async () => ({ enabled: true, configured: true }));
  core.answer("setCrashReporting", () => () => Promise.reject(new Error("disk full")));
  show("/settings?topic=account");
  const toggle = await screen.findByTestId<HTMLInputElement>("settings-crash-reporting-toggle");
  // The switch is disabled until the status has been read, and a click before that would choose
  // nothing.
  await waitFor(() => expect(toggle.disabled).toBe(false));
  fireEvent.click(toggle);
  // The choice shows before the save has ended; the rejected promise then brings the former status
  // back, which the next line waits for.
  expect(toggle.checked).toBe(false);
  await waitFor(() => expect(toggle.checked).toBe(true));
  // Notices are cleared after each test, so the first one here comes from this save.
  const [told] = useNotificationStore.getState().events;
  expect(told?.message).toBe("Sending crash reports was not changed: the setting could not be saved.");
});

test("a refused type and genre show what the file holds now", async () => {
  show("/settings?topic=world");
  fireEvent.click(await screen.findByTestId("world-profile-type-rpg"));
  // Alters the stored profile after the screen has loaded it and a type has been picked, so the
  // save meets something other than what the user started from.
  core.openWorld().singletons["world-profile"] = {
    world_type: "storytelling",
    genre: "horror",
    genre_name: null,
  };
  fireEvent.click(screen.getByTestId("world-profile-save"));
  await screen.findByTestId("world-profile-refused");
  expect(screen.getByTestId("world-profile-type-storytelling").getAttribute("aria-checked")).toBe("true");
  // The refused pick has given way to the stored profile, so there is no change left to undo.
  expect(screen.queryByTestId("world-profile-undo")).toBeNull();
});

test.each([
  [
    ["places/harbour.md"],
    ["places/pier.md", "images/map.png"],
    "2 files have changes that are not in the history.",
  ],
  // No save ever puts these into it. Whoever has just begun a history would read that it lacks something.
  [
    [],
    ["images/map.png", "_schemas/.do-not-delete-schemas-will-reset"],
    "Your entries and settings are all in the history. Pictures and campaigns never are.",
  ],
])("with %j changed and %j new, it says what the history lacks", async (modified, notAdded, words) => {
  // Takes the fake's own status and replaces only what counts here. In the first case changedFiles
  // is 1 + 2 = 3, yet the words speak of 2 files, because the picture is not counted; in the
  // second it is 2, and nothing is said to be lacking.
  core.answer("gitStatus", (status) => async () => ({
    ...(await status()),
    isRepo: true,
    changedFiles: modified.length + notAdded.length,
    modified,
    notAdded,
  }));
  show("/settings?topic=world");
  expect(await screen.findByText(words)).toBeTruthy();
});

test("whoever has left the settings hears that the template was switched", async () => {
  const plan = {
    status: "ready",
    from: { id: "default" },
    to: { id: "sea", name: "Sea" },
    added: [],
    changed: [],
    edited: [],
    removed: [],
    keptOld: [],
    stranded: [],
    reinterpreted: [],
    unreadable: [],
    enums: { added: [], replaced: [], keptYours: [] },
  } as unknown as TemplateSwitchPlan;
  core.answer("gameSystemListTemplates", () => async () => [
    {
      id: "sea",
      name: "Sea",
      version: 1,
      licence: "none",
      has_attribution: false,
      replaces_bundled: [],
      adds: [],
      added_types: [],
      replaced_types: [],
    },
  ]);
  core.answer("gameSystemPlanSwitch", () => async () => plan);
  // Unmounts everything before the outcome is returned, so the notice has to come about without a
  // mounted settings screen.
  core.answer("gameSystemSwitch", () => async () => {
    cleanup();
    return { status: "switched" } as TemplateSwitchOutcome;
  });
  show("/settings?topic=world");
  // The order is that of the steps: "change" opens the choice, the card of Sea has to be picked
  // there before "review" is pressed, and "confirm" starts the switch.
  for (const id of ["change", "review", "confirm"]) {
    if (id === "review") fireEvent.click(await screen.findByTestId("template-card-sea"));
    fireEvent.click(await screen.findByTestId(`game-system-${id}`));
  }
  // Asks the store and not the page, since nothing is rendered any more.
  await expect
    .poll(() => useNotificationStore.getState().events.map(({ message }) => message))
    .toContain("The template was switched to Sea.");
});
