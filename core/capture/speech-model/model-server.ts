/** Lets the speech worker read the installed model's seven files, and nothing else of the disk. */
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";

import { DICTATION_MODEL_ID, isRevision, SPEECH_MODEL_SCHEME } from "../../../common/capture/speech-model.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import type { AssetHandler } from "../../../runtime/index.ts";
import { DICTATION_FILES } from "./model-manifest.ts";

const ADDRESS = new RegExp(`^${SPEECH_MODEL_SCHEME}://([^/]+)/${DICTATION_MODEL_ID}/(.+)$`);

export function createModelServer(folder: string): AssetHandler {
  return async ({ url }) => {
    const [, revision, path] = ADDRESS.exec(url) ?? [];
    if (!isRevision(revision) || !isOneOf(DICTATION_FILES, path)) return { status: 404 };
    const file = join(folder, revision, DICTATION_MODEL_ID, path);
    const found = await stat(file).catch(() => null);
    if (!found?.isFile()) return { status: 404 };
    // The browser would keep a second copy of the model in its cache.
    const headers = {
      "Content-Type": "application/octet-stream",
      "Content-Length": found.size,
      "Cache-Control": "no-store",
    };
    return { status: 200, headers, body: createReadStream(file) };
  };
}
