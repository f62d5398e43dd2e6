/**
 * Keeps an installed build up to date without ever interrupting the person: looks for a newer version now and then,
 * fetches it in the background, and installs it when the application is closed anyway, or when the person asks.
 */
import type { AppUpdateStatus } from "../../../common/bridge/application.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { Audible } from "../../../runtime/index.ts";

export const FIRST_CHECK_DELAY_MS = 10_000;
export const CHECK_INTERVAL_MS = 3_600_000;
export const RECHECK_AFTER_MS = 3_600_000;
export const DOWNLOAD_RETRY_DELAYS_MS = [10_000, 30_000, 90_000] as const;
const ATTEMPTS = DOWNLOAD_RETRY_DELAYS_MS.length + 1;

/** What the feed says about a version. It comes from outside, so its fields are looked at before use. */
export interface UpdateInfo {
  readonly version?: unknown;
  readonly files?: unknown;
}

export interface UpdaterEvents {
  available: UpdateInfo;
  "not-available": Record<string, never>;
  progress: { readonly percent: unknown };
  /** Downloaded and verified. */
  downloaded: { readonly version: string };
  error: { readonly error: unknown };
}

export interface CheckResult {
  /** The download that the updater has begun by itself. */
  readonly download?: Promise<unknown>;
}

/** Reads the feed, verifies and installs. Its outcomes come as events. */
export interface AppUpdater extends Audible<UpdaterEvents> {
  autoDownload: boolean;
  installOnQuit: boolean;
  checkForUpdates(): Promise<CheckResult | null>;
  /** Takes up an installer that already lies in its cache. */
  takeUpDownload(): Promise<void>;
  /** Quits the application, installs without a window and starts the new version. */
  quitAndInstall(): void;
}

export type NudgeReason = "focus" | "resume" | "online";

export interface AppUpdateEnv {
  readonly isPackaged: boolean;
  readonly hasFeed: boolean;
  readonly announceReady: (version: string) => void;
  readonly announceStatus?: (status: AppUpdateStatus) => void;
  readonly log: (text: string) => void;
  readonly warn?: (text: string) => void;
  /** Absent when the updater must download by itself. */
  readonly downloadFile?: (info: UpdateInfo, onProgress: (percent: number) => void) => Promise<unknown>;
  readonly setTimer: (action: () => void, milliseconds: number) => void;
  readonly setRepeating: (action: () => void, milliseconds: number) => void;
  readonly now?: () => number;
}

export class AppUpdateController {
  private readonly updater: AppUpdater;
  private readonly env: AppUpdateEnv;
  private readonly now: () => number;
  private readonly warn: (text: string) => void;
  private status: AppUpdateStatus;
  private readonly announced = new Set<string>();
  private lastErrorLogged: string | undefined;
  private started = false;
  private pendingVersion: string | undefined;
  private downloadFailures = 0;
  private downloadRunning = false;
  private lastCheckAt: number | undefined;

  constructor(updater: AppUpdater, env: AppUpdateEnv) {
    this.updater = updater;
    this.env = env;
    this.now = env.now ?? Date.now;
    this.warn = env.warn ?? env.log;
    if (!env.isPackaged) this.status = { state: "disabled", reason: "not-installed" };
    else if (!env.hasFeed) this.status = { state: "disabled", reason: "no-feed" };
    else this.status = { state: "idle" };
  }

  getStatus(): AppUpdateStatus {
    return this.status;
  }

  start(): void {
    if (this.status.state === "disabled" || this.started) return;
    this.started = true;
    const { updater, env } = this;
    updater.autoDownload = env.downloadFile === undefined;
    updater.installOnQuit = true;
    updater.on("available", (info) => this.onAvailable(info));
    updater.on("not-available", () => this.onNotAvailable());
    updater.on("progress", ({ percent }) => this.onProgress(percent));
    updater.on("downloaded", ({ version }) => this.onDownloaded(version));
    updater.on("error", ({ error }) => this.onError(error));
    env.setTimer(() => void this.check(), FIRST_CHECK_DELAY_MS);
    env.setRepeating(() => void this.check(), CHECK_INTERVAL_MS);
  }

  /** Answers the status it ends in, and never throws. */
  async check(): Promise<AppUpdateStatus> {
    if (["disabled", "ready", "checking", "downloading"].includes(this.status.state)) return this.status;
    this.downloadFailures = 0;
    this.lastCheckAt = this.now();
    this.setStatus({ state: "checking" });
    try {
      quietDownloadPromise(await this.updater.checkForUpdates());
    } catch (error) {
      this.onError(error);
    }
    // The updater may have reported something meanwhile, or nothing at all.
    if (this.getStatus().state === "checking") this.setStatus({ state: "idle" });
    return this.status;
  }

