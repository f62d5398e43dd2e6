/** A media element loads whatever address it is given, so a link is used only when it plainly leads to the service. */
import { SIGNED_MEDIA_PREFIX } from "../../../../common/campaign/hosted/table-routes.ts";
import { isDateText } from "../../../../common/campaign/hosted/wire-values.ts";
import { isMapping, isText } from "../../../../common/unknown-values.ts";

export interface MediaLink {
  url: string;
  expiresAtMs: number;
}

const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"];
const OBJECT_NAME = /^[\w-][\w.-]{0,1023}$/;

export function readMediaLink(answer: unknown, serviceAddress: string): MediaLink | null {
  if (!isMapping(answer)) return null;
  const { url, expiresAt } = answer;
  // The service's answer must give the address without a query or a fragment, so one that has
  // either is refused, not trimmed.
  if (!isText(url) || !isDateText(expiresAt) || /[?#]/.test(url)) return null;
  let link: URL;
  try {
    link = new URL(url);
    // The parser tidies what it reads, so a path of `/a/../b` comes back as `/b`. An address that
    // does not come through unchanged is refused, and one that cannot be parsed throws and ends as
    // null.
    if (link.href !== url || link.origin !== new URL(serviceAddress).origin) return null;
  } catch {
    return null;
  }
  const { protocol, hostname, username, password, pathname } = link;
  const isPrivate = protocol === "https:" || (protocol === "http:" && LOOPBACK_HOSTS.includes(hostname));
  // What follows the prefix must be one bare name: neither a slash nor a percent sign fits the
  // pattern.
  const isMedia =
    pathname.startsWith(SIGNED_MEDIA_PREFIX) && OBJECT_NAME.test(pathname.slice(SIGNED_MEDIA_PREFIX.length));
  return isPrivate && isMedia && !username && !password ? { url, expiresAtMs: Date.parse(expiresAt) } : null;
}
