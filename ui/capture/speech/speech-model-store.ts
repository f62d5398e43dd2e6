/** The installed speech model, as the core last told of it. */
import { create } from "zustand";

import {
  type DictationInstallStatus,
  NO_SPEECH_MODEL,
  readRevision,
} from "../../../common/capture/speech-model.ts";
import { anyText, finiteNumber, matching, oneOf, orElse, record } from "../../../common/readers.ts";
import { bridge } from "../../bridge/devadidov.ts";

/**
 * One reader for each state. The state words differ, so no more than one reader can accept a
 * status.
 */
const READERS = [
  record({ state: oneOf("not-installed"), downloadBytes: orElse(finiteNumber, null) }),
  record({
    state: oneOf("installing"),
    revision: anyText,
    receivedBytes: finiteNumber,
    totalBytes: finiteNumber,
  }),
  record({ state: oneOf("damaged"), revision: anyText }),
  record({
    state: oneOf("installed"),
    revision: readRevision,
    totalBytes: finiteNumber,
    installedAt: anyText,
    modelBaseUrl: matching(/^file:\/\//),
    update: orElse(record({ revision: readRevision, totalBytes: finiteNumber }), null),
    lastCheckedAt: orElse(anyText, null),
  }),
];

function parseDictationInstallStatus(raw: unknown): DictationInstallStatus {
  return READERS.map((read) => read(raw)).find(Boolean) ?? NO_SPEECH_MODEL;
}

/** Null until the core has answered. */
export const useSpeechModel = create<{ status: DictationInstallStatus | null }>(() => ({ status: null }));

/**
 * Stores the status and also returns it, so `loadedModel` can act on the very answer it waited
 * for.
 */
export function hearModelStatus(raw: unknown): DictationInstallStatus {
  const status = parseDictationInstallStatus(raw);
  useSpeechModel.setState({ status });
  return status;
}

/** Asks afresh: its files can go missing without anybody telling us. */
export function readModelStatus(): Promise<DictationInstallStatus> {
  // If the question fails, null goes through the same parser and becomes `NO_SPEECH_MODEL`.
  // Callers thus get a status rather than a rejection, and a stale one does not linger in the
  // store.
  return bridge()
    .dictationStatus()
    .then(hearModelStatus, () => hearModelStatus(null));
}
