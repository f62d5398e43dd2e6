/*
 * Runs the removal functions against a replaced store action or a fake bridge. Both wait for a
 * dialog to be answered, so each test subscribes to the dialogs store and resolves the question
 * itself as soon as it turns up.
 */
import { expect, test, vi } from "vitest";

import { useDialogsStore } from "../services/dialogs.tsx";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { useWorldStore } from "../store/world-store.ts";
import { installFakeBridge } from "../store/testing/fake-bridge.ts";
import { moveAssetsToBin, moveEntryToBin } from "./move-to-bin.ts";

test("an entry that a copied file keeps out of the Bin can go there once the world is read again", async () => {
  const reload = vi.fn<() => Promise<void>>();
  // The status on the error is what makes the failure end in a question; without it there would be
  // a plain alert and no reload.
  const trashEntries = () => Promise.reject(Object.assign(new Error("why"), { status: "lineage-refused" }));
  useWorldStore.setState({ reload, trashEntries });
  // Says yes twice: first to the move, then to reading the world again.
  const unsubscribe = useDialogsStore.subscribe(({ active }) => {
    if (active?.kind === "confirm") active.resolve(true);
  });
  expect(await moveEntryToBin({ entry: { id: "mill", name: "Mill" } } as LoadedEntry)).toBe(false);
  unsubscribe();
  expect(reload).toHaveBeenCalledOnce();
});

test.each([
  ["off", "Each asset's file goes to the Bin with it"],
  ["on", "Their files stay in the world's folder"],
])(
  "whoever removes assets is told what becomes of their files, with the history %s",
  async (state, words) => {
    const core = installFakeBridge();
    core.answer("worldHistoryStatus", () => () => Promise.resolve({ state } as never));
    const asked: unknown[] = [];
    const unsubscribe = useDialogsStore.subscribe(({ active }) => {
      if (active?.kind !== "confirm") return;
      asked.push(active);
      // Refusing ends the call before anything is moved, as only the wording matters here.
      active.resolve(false);
    });
    await moveAssetsToBin([{ entry: { id: "ash", name: "Ash" } } as LoadedEntry]);
    unsubscribe();
    core.uninstall();
    expect(JSON.stringify(asked)).toContain(words);
  },
);
