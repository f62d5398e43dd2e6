// @vitest-environment happy-dom
import { rename } from "node:fs/promises";

import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { followMovedWorlds } from "../../store/world-identity-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { mayLeaveWorld } from "../../services/long-runs.ts";
import { ChangeFolderView } from "./change-folder.tsx";
import { takeKeptWorkAlong } from "./moved-world.ts";

test("the keyboard alone opens another world", async () => {
  const core = installFakeBridge({ openWorld: "/vale", worlds: { "/marsh": [] } });
  core.answer("recentFoldersMetadata", () => async () => ({
    exists: true,
    entries: 0,
    last_edited: null,
    accent: "#123456",
  }));
  await useWorldStore.getState().loadInto("/vale");
  useUiStore.getState().openChangeFolder();
  render(<ChangeFolderView />);
  const vale = await screen.findByRole("radio", { name: /vale/ });
  fireEvent.keyDown(vale, { key: "ArrowDown" });
  fireEvent.keyDown(screen.getByRole("radio", { name: /marsh/ }), { key: "Enter" });
  await expect.poll(() => useWorldStore.getState().path).toBe("/marsh");
  cleanup();
  core.uninstall();
});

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

test("what is being written while the world's folder moves goes along, and nobody has to discard it first", async () => {
  followMovedWorlds(takeKeptWorkAlong);
  await using tavro = await pageOnCore({
    files: { "places/quay.md": "---\nname: Quay\n---\nWet.\n" },
    route: "/entries/quay",
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  fireEvent.change(await screen.findByTestId("generic-entry-name"), { target: { value: "Old Quay" } });
  const moved = `${tavro.folder}/moved`;
  await rename(tavro.world, moved);
  fireEvent.click(await screen.findByRole("button", { name: "Save" }));
  await screen.findByText(/Save failed: .* open the world where it is now/);

  expect(await act(() => mayLeaveWorld())).toBe(true);
  tavro.drop(moved);
  await act(() => useWorldStore.getState().loadInto(moved, { activate: true }));
  await tavro.go("/browser");
  await within(await screen.findByTestId("kept-drafts")).findByRole("link", { name: "Quay" });
});
