// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { useUiStore } from "../../services/frame-state.ts";
import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { ChangeFolderView } from "./change-folder.tsx";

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
