/** An installed build against a feed on this machine, from the first look to the replaced program. */
import { generateKeyPairSync } from "node:crypto";
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { AppUpdateStatus } from "../../../common/bridge/application.ts";
import type { ApplicationEvents } from "../../../runtime/index.ts";
import { cancellable, EventHub } from "../../../runtime/events.ts";
import { createAppUpdates, readUpdateChannel, UPDATE_CHANNEL_FILE } from "./update-controller-start.ts";
import { FeedUpdater } from "./update-installer.ts";
import { installUpdate } from "./update-installer-systems.ts";
import { publicKey, sha512Of, signed, startTestFeed } from "./update-testing.ts";
import type { TestFeed } from "./update-testing.ts";

const silent = { info: () => undefined, error: () => undefined };
/**
 * The installer's bytes. The description is built from their digest and length and the feed serves
 * them, so all three agree unless a test breaks one.
 */
const fresh = Buffer.from("#!/bin/sh\necho new\n");
let feed: TestFeed;
let folder: string;

beforeEach(async () => {
  feed = await startTestFeed();
  folder = await mkdtemp(join(tmpdir(), "installed-"));
  // Keeps the updater's cache inside the temporary folder, where the first test later changes the
  // pending installer.
  vi.stubEnv("XDG_CACHE_HOME", join(folder, "cache"));
  vi.spyOn(console, "log").mockImplementation(() => undefined);
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});

