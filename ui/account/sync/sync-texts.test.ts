import { expect, test } from "vitest";

import { syncSummaryText } from "./sync-texts.ts";

test("a file that had been removed here is not said to be in the Bin", () => {
  const nothing = { ok: true, pushed: 0, pulled: 0, deleted: 0, same: 7 } as const;
  expect(syncSummaryText({ ...nothing, conflicts: ["places/mill.md"], returned: 1 })).toBe(
    "Synced: 1 removed here but changed elsewhere, and so back.",
  );
});
