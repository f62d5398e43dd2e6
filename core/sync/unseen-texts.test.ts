/*
 * Checks which pulled files count as possibly unseen, against a fake account that answers only the
 * row lookup.
 */
import { expect, test } from "vitest";

import type { PersonalSyncRemote } from "./account-copy.ts";
import { possiblyUnseenPaths } from "./unseen-texts.ts";

const MINUTE = 60_000;

// Ours went at minute 0, with a margin of five minutes. In the last case the row says 61, but the
// listing at 2 caps it, so the path is returned.
test.for([
  ["long after ours", 60, 90, []],
  ["at once with ours", 1, 90, ["a.md"]],
  ["at once with ours, by a clock that is an hour ahead", 61, 2, ["a.md"]],
] as const)("a row that was sent %s", async ([, rowMinute, listedMinute, kept]) => {
  const sentAt = new Date(rowMinute * MINUTE).toISOString();
  const remote = {
    lookAtRows: async () => new Map([["a.md", { hash: "new", sentAt }]]),
  } as Partial<PersonalSyncRemote> as PersonalSyncRemote;
  const unseen = await possiblyUnseenPaths({
    remote,
    worldUid: "w",
    plan: { actions: [{ kind: "pull", path: "a.md" }], same: 0 },
    local: new Map([["a.md", "old"]]),
    marks: { witness: null, sent: new Map([["a.md", { at: 0, before: 0 }]]) },
    isNewCopy: false,
    listedAt: listedMinute * MINUTE,
  });
  expect(unseen).toEqual(kept);
});
