import { SUPPORT_EMAIL } from "../../common/maker.ts";

/** The page chooses the reference code and nothing else; null when it is none. */
export function supportMailto(reference: unknown): string | null {
  if (typeof reference !== "string" || !/^[A-Z][A-Z0-9-]{2,39}$/.test(reference)) return null;
  const subject = `Tavro sign-in problem (${reference})`;
  const body = `Reference: ${reference}\n\nWhat were you doing when it happened?\n`;
  return `mailto:${SUPPORT_EMAIL}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`;
}
