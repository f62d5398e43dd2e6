/** Small pieces of the sentences that people read. */

/** "1 entry", "2 entries", "1,200 entries". */
export function counted(count: number, one: string, many = `${one}s`): string {
  return `${count.toLocaleString("en-GB")} ${count === 1 ? one : many}`;
}

/** "a", "a and b", "a, b and c". */
export function inWords(parts: readonly string[]): string {
  return parts.length < 2 ? parts.join("") : `${parts.slice(0, -1).join(", ")} and ${parts.at(-1)}`;
}

/** A code word such as `in-progress` as it reads inside a sentence. */
export function displayWords(code: string): string {
  // The type that files call `artifact` has another name on every screen.
  return code === "artifact" ? "item" : code.replace(/[-_]+/g, " ");
}
