/*
 * Checks that readProvenance drops malformed provenance piece by piece, without throwing and
 * without losing the sound pieces beside it.
 */
import { expect, test } from "vitest";

import { readProvenance } from "./provenance.ts";

test("keeps of an entry's provenance only what has the right shape", () => {
  expect(
    readProvenance({
      pack_origin: "the-tessmark",
      confidence: "very",
      verification_status: "skipped",
      sources: [{ id: "A1", citation: "Tide-book" }, { id: "B7" }, "a letter"],
      variants_disputes: [
        { topic: "Whose widow", sources: ["A1", 7], notes: 3 },
        { topic: "No list", sources: "A1" },
      ],
    }),
  ).toEqual({
    verification_status: "skipped",
    sources: [{ id: "A1", citation: "Tide-book" }],
    variants_disputes: [{ topic: "Whose widow", sources: ["A1"] }],
  });
  // A list with nothing usable in it leaves its key out, instead of giving an empty list.
  expect(readProvenance({ sources: "none", variants_disputes: [null] })).toEqual({});
});
