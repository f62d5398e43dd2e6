/*
 * Turns an unknown value into one short line with certain shapes of token and key masked, or into
 * null when no text is left.
 */
import { isMapping, isText } from "../../../../common/unknown-values.ts";

const LONGEST_LINE = 200;

/** An error as one line for the browser's console, which people copy into mails. */
export function scrubForLog(value: unknown): string | null {
  const text = value instanceof Error ? value.message : isMapping(value) ? wordsOf(value) : value;
  if (!isText(text)) return null;
  // Masking comes before the cut, so a token is matched whole and not left as an unrecognised
  // half.
  const line = text
    .replace(/eyJ[\w-]*\.[\w-]+\.[\w-]*/g, "<jwt>")
    .replace(/bearer\s+\S+/gi, "Bearer <redacted>")
    .replace(/sb_(?:secret|publishable)_[\w-]+/g, "<key>")
    .replace(/\s+/g, " ")
    .trim();
  return line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE - 1)}…` : line || null;
}

const wordsOf = ({ reason, message }: Record<string, unknown>) => reason ?? message;
