/** A code word such as `in-progress` as it reads inside a sentence. */
export function displayWords(code: string): string {
  // The type that files call `artifact` has another name on every screen.
  return code === "artifact" ? "item" : code.replace(/[-_]+/g, " ");
}