afterEach(async () => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await feed[Symbol.asyncDispose]();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Versions differ only in their first line; the installer behind them is the same. The relative
 * url is resolved against the feed's address.
 */
const descriptionOf = (version: string) => {
  const file = `{ url: Tavro.AppImage, sha512: "${sha512Of(fresh)}", size: ${fresh.length} }`;
  return `version: ${version}\nfiles:\n  - ${file}\n`;
};

/**
 * The name chooses the description that is published, so an offer under another name leaves
 * latest.yml untouched.
 */
function offer(version: string, name = "latest"): void {
  feed.files.set("/Tavro.AppImage", fresh);
  feed.files.set(`/${name}.yml`, signed(descriptionOf(version)));
}

/**
 * The event hub is real, so a test can emit the stages of a quit itself, while quit is a spy that
 * ends nothing.
 */
function fakeApplication() {
  const events = new EventHub<ApplicationEvents>();
  const quit = vi.fn<() => void>();
  const facts = {
    installed: true,
    version: "1.10.0",
    platform: "linux",
    resourcesFolder: folder,
    dataFolder: folder,
    dataFolderGivenOnCommandLine: false,
    relaunchesOnExit: false,
    setRelaunchOnExit: () => undefined,
  };
  // Calls through the hub, so the method keeps its receiver when it is handed over as a plain
  // property.
  const on: EventHub<ApplicationEvents>["on"] = (name, listener) => events.on(name, listener);
  // The platform is given again because the object above widens it to string, and the application
  // needs the literal.
  return { application: { ...facts, platform: "linux" as const, on, quit }, events, quit };
}

/**
 * Each call builds a new application and a new updates object over the same folder. Calling it
 * again therefore stands for the next run, which can build on what the last one left on disk.
 */
async function startInstalledCopy() {
  const { application } = fakeApplication();
  // Must be there before start. The cache name given here is the folder that the first test looks
  // into for the pending installer.
  await writeFile(
    join(folder, "app-update.yml"),
    `url: ${feed.address}\npublicKey: ${publicKey}\nupdaterCacheDirName: tavro-updater\n`,
  );
  const updates = createAppUpdates();
  const statuses: AppUpdateStatus[] = [];
  const announceReady = vi.fn<(version: string) => void>();
  await updates.start({
    application,
    announceReady,
    testReadyVersion: undefined,
    system: { on: () => () => undefined },
    announceStatus: (status) => void statuses.push(status),
  });
  return { updates, statuses, announceReady };
}

test("an installed copy finds, fetches and verifies a newer version; the next run knows it at once", async () => {
  // Older than the running 1.10.0, though a comparison as text would call it newer, since "9"
  // sorts after "1".
  offer("1.9.0");
  const first = await startInstalledCopy();
  expect((await first.updates.appUpdateCheckNow()).state).toBe("up-to-date");
  offer("1.11.0");
  await first.updates.appUpdateCheckNow();
  // Polled, because the check may answer before the download has ended.
  await expect.poll(() => first.updates.appUpdateStatus()).toEqual({ state: "ready", version: "1.11.0" });
  expect(first.announceReady).toHaveBeenCalledWith("1.11.0");

  const asked = feed.ranges.length;
  const second = await startInstalledCopy();
  await expect(second.updates.appUpdateCheckNow()).resolves.toEqual({ state: "ready", version: "1.11.0" });
  // No further range was asked for, so the second run took the installer from the disk.
  expect(feed.ranges).toHaveLength(asked);

  // Somebody changed the installer on the disk: it is fetched anew.
  await writeFile(join(folder, "cache", "tavro-updater", "pending", "Tavro.AppImage"), "evil");
  const third = await startInstalledCopy();
  await third.updates.appUpdateCheckNow();
  await expect.poll(() => third.updates.appUpdateStatus().state).toBe("ready");
  // The earlier download was renamed out of the partial folder, so nothing is left to resume from
  // and new ranges must be requested.
  expect(feed.ranges.length).toBeGreaterThan(asked);
});

// The cases are no signature, a signature by a key pair that the copy does not know, and a signed
// text whose digest was swapped afterwards, so that the signature no longer fits.
test.each([
  ["without a signature", (description: string) => Buffer.from(description)],
  ["signed by another key", (description: string) => signed(description, generateKeyPairSync("ed25519"))],
  [
    "whose digest was changed afterwards",
    (description: string) =>
      Buffer.from(
        signed(description)
          .toString()
          .replace(sha512Of(fresh), sha512Of(Buffer.from("evil"))),
      ),
  ],
])("nothing is taken from a feed %s", async (_what, publish) => {
  offer("1.11.0");
  // Replaces the properly signed description that the offer just published. The installer stays
  // available, so only the description can be the reason for refusing.
  feed.files.set("/latest.yml", publish(descriptionOf("1.11.0")));
  const { updates } = await startInstalledCopy();
  expect((await updates.appUpdateCheckNow()).state).toBe("failed");
  // The refusal comes before any piece of the installer is requested.
  expect(feed.ranges).toEqual([]);
});

test("the private channel is followed only by a copy whose file says exactly so", async () => {
  expect(readUpdateChannel(folder)).toBeNull();
  await writeFile(join(folder, UPDATE_CHANNEL_FILE), '{"channel":"Ostrel"}');
  // The name is compared with its case, so "Ostrel" counts as no channel, just like a missing
  // file.
  expect(readUpdateChannel(folder)).toBeNull();
  await writeFile(join(folder, UPDATE_CHANNEL_FILE), '{"channel":"ostrel"}');
  // Only ostrel.yml is published here, so the copy can become ready only by following that
  // channel.
  offer("2.0.0", "ostrel");
  const { updates } = await startInstalledCopy();
  await updates.appUpdateCheckNow();
  await expect.poll(() => updates.appUpdateStatus().state).toBe("ready");
});

test.each([
  ["3.0.0", { state: "ready", version: "3.0.0" }],
  ["3.0.0-beta", { state: "disabled", reason: "not-installed" }],
])(
  "a run from source that is to pretend %s is %j, and a restart only quits",
  async (testReadyVersion, status) => {
    const { application, quit } = fakeApplication();
    const updates = createAppUpdates();
    const system = { on: () => () => undefined };
    const silentPush = () => undefined;
    const announce = { announceStatus: silentPush, announceReady: silentPush };
    // Not installed, so the state can come only from the version it is to pretend. The beta
    // version is not accepted and leaves updates disabled.
    await updates.start({
      application: { ...application, installed: false },
      system,
      ...announce,
      testReadyVersion,
    });
    expect(updates.appUpdateStatus()).toEqual(status);
    // The answer tells whether a restart was begun: true goes with one quit, false with none.
    expect(updates.appUpdateRestart()).toBe(status.state === "ready");
    expect(quit).toHaveBeenCalledTimes(status.state === "ready" ? 1 : 0);
  },
);

test("a feed that anybody on the way could change is refused", () => {
  const options = {
    publicKey,
    cacheFolder: folder,
    request: fetch,
    log: silent,
    onExit: () => undefined,
  };
  const { application } = fakeApplication();
  expect(() => new FeedUpdater({ ...options, application, feedAddress: "http://feed.example/" })).toThrow(
    "safe",
  );
});

test("a ready update is installed when the quit really goes ahead, and started when a restart was asked for", async () => {
  offer("2.0.0");
  const { application, events, quit } = fakeApplication();
  const install = vi.fn<typeof installUpdate>();
  // Replaced by the action that the updater registers for the exit, so the test decides when the
  // process "ends".
  let exit = () => undefined as void;
  const updater = new FeedUpdater({
    feedAddress: feed.address,
    publicKey,
    cacheFolder: join(folder, "cache"),
    application,
    request: fetch,
    install,
    log: silent,
    onExit: (action) => void (exit = action),
  });
  // Waits for the download too, since there must be a verified installer before the quit begins.
  await (
    await updater.checkForUpdates()
  )?.download;

  // The event is prevented only after it was emitted, so a listener that looks at once would still
  // see it going ahead. The awaited promise lets microtasks that listeners queued run before the
  // next stage.
  const ask = async (stage: "before-quit" | "will-quit", prevented = false) => {
    const event = cancellable();
    events.emit(stage, event);
    if (prevented) event.preventDefault();
    await Promise.resolve();
  };
  updater.quitAndInstall();
  expect(quit).toHaveBeenCalledOnce();
  // Held for a save that still runs, and then asked again.
  await ask("before-quit", true);
  await ask("before-quit");
  // Even this late stage can be held, and an exit after it must not install.
  await ask("will-quit", true);
  exit();
  expect(install).not.toHaveBeenCalled();
  await ask("will-quit");
  exit();
  // The wish to restart outlives both held attempts, so the new version is started afterwards.
  expect(install).toHaveBeenCalledWith(
    {
      path: join(folder, "cache", "pending", "Tavro.AppImage"),
      sha512: sha512Of(fresh),
      isAdminRightsRequired: false,
    },
    expect.objectContaining({ startAfterwards: true }),
  );
});

/**
 * The digest fits the bytes, so the check that installUpdate makes first passes unless a test
 * overrides it.
 */
async function downloaded() {
  const path = join(folder, "new");
  await writeFile(path, fresh);
  return { path, sha512: sha512Of(fresh), isAdminRightsRequired: false };
}

test.runIf(process.platform === "linux")(
  "the program's one file is replaced by the new one, unless that is damaged",
  async () => {
    const program = join(folder, "Tavro.AppImage");
    await writeFile(program, "old");
    // The executable may be empty, because on Linux the file to replace is taken from APPIMAGE
    // alone.
    const how = {
      platform: "linux",
      executable: "",
      startAfterwards: false,
      env: { APPIMAGE: program },
    } as const;
    const installer = await downloaded();
    // The digest is compared before the platform is looked at, so the program has not been touched
    // when this throws.
    expect(() => installUpdate({ ...installer, sha512: sha512Of(Buffer.from("other")) }, how)).toThrow(
      "damaged",
    );
    await expect(readFile(program, "utf8")).resolves.toBe("old");
    installUpdate(installer, how);
    await expect(readFile(program)).resolves.toEqual(fresh);
  },
);

// The platform is an option, so the macOS path runs on Linux with a script in place of ditto.
test.runIf(process.platform === "linux")(
  "a bundle that cannot be unpacked leaves the old one in place",
  async () => {
    const bin = join(folder, "bin");
    // The bundle is found as the part of this path that ends in .app before /Contents/, here
    // Tavro.app in the temporary folder.
    const executable = join(folder, "Tavro.app", "Contents", "MacOS", "node");
    await mkdir(join(folder, "Tavro.app", "Contents", "MacOS"), { recursive: true });
    await mkdir(bin);
    await writeFile(executable, "old");
    // The folder goes first in PATH, so the bare name ditto finds the script written below.
    vi.stubEnv("PATH", `${bin}:${process.env["PATH"] ?? ""}`);
    const how = { platform: "darwin", env: {}, executable, startAfterwards: false } as const;
    const ditto = async (script: string) => {
      await writeFile(join(bin, "ditto"), `#!/bin/sh\n${script}\n`);
      await chmod(join(bin, "ditto"), 0o755);
    };

    const installer = await downloaded();
    // A failing status throws before any rename, so the old bundle never moves; the work folder is
    // removed all the same.
    await ditto("exit 1");
    expect(() => installUpdate(installer, how)).toThrow("could not be unpacked");
    await expect(readFile(executable, "utf8")).resolves.toBe("old");
    // The arguments are -x, -k, the archive and the work folder, so $4 is where the new bundle
    // must appear. The archive is never read, so its bytes need not be a zip.
    await ditto('mkdir -p "$4/Tavro.app/Contents/MacOS" && echo new > "$4/Tavro.app/Contents/MacOS/node"');
    installUpdate(installer, how);
    // The old bundle was moved into the work folder and deleted with it. The line break comes from
    // echo.
    await expect(readFile(executable, "utf8")).resolves.toBe("new\n");
  },
);
