/*
 * Checks the wording of sync results on plain data, with no store and no card. One test covers the
 * sums behind the summary. The other builds a small world of open and hidden entries and follows
 * its names through single files, skipped files and failure messages.
 */
import { expect, test } from "vitest";

import { row } from "../../../test/builder-worlds.ts";
import { failureText, namesInFiles, skippedFileText, syncedFileName, syncSummaryText } from "./sync-texts.ts";

test("a file that had been removed here is not said to be in the Bin", () => {
  // The one conflict is also the one returned, so 1 - 1 - 0 leaves nothing for the part that
  // speaks of the Bin. The 7 files that were the same are not mentioned at all.
  const nothing = { ok: true, pushed: 0, pulled: 0, deleted: 0, same: 7 } as const;
  expect(syncSummaryText({ ...nothing, conflicts: ["places/mill.md"], returned: 1 })).toBe(
    "Synced: 1 removed here but changed elsewhere, and so back.",
  );
});

// The picture heir.png belongs to Oda, who is open, and to the asset Heir, which is hidden, and
// the hidden one must win. The second relationship is hidden because one of its ends is.
test("files are called as the person knows them, and nothing tells the name of what is hidden", () => {
  const secret = { spoiler_level: "hidden" };
  const world = {
    entries: [
      row("place", "Pump-House", { name: "Pump House" }),
      row("character", "Oda", { images: [{ path: "images/oda.png" }, { path: "images/heir.png" }] }),
      row("asset", "Heir", { file_path: "images/heir.png", ...secret }),
      row("language", "Cant", secret),
      row("character", "Spy", secret),
    ],
    threshold: "public",
    types: [],
    pickLists: [{ id: "leaf-count", name: "Leaves of a Book" }],
    calendars: [],
    relationships: [
      { id: "1", from_entry_id: "oda", to_entry_id: "pump-house" },
      { id: "2", from_entry_id: "oda", to_entry_id: "spy" },
    ],
  } as const;
  const names = namesInFiles(world);
  const called = Object.entries({
    "places/pump-house.md": "Pump House",
    "images/oda.png": "Picture “Oda”",
    "images/heir.png": "Hidden entry",
    "_enums/leaf-count.yaml": "Pick list “Leaves of a Book”",
    "_world/variables.yaml": "Variables",
    "relationships/1.yaml": "Relationship “Oda and Pump House”",
    "relationships/2.yaml": "Hidden entry",
    "languages/cant/vocabulary/oar.md": "Hidden entry",
    "languages/tide/vocabulary/oar.md": "Word “oar”",
    "notes/list.txt": "notes/list.txt",
    ".trash/4f2a/tombstone.json": "Record of the Bin",
  });
  // Compares all pairs at once, so a failure shows each wrong name together with its path.
  expect(called.map(([path]) => [path, syncedFileName(path, names)])).toEqual(called);

  // The reason quotes the path, as real ones may. It is kept with the name put in for an open
  // entry and dropped whole for a hidden one.
  const left = (path: string) => skippedFileText({ path, reason: `${path} waits for the next one.` }, names);
  expect(left("places/pump-house.md")).toBe("Pump House waits for the next one.");
  expect(left("characters/spy.md")).toBe("Hidden entry: its file was left alone.");
  expect(failureText("characters/spy.md and places/pump-house.md were changed.", names)).toBe(
    "Hidden entry and Pump House were changed.",
  );
});
