/*
 * Takes one real folder through the three answers of the clean-up: a file that is there, one that
 * is gone, and one that cannot be unlinked.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { expect, test, vi } from "vitest";

import { cleanupLegacyBrokerCredentials } from "./retired-credential.ts";

test("the retired credential is removed once, and what cannot be removed is told by its error code alone", async () => {
  const folder = await mkdtemp(join(tmpdir(), "credential-"));
  const file = join(folder, "halvek-broker-auth.json");
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const log = vi.spyOn(console, "log").mockImplementation(() => undefined);
  try {
    await writeFile(file, "secret");
    expect(await cleanupLegacyBrokerCredentials(folder)).toBe("removed");
    expect(await cleanupLegacyBrokerCredentials(folder)).toBe("absent");
    expect([log.mock.calls.length, warn.mock.calls.length]).toEqual([1, 0]);
    // A folder under the file's name makes `unlink` fail with something other than "not found";
    // which code it gives depends on the platform, hence the two in the pattern.
    await mkdir(file);
    expect(await cleanupLegacyBrokerCredentials(folder)).toBe("failed");
    expect(warn.mock.calls[0]?.[0]).toMatch(/file \((EISDIR|EPERM)\); will retry next launch$/);
  } finally {
    vi.restoreAllMocks();
    await rm(folder, { recursive: true });
  }
});
