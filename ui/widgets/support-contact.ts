/*
 * Builds a mailto link to the support address, percent-encoding the subject and any body.
 */
import { SUPPORT_EMAIL } from "../../common/maker.ts";

export function supportMailLink(subject: string, body = ""): string {
  const text = body === "" ? "" : `&body=${encodeURIComponent(body)}`;
  return `mailto:${SUPPORT_EMAIL}?subject=${encodeURIComponent(subject)}${text}`;
}
