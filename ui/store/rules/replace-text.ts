/**
 * Replaces a phrase in all that an entry says: for a rename that is to reach the prose. The naming fixes replace at one known
 * place.
 */
import { isMapping } from "../../../common/unknown-values.ts";

/**
 * A phrase is matched as whole words, in its own upper and lower case, and never inside the target of a link, which would
 * then lead nowhere. What holds none of it is returned as the very same value.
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
  const linkTarget = "\\[\\[[^[\\]|]*(?=[|\\]])";
  const pattern = new RegExp(`${linkTarget}|${before}${escaped}${after}`, "gu");
  let count = 0;

  function replaceInText(text: string): string {
    return text.replace(pattern, (match) => {
      if (match.startsWith("[[")) return match;
      count += 1;
      return replacement;
    });
  }
  function replaceIn(part: unknown): unknown {
    const countBefore = count;
    let replaced = part;
    if (typeof part === "string") replaced = replaceInText(part);
    else if (Array.isArray(part)) replaced = part.map(replaceIn);
    else if (isMapping(part)) {
      replaced = Object.fromEntries(Object.entries(part).map(([key, field]) => [key, replaceIn(field)]));
    }
    return count === countBefore ? part : replaced;
  }
  return { value: replaceIn(value) as Value, count };
}
