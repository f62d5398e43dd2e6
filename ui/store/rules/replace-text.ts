import { isMapping } from "../../../common/unknown-values.ts";

/**
 * Replaces a phrase in every text of a nested value. A phrase is matched as whole words, in its own upper and lower
 * case, and never inside the target of a wiki link, which would then lead nowhere. A value in which nothing was
 * replaced is returned as it is, so callers can tell it by identity.
 */
export function replaceTextDeep<Value>(
  value: Value,
  phrase: string,
  replacement: string,
): { value: Value; count: number } {
  if (phrase.trim() === "") return { value, count: 0 };
  const escaped = phrase.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
  // A phrase may begin or end with a sign ("O'"), where a word boundary means nothing.
  const before = /^[\p{L}\p{N}_]/u.test(phrase) ? "(?<![\\p{L}\\p{M}\\p{N}_])" : "";
  const after = /[\p{L}\p{M}\p{N}_]$/u.test(phrase) ? "(?![\\p{L}\\p{M}\\p{N}_])" : "";
  const pattern = new RegExp(`\\[\\[[^\\]|]*|${before}${escaped}${after}`, "gu");
  const replaced = replaceIn(value, pattern, replacement);
  return { value: replaced.value as Value, count: replaced.count };
}

function replaceIn(value: unknown, pattern: RegExp, replacement: string): { value: unknown; count: number } {
  if (typeof value === "string") {
    let count = 0;
    const text = value.replace(pattern, (match) => {
      if (match.startsWith("[[")) return match;
      count += 1;
      return replacement;
    });
    return { value: count === 0 ? value : text, count };
  }
  if (Array.isArray(value)) {
    const items = value.map((item: unknown) => replaceIn(item, pattern, replacement));
    const count = items.reduce((sum, item) => sum + item.count, 0);
    return { value: count === 0 ? value : items.map((item) => item.value), count };
  }
  if (isMapping(value)) {
    const fields = Object.entries(value).map(
      ([key, field]) => [key, replaceIn(field, pattern, replacement)] as const,
    );
    const count = fields.reduce((sum, [, field]) => sum + field.count, 0);
    return {
      value: count === 0 ? value : Object.fromEntries(fields.map(([key, field]) => [key, field.value])),
      count,
    };
  }
  return { value, count: 0 };
}
