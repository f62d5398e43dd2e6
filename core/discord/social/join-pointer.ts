/** `halvek:v1:<product>:<uid>`: what Discord hands to somebody who presses Join. It names a place and grants nothing. */
import { isUuid } from "../../../common/discord/ids.ts";
import { type DiscordVoiceProduct, VOICE_PRODUCTS } from "../../../common/discord/voice.ts";
import { isFilledText, isOneOf } from "../../../common/unknown-values.ts";
import { MAX_JOIN_SECRET_LENGTH } from "../bridge/protocol.ts";

const JOIN_POINTER_PREFIX = "halvek:v1:";

export type ParsedJoinPointer =
  | { readonly ok: true; readonly product: DiscordVoiceProduct; readonly targetUid: string }
  | {
      readonly ok: false;
      readonly reason: "malformed" | "too-long" | "unknown-version" | "unknown-product" | "malformed-uid";
    };

/** In lower case, and not all zeros. */
export function isCanonicalUid(value: unknown): value is string {
  return isUuid(value) && value === value.toLowerCase() && /[^0-]/.test(value);
}

export function encodeJoinPointer(product: DiscordVoiceProduct, targetUid: string): string {
  if (!isOneOf(VOICE_PRODUCTS, product)) throw new Error("unknown join pointer product");
  if (!isCanonicalUid(targetUid)) throw new Error("join pointer target must be a canonical lowercase uuid");
  return `${JOIN_POINTER_PREFIX}${product}:${targetUid}`;
}

/** Anybody on Discord can send any text here, so nothing is trimmed, folded or forgiven. */
export function parseJoinPointer(value: unknown): ParsedJoinPointer {
  if (!isFilledText(value)) return { ok: false, reason: "malformed" };
  if (value.length > MAX_JOIN_SECRET_LENGTH) return { ok: false, reason: "too-long" };
  const parts = value.split(":");
  const [word, version, product, targetUid] = parts;
  if (/[^!-~]/.test(value) || parts.length !== 4 || word !== "halvek")
    return { ok: false, reason: "malformed" };
  if (version !== "v1") return { ok: false, reason: "unknown-version" };
  if (!isOneOf(VOICE_PRODUCTS, product)) return { ok: false, reason: "unknown-product" };
  return isCanonicalUid(targetUid)
    ? { ok: true, product, targetUid }
    : { ok: false, reason: "malformed-uid" };
}
