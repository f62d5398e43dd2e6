import { hash } from "node:crypto";
import { ABSENT, type ByteToken, type PersistedIdentity } from "../../common/persistence.ts";
import { OBJECT_UID_FIELD } from "./object-uid.ts";

/**
 * The token of a text file. Whoever writes a file and whoever later asks "are these the bytes meant?" must
 * both compute it here.
 */
export function entryByteHash(text: string): ByteToken {
  return hash("sha256", text);
}

/** The token of a text file that may not be there. */
export function tokenOfText(text: string | null): ByteToken {
  return text === null ? ABSENT : entryByteHash(text);
}

/** A token that can stand for a file: 64 lower-case hex digits. */
export function isContentToken(token: unknown): token is ByteToken {
  return typeof token === "string" && /^[0-9a-f]{64}$/.test(token);
}

/** The identity a front matter carries. A missing or null value is no identity; any other is kept as found. */
export function persistedIdentityOf(frontmatter: Record<string, unknown>): PersistedIdentity {
  const value = frontmatter[OBJECT_UID_FIELD];
  return value === undefined || value === null ? { state: "absent" } : { state: "present", value };
}
