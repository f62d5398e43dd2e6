/*
 * Checks how the facts of a build become the rows of the settings and the line to copy, once with
 * a full record and once with a commit that is not known.
 */
import { expect, test } from "vitest";

import { buildInfoRows, type BuildInfo } from "./build-info.ts";

const build: BuildInfo = {
  version: "1.4.0",
  builtAt: "2026-12-24T10:00:00Z",
  commit: "abc1234",
  commitDate: "2026-12-23T12:00:00Z",
  localChanges: true,
};
const codeOf = (info: BuildInfo) => buildInfoRows(info, "en-GB").rows.find(([name]) => name === "Code")?.[1];

test("names the code, its day and changes that were not committed", () => {
  expect(codeOf(build)).toBe("abc1234, from 23 December 2026, plus local changes");
  expect(codeOf({ ...build, commitDate: "", localChanges: false })).toBe("abc1234");
  expect(buildInfoRows(build, "en-GB").copyText).toBe(
    "Tavro 1.4.0, built 2026-12-24T10:00:00Z, code abc1234 (with uncommitted changes)",
  );
});

test("says nothing about changes to code that it does not know", () => {
  // The spread keeps localChanges true, so this shows that an unknown commit silences the words
  // about changes in both the row and the copied line.
  const unknown = { ...build, builtAt: "", commit: "unknown" };
  expect(codeOf(unknown)).toBe("Unknown");
  expect(buildInfoRows(unknown, "en-GB").copyText).toBe("Tavro 1.4.0, built unknown, code unknown");
});
