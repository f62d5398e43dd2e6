import { expect, onTestFinished, test, vi } from "vitest";

import { useNotificationStore } from "../services/notifications.ts";
import { useGitStore } from "./git-store.ts";
import { installFakeBridge } from "./testing/fake-bridge.ts";
import { commitWorldPaths } from "./world-commits.ts";
import { resetWorldStores } from "./world-reset.ts";

test("that git keeps no history for want of a name is said once for each world", async () => {
  const core = installFakeBridge();
  const before = useNotificationStore.getState();
  const push = vi.fn<typeof before.push>();
  useNotificationStore.setState({ push });
  onTestFinished(() => {
    useNotificationStore.setState(before);
    resetWorldStores();
    core.uninstall();
  });
  core.answer("gitStatus", (original) => async () => ({ ...(await original()), isRepo: true }));
  const refused = { ok: false, committed: false, reason: "git commit failed", lacksName: true } as const;
  core.answer("gitCommitPaths", () => async () => refused);

  for (const worlds of [1, 2]) {
    resetWorldStores();
    await useGitStore.getState().load();
    for (const file of ["a.md", "b.md"]) await commitWorldPaths([file], "Save", { isStillOpen: () => true });
    expect(push).toHaveBeenCalledTimes(worlds);
  }
  expect(push.mock.lastCall?.[0].message).toContain("no history");
});
