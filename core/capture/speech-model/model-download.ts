/** Fetches from the public download service. No request carries a token or anything about the person. */
import { createHash } from "node:crypto";
import { mkdir, open } from "node:fs/promises";
import { dirname } from "node:path";

import { DICTATION_MODEL_ID, type DictationInstallError } from "../../../common/capture/speech-model.ts";
import { type Endpoint, hostedJson, hostedStream } from "../../base/hosted-call.ts";
import { type DictationManifest, type ModelFile, parseDictationManifest } from "./model-manifest.ts";

const MANIFEST_TIMEOUT_MS = 20_000;
/** A file takes as long as the line needs; only a line that has gone silent ends it. This is the longest a timer can wait. */
const NO_DEADLINE_MS = 2_147_483_647;
const LONGEST_SILENCE_MS = 60_000;

export async function fetchManifest(endpoint: Endpoint): Promise<DictationManifest | DictationInstallError> {
  // Such a name can belong to nobody: this copy of Tavro was given no address.
  if (endpoint.ok && new URL(endpoint.url).hostname.endsWith(".example")) return "not-published";
  const outcome = await hostedJson(
    {
      endpoint,
      path: "/dictation/manifest.json",
      headers: { accept: "application/json" },
      deadlineMs: MANIFEST_TIMEOUT_MS,
      followRedirects: true,
    },
    (body) => parseDictationManifest(body) ?? null,
  );
  if (outcome.kind === "answered") return outcome.value;
  if (outcome.kind === "refused") return outcome.status === 404 ? "not-published" : "download-failed";
  return outcome.kind === "unreachable" && outcome.status !== undefined && outcome.reason !== "timeout"
    ? "download-failed"
    : "offline";
}

interface Download {
  endpoint: Endpoint;
  revision: string;
  file: ModelFile;
  destination: string;
  signal: AbortSignal;
  onBytes: (count: number) => void;
}

/** Hashes and writes each piece as it comes, so memory stays small whatever the model's size. */
export async function downloadFile({
  endpoint,
  revision,
  file,
  destination,
  signal,
  onBytes,
}: Download): Promise<"verified" | DictationInstallError> {
  const path = `/dictation/${DICTATION_MODEL_ID}/${revision}/${file.path}`;
  const request = {
    endpoint,
    path,
    signal,
    deadlineMs: NO_DEADLINE_MS,
    silenceMs: LONGEST_SILENCE_MS,
    maxBytes: Infinity,
    followRedirects: true,
  };
  const outcome = await hostedStream(request, async (pieces) => {
    await mkdir(dirname(destination), { recursive: true });
    const written = await open(destination, "w");
    try {
      const hash = createHash("sha256");
      let size = 0;
      for await (const piece of pieces) {
        size += piece.length;
        if (size > file.size) return "verification-failed";
        hash.update(piece);
        await written.appendFile(piece);
        onBytes(piece.length);
      }
      return size === file.size && hash.digest("hex") === file.sha256 ? "verified" : "verification-failed";
    } finally {
      await written.close();
    }
  });
  if (signal.aborted) return "cancelled";
  return outcome.kind === "answered" ? outcome.value : "download-failed";
}
