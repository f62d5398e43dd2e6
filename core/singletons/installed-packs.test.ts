/*
 * Runs the planner of the installed-packs registry purely as text in and text out, so no world
 * folder is needed. Each case hands it a prior YAML text and one action, then compares the text
 * that comes back, null for no change, or the refusal thrown. Most cases load the result again and
 * compare values; only the first pins the exact text.
 */
import { expect, test } from "vitest";

import type { InstalledPackRecord } from "../../common/packs/installed.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { planInstalledPacksAction } from "./installed-packs.ts";

const plan = (prior: string | null, action: object) =>
  planInstalledPacksAction(prior, { family: "installed-packs", ...action });

/**
 * Shared by the cases below. The planner changes rows that it parsed from the prior text, so a
 * rename leaves this object as it is.
 */
const record: InstalledPackRecord = {
  pack_uid: "river-folk",
  installed_version: "1.0.0",
  artifact_sha256: "abc",
  installed_at: "2026-10-08T09:15:30.123Z",
  update_lineage_supported: true,
  entries: [{ key: "k", entry_type: "character", entry_id: "ada", object_uid: "u", baseline: "b" }],
};
const renameEntry = { type: "character", from: "ada", to: "ida" };

test("writes the file that worlds hold", () => {
  // A prior text holding only a comment loads as nothing and counts as an empty list. The quotes
  // around the time keep YAML from reading it back as a timestamp.
  expect(plan("# nothing yet\n", { add: record })).toBe(`installed:
  - pack_uid: river-folk
    installed_version: 1.0.0
    artifact_sha256: abc
    installed_at: '2026-10-08T09:15:30.123Z'
    update_lineage_supported: true
    entries:
      - key: k
        entry_type: character
        entry_id: ada
        object_uid: u
        baseline: b
`);
});

test("every change carries along what it is not about", () => {
  // `later` stands for a field that the planner does not know, at the level of the row and of the
  // entry.
  const other = {
    pack_uid: "hill-folk",
    later: 1,
    entries: [{ entry_type: "character", entry_id: "bo", later: 2 }],
  };
  const prior = yamlCompat.dump({
    note: { by: "hand" },
    installed: [other, "no row", { ...record, later: 3 }],
  });
  const after = (action: object) => yamlCompat.load(plan(prior, action) ?? "");
  const holding = (...rows: unknown[]) => ({ installed: [other, "no row", ...rows], note: { by: "hand" } });
  const third = { ...record, pack_uid: "sea-folk" };

  expect(after({ remove: "river-folk" })).toEqual(holding());
  // A replacement takes the place of the whole row, so `later: 3` goes with the old one, while an
  // add or a rename keeps it.
  expect(after({ replace: record })).toEqual(holding(record));
  expect(after({ add: third })).toEqual(holding({ ...record, later: 3 }, third));
  expect(after({ renameEntry })).toEqual(
    holding({
      ...record,
      later: 3,
      entries: [{ ...record.entries[0], entry_id: "ida", installed_as: "ada" }],
    }),
  );
  // The id matches but the type does not, so no entry is touched and the answer is null.
  expect(plan(prior, { renameEntry: { ...renameEntry, type: "place" } })).toBeNull();
  expect(() => plan(prior, { add: record })).toThrow("already installed at version 1.0.0");
  expect(() => plan(prior, { remove: "sea-folk" })).toThrow("no row to remove");
});

test("an entry that an update let go follows its new name too, or the pack's texts would lead to the old one", () => {
  // With `entries` empty, the rename can only succeed by reaching the `forgotten` list.
  const forgotten = [{ key: "f", entry_type: "character", entry_id: "ada" }];
  const prior = yamlCompat.dump({ installed: [{ ...record, entries: [], forgotten }] });
  expect(yamlCompat.load(plan(prior, { renameEntry }) ?? "")).toMatchObject({
    installed: [{ forgotten: [{ entry_id: "ida" }] }],
  });
});

test("of two entries to which the author gave one key, the renamed one follows its name", () => {
  const [ada] = record.entries;
  // Both entries carry the key "k" and differ only in `entry_id`, so the key alone cannot tell
  // which one was renamed.
  const prior = yamlCompat.dump({ installed: [{ ...record, entries: [ada, { ...ada, entry_id: "bo" }] }] });
  expect(yamlCompat.load(plan(prior, { renameEntry }) ?? "")).toMatchObject({
    installed: [{ entries: [{ entry_id: "ida" }, { entry_id: "bo" }] }],
  });
});

// One text for each way of being unreadable: `installed` is null, which the default for a missing
// key does not cover; the top level is no mapping; the YAML does not parse.
test.each(["installed:", "- a list", "installed: ["])("never writes over %j", (prior) => {
  for (const action of [{ add: record }, { replace: record }, { remove: "river-folk" }, { renameEntry }]) {
    expect(() => plan(prior, action)).toThrow("never rewritten over");
  }
});
