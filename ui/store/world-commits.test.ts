// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";

import type { GitStatus } from "../../common/git.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { useGitStore } from "./git-store.ts";
import { installFakeBridge } from "./testing/fake-bridge.ts";
import { commitWorldPaths, keepAllInHistory, textsWithoutVersion } from "./world-commits.ts";

/**
 * Only the four lists that withoutVersion reads are filled in. The cast hides that other fields,
 * such as isRepo, are missing, so use this only where the lists alone matter.
 */
const changes = (some: Partial<GitStatus>) =>
  ({ notAdded: [], modified: [], staged: [], deleted: [], ...some }) as unknown as GitStatus;

test("a history begins with all that is written, or the next save would replace what nothing keeps", async () => {
  const core = installFakeBridge();
  onTestFinished(() => core.uninstall());
  // The mark has no file extension, so it comes from marksWithoutVersion and not from
  // textsWithoutVersion. It stands last because the commit lists the texts first and the check
  // below compares the order, too.
  const written = ["places/Ærø.md", "_schemas/place.yaml", "_schemas/.do-not-delete-schemas-will-reset"];
  // The picture fails WRITTEN by its extension, the second path by its leading dot, and the last
  // two by what the pattern excludes under _world.
  const others = [
    "images/map.png",
    ".halvek/1/revision.json",
    "_world/lore-review-findings.yaml",
    "_world/world-builder/sessions/wb-20260101-120000-abcdef.yaml",
  ];
  core.answer("gitInitRepo", () => async () => changes({ notAdded: [...written, ...others] }));
  // Not awaited yet, so that the next check sees the run while it is still under way.
  const keeping = keepAllInHistory();
  // A window that closed before would leave them all without a version.
  expect(core.requestsOf("setLongRuns").at(-1)).toEqual([[expect.stringContaining("not finished")]]);
  await keeping;
  expect(core.requestsOf("setLongRuns").at(-1)).toEqual([[]]);
  expect(core.requestsOf("gitCommitPaths")).toEqual([[written, expect.any(String)]]);
});

test("what Tavro had only staged when it ended gets its version, too, and so does a changed text", () => {
  const [staged, both, gone] = ["places/mill.md", "places/pier.md", "places/gone.md"];
  // One path is in two lists and one is both staged and deleted. The union is pier, a.md, mill and
  // gone; the deleted one then drops out, and sorting gives a.md, mill, pier.
  const status = changes({ staged: [staged, both, gone], modified: [both, "a.md"], deleted: [gone] });
  expect(textsWithoutVersion(status).toSorted()).toEqual(["a.md", staged, both]);
});

test("a save takes along the marks of a world, without which a clone gets its entry types anew", async () => {
  const core = installFakeBridge();
  onTestFinished(() => core.uninstall());
  const mark = "calendars/.do-not-delete-calendars-will-reset";
  // Only the first of these goes along: the draft is no mark and this save does not name it, and
  // the last lacks the hyphen and name that the pattern wants after "delete".
  const notAdded = [mark, "places/draft.md", ".trash/.do-not-delete"];
  core.answer("gitStatus", (status) => async () => ({ ...(await status()), isRepo: true, notAdded }));
  // commit takes isRepo and the marks from the status in the git store and does nothing without a
  // repository, so the store has to be read before the save.
  await useGitStore.getState().load();
  await commitWorldPaths(["places/mill.md"], "Save", { isStillOpen: () => true });
  expect(core.requestsOf("gitCommitPaths")).toEqual([[["places/mill.md", mark], "Save"]]);
});

test("what is saved while a history begins is committed after that, or git would refuse one of the two", async () => {
  const core = installFakeBridge();
  onTestFinished(() => core.uninstall());
  core.answer("gitStatus", (status) => async () => ({ ...(await status()), isRepo: true }));
  core.answer("gitInitRepo", () => async () => changes({ notAdded: ["a.md"] }));
  // The first counts the commits under way, the second keeps its highest value. The timer below
  // leaves each commit open for a moment, in which an overlapping one would raise the maximum to
  // 2.
  let [running, most] = [0, 0];
  core.answer("gitCommitPaths", () => async () => {
    most = Math.max(most, (running += 1));
    await new Promise((done) => setTimeout(done));
    running -= 1;
    return { ok: true, committed: true, commitHash: "" };
  });
  const saved = { isStillOpen: () => true };
  // The order matters: keepAllInHistory sets historyBegins before it returns, and commitWorldPaths
  // chains onto whatever stands there when it is called.
  await Promise.all([keepAllInHistory(), commitWorldPaths(["places/harbour.md"], "Update harbour", saved)]);
  expect(core.requestsOf("gitCommitPaths")).toHaveLength(2);
  expect(most).toBe(1);
});

test("a save is committed while the one before it still is, for the window may close by then", async () => {
  const core = installFakeBridge();
  onTestFinished(() => core.uninstall());
  core.answer("gitStatus", (status) => async () => ({ ...(await status()), isRepo: true }));
  await useGitStore.getState().load();
  // Holds the functions that let the commits finish. None is called until both commits have been
  // requested, so a second one that waited for the first would leave the list at one and fail the
  // poll.
  const asked: (() => void)[] = [];
  core.answer("gitCommitPaths", () => async () => {
    await new Promise<void>((done) => asked.push(done));
    return { ok: true, committed: true, commitHash: "" };
  });
  const saved = { isStillOpen: () => true };
  const committed = ["a.md", "b.md"].map((path) => commitWorldPaths([path], "Save", saved));
  await expect.poll(() => asked).toHaveLength(2);
  for (const answer of asked) answer();
  await Promise.all(committed);
});

test("whoever writes hears that git takes no versions, and hears it once", async () => {
  const core = installFakeBridge();
  onTestFinished(() => core.uninstall());
  onTestFinished(() => useNotificationStore.setState(useNotificationStore.getInitialState()));
  core.answer("gitStatus", (status) => async () => ({ ...(await status()), isRepo: true }));
  await useGitStore.getState().load();
  // The prefix "git add failed: " is cut off before the person is told, so the message below ends
  // with what follows it.
  const reason = "git add failed: fatal: index file smaller than expected";
  core.answer("gitCommitPaths", () => async () => ({ ok: false, committed: false, reason }));
  for (const path of ["a.md", "b.md"]) await commitWorldPaths([path], "Save", { isStillOpen: () => true });
  // An array here must match in length as well, so a second notification for b.md would fail this.
  expect(useNotificationStore.getState().events).toMatchObject([
    { message: expect.stringMatching(/Git says: fatal: index file smaller than expected$/) },
  ]);
});
