/** What the page and the core say to each other about the World Builder's session files. */
import type { ByteToken } from "../persistence.ts";

export const WORLD_BUILDER_SESSIONS_DIR = "_world/world-builder/sessions";
export const SESSION_ID_RE = /^wb-\d{8}-\d{6}-[a-z0-9]{6}$/;

export interface SessionListing {
  sessions: { id: string; text: string; token: ByteToken }[];
  /** The files that were left alone. */
  problems: { file: string; message: string }[];
}

export interface SessionSaveRequest {
  id: string;
  text: string;
  /** The token of the version that it replaces, or `absent`. */
  expected: ByteToken;
}

export type SessionSaveAnswer =
  | { ok: true; token: ByteToken }
  | { ok: false; status: "invalid" | "stale" | "write-failed"; error: string };