  /** A good moment to look again, if it is time. */
  async nudge(reason: NudgeReason): Promise<AppUpdateStatus> {
    if (!this.started) return this.status;
    const isOld = this.lastCheckAt === undefined || this.now() - this.lastCheckAt >= RECHECK_AFTER_MS;
    const failedOffline = reason === "online" && ["failed", "download-failed"].includes(this.status.state);
    return isOld || failedOffline ? this.check() : this.status;
  }

  /** False, and nothing happens, when no update is ready. */
  restartToUpdate(): boolean {
    if (this.status.state !== "ready") return false;
    this.env.log(`[devadidov] restarting to install ${this.status.version}`);
    this.updater.quitAndInstall();
    return true;
  }

  onAvailable(info: UpdateInfo): void {
    if (this.status.state === "ready") return;
    const version = typeof info.version === "string" ? info.version : undefined;
    this.pendingVersion = version;
    this.setStatus({ state: "downloading", version: version ?? "", percent: null });
    if (version !== undefined) void this.runDownload(version, info);
  }

  onNotAvailable(): void {
    if (this.status.state === "ready") return;
    this.setStatus({ state: "up-to-date", checkedAt: this.now() });
  }

  onProgress(percent: unknown): void {
    if (this.status.state !== "downloading" && this.status.state !== "checking") return;
    this.setStatus({
      state: "downloading",
      version: this.pendingVersion ?? "",
      percent: Number.isFinite(percent) ? Math.min(100, Math.max(0, Math.round(percent as number))) : null,
    });
  }

  onDownloaded(version: string): void {
    this.downloadFailures = 0;
    this.setStatus({ state: "ready", version });
    if (this.announced.has(version)) return;
    this.announced.add(version);
    this.env.log(`[devadidov] update ${version} downloaded; it installs when Tavro is next closed`);
    this.env.announceReady(version);
  }

  onError(error: unknown): void {
    const message = messageOf(error);
    if (this.status.state === "downloading") return this.onDownloadError(message);
    // Being offline is ordinary; one line in the log is enough.
    if (message !== this.lastErrorLogged) {
      this.lastErrorLogged = message;
      this.warn(`[halvek] update check failed (Tavro carries on as it is): ${message}`);
    }
    if (this.status.state === "checking") this.setStatus({ state: "failed", checkedAt: this.now() });
  }

  private onDownloadError(message: string): void {
    const version = this.pendingVersion ?? "";
    const delay = DOWNLOAD_RETRY_DELAYS_MS[this.downloadFailures];
    const failed = `[halvek] update ${version} download failed`;
    if (delay === undefined) {
      this.warn(`${failed} (attempt ${ATTEMPTS} of ${ATTEMPTS}); giving up until the next check: ${message}`);
      this.downloadFailures = 0;
      return this.setStatus({ state: "download-failed", version, failedAt: this.now() });
    }
    this.downloadFailures++;
    const attempt = `attempt ${this.downloadFailures} of ${ATTEMPTS}`;
    this.warn(`${failed} (${attempt}); trying again in ${delay / 1000} s: ${message}`);
    this.setStatus({ state: "downloading", version, percent: null });
    this.env.setTimer(() => void this.retryDownload(), delay);
  }

  private async retryDownload(): Promise<void> {
    if (this.status.state !== "downloading") return;
    try {
      quietDownloadPromise(await this.updater.checkForUpdates());
    } catch {
      // The updater's own error event counts it.
    }
  }

  private async runDownload(version: string, info: UpdateInfo): Promise<void> {
    const { downloadFile } = this.env;
    if (this.downloadRunning || !downloadFile) return;
    this.downloadRunning = true;
    try {
      await downloadFile(info, (percent) => {
        if (this.status.state === "downloading") this.setStatus({ state: "downloading", version, percent });
      });
    } catch (error) {
      this.warn(`[halvek] update ${version} download stopped: ${messageOf(error)}`);
      if (this.status.state === "downloading")
        this.setStatus({ state: "download-failed", version, failedAt: this.now() });
      return;
    } finally {
      this.downloadRunning = false;
    }
    // Whatever comes of it is told by an event.
    await this.updater.takeUpDownload().catch(() => undefined);
  }

  private setStatus(next: AppUpdateStatus): void {
    // The fields of one state always stand in one order.
    if (JSON.stringify(next) === JSON.stringify(this.status)) return;
    this.status = next;
    this.env.announceStatus?.(next);
  }
}

/** The updater tells of a failed download by its error event; here nobody waits for it. */
export function quietDownloadPromise(result: CheckResult | null): void {
  result?.download?.catch(() => undefined);
}
