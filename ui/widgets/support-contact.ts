/** Where people write when something goes wrong. */
export const SUPPORT_EMAIL = "support@tavro.example";

export function supportMailLink(subject: string, body = ""): string {
  const text = body === "" ? "" : `&body=${encodeURIComponent(body)}`;
  return `mailto:${SUPPORT_EMAIL}?subject=${encodeURIComponent(subject)}${text}`;
}
