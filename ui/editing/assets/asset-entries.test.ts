/*
 * Checks that a file is matched to its asset entry whichever slashes either path uses, and that a
 * missing entry is made once. The world store is shared, so it is closed after the test.
 */
import { afterEach, expect, test } from "vitest";

import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { ensureAssetEntryForFile } from "./asset-entries.ts";

afterEach(() => useWorldStore.getState().closeWorld());

test("a file gets one asset entry, whose id no other entry has", async () => {
  const core = installFakeBridge({
    entries: [
      { type: "map", fields: { id: "old-map-v2", name: "The old map" } },
      { type: "asset", fields: { id: "sea", name: "Sea", file_path: "images\\sea.png" } },
    ],
  });
  await useWorldStore.getState().loadInto(core.settings.doverodizPath!);
  expect(await ensureAssetEntryForFile("images/sea.png")).toBe("sea");
  // The stem gives old-map-v2, which the map entry already holds, so the asset gets -2.
  expect(await ensureAssetEntryForFile("images\\old_map-v2.png")).toBe("old-map-v2-2");
  // Finds the entry just made; a second one would need another id.
  expect(await ensureAssetEntryForFile("images/old_map-v2.png")).toBe("old-map-v2-2");
  expect(core.file("asset", "old-map-v2-2")?.frontmatter).toMatchObject({
    name: "Old Map V2",
    spoiler_level: "public",
    file_path: "images/old_map-v2.png",
    filename: "old_map-v2.png",
  });
});
