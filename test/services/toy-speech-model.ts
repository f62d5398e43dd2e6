/**
 * A speech model with the files of the real one, which the real runtime loads and runs. It has learned nothing:
 * whatever it hears, it says "hello world".
 */
import type { ModelVersion } from "./speech-model.ts";

// The networks are written in the runtime's own format, as protocol buffers: numbered fields of numbers or of bytes.
function varint(value: number): Buffer {
  const bytes = [];
  // Seven bits go into each byte, the lowest first, and 128 is added while more follow: 300
  // becomes 172, 2. Division instead of bit shifts keeps numbers beyond 32 bits intact. The value
  // must be a whole number, not negative.
  for (let rest = value; ; rest = Math.floor(rest / 128)) {
    if (rest < 128) return Buffer.from([...bytes, rest]);
    bytes.push((rest % 128) + 128);
  }
}
/**
 * The key is the field's number times 8, and the 0 in its low bits says that a varint follows.
 */
const number = (field: number, value: number) => Buffer.concat([varint(field * 8), varint(value)]);
/**
 * The 2 in the key's low bits says that a length and then that many bytes follow. Text and nested
 * messages are both written this way, which is why calls can be nested: `bytes(2, "graph")` gives
 * 18, 5 and the five letters.
 */
function bytes(field: number, ...parts: (Buffer | string)[]): Buffer {
  const body = Buffer.concat(parts.map((part) => Buffer.from(part)));
  return Buffer.concat([varint(field * 8 + 2), varint(body.length), body]);
}

/**
 * The format's codes for the element type of a tensor.
 */
const [FLOAT, INT64, BOOL] = [1, 7, 9];
/**
 * Also 7, but from another list than `INT64`: this one gives the kind of an attribute's value.
 */
const LIST_OF_INTS = 7;

/**
 * One operation of the graph. Steps are connected by names alone: an input must be the name of a
 * port, a constant or an earlier step's output.
 */
const step = (operation: string, inputs: string[], output: string, ...attributes: Buffer[]) =>
  bytes(1, ...inputs.map((name) => bytes(1, name)), bytes(2, output), bytes(4, operation), ...attributes);
/**
 * A tensor stored in the file. The values go in as the raw bytes of a typed array, so the array's
 * element type has to match `type` and its length the product of `shape`.
 */
const constant = (name: string, type: number, shape: number[], values: ArrayBuffer) =>
  bytes(
    5,
    ...shape.map((size) => number(1, size)),
    number(2, type),
    bytes(8, name),
    bytes(9, Buffer.from(values)),
  );
/**
 * Takes the field first, since inputs and outputs of a graph differ only in that. A number in the
 * shape is a fixed size; a string names a size that is known only when the network runs.
 */
const port = (field: number) => (name: string, type: number, shape: (number | string)[]) => {
  const sizes = shape.map((size) => bytes(1, typeof size === "number" ? number(1, size) : bytes(2, size)));
  return bytes(field, bytes(1, name), bytes(2, bytes(1, number(1, type), bytes(2, ...sizes))));
};
const [input, output] = [port(11), port(12)];
/**
 * The arguments become fields of the graph itself, so each has to come from `step`, `constant`,
 * `input` or `output`.
 */
const network = (...graph: Buffer[]) =>
  Buffer.concat([number(1, 8), bytes(7, bytes(2, "graph"), ...graph), bytes(8, bytes(1, ""), number(2, 13))]);

const WORDS = ["Ġhello", "Ġworld"];
/**
 * The last 1,501 marks are times from `<|0.00|>` to `<|30.00|>` in steps of 0.02 seconds.
 * `toFixed` keeps two decimals and hides rounding errors.
 */
const MARKS = [
  ..."endoftext startoftranscript en fr translate transcribe startoflm startofprev nocaptions notimestamps".split(
    " ",
  ),
  ...Array.from({ length: 1501 }, (_, at) => (at * 0.02).toFixed(2)),
].map((name) => `<|${name}|>`);
/**
 * A token's id is its place here: the words are 0 and 1, `<|endoftext|>` is 2, `<|notimestamps|>`
 * 11, and the times begin at 12. The decoder's table and the tokenizer both use these ids, so a
 * change of order has to go through this list.
 */
const TOKENS = [...WORDS, ...MARKS];
const idOf = (mark: string) => TOKENS.indexOf(`<|${mark}|>`);

/**
 * Only reshapes what it is given: every second of the 3,000 frames is taken, which leaves 1,500,
 * and the last two axes change places. The result has the 1,500 positions of 80 values that
 * `config.json` announces.
 */
