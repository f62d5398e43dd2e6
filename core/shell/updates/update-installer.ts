/** Reads the update feed, checks what was downloaded against it, and installs when the application ends. */
import { verify } from "node:crypto";
import { readFile } from "node:fs/promises";
import { basename } from "node:path";

import type { Application, Platform } from "../../../runtime/index.ts";
import { EventHub } from "../../../runtime/events.ts";
import type { AppUpdater, CheckResult, UpdateInfo, UpdaterEvents } from "./update-controller.ts";
import {
  downloadResumably,
  emptyPendingFolder,
  isSafeUpdateAddress,
  pendingFilePath,
  pendingRecordPath,
  pickUpdateFile,
  sha512Base64,
} from "./update-download.ts";
import type { RequestUpdate, UpdateFile } from "./update-download.ts";
import { textToSign } from "./update-signature.ts";
import { installUpdate } from "./update-installer-systems.ts";
import type { InstallOptions, ReadyInstaller } from "./update-installer-systems.ts";
import { yamlCompat } from "../../../common/yaml.ts";

export interface UpdaterLog {
  readonly info: (text: string) => void;
  readonly error: (error: unknown) => void;
}

export type UpdatedApplication = Pick<
  Application,
  | "on"
  | "quit"
  | "version"
  | "platform"
  | "dataFolder"
  | "dataFolderGivenOnCommandLine"
  | "relaunchesOnExit"
  | "setRelaunchOnExit"
>;

export interface FeedUpdaterOptions {
  /** The folder of the feed, as an address. */
  readonly feedAddress: string;
  /** Of the key that signs the feed: Ed25519, as SPKI in base64. */
  readonly publicKey: string;
  readonly cacheFolder: string;
  readonly application: UpdatedApplication;
  readonly request: RequestUpdate;
  readonly log: UpdaterLog;
  /** Runs when the process ends; this process by default. */
  readonly onExit?: (action: () => void) => void;
  readonly install?: (installer: ReadyInstaller, options: InstallOptions) => void;
}

const FEED_TIMEOUT_MS = 30_000;

export class FeedUpdater extends EventHub<UpdaterEvents> implements AppUpdater {
  autoDownload = true;
  installOnQuit = true;
  /** Which description of the feed is followed. */
  channel = "latest";
  private readonly options: FeedUpdaterOptions;
  private offered: { readonly version: string; readonly file: UpdateFile } | undefined;
  private ready: ReadyInstaller | undefined;
  private restartWanted = false;

  constructor(options: FeedUpdaterOptions) {
    super();
    if (!URL.canParse(options.feedAddress) || !isSafeUpdateAddress(new URL(options.feedAddress)))
      throw new Error("the update feed has no safe address");
    this.options = options;
    this.installWhenTheApplicationEnds();
  }

  async checkForUpdates(): Promise<CheckResult | null> {
    return this.tellErrors(async () => {
      const { application, feedAddress, log } = this.options;
      const info = await this.readFeed();
      const { default: semver } = await import("semver");
      const version = semver.valid(info.version as string);
      if (version === null) throw new Error("the update feed names no version");
      if (!semver.gt(version, application.version)) {
        await emptyPendingFolder(this.options.cacheFolder).catch(log.error);
        this.emit("not-available", {});
        return null;
      }
      log.info(`version ${version} is offered`);
      const file = pickUpdateFile(info, feedAddress, application.platform);
      this.offered = file ? { version, file } : undefined;
      // An earlier run may have fetched it and ended without installing.
      if (this.offered && (await this.isPending(this.offered.file))) {
        this.markReady(this.offered);
        return null;
      }
      this.emit("available", { ...info, version });
      return this.autoDownload ? { download: this.tellErrors(() => this.download()) } : null;
    });
  }

  async takeUpDownload(): Promise<void> {
    await this.tellErrors(async () => {
      const { offered } = this;
      if (!offered || !(await this.isPending(offered.file)))
        throw new Error("the downloaded update is not the one that the feed offers");
      this.markReady(offered);
    });
  }

