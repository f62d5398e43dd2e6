/** Texts out of an entry's front matter, where anything can stand. */

export function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** The texts with words in them, of a list or of a single value. */
export function textsOf(value: unknown): string[] {
  return [value].flat().filter((one): one is string => textOf(one).trim() !== "");
}
