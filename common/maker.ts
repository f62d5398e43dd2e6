/** Where people reach the maker of Tavro. */

/** The maker's web site. A name that can belong to nobody stands here until the site has its own. */
export const MAKER_SITE_HOST = "tavro.example";
export const SUPPORT_EMAIL = `support@${MAKER_SITE_HOST}`;
/** Without its scheme, as people read it. */
export const SUPPORT_SITE = `${MAKER_SITE_HOST}/support`;
export const SUPPORT_URL = `https://${SUPPORT_SITE}`;
export const PRIVACY_URL = `https://${MAKER_SITE_HOST}/privacy`;
export const TERMS_URL = `https://${MAKER_SITE_HOST}/terms`;

/** What people include when they write to us: which Tavro, on what system, and when. */
export function supportLine(version: string | undefined, system: string, now: Date): string {
  const time = now.toISOString().slice(0, 19).replace("T", " ");
  return `Tavro ${version ?? "unknown"} • ${system} • ${time} UTC`;
}
