/** The public download service for the speech model. It offers only the version that the owner has published. */
import { sha256OfBytes } from "../../core/disk/file-content-hash.ts";
import { now } from "./community-state.ts";
import { refuse } from "./community.ts";
import type { StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";
import type { Operations } from "./owner-community.ts";
import { toySpeechModel } from "./toy-speech-model.ts";

/**
 * Serves a manifest and the files of the published model version, and gives the owner the
 * operations that move a version there. A version goes from upstream to staged to published, and
 * its revision tells it apart at each step. The routes and the operations share one service
 * object, so a publication shows at the next request.
 */
const MODEL = "whisper-base";
const FILES = [
  "config.json",
  "generation_config.json",
  "preprocessor_config.json",
  "tokenizer.json",
  "tokenizer_config.json",
  "onnx/encoder_model_quantized.onnx",
  "onnx/decoder_model_merged_quantized.onnx",
];

export interface ModelVersion {
  revision: string;
  /** By their paths in the manifest. */
  files: Map<string, Buffer>;
}

/**
 * While a version is staged, publishedAt is null.
 */
type Staged = ModelVersion & { stagedAt: string; publishedAt: string | null };

export interface SpeechModelService {
  readonly server: StandInServer;
  /** What the next check finds: the toy model, unless this is set. With null the check fails. */
  upstream?: ModelVersion | null;
  staged: Staged | null;
  published: Staged | null;
  /** Without the console. */
  publish(version?: ModelVersion): void;
}

/** Files of the right names, which no engine can load. */
export function modelVersion(digit = "a"): ModelVersion {
  // The digit fills a revision of 40 characters, and path and digit together fill each file, so
  // another digit gives other hashes. Seven files of 180,000 bytes make 1,260,000.
  return {
    revision: digit.repeat(40),
    files: new Map(FILES.map((path) => [path, Buffer.alloc(180_000, `${path} ${digit} `)])),
  };
}

export const speechModelStandIn: StandIn<SpeechModelService> = async (standIns) => {
  const server = await standIns.server("assets");
  standIns.env["HALVEK_ASSETS_URL"] = server.url;
  const service: SpeechModelService = {
    server,
    staged: null,
    published: null,
    // Goes straight to published and leaves any staged version where it is.
    publish: (version = modelVersion()) =>
      void (service.published = { ...version, stagedAt: now(), publishedAt: now() }),
  };

  server.route("GET /dictation/manifest.json", () => {
    const version = service.published ?? refuse(404, "not_published");
    return {
      json: {
        schema: 1,
        model: MODEL,
        upstream: { repo: `stand-in/${MODEL}`, revision: version.revision },
        files: [...version.files].map(([path, bytes]) => ({
          path,
          size: bytes.length,
          sha256: sha256OfBytes(bytes),
        })),
        total_bytes: totalBytesOf(version),
        staged_at: version.stagedAt,
        published_at: version.publishedAt,
      },
    };
  });

  for (const path of FILES) {
    // Each path has its own route, including those with a slash. Only the published revision is
    // served, so links to an earlier one give 404 after the next publication.
    server.route(`GET /dictation/${MODEL}/:revision/${path}`, ({ params }) => {
      const body = service.published?.revision === params["revision"] && service.published?.files.get(path);
      return body ? { body } : { status: 404 };
    });
  }
  return service;
};

function totalBytesOf({ files }: ModelVersion): number {
  return [...files.values()].reduce((total, { length }) => total + length, 0);
}

export function speechModelOperations(service: SpeechModelService) {
  // Setting files to undefined keeps the bytes out of the JSON reply. A missing version stays
  // null.
  const view = (version: Staged | null) =>
    version && { ...version, files: undefined, totalBytes: totalBytesOf(version) };
  // Reads the service when it is called, so an operation must make its change first.
  const answer = (members: object = {}) => ({
    ...members,
    dictation: {
      published: view(service.published),
      staged: view(service.staged),
      updateReady: service.staged !== null,
    },
  });
  return {
    "dictation-status": () => answer(),
    "stage-dictation"() {
      // The default stands in only for undefined. Null stays null and reaches the failure below.
      const { upstream = toySpeechModel(), staged, published } = service;
      if (!upstream) return answer({ outcome: "failed", reason: "upstream did not answer" });
      const { revision } = upstream;
      // A revision that is already published or staged is left alone, with its dates. A new one
      // replaces whatever was staged.
      if (revision === published?.revision) return answer({ outcome: "up_to_date", revision });
      if (revision === staged?.revision) return answer({ outcome: "already_staged", revision });
      service.staged = { ...upstream, stagedAt: now(), publishedAt: null };
      return answer({ outcome: "staged", revision });
    },
    "publish-dictation"({ revision }) {
      if (revision === service.published?.revision) return answer({ outcome: "already_published" });
      // The owner names the revision to publish. If another has been staged since, this refuses
      // instead of publishing that one.
      if (revision !== service.staged?.revision) refuse(409, "staged_changed");
      // The new object is built from staged before staged is cleared, which also turns updateReady
      // off.
      Object.assign(service, { published: { ...service.staged, publishedAt: now() }, staged: null });
      return answer({ outcome: "published" });
    },
  } satisfies Operations;
}
