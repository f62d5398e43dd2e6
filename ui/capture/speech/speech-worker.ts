/** The thread that holds the speech model. It reads the installed files and our own, and nothing from the network. */
import { type AutomaticSpeechRecognitionPipeline, env, pipeline } from "@huggingface/transformers";

import { DICTATION_MODEL_ID } from "../../../common/capture/speech-model.ts";
import { memberOf } from "../../../common/readers.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { FromSpeechWorker, SpeechAssets, ToSpeechWorker } from "./worker-messages.ts";

let model: Promise<AutomaticSpeechRecognitionPipeline> | null = null;
/** The runtime cannot run two pieces of audio at once. */
let turn: Promise<unknown> = Promise.resolve();

function createPipeline({
  modelPath,
  runtimeUrl,
}: SpeechAssets): Promise<AutomaticSpeechRecognitionPipeline> {
  Object.assign(env, {
    allowRemoteModels: false,
    allowLocalModels: true,
    localModelPath: modelPath,
    useBrowserCache: false,
    useWasmCache: false,
  });
  Object.assign(env.backends.onnx.wasm ?? {}, {
    numThreads: 1,
    wasmPaths: {
      mjs: `${runtimeUrl}ort-wasm-simd-threaded.mjs`,
      wasm: `${runtimeUrl}ort-wasm-simd-threaded.wasm`,
    },
  });
  return pipeline("automatic-speech-recognition", DICTATION_MODEL_ID, { dtype: "q8", device: "wasm" });
}

async function load(assets: SpeechAssets): Promise<FromSpeechWorker> {
  try {
    await (model ??= createPipeline(assets));
    return { type: "loaded" };
  } catch (error) {
    model = null;
    return { type: "load-failed", message: messageOf(error) };
  }
}

async function transcribe({
  id,
  audio,
  language,
}: ToSpeechWorker & { type: "transcribe" }): Promise<FromSpeechWorker> {
  if (!model) return { type: "transcribe-failed", id, message: "model not loaded" };
  try {
    const recognise = await model;
    // A language that the model does not know would fail the run. It is then left to the model.
    const isKnown =
      memberOf(memberOf(recognise.model.generation_config, "lang_to_id"), `<|${language}|>`) !== undefined;
    const heard = await recognise(audio, {
      task: "transcribe",
      ...(isKnown && { language }),
      chunk_length_s: 30,
      stride_length_s: 5,
    });
    return {
      type: "result",
      id,
      text: [heard]
        .flat()
        .map(({ text }) => text)
        .join(" ")
        .trim(),
    };
  } catch (error) {
    return { type: "transcribe-failed", id, message: messageOf(error) };
  }
}

addEventListener("message", ({ data }: MessageEvent<ToSpeechWorker>) => {
  if (data.type === "load") void load(data.assets).then((answer) => postMessage(answer));
  else turn = turn.then(() => transcribe(data)).then((answer) => postMessage(answer));
});
