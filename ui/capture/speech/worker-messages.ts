/** What the window and its speech worker say to each other. */

export interface SpeechAssets {
  /** The folder above the model's own, as a path of the page's origin. */
  modelPath: string;
  /** Where the runtime's own files are shipped. */
  runtimeUrl: string;
}

export type ToSpeechWorker =
  | { type: "load"; assets: SpeechAssets }
  /** Mono, 16 kHz. */
  | { type: "transcribe"; id: number; audio: Float32Array; language: string };

export type FromSpeechWorker =
  | { type: "loaded" }
  | { type: "load-failed"; message: string }
  | { type: "result"; id: number; text: string }
  | { type: "transcribe-failed"; id: number; message: string };
