/** Against the real tools of the system where they are there, with small stand-ins on the path where a person would be. */
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { createFilePickers } from "./file-pickers.ts";
import { isNetworkUp } from "./network.ts";
import { openAddress, openFile } from "./open.ts";
import { quoteForDesktopEntry, registerProtocol } from "./protocol-registration.ts";
import { createSecureStrings } from "./secure-strings.ts";
import type { KeyringEntry } from "./secure-strings.ts";
import { moveToTrash } from "./trash.ts";
import { watchForWake } from "./wake-watch.ts";

let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "system-"));
});

// Runs after a failed test too, so a changed PATH or a fake clock never reaches the next one.
afterEach(async () => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  await rm(folder, { recursive: true, force: true });
});

/** A program on the path that notes its arguments, one a line, and then does as told. */
async function standIn(program: string, behaviour: string): Promise<() => Promise<string[]>> {
  const bin = join(folder, "bin");
  const notes = join(folder, `${program}.txt`);
  await mkdir(bin, { recursive: true });
  // The arguments are noted before the behaviour runs, so a call that is told to fail leaves its
  // notes as well. Each call overwrites the notes of the one before.
  await writeFile(join(bin, program), `#!/bin/sh\nprintf '%s\\n' "$@" > '${notes}'\n${behaviour}\n`);
  await chmod(join(bin, program), 0o755);
  vi.stubEnv("PATH", `${bin}${delimiter}${process.env["PATH"] ?? ""}`);
  // The last line break leaves an empty piece at the end, which the slice drops: "a\nb\n" gives a
  // and b.
  return async () => (await readFile(notes, "utf8")).split("\n").slice(0, -1);
}

/**
 * A keyring in memory whose state the tests can set and look at. The methods use `this`, so they
 * must be called on the object itself.
 */
function keyring(): KeyringEntry & { secret: Uint8Array | null; locked: boolean } {
  return {
    secret: null,
    locked: false,
    async read() {
      if (this.locked) throw new Error("locked");
      return this.secret;
    },
    async write(secret) {
      this.secret = secret;
    },
  };
}

test("secure strings are read again by the next start, and by nobody without the key", async () => {
  const entry = keyring();
  // The keyring is still empty, so this first call also makes the key and stores it. Each later
  // `createSecureStrings(entry)` starts with no key in memory and has to read that one.
  const hidden = await createSecureStrings(entry).encrypt("Größe ☃");
  expect(Buffer.from(hidden).includes("Gr")).toBe(false);
  await expect(createSecureStrings(entry).decrypt(hidden)).resolves.toBe("Größe ☃");

  // An empty keyring gets a new key of its own, with which the seal does not match.
  await expect(createSecureStrings(keyring()).decrypt(hidden)).rejects.toThrow("authenticate");
  const damaged = Uint8Array.from(hidden);
  // One flipped bit in the last byte, which belongs to the hidden text, is enough to break the
  // seal.
  damaged[damaged.length - 1]! ^= 1;
  await expect(createSecureStrings(entry).decrypt(damaged)).rejects.toThrow("authenticate");
});

test("a locked keyring is not available, keeps its key, and works once it is open", async () => {
  const entry = keyring();
  const hidden = await createSecureStrings(entry).encrypt("kept");
  // A second instance, because the first remembers its key and would never notice the lock.
  const strings = createSecureStrings(entry);
  entry.locked = true;
  await expect(strings.isAvailable()).resolves.toBe(false);
  entry.locked = false;
  // Works because the failed lookup was forgotten; a remembered rejection would fail here again.
  await expect(strings.decrypt(hidden)).resolves.toBe("kept");
});

test("a foreign key in the keyring is never written over", async () => {
  const entry = keyring();
  // Three bytes instead of 32, so the length check throws before anything is written.
  entry.secret = Uint8Array.of(1, 2, 3);
  await expect(createSecureStrings(entry).encrypt("x")).rejects.toThrow("not ours");
  expect(entry.secret).toEqual(Uint8Array.of(1, 2, 3));
});

test.runIf(process.platform === "linux")(
  "the trash takes a name with brackets, and a missing file is an error",
  async () => {
    // Keeps the test's files out of the person's own trash.
    vi.stubEnv("XDG_DATA_HOME", join(folder, "data"));
    // Read as a pattern, `[1]` matches the single sign 1, so "Map [1].md" would take the bystander
    // and leave the wanted file.
    const [wanted, bystander] = [join(folder, "Map [1].md"), join(folder, "Map 1.md")];
    await writeFile(wanted, "text");
    await writeFile(bystander, "text");
    await moveToTrash(wanted);
    expect([existsSync(wanted), existsSync(bystander)]).toEqual([false, true]);
    await expect(moveToTrash(wanted)).rejects.toThrow("ENOENT");
  },
);

