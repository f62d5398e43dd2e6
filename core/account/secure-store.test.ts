/*
 * Runs the secure store against real files in a temporary folder, with a keyring that each test
 * can swap or take away. Items are written through the store, then read back both through it and
 * straight from the disk, so encryption, file mode and leftovers are checked as they really are.
 * The last cases cover failing deletion and the age limits of the reset marker, which is kept in
 * the same storage.
 */
import { randomBytes } from "node:crypto";
import fs from "node:fs";
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";

import { createSecureStrings } from "../../runtime/system/secure-strings.ts";
import { markRecoveryPending, readRecoveryPending } from "./recovery-marker.ts";
import {
  canPersistSession,
  clearAccountSession,
  configureSecureStores,
  createSecureItemStore,
  eraseAccountSession,
  hasAccountSession,
  readSecureItem,
  SESSION_FILENAME,
  SESSION_STORAGE_KEY,
  writeSecureItem,
} from "./secure-store.ts";

let dataFolder: string;
const sessionFile = () => join(dataFolder, SESSION_FILENAME);

/**
 * With null, reading the key rejects, as on a machine without a keyring. Calling this again in a
 * test keeps the folder and its file but changes the key, which is how a value from another
 * computer is imitated.
 */
function withKeyring(key: Buffer | null): void {
  const read = async () => key ?? Promise.reject(new Error("no keyring"));
  configureSecureStores({ dataFolder, secureStrings: createSecureStrings({ read, write: async () => {} }) });
}

beforeEach(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), "tavro-secure-"));
  withKeyring(randomBytes(32));
  // Spying on a method that is already spied on can hand back the same spy, so earlier calls are
  // cleared: one test below inspects everything that was logged.
  vi.spyOn(console, "warn")
    .mockImplementation(() => {})
    .mockClear();
});

afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(dataFolder, { recursive: true });
});

test("values written at the same time are all kept, encrypted, in a file for this user alone", async () => {
  // None of the writes waits for another, so a store that read and rewrote the file without
  // queueing would lose some. The key "__proto__" would vanish if it were assigned on an ordinary
  // object.
  await Promise.all(["a", "__proto__", "c"].map((key) => writeSecureItem(key, `secret of ${key}`)));
  expect(await readSecureItem("__proto__")).toEqual({ kind: "ok", value: "secret of __proto__" });
  const stored = Object.entries(JSON.parse(await readFile(sessionFile(), "utf8")) as Record<string, string>);
  expect(stored.map(([key]) => key)).toEqual(["a", "__proto__", "c"]);
  // Decoding first matters: text that was merely base64-encoded would otherwise pass as encrypted.
  expect(stored.filter(([, value]) => Buffer.from(value, "base64").includes("secret"))).toEqual([]);
  // Windows has no owner-only mode bits, and Node reports 0o666 there for a writable file.
  expect((await stat(sessionFile())).mode & 0o777).toBe(process.platform === "win32" ? 0o666 : 0o600);
});

test("a write that was asked before a sign-out does not outlive it", async () => {
  // The write is asked first and not awaited. An empty folder afterwards also shows that no
  // temporary file stays behind.
  await Promise.all([writeSecureItem(SESSION_STORAGE_KEY, "late"), clearAccountSession()]);
  expect(await readdir(dataFolder)).toEqual([]);
});

test("without a keyring nothing is stored, and what was stored is left alone", async () => {
  await writeSecureItem("a", "kept");
  const before = await readFile(sessionFile());
  withKeyring(null);
  expect(await canPersistSession()).toBe(false);
  expect(await writeSecureItem("b", "secret")).toMatchObject({ ok: false });
  expect(await readSecureItem("a")).toEqual({ kind: "storage-unavailable" });
  expect(await readFile(sessionFile())).toEqual(before);
});

test("another computer's value, and a plain one without its switch, read as corrupt", async () => {
  await writeSecureItem(SESSION_STORAGE_KEY, "foreign");
  withKeyring(null);
  vi.stubEnv("DEVADIDOV_ALLOW_PLAINTEXT_BROKER_TOKEN_FOR_TESTS", "1");
  await writeSecureItem("plain", "text");
  expect(await readSecureItem("plain")).toEqual({ kind: "ok", value: "text" });
  vi.unstubAllEnvs();
  // This key is new, not the one from the start of the test, so the first value cannot be
  // decrypted either. It still counts as a stored session below.
  withKeyring(randomBytes(32));
  expect(await readSecureItem("plain")).toEqual({ kind: "corrupt" });
  expect(await readSecureItem(SESSION_STORAGE_KEY)).toEqual({ kind: "corrupt" });
  expect(await hasAccountSession()).toBe(true);
});

test.each(["[]", "null", "secret, and no JSON"])(
  "a file holding %s is empty, and is not quoted in the log",
  async (text) => {
    await writeFile(sessionFile(), text);
    // The key "0" would find something if an array or a text were indexed like a mapping.
    expect(await readSecureItem("0")).toEqual({ kind: "absent" });
    await writeSecureItem("a", "new");
    expect(Object.keys(JSON.parse(await readFile(sessionFile(), "utf8")) as object)).toEqual(["a"]);
    // The message of a JSON syntax error can quote the start of the text, so logging it as it
    // stands would leak content.
    expect(JSON.stringify(vi.mocked(console.warn).mock.calls)).not.toContain("secret");
  },
);

test("a separate store has a file of its own", async () => {
  const other = createSecureItemStore("other.json", "other");
  await Promise.all([other.write("a", "theirs"), writeSecureItem("a", "ours")]);
  // The array is evaluated in order: the first call has something to remove, the second does not.
  expect([await clearAccountSession(), await clearAccountSession()]).toEqual([true, false]);
  expect(await other.read("a")).toEqual({ kind: "ok", value: "theirs" });
  for (const name of [SESSION_FILENAME, "../a.json", "a\\b.json"]) {
    expect(() => createSecureItemStore(name, "other")).toThrow("its own plain file name");
  }
});

test("a session file that cannot be deleted is emptied, and one that cannot be emptied is reported", async () => {
  const held = new Error("EBUSY");
  await writeSecureItem(SESSION_STORAGE_KEY, "secret");
  // Deleting fails on both attempts, but emptying fails only once. The first erase therefore has
  // no way left, and the second falls back to writing "{}". The secret is stored before this, so
  // that the single failure is not used up by that write.
  const spies = [
    vi.spyOn(fs.promises, "unlink").mockRejectedValue(held),
    vi.spyOn(fs.promises, "writeFile").mockRejectedValueOnce(held),
  ];
  // Named imports of built-in modules keep their old bindings until this call, so it is needed
  // after mocking and again after restoring.
  syncBuiltinESMExports();
  onTestFinished(() => {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  });
  expect(await eraseAccountSession()).toBe("still-stored");
  expect(await eraseAccountSession()).toBe("erased");
  expect(await readFile(sessionFile(), "utf8")).toBe("{}");
});

// Both limits are inclusive: exactly a day old still counts, and one millisecond more does not. A
// negative age is a marker dated ahead of the clock, tolerated up to 60,000 ms.
test.each([
  [86_400_000, "nell"],
  [86_400_001, null],
  [-60_000, "nell"],
  [-60_001, null],
])("a reset that was begun %d ms ago is resumed for %j", async (age, userId) => {
  await markRecoveryPending("nell", 1e12);
  expect(await readRecoveryPending(1e12 + age)).toBe(userId);
});
