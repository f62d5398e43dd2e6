/** The service matches these exactly: a path spelled differently is a 404. */
export const CAMPAIGN_HTTP_PATHS = {
  open: "/campaign/session/open",
  read: "/campaign/session",
  start: "/campaign/session/start",
  end: "/campaign/session/end",
  keepOpen: "/campaign/session/keep-open",
  extend: "/campaign/session/extend",
  keepOpenDismiss: "/campaign/session/keep-open-dismiss",
  admit: "/campaign/session/admit",
  remove: "/campaign/session/remove",
  stage: "/campaign/session/stage",
  dependency: "/campaign/session/dependency",
  advance: "/campaign/session/advance",
  generation: "/campaign/session/generation",
  postbox: "/campaign/session/postbox",
  token: "/campaign/session/token",
  movement: "/campaign/session/movement",
  snapshot: "/campaign/session/snapshot",
  tokenMove: "/campaign/session/token-move",
  runtimeBoard: "/campaign/session/runtime-board",
  contribution: "/campaign/session/contribution",
  media: "/campaign/session/media",
  mediaUploadStart: "/campaign/session/media-upload-start",
  mediaUploadChunk: "/campaign/session/media-upload-chunk",
  mediaUploadFinish: "/campaign/session/media-upload-finish",
  mediaBytes: "/campaign/session/media-bytes",
  tiles: "/campaign/session/tiles",
  tileSync: "/campaign/session/tile-sync",
  playback: "/campaign/session/playback",
  controls: "/campaign/session/controls",
  controlManifest: "/campaign/session/control-manifest",
  controlInvoke: "/campaign/session/control-invoke",
  controlIntents: "/campaign/session/control-intents",
} as const;

export type TableRoute = keyof typeof CAMPAIGN_HTTP_PATHS;

/** Only a Co-DM's browser asks here, for the game master's pieces on the board. */
export const TOKEN_CONTROLS_PATH = "/campaign/session/token-controls";

/** Only a browser asks here, for an address from which a film or a sound plays without being fetched whole. */
export const MEDIA_LINK_PATH = "/campaign/session/media-link";

/** Where such addresses begin. */
export const SIGNED_MEDIA_PREFIX = "/campaign/media/";

/** The most that the service takes in one request. Larger media go in chunks. */
export const MAX_SINGLE_REQUEST_MEDIA_BYTES = 12 * 1024 * 1024;

/** A read has a query and changes nothing; a write has a body. */
export type TableRequest =
  | {
      method: "GET";
      path: string;
      query: Readonly<Record<string, string>>;
      headers?: Readonly<Record<string, string>>;
    }
  | { method: "POST"; path: string; body: Readonly<Record<string, unknown>> };

export function readRequest(route: TableRoute, query: Readonly<Record<string, string>>) {
  return { method: "GET", path: CAMPAIGN_HTTP_PATHS[route], query } as const;
}

export function writeRequest(route: TableRoute, body: Readonly<Record<string, unknown>>) {
  return { method: "POST", path: CAMPAIGN_HTTP_PATHS[route], body } as const;
}
