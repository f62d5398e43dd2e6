/**
 * Installs, updates, repairs and removes the speech model in the data folder. After a crash at each step:
 *
 * 1. The files are fetched into `.incoming-<revision>` and verified.   The old install is untouched.
 * 2. That folder is renamed to `<revision>`.                           Nothing reads it yet.
 * 3. `installed.json` is replaced.                                     The new install is in use.
 * 4. Every other revision is removed.                                  The next install removes what was left.
 */
import { mkdir, readdir, readFile, rm, stat, statfs, writeFile } from "node:fs/promises";
import { join, sep } from "node:path";
import { pathToFileURL } from "node:url";

import {
  DICTATION_MODEL_ID,
  type DictationInstallError,
  type DictationInstallResult,
  type DictationInstallStatus,
  isRevision,
  readRevision,
} from "../../../common/capture/speech-model.ts";
import { anyText, finiteNumber, type Reader, record } from "../../../common/readers.ts";
import { codeOrMessage, messageOf } from "../../../common/unknown-values.ts";
import type { Endpoint } from "../../base/hosted-call.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { downloadFile, fetchManifest } from "./model-download.ts";
import { type DictationManifest, readModelFiles } from "./model-manifest.ts";

/**
 * Demanded on top of the manifest's total before a download starts. A model of 200 MiB therefore
 * needs 250 MiB free, and the revision it replaces is not counted as space to gain, since that
 * goes only at the end.
 */
const DISK_MARGIN_BYTES = 50 * 1024 * 1024;
const UPDATE_CHECK_INTERVAL_MS = 30 * 24 * 3_600_000;
/**
 * Progress goes out at most about five times a second, however many chunks arrive.
 */
const PUSH_SPACING_MS = 200;
const REMOVAL_WAIT_MS = 1000;
const INSTALLED = "installed.json";
const UPDATE_CHECK = "update-check.json";
const INCOMING = ".incoming-";

const readInstalled = record({
  revision: readRevision,
  installedAt: anyText,
  totalBytes: finiteNumber,
  files: readModelFiles,
});
const readUpdateCheck = record({
  checkedAt: anyText,
  latest: record({ revision: readRevision, totalBytes: finiteNumber }),
});

export interface InstallerDeps {
  folder: string;
  endpoint: Endpoint;
  onStatus: (status: DictationInstallStatus) => void;
  now?: () => number;
  freeBytes?: (folder: string) => Promise<number>;
}

/**
 * One install under way. `progress` is changed in place while files arrive, so whoever hands it
 * out must copy it. `ended` is filled in just after creation, because the promise is made from
 * this very object.
 */
interface Install {
  progress: DictationInstallStatus & { state: "installing" };
  cancellation: AbortController;
  ended?: Promise<unknown>;
}

/**
 * `bavail` counts the blocks an ordinary user may still take, which can be fewer than all the free
 * ones.
 */
async function freeBytesAt(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  return bavail * bsize;
}

const removeAll = (path: string) => rm(path, { recursive: true, force: true });

export class DictationInstaller {
  private readonly deps: Required<InstallerDeps>;
  /**
   * Both the lock that lets one install run at a time and the source of the status while it does.
   */
  private running: Install | null = null;
  /**
   * Size from the last manifest that was read, or null before the first. The not-installed status
   * shows it without asking the network.
   */
  private offeredBytes: number | null = null;
  private pushedAt = -Infinity;

  constructor(deps: InstallerDeps) {
    this.deps = { now: Date.now, freeBytes: freeBytesAt, ...deps };
  }

  /** Looks at sizes only, so it is cheap. Never fails. */
  async status(): Promise<DictationInstallStatus> {
    // An install may start while the disk is being read, so `running` is looked at again after the
    // await and its progress wins. The caller gets a copy, because later chunks go on changing the
    // original.
    const onDisk = this.running ? null : await this.statusOnDisk();
    return this.running ? { ...this.running.progress } : (onDisk ?? this.status());
  }

  /**
   * Null stands for every failure to get a manifest. Success also leaves the size behind for the
   * not-installed status.
   */
  async offer(): Promise<number | null> {
    const manifest = await this.manifest();
    return typeof manifest === "string" ? null : manifest.total_bytes;
  }

