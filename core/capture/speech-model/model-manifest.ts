/** What the download service publishes. It can name no file but these seven, so it can steer no path. */
import { DICTATION_MODEL_ID, readRevision } from "../../../common/capture/speech-model.ts";
import { MAKER_SITE_HOST } from "../../../common/maker.ts";
import {
  anyText,
  listOf,
  matching,
  oneOf,
  type ReadBy,
  record,
  where,
  wholeNumber,
} from "../../../common/readers.ts";
import { type Endpoint, resolveEndpoint } from "../../base/hosted-call.ts";
import type { Environment } from "../../base/public-config.ts";

const ASSETS_ENDPOINT_ENV_VAR = "HALVEK_ASSETS_URL";
const DEFAULT_ASSETS_ORIGIN = `https://assets.${MAKER_SITE_HOST}`;

export const DICTATION_FILES = [
  "config.json",
  "generation_config.json",
  "preprocessor_config.json",
  "tokenizer.json",
  "tokenizer_config.json",
  "onnx/encoder_model_quantized.onnx",
  "onnx/decoder_model_merged_quantized.onnx",
] as const;

export function resolveAssetsEndpoint(env: Environment): Endpoint {
  // A variable that is unset or holds only spaces falls back to the default origin.
  return resolveEndpoint(env[ASSETS_ENDPOINT_ENV_VAR]?.trim() || DEFAULT_ASSETS_ORIGIN);
}

/**
 * At most seven entries and exactly seven distinct paths together mean that each file is listed
 * once. With `config.json` twice, seven entries give six paths and are refused. The same reader
 * checks the list kept in `installed.json`.
 */
export const readModelFiles = where(
  listOf(
    record({ path: oneOf(...DICTATION_FILES), size: wholeNumber(1), sha256: matching(/^[0-9a-f]{64}$/) }),
    { most: DICTATION_FILES.length },
  ),
  (files) => new Set(files.map(({ path }) => path)).size === DICTATION_FILES.length,
);
export type ModelFile = ReadBy<typeof readModelFiles>[number];

/**
 * The total has to equal the sum of the file sizes, because the disk check and the progress both
 * rely on it.
 */
export const parseDictationManifest = where(
  record({
    schema: oneOf(1),
    model: oneOf(DICTATION_MODEL_ID),
    upstream: record({ repo: anyText, revision: readRevision }),
    files: readModelFiles,
    total_bytes: wholeNumber(),
    staged_at: anyText,
    // The field may be missing and then reads as null, since a reader that answers undefined has
    // refused its input.
    published_at: (value) => (value === undefined ? null : anyText(value)),
  }),
  (manifest) => manifest.total_bytes === manifest.files.reduce((total, { size }) => total + size, 0),
);
export type DictationManifest = ReadBy<typeof parseDictationManifest>;
