/*
 * Checks which entry entryLinkTargets finds for an id that two entries of different types share,
 * at two spoiler thresholds.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../store/loaded-entry.ts";
import { entryLinkTargets } from "./link-targets.ts";

test("a link means the person, not a picture with the same id, whether both are shown or not", () => {
  const rows = [
    { type: "asset", entry: { id: "ann", name: "ann.png" }, parseErrors: [] },
    { type: "character", entry: { id: "ann", name: "Ann", spoiler_level: "hidden" }, parseErrors: [] },
  ] as unknown as LoadedEntry[];
  expect(entryLinkTargets(rows, "all").get("ann")).toEqual({ id: "ann", type: "character", name: "Ann" });
  expect(entryLinkTargets(rows, "all").get("ann", ["place", "asset"])).toMatchObject({ name: "ann.png" });
  // Ann's spoiler level hides her at this threshold, yet the lookup answers with her type, marked
  // hidden, and does not fall back to the picture.
  expect(entryLinkTargets(rows, "public").get("ann")).toMatchObject({ type: "character", isHidden: true });
});
