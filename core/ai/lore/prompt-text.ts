/** How the parts of an entry are written into a prompt. */
import type { RetrievalEntry } from "./retrieval-entry.ts";

const BODY_EXCERPT_CHARS = 1500;

export const entryHeading = ({ type, name, id }: RetrievalEntry): string => `[${type}] ${name} (id: ${id})`;

/** No line at all for an empty body. */
export function bodyLines(body: string, { excerpt }: { excerpt: boolean }): string[] {
  const whole = body.trim();
  if (whole === "") return [];
  const isCut = excerpt && whole.length > BODY_EXCERPT_CHARS;
  const text = isCut ? `${whole.slice(0, BODY_EXCERPT_CHARS)} …[truncated]` : whole;
  return ["  body:", ...text.split("\n").map((line) => `    ${line}`)];
}

/** Zero and false say something. */
export function isWorthTelling(value: unknown): boolean {
  return (
    value !== undefined && value !== null && value !== "" && !(Array.isArray(value) && value.length === 0)
  );
}

export function renderValue(value: unknown): string {
  return Array.isArray(value) ? value.map(renderItem).join(", ") : renderItem(value);
}

function renderItem(value: unknown): string {
  // A date without quotes is read as a moment in time. The model is told what the person wrote.
  if (value instanceof Date) return value.toISOString().replace("T00:00:00.000Z", "");
  return typeof value === "object" ? JSON.stringify(value) : String(value as string | number | boolean);
}
