/** The speech model on this computer, as the window knows it. */
import { matching } from "../readers.ts";

export const DICTATION_MODEL_ID = "whisper-base";
/** A page may not fetch a `file://` address. It finds the installed model at `/<this>/<revision>/` of its own origin. */
export const SPEECH_MODEL_SCHEME = "halvek-speech-model";

export const readRevision = matching(/^[0-9a-f]{40}$/);
export const isRevision = (value: unknown): value is string => readRevision(value) !== undefined;

export interface ModelOffer {
  revision: string;
  totalBytes: number;
}

export type DictationInstallStatus =
  | { state: "not-installed"; downloadBytes: number | null }
  /** The revision is empty, and the total 0, until the manifest has arrived. */
  | { state: "installing"; revision: string; receivedBytes: number; totalBytes: number }
  | { state: "damaged"; revision: string }
  | {
      state: "installed";
      revision: string;
      totalBytes: number;
      installedAt: string;
      modelBaseUrl: string;
      update: ModelOffer | null;
      lastCheckedAt: string | null;
    };

export const NO_SPEECH_MODEL: DictationInstallStatus = { state: "not-installed", downloadBytes: null };

export type DictationInstallError =
  | "busy"
  | "offline"
  | "not-published"
  | "download-failed"
  | "disk-full"
  | "verification-failed"
  | "cancelled";

export type DictationInstallResult = ({ ok: true } | { ok: false; error: DictationInstallError }) & {
  status: DictationInstallStatus;
};
