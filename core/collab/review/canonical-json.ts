// The one text that an attestation hashes. The collaboration service computes the same, byte for byte.

import { byteSha256Hex } from "../../formats/canonical-hash.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

/**
 * JSON without blanks, its members ordered by code units. The text is written directly: a record rebuilt in that order
 * would still put the key 9 before the key 10.
 */
export function canonicalJson(value: unknown): string {
  if (typeof value !== "object" || value === null || value instanceof Date) {
    return JSON.stringify(value) ?? "null";
  }
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(",")}]`;
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => byCodeUnits(a, b))
    .map(([key, member]) => `${JSON.stringify(key)}:${canonicalJson(member)}`);
  return `{${members.join(",")}}`;
}

export function canonicalDigest(value: unknown): string {
  return byteSha256Hex(canonicalJson(value));
}
