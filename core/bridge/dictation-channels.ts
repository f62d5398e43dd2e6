/** The window names no address and no file: the origin is the installation's, and the folder lies in the data folder. */
import { captureCalls as calls } from "../../common/bridge/capture.ts";
import { NO_SPEECH_MODEL } from "../../common/capture/speech-model.ts";
import type { DictationInstaller } from "../capture/speech-model/model-installer.ts";
import type { BridgeRegistry } from "./registry.ts";

/** `installer` answers null while the download service's address is invalid. */
export function registerDictationIpc(
  registry: BridgeRegistry,
  installer: () => DictationInstaller | null,
): void {
  registry.handle(calls.dictationStatus, () => installer()?.status() ?? NO_SPEECH_MODEL);
  registry.handle(calls.dictationOffer, () => installer()?.offer() ?? null);
  registry.handle(
    calls.dictationInstall,
    () => installer()?.install() ?? { ok: false, error: "offline", status: NO_SPEECH_MODEL },
  );
  registry.handle(calls.dictationCancel, () => installer()?.cancel());
  registry.handle(calls.dictationRemove, () => installer()?.remove() ?? NO_SPEECH_MODEL);
  registry.handle(
    calls.dictationCheckUpdate,
    () => installer()?.checkForUpdate({ force: true }) ?? NO_SPEECH_MODEL,
  );
}