  async install(): Promise<DictationInstallResult> {
    // There is no await between this check and the assignment to `running`, so two calls cannot
    // both get past it.
    if (this.running) return { ok: false, error: "busy", status: await this.status() };
    const install: Install = {
      progress: { state: "installing", revision: "", receivedBytes: 0, totalBytes: 0 },
      cancellation: new AbortController(),
    };
    this.running = install;
    // Every failure is turned into a code here, so `ended` does not reject and `remove` can wait
    // on it without a catch. The abort is asked about first, because a cancelled download may
    // surface as any kind of error.
    const ended = this.fetchAndInstall(install).catch((failure: unknown): DictationInstallError => {
      console.warn("[devadidov] dictation install failed:", messageOf(failure));
      if (install.cancellation.signal.aborted) return "cancelled";
      return codeOrMessage(failure) === "ENOSPC" ? "disk-full" : "download-failed";
    });
    install.ended = ended;
    const error = await ended;
    // A failed clean-up is swallowed, so that the caller still learns why the install itself
    // ended.
    if (error) await removeAll(this.at(INCOMING + install.progress.revision)).catch(() => undefined);
    // `remove` may have let go of this install and a new one may have begun since. Clearing the
    // field unconditionally would unlock that one.
    if (this.running === install) this.running = null;
    const status = await this.push();
    return error ? { ok: false, error, status } : { ok: true, status };
  }

  cancel(): void {
    this.running?.cancellation.abort();
  }

  async remove(): Promise<DictationInstallStatus> {
    this.cancel();
    // The install gets up to a second to wind down before its folder goes, so a download that is
    // slow to stop cannot hold up the removal. The timer is unreferenced, so it does not keep the
    // process alive.
    if (this.running)
      await Promise.race([
        this.running.ended,
        new Promise((done) => setTimeout(done, REMOVAL_WAIT_MS).unref()),
      ]);
    // It may still be clearing up after itself.
    this.running = null;
    await removeAll(this.deps.folder);
    return this.push();
  }

  /** Never changes the installed model. Being offline is no error: the check did not happen. */
  async checkForUpdate({ force }: { force: boolean }): Promise<DictationInstallStatus> {
    const status = await this.status();
    if (status.state !== "installed") return status;
    // A date that does not parse gives NaN, which is never less than the interval, so a model
    // without a usable last check is checked now.
    if (!force && this.deps.now() - Date.parse(status.lastCheckedAt ?? "") < UPDATE_CHECK_INTERVAL_MS)
      return status;
    const manifest = await this.manifest();
    // No date is recorded for a failed check, so the next call tries again instead of waiting
    // thirty days.
    if (typeof manifest === "string") return status;
    await this.recordCheck(manifest);
    return this.push();
  }

  private at(...parts: string[]): string {
    return join(this.deps.folder, ...parts);
  }

  /**
   * The time is noted before the await, so chunks that arrive while the status is put together do
   * not each start another push.
   */
  private async push(): Promise<DictationInstallStatus> {
    this.pushedAt = performance.now();
    const status = await this.status();
    this.deps.onStatus(status);
    return status;
  }

  private async manifest(): Promise<DictationManifest | DictationInstallError> {
    const manifest = await fetchManifest(this.deps.endpoint);
    if (typeof manifest !== "string") this.offeredBytes = manifest.total_bytes;
    return manifest;
  }

  /**
   * Reads the disk whatever is running, which lets an install ask what was there before it. Sizes
   * alone are compared, no hashes. A file that is gone becomes null, whose size matches nothing,
   * so it counts as damage.
   */
  private async statusOnDisk(): Promise<DictationInstallStatus> {
    const installed = await this.readRecord(INSTALLED, readInstalled);
    if (!installed) return { state: "not-installed", downloadBytes: this.offeredBytes };
    const { revision, totalBytes, installedAt, files } = installed;
    const found = await Promise.all(
      files.map(({ path }) => stat(this.at(revision, DICTATION_MODEL_ID, path)).catch(() => null)),
    );
    if (files.some(({ size }, index) => found[index]?.size !== size)) return { state: "damaged", revision };
    const check = await this.readRecord(UPDATE_CHECK, readUpdateCheck);
    // The separator at the end stays in the URL, so a relative address resolves inside the
    // revision's folder and not beside it.
    return {
      state: "installed",
      revision,
      totalBytes,
      installedAt,
      modelBaseUrl: pathToFileURL(this.at(revision) + sep).href,
      update: check && check.latest.revision !== revision ? check.latest : null,
      lastCheckedAt: check?.checkedAt ?? null,
    };
  }

