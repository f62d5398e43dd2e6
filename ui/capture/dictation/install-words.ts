/*
 * Words the state of the speech model, and the failures of installing it, for the settings panel.
 * `modelNote` picks the sentence by state and puts sizes through `sizeText`, so that they read
 * alike everywhere in it.
 */
import type { DictationInstallError, DictationInstallStatus } from "../../../common/capture/speech-model.ts";
import { lastCheckedText } from "../../widgets/relative-time.ts";
import { longDate } from "../../widgets/written-dates.ts";

/**
 * The `Record` type demands a sentence for each error code, so a new code does not compile until
 * it has one.
 */
export const INSTALL_FAILURES: Record<DictationInstallError, string> = {
  busy: "The speech model is already being downloaded.",
  offline:
    "Tavro couldn’t reach the download service, so nothing was installed. Check your connection, then try again.",
  "not-published": "The speech model isn’t available for download yet. It is not anything you did.",
  "download-failed": "The download didn’t finish, so nothing was changed. Try again.",
  "disk-full":
    "There isn’t enough free space on this computer for the speech model. Make some room, then try again.",
  "verification-failed":
    "What arrived wasn’t the model that was published, so Tavro threw it away. Try again.",
  cancelled: "The download was cancelled. Nothing was changed.",
};

/** Rounded by hand: an exact half goes up, which `toFixed` does not promise. */
export function sizeText(bytes: number): string {
  // Counts in tenths of a decimal megabyte: 1,250,000 bytes become 13 tenths, “1.3 MB”, while
  // 1,249,999 become 12, “1.2 MB”.
  return `${(Math.floor((bytes + 50_000) / 100_000) / 10).toFixed(1)} MB`;
}

export function modelNote(status: DictationInstallStatus, offeredBytes: number | null): string {
  switch (status.state) {
    case "not-installed": {
      // The size in the status goes before the one that was asked for separately. With neither,
      // the sentence leaves the size out.
      const bytes = status.downloadBytes ?? offeredBytes;
      return `Dictate in place of typing, and turn sessions into transcripts. A speech model does it on this computer, so your voice never leaves it. It is downloaded once${bytes === null ? "" : ` (${sizeText(bytes)})`}.`;
    }
    case "installing":
      // A total of 0 means that the size is not known yet, so no “0.0 MB of 0.0 MB” is shown.
      return status.totalBytes === 0
        ? "Asking for the speech model…"
        : `Downloading the speech model: ${sizeText(status.receivedBytes)} of ${sizeText(status.totalBytes)}.`;
    case "damaged":
      return "Some of the speech model’s files are missing or changed. Repairing downloads it again.";
    case "installed": {
      const day = longDate(status.installedAt);
      const news = status.update
        ? `A newer version is ready (${sizeText(status.update.totalBytes)}).`
        : `Last checked for an update: ${lastCheckedText(status.lastCheckedAt)}.`;
      return `Installed on ${day} (${sizeText(status.totalBytes)}). Press the microphone beside a text field to dictate. ${news}`;
    }
  }
}
