/*
 * Checks the order of steps in bringBack against a fake bridge: when the commit that should keep
 * the present version is refused, the call ends with that reason and the file is not restored.
 */
import { afterEach, expect, test } from "vitest";

import { FAKE_WORLD, installFakeBridge, type FakeBridge } from "../store/testing/fake-bridge.ts";
import { useWorldStore } from "../store/world-store.ts";
import { bringBack } from "./bring-back.ts";

let core: FakeBridge;
afterEach(async () => {
  // The world is closed while the fake bridge is still installed, so whatever closing asks of the
  // bridge is answered.
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

test("nothing is brought back while the history does not hold what the entry is now", async () => {
  core = installFakeBridge({ entries: [{ type: "place", fields: { id: "harbour" }, body: "Now." }] });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  const refused = { ok: false, committed: false, reason: "git commit failed: who are you" } as const;
  core.answer("gitCommitPaths", () => async () => refused);
  const entry = useWorldStore.getState().getEntryById("harbour")!;
  expect(await bringBack(entry, "abcdef0", "Bring back")).toEqual({
    ok: false,
    reason: expect.stringContaining("who are you"),
  });
  // The refusal alone would not prove that the file was left as it was; the empty list of requests
  // does.
  expect(core.requestsOf("gitRestoreFileToCommit")).toEqual([]);
});
