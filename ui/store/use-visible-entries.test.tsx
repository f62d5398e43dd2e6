// @vitest-environment happy-dom
import { cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { DEFAULT_VIEW } from "../../common/settings.ts";
import { useSettingsStore } from "./settings-store.ts";
import { FAKE_WORLD, type FakeBridge, installFakeBridge } from "./testing/fake-bridge.ts";
import { useEntriesOfChosenWorld, useShownEntries } from "./use-visible-entries.ts";
import { useWorldStore } from "./world-store.ts";

/**
 * Renders the two hooks on top of a fake bridge that serves four places, and checks which ids are
 * left for a given world filter. Each case loads the world, sets the view and then renders.
 */
let core: FakeBridge;
afterEach(async () => {
  cleanup();
  useSettingsStore.setState({ view: DEFAULT_VIEW });
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

test.each([
  ["Ardeth", ["inn"]],
  ["a world of another folder", ["inn", "mill", "road"]],
  ["a world that is hidden", ["inn", "mill", "road"]],
])("the views keep to %s", async (worldFilter, expected) => {
  core = installFakeBridge({
    entries: [
      { type: "place", fields: { id: "inn", world: "Ardeth" } },
      { type: "place", fields: { id: "mill", world: "Venn" } },
      { type: "place", fields: { id: "road" } },
      { type: "place", fields: { id: "vault", world: "a world that is hidden", spoiler_level: "hidden" } },
    ],
  });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  // At the threshold `public` the reader does not see `vault`, so no shown entry names its world:
  // the third case ends like the second, with inn, mill and road, and not with an empty list.
  useSettingsStore.setState({ view: { spoilerThreshold: "public", worldFilter } });
  const { result } = renderHook(() => useEntriesOfChosenWorld(useShownEntries()));
  expect(result.current.map(({ entry }) => entry.id).toSorted()).toEqual(expected);
});
