// @vitest-environment happy-dom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { DEFAULT_VIEW } from "../../common/settings.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { FAKE_WORLD, type FakeBridge, installFakeBridge } from "../store/testing/fake-bridge.ts";
import { useWorldStore } from "../store/world-store.ts";
import { NothingYet } from "./nothing-yet.tsx";

let core: FakeBridge;
afterEach(async () => {
  cleanup();
  // The settings store outlives the test, so a filter left in it would carry over into the next
  // one.
  useSettingsStore.setState({ view: DEFAULT_VIEW });
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

test("nobody who once chose another world reads that theirs is empty", async () => {
  core = installFakeBridge({ entries: [{ type: "place", fields: { id: "inn", world: "Ardeth" } }] });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  // The very same element is drawn both times, so a different text can only come from the changed
  // setting.
  const view = <NothingYet icon="flag" title="No characters yet" />;
  const { rerender } = render(view);
  screen.getByText("No characters yet");
  useSettingsStore.setState({ view: { ...DEFAULT_VIEW, worldFilter: "Ardeth" } });
  rerender(view);
  // Once a world is chosen, the title from the props gives way to one that names that world.
  expect(screen.queryByText("No characters yet")).toBeNull();
  // `getByRole` throws when the link is absent, so the call is itself the check.
  screen.getByRole("link", { name: "settings" });
});