function encoder(): Buffer {
  const slice = Object.entries({ from: 0n, to: 3000n, axis: 2n, stride: 2n });
  const order = bytes(
    5,
    bytes(1, "perm"),
    ...[0, 2, 1].map((axis) => number(8, axis)),
    number(20, LIST_OF_INTS),
  );
  return network(
    step("Slice", ["input_features", ...slice.map(([name]) => name)], "halved"),
    step("Transpose", ["halved"], "last_hidden_state", order),
    ...slice.map(([name, value]) => constant(name, INT64, [1], BigInt64Array.of(value).buffer)),
    input("input_features", FLOAT, ["batch_size", 80, 3000]),
    output("last_hidden_state", FLOAT, ["batch_size", 1500, 80]),
  );
}

/** A table that says which token follows which. */
function decoder(): Buffer {
  const size = TOKENS.length;
  // One row for each token and one column for each possible successor. "Gather" picks the row of
  // each input token, and that row is the score of all next tokens.
  const follows = new Float32Array(size * size);
  // A prompt that ends in `<|notimestamps|>` leads to token 0, then 1, then the end. The 10 stands
  // out against zeros, so the highest score decides. No step reads the encoder's result, so the
  // sound makes no difference.
  for (const [token, next] of [
    [idOf("notimestamps"), 0],
    [0, 1],
    [1, idOf("endoftext")],
  ] as const)
    follows[token * size + next] = 10;
  // The caches are handed through unchanged, because the table needs no memory of earlier tokens.
  // Their shape follows the configuration: 2 heads of 40 values make up the 80 of `d_model`.
  const caches = ["decoder.key", "decoder.value", "encoder.key", "encoder.value"];
  const cacheShape = ["batch_size", 2, "past", 40];
  return network(
    step("Gather", ["follows", "input_ids"], "logits"),
    ...caches.map((cache) => step("Identity", [`past_key_values.0.${cache}`], `present.0.${cache}`)),
    constant("follows", FLOAT, [size, size], follows.buffer),
    input("input_ids", INT64, ["batch_size", "seq"]),
    input("encoder_hidden_states", FLOAT, ["batch_size", "enc", 80]),
    ...caches.map((cache) => input(`past_key_values.0.${cache}`, FLOAT, cacheShape)),
    input("use_cache_branch", BOOL, [1]),
    output("logits", FLOAT, ["batch_size", "seq", size]),
    ...caches.map((cache) => output(`present.0.${cache}`, FLOAT, cacheShape)),
  );
}

export function toySpeechModel(): ModelVersion {
  const end = idOf("endoftext");
  const ends = {
    bos_token_id: end,
    eos_token_id: end,
    pad_token_id: end,
    decoder_start_token_id: idOf("startoftranscript"),
  };
  const byteLevel = { type: "ByteLevel", trim_offsets: true, use_regex: true };
  // The keys become file names. The sizes have to fit the networks and each other: 30 seconds at
  // 16,000 samples are 480,000, and a hop of 160 turns these into the 3,000 frames that the
  // encoder takes.
  const settings = {
    "config.json": {
      ...ends,
      model_type: "whisper",
      is_encoder_decoder: true,
      d_model: 80,
      encoder_layers: 1,
      decoder_layers: 1,
      encoder_attention_heads: 2,
      decoder_attention_heads: 2,
      num_mel_bins: 80,
      max_source_positions: 1500,
      max_target_positions: 448,
      vocab_size: TOKENS.length,
    },
    "generation_config.json": {
      ...ends,
      is_multilingual: true,
      lang_to_id: { "<|en|>": idOf("en"), "<|fr|>": idOf("fr") },
      task_to_id: { transcribe: idOf("transcribe"), translate: idOf("translate") },
      no_timestamps_token_id: idOf("notimestamps"),
      max_length: 448,
    },
    "preprocessor_config.json": {
      feature_extractor_type: "WhisperFeatureExtractor",
      processor_class: "WhisperProcessor",
      chunk_length: 30,
      feature_size: 80,
      hop_length: 160,
      n_fft: 400,
      n_samples: 480_000,
      nb_max_frames: 3000,
      sampling_rate: 16_000,
    },
    "tokenizer.json": {
      added_tokens: MARKS.map((content) => ({ id: TOKENS.indexOf(content), content, special: true })),
      normalizer: null,
      pre_tokenizer: { ...byteLevel, add_prefix_space: false },
      post_processor: null,
      decoder: { ...byteLevel, add_prefix_space: true },
      model: { type: "BPE", vocab: Object.fromEntries(TOKENS.map((token, id) => [token, id])), merges: [] },
    },
    "tokenizer_config.json": {
      tokenizer_class: "WhisperTokenizer",
      eos_token: MARKS[0],
      pad_token: MARKS[0],
      unk_token: MARKS[0],
      model_max_length: 448,
    },
  };
  const files = new Map<string, Buffer>(
    Object.entries(settings).map(([path, json]) => [path, Buffer.from(JSON.stringify(json))]),
  );
  files
    .set("onnx/encoder_model_quantized.onnx", encoder())
    .set("onnx/decoder_model_merged_quantized.onnx", decoder());
  return { revision: "7".repeat(40), files };
}