  quitAndInstall(): void {
    // It holds for every quit from now on: the person has decided, and a quit that is held for a save is asked again.
    this.restartWanted = true;
    this.options.application.quit();
  }

  private async readFeed(): Promise<UpdateInfo> {
    const { feedAddress, request } = this.options;
    const folder = feedAddress.endsWith("/") ? feedAddress : `${feedAddress}/`;
    const answer = await request(new URL(`${this.channel}.yml`, folder).href, {
      headers: {},
      cache: "no-store",
      signal: AbortSignal.timeout(FEED_TIMEOUT_MS),
    });
    // A redirect may have led to where anybody can change the answer.
    if (!isSafeUpdateAddress(new URL(answer.url))) throw new Error("the update feed has no safe address");
    if (answer.status !== 200) throw new Error(`the update feed answered ${answer.status}`);
    const info = yamlCompat.load(Buffer.from(await answer.arrayBuffer()).toString("utf8"));
    if (typeof info !== "object" || info === null) throw new Error("the update feed could not be read");
    if (!this.isSigned(info)) throw new Error("the update feed is not signed by the maker of this copy");
    return info;
  }

  private isSigned(info: UpdateInfo & { readonly signature?: unknown }): boolean {
    const key = {
      key: Buffer.from(this.options.publicKey, "base64"),
      format: "der",
      type: "spki",
    } as const;
    const signature = Buffer.from(String(info.signature), "base64");
    return verify(null, Buffer.from(textToSign(info)), key, signature);
  }

  private async download(): Promise<void> {
    const { offered, options } = this;
    if (!offered) throw new Error("latest.yml names no installer for this computer");
    await downloadResumably({
      file: offered.file,
      cacheFolder: options.cacheFolder,
      request: options.request,
      onProgress: (percent) => this.emit("progress", { percent }),
      warn: options.log.info,
    });
    await this.takeUpDownload();
  }

  /** Whether the installer of the feed lies whole in the cache. */
  private async isPending(file: UpdateFile): Promise<boolean> {
    const { cacheFolder } = this.options;
    try {
      const record = JSON.parse(
        await readFile(pendingRecordPath(cacheFolder), "utf8"),
      ) as Partial<UpdateFile>;
      const isThisOne = record.sha512 === file.sha512 && record.fileName === basename(file.fileName);
      return isThisOne && (await sha512Base64(pendingFilePath(cacheFolder, file))) === file.sha512;
    } catch {
      // Nothing lies there, or nothing of use.
      return false;
    }
  }

  private markReady({ version, file }: { version: string; file: UpdateFile }): void {
    const path = pendingFilePath(this.options.cacheFolder, file);
    this.ready = { path, sha512: file.sha512, isAdminRightsRequired: file.isAdminRightsRequired };
    this.emit("downloaded", { version });
  }

  private async tellErrors<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      this.emit("error", { error });
      throw error;
    }
  }

  /** A quit can still be held at each stage, so whether it goes ahead is known only after all have been asked. */
  private installWhenTheApplicationEnds(): void {
    const { application, onExit = (action) => void process.once("exit", action) } = this.options;
    let endsNow = false;
    application.on("will-quit", (event) => {
      queueMicrotask(() => void (endsNow = !event.defaultPrevented));
    });
    onExit(() => {
      if (endsNow) this.install(application.platform);
    });
  }

  private install(platform: Platform): void {
    const { ready, restartWanted, options } = this;
    if (!ready || !(this.installOnQuit || restartWanted)) return;
    const install = options.install ?? installUpdate;
    const { application } = options;
    const startAfterwards = restartWanted || application.relaunchesOnExit;
    const dataFolder = application.dataFolderGivenOnCommandLine ? application.dataFolder : undefined;
    // Whoever asked for a restart gets one: of the old version, if the new one cannot be put in its place.
    application.setRelaunchOnExit(startAfterwards);
    try {
      install(ready, {
        platform,
        env: process.env,
        executable: process.execPath,
        startAfterwards,
        dataFolder,
      });
      if (platform === "win32") application.setRelaunchOnExit(false);
    } catch (error) {
      // The old version stays; the installer is still there for the next time.
      options.log.error(error);
    }
  }
}
