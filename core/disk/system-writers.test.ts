/*
 * Checks the two halves that keep system writers out of a world with history: the decision whether
 * a writer may write, and the permits that a drain waits for. The decision reads the disk and the
 * quiesce flag, while permits and flag live in module memory under the resolved root. So the tests
 * use a fresh folder each time and clear the flag as well as the files.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import {
  beginSystemWriteQuiesce,
  drainSystemWrites,
  endSystemWriteQuiesce,
  withSystemWriteSlot,
} from "./system-write-quiesce.ts";
import {
  SYSTEM_WRITER_IDS,
  SYSTEM_WRITER_POLICIES,
  systemChangeSetWriterProblem,
  systemWriteAllowed,
} from "./system-writers.ts";

let root: string;
beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), "writers-"));
});
afterEach(async () => {
  endSystemWriteQuiesce(root);
  await rm(root, { recursive: true, force: true });
});

/** A writer that holds its permit until told to finish. */
function busyWriter(): { done: Promise<unknown>; finish: () => void } {
  // The promise runs its callback at once, so `finish` is the real resolver before it is returned.
  // The permit is also taken by then, because withSystemWriteSlot counts it before its first
  // await.
  let finish = (): void => undefined;
  const work = new Promise<void>((resolve) => (finish = resolve));
  return { done: withSystemWriteSlot(root, () => work), finish };
}

test("every registered writer stops once history is on", async () => {
  for (const writer of SYSTEM_WRITER_IDS) {
    expect(await systemWriteAllowed(root, writer)).toEqual({ allowed: true });
  }
  await mkdir(path.join(root, ".halvek/uid"), { recursive: true });
  // An empty journal is enough: its presence counts, not its content.
  await writeFile(path.join(root, ".halvek/uid/change-journal.log"), "");
  for (const writer of SYSTEM_WRITER_IDS) {
    const { policy, afterActivation } = SYSTEM_WRITER_POLICIES[writer];
    expect(await systemWriteAllowed(root, writer)).toEqual({
      allowed: false,
      writer,
      policy,
      reason: `${writer} (${policy}) did not write: revision lineage is active for this world (.halvek/uid/change-journal.log). ${afterActivation}`,
    });
  }
});

test("a writer that nobody registered is refused", async () => {
  // Every object inherits `toString`, so a plain lookup in the policy table would find something.
  // Only the table's own keys count.
  expect(await systemWriteAllowed(root, "toString" as "readme:ensure")).toMatchObject({ allowed: false });
});

test("the switch-on waits for running writers and refuses new ones", async () => {
  expect(await drainSystemWrites(root)).toBe("drained");
  const outer = busyWriter();
  const inner = busyWriter();
  beginSystemWriteQuiesce(path.join(root, "."));
  let drained = false;
  const drain = drainSystemWrites(root).then((result) => {
    drained = true;
    return result;
  });

  // A late writer still gets a permit, and the refusal comes from the decision inside it. The
  // count goes from 2 to 3 and back to 2, so the drain is not woken.
  const late = await withSystemWriteSlot(root, () => systemWriteAllowed(root, "readme:ensure"));
  expect(late).toMatchObject({ allowed: false, reason: expect.stringContaining("being turned on") });

  inner.finish();
  await inner.done;
  // One permit is left. The drain wakes only when the count reaches 0.
  expect(drained).toBe(false);
  outer.finish();
  expect(await drain).toBe("drained");

  endSystemWriteQuiesce(root);
  expect(await systemWriteAllowed(root, "readme:ensure")).toEqual({ allowed: true });
});

test("a drain gives up on a writer that does not finish, and a failed writer gives its permit back", async () => {
  const slow = busyWriter();
  expect(await drainSystemWrites(root, 5)).toBe("timeout");
  slow.finish();
  await slow.done;
  await expect(withSystemWriteSlot(root, () => Promise.reject(new Error("disk full")))).rejects.toThrow(
    "disk full",
  );
  // The rejected writer gave its permit back on the way out. Had it not, the count would stay at 1
  // and this would end in a timeout.
  expect(await drainSystemWrites(root)).toBe("drained");
});

test("only ongoing writers may start a system change set", () => {
  expect(SYSTEM_WRITER_IDS.filter((writer) => systemChangeSetWriterProblem(writer) === null)).toEqual([
    "schemas:self-heal",
    "pack-registry:migration",
  ]);
  expect(systemChangeSetWriterProblem("readme:ensure")).toBe(
    "'readme:ensure' is disabled-after-activation: it never writes once lineage is active, so it has no system ChangeSet route",
  );
  expect(systemChangeSetWriterProblem("nobody")).toBe("'nobody' is not a registered system writer");
  // Putting a symbol into a template string throws, so the message names its type instead.
  expect(systemChangeSetWriterProblem(Symbol("odd"))).toContain("is not a registered system writer");
});
