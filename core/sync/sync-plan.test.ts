/*
 * Plans a single file from its three hashes and checks both the action and the base remembered
 * afterwards, then sorts paths into those that sync and those that stay out.
 */
import { expect, test } from "vitest";

import { baseAfterSync, isSyncablePath, planSync } from "./sync-plan.ts";

/**
 * A dash gives an empty map: that side lacks the file.
 */
const side = (hash: string) => new Map(hash === "-" ? [] : [["a.md", hash]]);

// In "X - Z" both sides differ from the base, and with no account file to win, nothing is
// remembered.
test.for([
  ["A A Z", undefined, "A"],
  ["- - B", undefined, undefined],
  ["B A A", "push", "B"],
  ["- A A", "push-delete", undefined],
  ["A B A", "pull", "B"],
  ["A - A", "pull-delete", undefined],
  ["X - -", "push", "X"],
  ["- Y -", "pull", "Y"],
  ["X Y -", "conflict", "Y"],
  ["- Y Z", "conflict", "Y"],
  ["X - Z", "conflict", undefined],
] as const)("here, account and base %s", ([sides, kind, remembered]) => {
  const [local, remote, base] = [side(sides[0]!), side(sides[2]!), side(sides[4]!)];
  const plan = planSync(local, remote, base);
  expect([plan.actions[0]?.kind, baseAfterSync(local, remote, plan).get("a.md")]).toEqual([kind, remembered]);
});

test("a device's own files and safety copies, and paths that lead out, take no part", () => {
  const own = [
    "",
    "/a.md",
    "a\\b.md",
    "a/../b.md",
    ".halvek/a.json",
    ".trashy/a.md",
    "a/.git/b.md",
    "a/Thumbs.db",
    "_pack-install-backup-2026-10-08T09-00-00-000Z/places/mill.md",
    "relationships.backup-2026-10-08T09-00-00-2/types.yaml",
    "places/mill.md.other-version-20261008T090000000Z.txt",
    "images/maps/coast-replaced-2026-10-08T09-00-00-000Z.map.svg",
  ];
  // Barred names count only as whole path segments, so my.git passes, and a leading dot matters
  // only at the top.
  const shared = [
    ".trash/1/a.md",
    "images/.cache/a.png",
    "a..b.md",
    "my.git/a.md",
    "_my-backup-plans/a.md",
    "images/maps/coast-replaced.map.svg",
  ];
  expect([...own, ...shared].filter(isSyncablePath)).toEqual(shared);
});
