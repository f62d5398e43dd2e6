/*
 * Makes the system's rename fail each time and checks for which platform and code renamePatiently
 * tries again.
 */
import fs from "node:fs";

import { afterEach, expect, test, vi } from "vitest";

import { renamePatiently } from "./patient-rename.ts";

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test.each([
  ["win32", "EPERM", true],
  ["win32", "EACCES", true],
  ["win32", "ENOENT", false],
  ["linux", "EACCES", false],
] as const)(
  "on %s, %s is waited out: %s; in the end the system's error is thrown",
  async (platform, code, isRetried) => {
    vi.useFakeTimers();
    const rename = vi.spyOn(fs, "renameSync").mockImplementation(() => {
      throw Object.assign(new Error("refused"), { code });
    });
    const failure = renamePatiently("a", "b", platform).catch((error: unknown) => error);
    // The nine pauses, 10 + 20 + 40 + 80 + 150 + 300 + 400 + 500 + 500, come to exactly 2000 ms;
    // then the tenth failure is thrown.
    await vi.advanceTimersByTimeAsync(2000);
    expect(await failure).toMatchObject({ code });
    expect(rename.mock.calls.length > 1).toBe(isRetried);
  },
);
