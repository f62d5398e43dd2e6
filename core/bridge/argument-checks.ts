import { isMapping } from "../../common/unknown-values.ts";

/**
 * What a page sends is of unknown type until a handler has looked at it. These are the usual looks;
 * a handler refuses, in the words of its family, whatever they do not accept.
 */

/** Optional text, such as a read token: anything else counts as not given. */
export function textOrUndefined(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** The text items of a list; anything else is an empty list. */
export function textItems(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
}

/** A record of choices, with only those whose value is one of the permitted words. */
export function choicesAmong<Choice extends string>(
  value: unknown,
  permitted: readonly Choice[],
): Record<string, Choice> {
  const isPermitted = (pair: [string, unknown]): pair is [string, Choice] =>
    (permitted as readonly unknown[]).includes(pair[1]);
  return isMapping(value) ? Object.fromEntries(Object.entries(value).filter(isPermitted)) : {};
}
