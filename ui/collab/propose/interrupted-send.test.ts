import { expect, test } from "vitest";

import { answerToInterruptedSend } from "./interrupted-send.ts";
import { readOutboxListing } from "./outbox-listing.ts";

const SEND = { intent: "Mend Mira", sendingSince: "2026-03-01T10:00:00.000Z" };
const ROW = {
  changesetUid: "pv2-a",
  intent: SEND.intent,
  queuedAt: "2026-03-01T10:00:00.200Z",
  attempts: 0,
  entryCount: 1,
};

test.each([
  [{ standing: "delivered", neverWaited: true }, "delivered"],
  [{ standing: "ready", neverWaited: true }, undefined],
  [{ standing: "standing-unknown" }, "queued"],
  [{ standing: "refused", lastFailure: "world-closed: no" }, "not-submitted"],
  [{ standing: "expired" }, "not-submitted"],
  [{ standing: "delivered", queuedAt: "2026-02-27T10:00:00.000Z" }, "not-submitted"],
  [{ standing: "of-a-newer-core" }, "unreachable"],
])("a draft is given up only when its own send arrived or is still owed: %j", (row, outcome) => {
  const listing = readOutboxListing({ outcome: "ok", items: [{ ...ROW, ...row }] });
  expect(answerToInterruptedSend(SEND, listing)?.outcome).toBe(outcome);
});
