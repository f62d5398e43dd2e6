/** Gets the JSON out of a model's answer. */
import { isMapping, listOrNone, messageOf } from "../../unknown-values.ts";

/** What a reader made of an answer, or why it made nothing. */
export type Reading<What> = ({ ok: true } & What) | { ok: false; reason: string };

const FENCE = "```";

/** The content of the first fenced block, or the whole answer. Only a lower-case tag is known. */
function stripJsonFences(answer: string): string {
  const [, block, after] = answer.split(FENCE, 3);
  return block === undefined || after === undefined ? answer : block.replace(/^json/, "").trim();
}

export function decodeJson(answer: string): Reading<{ value: unknown }> {
  // Whole first, since a quote may hold a fenced block of the source.
  const whole = parse(answer);
  return whole.ok ? whole : parse(stripJsonFences(answer));
}

export function decodeObject(answer: string): Reading<{ value: Record<string, unknown> }> {
  const decoded = decodeJson(answer);
  if (!decoded.ok) return decoded;
  const { value } = decoded;
  return isMapping(value)
    ? { ok: true, value }
    : { ok: false, reason: "Model response was not a JSON object." };
}

function parse(text: string): Reading<{ value: unknown }> {
  try {
    return { ok: true, value: JSON.parse(text) };
  } catch (error) {
    return { ok: false, reason: `Model response was not valid JSON: ${messageOf(error)}` };
  }
}

/** The first `limit` items that `read` keeps. The rest of the list is not looked at. */
export function keepUpTo<Kept>(
  limit: number,
  list: unknown,
  read: (item: unknown, kept: readonly Kept[]) => Kept | undefined,
): Kept[] {
  const kept: Kept[] = [];
  for (const item of listOrNone(list)) {
    const one = read(item, kept);
    if (one !== undefined && kept.push(one) === limit) break;
  }
  return kept;
}

export const sameIgnoringCase = (one: string, other: string): boolean =>
  one.toLowerCase() === other.toLowerCase();