  private async fetchAndInstall({
    progress,
    cancellation: { signal },
  }: Install): Promise<DictationInstallError | null> {
    const { folder, endpoint, freeBytes, now } = this.deps;
    const manifest = await this.manifest();
    if (typeof manifest === "string") return manifest;
    const { files, total_bytes: totalBytes } = manifest;
    const { revision } = manifest.upstream;
    // Fills in the object that `status` copies from and that `install` takes the revision from
    // when it clears up.
    Object.assign(progress, { revision, totalBytes });
    await this.push();
    // `status` would only answer "installing" here. A damaged install of the same revision does
    // not return early, and so is repaired by a full download.
    const before = await this.statusOnDisk();
    if (before.state === "installed" && before.revision === revision) {
      // An update that was withdrawn is offered no longer.
      await this.recordCheck(manifest);
      return null;
    }
    // The manifest request is not given the signal, so a cancellation during it is noticed here.
    if (signal.aborted) return "cancelled";

    // The folder has to exist before its free space can be measured.
    await mkdir(folder, { recursive: true });
    if ((await freeBytes(folder)) < totalBytes + DISK_MARGIN_BYTES) return "disk-full";
    const incoming = this.at(INCOMING + revision);
    await removeAll(incoming);
    // `count` is the size of one chunk, not a running total. The push is not awaited, so the
    // download does not wait for it.
    const onBytes = (count: number) => {
      progress.receivedBytes += count;
      if (performance.now() - this.pushedAt >= PUSH_SPACING_MS) void this.push();
    };
    for (const file of files) {
      const destination = join(incoming, DICTATION_MODEL_ID, file.path);
      const outcome = await downloadFile({ endpoint, revision, file, destination, signal, onBytes });
      if (outcome !== "verified") return outcome;
    }
    // The last point at which a cancellation counts. From here on the signal is not looked at and
    // the install runs to its end.
    if (signal.aborted) return "cancelled";

    // A folder cannot be renamed onto one that has files in it. What may lie here is a damaged
    // install or one that was never recorded, since an intact current one returned earlier.
    await removeAll(this.at(revision));
    await renamePatiently(incoming, this.at(revision));
    await this.writeRecord(INSTALLED, {
      revision,
      installedAt: new Date(now()).toISOString(),
      totalBytes,
      files,
    });
    // The latest revision known is now the installed one, so the status offers no update.
    await this.recordCheck(manifest);
    const names = await readdir(folder).catch(() => []);
    // Only names shaped like a revision or an incoming folder are taken, which leaves the two
    // records alone. A folder that cannot be deleted does not fail an install that is already in
    // use.
    const outdated = names.filter(
      (name) => name !== revision && (name.startsWith(INCOMING) || isRevision(name)),
    );
    await Promise.allSettled(outdated.map((name) => removeAll(this.at(name))));
    return null;
  }

  private recordCheck({ upstream, total_bytes: totalBytes }: DictationManifest): Promise<void> {
    const checkedAt = new Date(this.deps.now()).toISOString();
    return this.writeRecord(UPDATE_CHECK, { checkedAt, latest: { revision: upstream.revision, totalBytes } });
  }

  /** Whatever cannot be read counts as not there: all of it can be fetched again. */
  private readRecord<Value>(name: string, read: Reader<Value>): Promise<Value | undefined> {
    return readFile(this.at(name), "utf8")
      .then((text) => read(JSON.parse(text)))
      .catch(() => undefined);
  }

  /**
   * Written beside the real file and renamed over it, so a crash halfway through the writing
   * leaves the earlier record whole.
   */
  private async writeRecord(name: string, value: object): Promise<void> {
    await writeFile(this.at(`${name}.tmp`), JSON.stringify(value, null, 2));
    await renamePatiently(this.at(`${name}.tmp`), this.at(name));
  }
}
