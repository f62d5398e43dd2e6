import { expect, onTestFinished, test, vi } from "vitest";

import type { GitStatus } from "../../common/git.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { useGitStore } from "./git-store.ts";
import { installFakeBridge } from "./testing/fake-bridge.ts";
import { commitWorldPaths, keepAllInHistory } from "./world-commits.ts";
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

test("a history begins with all that is written, or the next save would replace what nothing keeps", async () => {
  const core = installFakeBridge();
  onTestFinished(() => core.uninstall());
  const notAdded = ["places/Ærø.md", "_schemas/place.yaml", "images/map.png", ".halvek/1/revision.json"];
  core.answer("gitInitRepo", () => async () => ({ notAdded }) as unknown as GitStatus);
  await keepAllInHistory();
  expect(core.requestsOf("gitCommitPaths")).toEqual([[notAdded.slice(0, 2), expect.any(String)]]);
});
