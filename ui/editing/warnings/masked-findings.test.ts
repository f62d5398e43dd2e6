import { expect, test } from "vitest";

import type { LoreReviewFinding } from "../../../common/review-findings.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { findingToWarning } from "./entry-warnings.ts";
import { isFindingMasked } from "./masked-findings.ts";

const row = (id: string, fields: object = {}) =>
  ({
    type: "character",
    entry: { id, name: id, entry_type: "character", ...fields },
    body: "",
  }) as LoadedEntry;

test("a finding on an open entry is held back when it speaks of a hidden one", () => {
  const mira = row("mira");
  const entries = [mira, row("oda"), row("traitor", { spoiler_level: "hidden" })];
  const about = (id: string) => {
    const finding = {
      id: "f",
      entry_id: "mira",
      title: "Two fathers",
      description: "",
      related_entry_ids: [id],
    };
    return findingToWarning(finding as LoreReviewFinding, new Map([["mira", mira]]));
  };
  expect(isFindingMasked(about("traitor"), mira, entries, "public")).toBe(true);
  expect(isFindingMasked(about("traitor"), mira, entries, "all")).toBe(false);
  expect(isFindingMasked(about("oda"), mira, entries, "public")).toBe(false);
});
