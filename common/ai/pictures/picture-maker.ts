/** A picture drawn from a description. It stays in the core's memory until it is kept or discarded. */
import type { PictureShape } from "../ai-call.ts";
import type { BrokerFailure } from "../ai-failures.ts";

export const MAX_PICTURE_PROMPT_CHARS = 4000;

export type PictureFailure = BrokerFailure | { kind: "invalid-request" };

export interface GeneratedPicture {
  kind: "ok";
  pictureId: string;
  previewDataUrl: string;
  shape: PictureShape;
}

export type GeneratePictureAnswer = GeneratedPicture | PictureFailure;

export type KeepPictureAnswer =
  | { kind: "ok"; relativePath: string; assetUid?: string }
  | { kind: "invalid-request" | "gone" }
  | { kind: "error"; message: string };
