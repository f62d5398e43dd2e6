import { expect, test, vi } from "vitest";

import { useDialogsStore } from "../services/dialogs.tsx";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { useWorldStore } from "../store/world-store.ts";
import { moveEntryToBin } from "./move-to-bin.ts";

test("an entry that a copied file keeps out of the Bin can go there once the world is read again", async () => {
  const reload = vi.fn<() => Promise<void>>();
  const trashEntries = () => Promise.reject(Object.assign(new Error("why"), { status: "lineage-refused" }));
  useWorldStore.setState({ reload, trashEntries });
  const unsubscribe = useDialogsStore.subscribe(({ active }) => {
    if (active?.kind === "confirm") active.resolve(true);
  });
  expect(await moveEntryToBin({ entry: { id: "mill", name: "Mill" } } as LoadedEntry)).toBe(false);
  unsubscribe();
  expect(reload).toHaveBeenCalledOnce();
});