test.runIf(process.platform === "linux")(
  "an opener's failure is told, and only an address with a scheme reaches it",
  async () => {
    // Ends with 4 when the target contains "bad", otherwise with 0.
    const notes = await standIn("xdg-open", 'case "$1" in *bad*) exit 4;; esac');
    await expect(openAddress("linux", "https://example.org/a b")).resolves.toBe(true);
    expect(await notes()).toEqual(["https://example.org/a%20b"]);
    await expect(openAddress("linux", "https://example.org/bad")).resolves.toBe(false);
    // Without a scheme it does not parse, so the answer is false before any opener starts.
    await expect(openAddress("linux", "--version")).resolves.toBe(false);

    // The leading dash does no harm, since the opener gets the whole path, which begins with a
    // slash.
    const file = join(folder, "-a picture.png");
    await expect(openFile("linux", file)).resolves.toBe("There is no such file any more.");
    await writeFile(file, "");
    await expect(openFile("linux", file)).resolves.toBe("");
    expect(await notes()).toEqual([file]);
  },
);

test.runIf(process.platform === "linux")(
  "Windows is asked to save under a name that it allows, whatever the thing is called",
  async () => {
    const asked = join(folder, "asked.json");
    // Answers like the real script, with a JSON list, and keeps the request it found in its
    // environment.
    await standIn("powershell.exe", `printf %s "$PICK_REQUEST" > '${asked}'; echo '["/a.png"]'`);
    const pickers = createFilePickers("win32");
    await expect(pickers?.showSave({ proposedPath: "Vale: where is Odo?.png" })).resolves.toBe("/a.png");
    expect(JSON.parse(await readFile(asked, "utf8"))).toMatchObject({ name: "Vale- where is Odo-.png" });
  },
);

test.runIf(process.platform === "linux")(
  "a scheme is registered with a command line that keeps odd paths whole",
  async () => {
    const notes = await standIn("xdg-mime", "");
    const registration = {
      scheme: "halvek",
      applicationName: "Tavro",
      executable: "/opt/a b/node",
      args: ["/x/50% $HOME.js"],
    };
    // The folder passed as data home receives the entry file, so the person's own registrations
    // stay untouched.
    await expect(registerProtocol("linux", registration, { XDG_DATA_HOME: folder })).resolves.toBe(true);
    expect(await notes()).toEqual(["default", "halvek-links.desktop", "x-scheme-handler/halvek"]);
    const entry = await readFile(join(folder, "applications", "halvek-links.desktop"), "utf8");
    // The space calls for quotes, `%` is doubled, and `$` first becomes `\$` and then, with its
    // backslash doubled, `\\$`.
    expect(entry).toContain(String.raw`Exec="/opt/a b/node" "/x/50%% \\$HOME.js" %u`);
    // Where no desktop is running, the system's opener would look for a program whose name has quotes.
    expect(quoteForDesktopEntry("/opt/Tavro-1.0")).toBe("/opt/Tavro-1.0");
    // The quote and the backslash each get a backslash, giving `a\"\\b`; doubling every backslash
    // then gives `a\\"\\\\b`.
    expect(quoteForDesktopEntry('a"\\b')).toBe(String.raw`"a\\"\\\\b"`);
  },
);

test("a computer with nothing but its own addresses is on no network", () => {
  // Holds just the two fields that `isNetworkUp` reads; the cast spares the rest.
  const card = (address: string, internal = false) => [{ address, internal }] as never;
  expect(isNetworkUp({ lo: card("127.0.0.1", true), wlan0: card("fe80::1") })).toBe(false);
  expect(isNetworkUp({ lo: card("127.0.0.1", true), wlan0: card("192.168.1.4") })).toBe(true);
});

test("a timer that rings minutes late means that the computer slept", () => {
  vi.useFakeTimers();
  let skipped = 0;
  const woke = vi.fn<() => void>();
  // The fake clock moves together with the timers, so `skipped` adds the time that passes without
  // any ringing, as in sleep.
  const stop = watchForWake(woke, () => Date.now() + skipped);
  // Six rings, each 10 seconds after the last, well under the limit of 40.
  vi.advanceTimersByTime(60_000);
  expect(woke).not.toHaveBeenCalled();
  skipped = 120_000;
  // The first ring measures 10 + 120 = 130 seconds and reports. The next two measure 10 again,
  // because the watch has caught up, so one sleep is told once.
  vi.advanceTimersByTime(30_000);
  expect(woke).toHaveBeenCalledTimes(1);
  stop();
});
