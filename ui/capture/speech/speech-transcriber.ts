/** The window's one speech worker, shared by dictation and capture. Nothing of it is loaded before its first use. */
import { SPEECH_MODEL_SCHEME } from "../../../common/capture/speech-model.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { DictationError } from "./dictation-error.ts";
import { readModelStatus } from "./speech-model-store.ts";
import type { FromSpeechWorker, ToSpeechWorker } from "./worker-messages.ts";

export interface SpeechTranscriber {
  /** Loads the model while the person still speaks. */
  warmUp(): void;
  /** Mono at 16 kHz, in the language that is set now. */
  transcribe(audio: Float32Array): Promise<string>;
}

interface LoadedModel {
  revision: string;
  ready: Promise<unknown>;
  transcribe(audio: Float32Array, language: string): Promise<string>;
  end(): void;
}

const LOADING = 0;
let current: LoadedModel | null = null;

function startWorker(revision: string): LoadedModel {
  const runtimeUrl = new URL("speech/", document.baseURI).href;
  const worker = new Worker(`${runtimeUrl}speech-worker.js`, { type: "module" });
  const waiting = new Map<number, { resolve: (text: string) => void; reject: (error: Error) => void }>();
  let lastId = LOADING;

  const ask = (id: number, message: ToSpeechWorker) =>
    new Promise<string>((resolve, reject) => {
      waiting.set(id, { resolve, reject });
      worker.postMessage(message, []);
    }).finally(() => waiting.delete(id));

  /** The next use starts from the beginning. */
  function end(why?: string): void {
    if (why) console.warn("[devadidov] the speech model could not be loaded:", why);
    if (current === model) current = null;
    worker.terminate();
    for (const { reject } of waiting.values()) reject(new DictationError("model-unavailable", why));
  }

  worker.addEventListener("error", ({ message }) => end(message || "the worker did not start"));
  worker.addEventListener("message", ({ data }: MessageEvent<FromSpeechWorker>) => {
    if (data.type === "load-failed") end(data.message);
    else if (data.type === "loaded") waiting.get(LOADING)?.resolve("");
    else if (data.type === "result") waiting.get(data.id)?.resolve(data.text);
    else waiting.get(data.id)?.reject(new Error(data.message));
  });
  const model: LoadedModel = {
    revision,
    ready: ask(LOADING, {
      type: "load",
      assets: { modelPath: `/${SPEECH_MODEL_SCHEME}/${revision}/`, runtimeUrl },
    }),
    transcribe(audio, language) {
      const id = ++lastId;
      return ask(id, { type: "transcribe", id, audio, language });
    },
    end,
  };
  return model;
}

async function loadedModel(): Promise<LoadedModel> {
  const status = await readModelStatus();
  if (status.state === "installed" && status.revision !== current?.revision) {
    current?.end();
    current = startWorker(status.revision);
  }
  // A model that is in memory goes on serving a capture while its files are being replaced.
  const model = current;
  if (!model) throw new DictationError("model-unavailable");
  await model.ready;
  return model;
}

/** `en-US` is `en` to the model. */
export function modelLanguage(tag: string): string {
  return tag.trim().toLowerCase().split(/[-_]/)[0] ?? "";
}

export const sharedTranscriber: SpeechTranscriber = {
  warmUp: () => void loadedModel().catch(() => undefined),
  transcribe: async (audio) =>
    (await loadedModel()).transcribe(
      audio,
      modelLanguage(useSettingsStore.getState().accessibility.voiceLang),
    ),
};

/** Gives the model's memory back. */
export function unloadSpeechModel(): void {
  current?.end();
}
