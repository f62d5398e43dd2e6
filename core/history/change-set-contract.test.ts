/*
 * Pins down which strings pass as revision timestamps and as paths inside a world, and which
 * producer a change set may name for its content.
 */
import { expect, test } from "vitest";

import {
  isRootRelativePath,
  isValidRevisionTimestamp,
  isValidRevisionUid,
  mintOperationUid,
  producedByFor,
  provenanceProblem,
} from "./change-set-contract.ts";

// 2000 is a leap year because 400 divides it, and 1900 is not. An offset is required, and second
// 60, hour 24 and a trailing line break are refused.
test.each([
  ["2024-02-29T12:00:00Z", true],
  ["2000-02-29T00:00:00Z", true],
  ["2026-03-01T10:00:00.123456789+05:30", true],
  ["0000-01-01T00:00:00-00:00", true],
  ["2023-02-29T12:00:00Z", false],
  ["1900-02-29T00:00:00Z", false],
  ["2026-04-31T00:00:00Z", false],
  ["2026-03-01T10:00:00", false],
  ["2026-03-01t10:00:00z", false],
  ["2026-03-01T10:00Z", false],
  ["2026-03-01T23:59:60Z", false],
  ["2026-03-01T24:00:00Z", false],
  ["2026-03-01T10:00:00.Z", false],
  ["2026-03-01T10:00:00+24:00", false],
  ["2026-03-01T10:00:00Z\n", false],
])("%j is a revision timestamp: %s", (value, expected) => {
  expect(isValidRevisionTimestamp(value)).toBe(expected);
});

// "..." is an ordinary name, while "." and ".." are refused as segments. A single letter before a
// colon reads as a drive, so "C:x" fails and "ab:c" passes.
test.each([
  ["a/b", true],
  ["a\\b", true],
  [".hidden/x", true],
  ["...", true],
  ["ab:c", true],
  ["", false],
  ["/a", false],
  ["\\a", false],
  ["C:x", false],
  ["a//b", false],
  ["a/", false],
  ["./a", false],
  ["a/../b", false],
  ["a\0", false],
])("%j is a path inside the world: %s", (value, expected) => {
  expect(isRootRelativePath(value)).toBe(expected);
});

test("only what a user started may carry a model's or an older text", () => {
  expect(isValidRevisionUid(mintOperationUid())).toBe(true);
  // Generated content stays mechanical even when a user started it with a model, and so does
  // authored content from the system.
  expect(producedByFor("generated", "user", "ai")).toBe("mechanical");
  expect(producedByFor("authored", "system", "human")).toBe("mechanical");
  expect(producedByFor("authored", "user", "ai")).toBe("ai");
  expect(producedByFor("authored", "pack_import")).toBe("human");

  expect(provenanceProblem("user", "ai")).toBeNull();
  // A producer left undefined is no problem for a system change set.
  expect(provenanceProblem("system", undefined)).toBeNull();
  expect(provenanceProblem("migration", "ai")).toBe(
    "a migration ChangeSet carries only mechanically produced content, never 'ai'",
  );
  expect(provenanceProblem("pack_import", "ai")).toContain("AI-produced content lands only");
  expect(provenanceProblem(undefined, "historical")).toContain("restored historical content lands only");
});
