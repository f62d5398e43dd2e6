// @vitest-environment happy-dom
import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { useWorldStore } from "../../store/world-store.ts";

test("in a world that was chosen from the list the keyboard goes on at its screen", async () => {
  await using other = await worldOnDisk({ "places/quay.md": "---\nname: Quay\n---\n" });
  await using tavro = await pageOnCore();
  tavro.drop(other.world);
  await tavro.bridge.recentFoldersAdd(other.world);
  act(() => useUiStore.getState().openChangeFolder());
  const row = await screen.findByRole("radio", { name: new RegExp(other.world) });
  row.focus();
  fireEvent.click(row);
  fireEvent.keyDown(row, { key: "Enter" });
  await expect.poll(() => useWorldStore.getState()).toMatchObject({ path: other.world, status: "ready" });
  await expect.poll(() => document.activeElement?.id).toBe("main");
});
