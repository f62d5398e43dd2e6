/** Every way in which painting, listing or promoting picture candidates can fail. */
export type ComfyFailureReason =
  | "offline"
  | "network"
  | "timeout"
  | "bad-response"
  | "model-missing"
  | "invalid-options"
  | "unsupported-preset"
  | "unsupported-resolution"
  | "poll-timeout"
  | "disk-write"
  | "source-missing"
  | "invalid-entry-id"
  | "frontmatter-write"
  | "disk-read"
  | "cleanup-failed";

export interface ComfyFailure {
  ok: false;
  reason: ComfyFailureReason;
  /** For the person. */
  message: string;
  /** The server's or the system's own words, for finding the fault. */
  detail?: string;
}

export type ComfyResult<What = object> = ({ ok: true } & What) | ComfyFailure;

export function failure(reason: ComfyFailureReason, message: string, detail?: string): ComfyFailure {
  return { ok: false, reason, message, ...(detail && { detail }) };
}
