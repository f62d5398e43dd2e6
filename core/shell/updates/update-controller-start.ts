/** Brings self-update to life in an installed build that has a feed; anywhere else it stays still. */
import { existsSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";

import type { AppUpdateStatus } from "../../../common/bridge/application.ts";
import type { Application, SystemServices } from "../../../runtime/index.ts";
import { EventHub } from "../../../runtime/events.ts";
import { isNetworkUp } from "../../../runtime/system/network.ts";
import { AppUpdateController } from "./update-controller.ts";
import type { AppUpdateEnv, AppUpdater, NudgeReason, UpdaterEvents } from "./update-controller.ts";
import { downloadResumably, pickUpdateFile } from "./update-download.ts";
import { FeedUpdater } from "./update-installer.ts";
import type { UpdatedApplication, UpdaterLog } from "./update-installer.ts";
import { yamlCompat } from "../../../common/yaml.ts";

/**
 * Lies in the data folder and holds JSON with a channel field; see readUpdateChannel.
 */
export const UPDATE_CHANNEL_FILE = "halvek-update-channel.json";
export const OSTREL_CHANNEL = "ostrel";
/**
 * The network's return is noticed up to a minute late, and an outage that falls between two looks
 * goes unseen.
 */
export const ONLINE_POLL_MS = 60_000;
const FEED_FILE = "app-update.yml";

export interface AppUpdateServices {
  readonly application: UpdatedApplication & Pick<Application, "installed" | "resourcesFolder">;
  readonly system: Pick<SystemServices, "on">;
  readonly announceStatus: (status: AppUpdateStatus) => void;
  readonly announceReady: (version: string) => void;
  /** The development switch; undefined in an installed build. */
  readonly testReadyVersion: string | undefined;
}

/** The application's own updates, from before they have started until the end. */
export interface AppUpdates {
  /**
   * Only the first call does anything; a later one resolves at once, even while the first is still
   * loading.
   */
  start(services: AppUpdateServices): Promise<void>;
  appUpdateStatus(): AppUpdateStatus;
  appUpdateCheckNow(): Promise<AppUpdateStatus>;
  /** Call it only when nothing unsaved stands in the way. False when no update is ready. */
  appUpdateRestart(): boolean;
  /** A good moment to look for an update: the window was turned to. */
  nudge(reason: NudgeReason): void;
}

/**
 * Until start has finished there is no controller, so each method has an answer of its own for
 * that time: a disabled status, false, or nothing at all.
 */
export function createAppUpdates(): AppUpdates {
  let controller: AppUpdateController | undefined;
  let started = false;
  const status = (): AppUpdateStatus =>
    controller?.getStatus() ?? { state: "disabled", reason: "not-installed" };
  return {
    async start(services) {
      if (started) return;
      // Set before the await, so that a second call during loading cannot build another controller
      // with its own timers and listeners.
      started = true;
      controller = await startAppUpdates(services);
    },
    appUpdateStatus: status,
    appUpdateCheckNow: async () => controller?.check() ?? status(),
    appUpdateRestart: () => controller?.restartToUpdate() ?? false,
    nudge: (reason) => void controller?.nudge(reason),
  };
}

async function startAppUpdates(services: AppUpdateServices): Promise<AppUpdateController> {
  const { application, announceStatus, announceReady, testReadyVersion = "" } = services;
  // The two omitted flags differ between the branches below, and each branch must set them.
  const env: Omit<AppUpdateEnv, "isPackaged" | "hasFeed"> = {
    announceStatus,
    announceReady,
    log: (text) => console.log(text),
    warn: (text) => console.warn(text),
    // Without unref a waiting timer would keep the process alive after everything else has ended.
    setTimer: (action, milliseconds) => void setTimeout(action, milliseconds).unref(),
    setRepeating: (action, milliseconds) => void setInterval(action, milliseconds).unref(),
  };

  // Plays a finished download in a build that is not installed. Only three plain numbers count:
  // 2.0.0 does, 2.0.0-beta does not.
  if (!application.installed && /^\d+\.\d+\.\d+$/.test(testReadyVersion)) {
    const never = () => undefined;
    // Both flags are forced to true, or the controller would begin as disabled and restartToUpdate
    // could not be tried. The timers do nothing, so no check is ever scheduled.
    const still = { ...env, isPackaged: true, hasFeed: true, setTimer: never, setRepeating: never };
    const controller = new AppUpdateController(
      inertUpdater(() => application.quit()),
      still,
    );
    controller.start();
    // Takes the same path as the updater's own event: the status becomes ready and the version is
    // announced.
    controller.onDownloaded(testReadyVersion);
    return controller;
  }

  const hasFeed = application.installed && existsSync(join(application.resourcesFolder, FEED_FILE));
  const loaded = hasFeed ? await loadUpdater(application) : undefined;
  // A missing feed file and a failed load both leave loaded undefined. An installed build then
  // reports no-feed, and start sets no timers; the inert updater only fills the place.
  const controller = new AppUpdateController(loaded?.updater ?? inertUpdater(() => undefined), {
    ...env,
    isPackaged: application.installed,
    hasFeed: loaded !== undefined,
    ...(loaded?.downloadFile && { downloadFile: loaded.downloadFile }),
  });
  controller.start();
  if (loaded) watchForNudges(controller, services.system);
  return controller;
}

/**
 * Without downloadFile the controller turns on the updater's own downloading.
 */
interface LoadedUpdater {
  readonly updater: AppUpdater;
  readonly downloadFile: AppUpdateEnv["downloadFile"];
}

/**
 * Never rejects: any failure is logged and answered with undefined, so a broken feed file cannot
 * stop the caller.
 */
async function loadUpdater(
  application: AppUpdateServices["application"],
): Promise<LoadedUpdater | undefined> {
  try {
    const text = await readFile(join(application.resourcesFolder, FEED_FILE), "utf8");
    // The empty object lets a file without content fail below with a clear message instead of a
    // type error.
    const { url, publicKey, updaterCacheDirName } = (yamlCompat.load(text) ?? {}) as Record<string, unknown>;
    if (typeof url !== "string") throw new Error(`${FEED_FILE} names no feed`);
    if (typeof publicKey !== "string") throw new Error(`${FEED_FILE} names no key`);
    // The name becomes a folder below the user's cache, so one with a slash or backslash is
    // refused. The fallback folder then serves, and downloading is left to the updater.
    const hasCache = typeof updaterCacheDirName === "string" && /^[^/\\]+$/.test(updaterCacheDirName);
    const cacheFolder = join(
      userCacheFolder(application.platform),
      hasCache ? updaterCacheDirName : "tavro-updater",
    );
    const updater = new FeedUpdater({
      feedAddress: url,
      publicKey,
      cacheFolder,
      application,
      request: fetch,
      log: updaterLogger(console),
    });
    const channel = readUpdateChannel(application.dataFolder);
    // The channel must be set before the updater is handed over, since the controller may check as
    // soon as it has started.
    applyUpdateChannel(updater, channel);
    if (channel !== null) console.warn(`[halvek] update channel: ${channel}`);
    const downloadFile = hasCache ? productionDownloader(url, cacheFolder, application.platform) : undefined;
    return { updater, downloadFile };
  } catch (error) {
    console.warn("[devadidov] self-update unavailable:", error);
    return undefined;
  }
}

/**
 * What is thrown in here rejects the promise, which the controller turns into the status
 * download-failed until the next check.
 */
function productionDownloader(
  feedAddress: string,
  cacheFolder: string,
  platform: string,
): NonNullable<AppUpdateEnv["downloadFile"]> {
  return async (info, onProgress) => {
    const file = pickUpdateFile(info, feedAddress, platform);
    if (file === null) throw new Error("latest.yml names no installer for this computer");
    const warn = (text: string) => console.warn(text);
    return downloadResumably({ file, cacheFolder, request: fetch, onProgress, warn });
  };
}

function userCacheFolder(platform: string): string {
  if (platform === "win32") return process.env["LOCALAPPDATA"] ?? join(homedir(), "AppData", "Local");
  if (platform === "darwin") return join(homedir(), "Library", "Caches");
  const given = process.env["XDG_CACHE_HOME"];
  // A relative XDG_CACHE_HOME is ignored, as the XDG rules ask: "cache" gives .cache in the home
  // folder, "/var/c" is taken as it is.
  return given?.startsWith("/") ? given : join(homedir(), ".cache");
}

/** The private channel that this copy follows, or null for the ordinary one. */
export function readUpdateChannel(dataFolder: string): typeof OSTREL_CHANNEL | null {
  // A missing file, broken JSON and a bare null all end in the catch and mean the ordinary
  // channel, as does any other channel name.
  try {
    const value: unknown = JSON.parse(readFileSync(join(dataFolder, UPDATE_CHANNEL_FILE), "utf8"));
    return (value as { channel?: unknown }).channel === OSTREL_CHANNEL ? OSTREL_CHANNEL : null;
  } catch {
    return null;
  }
}

export function applyUpdateChannel(updater: Pick<FeedUpdater, "channel">, channel: string | null): void {
  // Null leaves the updater's own channel untouched instead of clearing it.
  if (channel !== null) updater.channel = channel;
}

/** Problems reach the application's log; the rest is only printed. */
export function updaterLogger(output: Pick<Console, "log" | "warn">): UpdaterLog {
  return {
    info: (text) => output.log(`[halvek] updater: ${text}`),
    error: (error) => {
      // The stack is preferred because it shows where the error arose; a thrown value that is no
      // Error is turned into text.
      const text = error instanceof Error ? (error.stack ?? error.message) : String(error);
      output.warn(`[halvek] updater error: ${text}`);
    },
  };
}

/**
 * Nudges are an extra: if they cannot be set up, the controller's timed checks still run.
 */
function watchForNudges(controller: AppUpdateController, system: AppUpdateServices["system"]): void {
  try {
    system.on("resume", () => void controller.nudge("resume"));
    // Starts from the present state, so only a change from down to up nudges. Up, down, down, up
    // gives one nudge, and a launch with the network up gives none.
    let wasUp = isNetworkUp();
    setInterval(() => {
      const isUp = isNetworkUp();
      if (isUp && !wasUp) void controller.nudge("online");
      wasUp = isUp;
    }, ONLINE_POLL_MS).unref();
  } catch (error) {
    console.warn("[halvek] update: focus, wake and network checks unavailable:", error);
  }
}

function inertUpdater(install: () => void): AppUpdater {
  const events = new EventHub<UpdaterEvents>();
  return {
    autoDownload: false,
    installOnQuit: false,
    on: (name, listener) => events.on(name, listener),
    // Answers without any event, which makes the controller's check fall back from checking to
    // idle.
    checkForUpdates: async () => null,
    takeUpDownload: async () => undefined,
    quitAndInstall: install,
  };
}
