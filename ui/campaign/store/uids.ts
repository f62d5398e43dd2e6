import { sha256Hex } from "../../../common/sha256.ts";

/** Makes the uid of something new. Operations take one, so that a test can foresee their uids. */
export type Mint = () => string;

export const mintUid: Mint = () => crypto.randomUUID();

/** The same parts always give the same uid. While one of them is secret, nobody can tell the others from it. */
export const uidFromParts = (...parts: readonly string[]): string =>
  sha256Hex(JSON.stringify(parts))
    .slice(0, 32)
    .replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");

/** When a change happens, and in which session; none outside play. */
export interface Moment {
  atIso: string;
  sessionUid: string | null;
}
