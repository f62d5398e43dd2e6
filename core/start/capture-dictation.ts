/*
 * Sets up dictation: its channels, the scheme that serves the speech model from the dictation
 * folder, and one update check a minute after the start. The channels, that check and the returned
 * state reader share one installer, which is made when it is first needed.
 */
import { join } from "node:path";

import { captureCalls } from "../../common/bridge/capture.ts";
import { type DictationInstallStatus, SPEECH_MODEL_SCHEME } from "../../common/capture/speech-model.ts";
import { registerDictationIpc } from "../bridge/dictation-channels.ts";
import { DictationInstaller } from "../capture/speech-model/model-installer.ts";
import { resolveAssetsEndpoint } from "../capture/speech-model/model-manifest.ts";
import { createModelServer } from "../capture/speech-model/model-server.ts";
import { pushToAll } from "../shell/push.ts";
import type { FeatureServices } from "./feature.ts";

const BACKGROUND_CHECK_AFTER_MS = 60_000;

/** Answers the reader of the model's state. */
export function startDictation({
  desktop,
  registry,
}: FeatureServices): () => Promise<DictationInstallStatus["state"]> {
  const folder = join(desktop.application.dataFolder, "dictation");
  let made: DictationInstaller | undefined;

  function installer(): DictationInstaller | null {
    const endpoint = resolveAssetsEndpoint(process.env);
    if (!endpoint.ok) {
      console.warn(
        "[devadidov] HALVEK_ASSETS_URL is not a valid https (or loopback) origin; dictation install disabled.",
      );
      return null;
    }
    // The installer keeps the endpoint of the call that made it. Later calls still resolve the
    // address, and get null if that fails.
    made ??= new DictationInstaller({
      folder,
      endpoint,
      onStatus: (status) => pushToAll(desktop.messages, captureCalls.onDictationStatus, status),
    });
    return made;
  }

  registerDictationIpc(registry, installer);
  desktop.assets.handle(SPEECH_MODEL_SCHEME, createModelServer(folder));
  // Unreferenced, so a quit within the first minute is not held up. Without an installer the check
  // is skipped.
  setTimeout(() => {
    installer()
      ?.checkForUpdate({ force: false })
      .catch((error: unknown) => console.warn("[devadidov] dictation update check failed:", error));
  }, BACKGROUND_CHECK_AFTER_MS).unref();
  // A missing installer reads as not installed; a status that fails rejects to the caller.
  return async () => (await installer()?.status())?.state ?? "not-installed";
}
