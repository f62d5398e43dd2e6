/** Looks at values whose type nobody vouches for: what a file, a message or a failed call holds. */

/** A mapping of keys to values, as YAML and JSON know it. Lists, dates and bytes are none. */
export function isMapping(value: unknown): value is Record<string, unknown> {
  return (
    typeof value === "object" &&
    value !== null &&
    !Array.isArray(value) &&
    !(value instanceof Date) &&
    !ArrayBuffer.isView(value)
  );
}

/** Text with something besides blanks in it. */
export function hasText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

/** What a failure says. Anything can be thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
