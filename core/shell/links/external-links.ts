/**
 * The one place where text from a page becomes an address that opens in the person's own browser.
 * A page learns whether it opened, never why not, so it cannot probe these rules.
 */
import { MAKER_SITE_HOST, SUPPORT_EMAIL } from "../../../common/maker.ts";
import { messageOf } from "../../../common/unknown-values.ts";

export type LinkRefusal =
  | "malformed"
  | "not-https"
  | "not-web"
  | "has-userinfo"
  | "host-not-allowed"
  | "too-long";

/** `url` is the parsed address written out again: what opens is exactly what was checked. */
export type LinkVerdict = { ok: true; url: string } | { ok: false; reason: LinkRefusal };

/** Compared whole: a new destination is one more line, and no subdomain comes along with it. */
export const EXTERNAL_URL_ALLOWED_HOSTS: readonly string[] = [
  MAKER_SITE_HOST,
  `www.${MAKER_SITE_HOST}`,
  "youtube.com",
  "www.youtube.com",
  "youtu.be",
  "discord.com",
  "www.discord.com",
  "discord.gg",
];

/** The editor's own check of a link uses the same number. */
export const ENTRY_WEB_LINK_MAX_LENGTH = 2048;

/** For links of the application's own: help, videos, terms, the community. */
export function validateExternalUrl(candidate: unknown): LinkVerdict {
  const url = parseAddress(candidate);
  if (!url) return refused("malformed");
  if (url.protocol !== "https:") return refused("not-https");
  if (hasUserInfo(url)) return refused("has-userinfo");
  if (!EXTERNAL_URL_ALLOWED_HOSTS.includes(url.hostname)) return refused("host-not-allowed");
  return { ok: true, url: url.href };
}

/** For a link that a person wrote in an entry. Any host will do: it is their choice. */
export function validateEntryWebLink(candidate: unknown): LinkVerdict {
  if (typeof candidate === "string" && candidate.trim().length > ENTRY_WEB_LINK_MAX_LENGTH) {
    return refused("too-long");
  }
  const url = parseAddress(candidate);
  if (!url) return refused("malformed");
  if (url.protocol !== "https:" && url.protocol !== "http:") return refused("not-web");
  if (hasUserInfo(url)) return refused("has-userinfo");
  if (url.hostname === "") return refused("malformed");
  return { ok: true, url: url.href };
}

/** A mail to support with a subject and a text, or null. Any other field could add a recipient or attach a file. */
export function supportMailAddress(candidate: unknown): string | null {
  const url = parseAddress(candidate);
  if (url?.protocol !== "mailto:" || url.pathname !== SUPPORT_EMAIL || url.host || url.hash) return null;
  const fields = [...url.searchParams];
  const isPlain = fields.every(
    ([name, text]) => name === "body" || (name === "subject" && !/[\r\n]/.test(text)),
  );
  return isPlain ? url.href : null;
}

export interface ExternalLinkServices {
  /** Answers whether the system took the address. */
  openAddress(address: string): Promise<boolean>;
  /** Checks as always and answers as opened, but opens nothing. */
  readonly dryRun: boolean;
}

export interface ExternalLinks {
  openExternal(candidate: unknown): Promise<{ ok: boolean }>;
  openWebLink(candidate: unknown): Promise<{ ok: boolean }>;
}

export function createExternalLinks(services: ExternalLinkServices): ExternalLinks {
  const open = async (request: string, verdict: LinkVerdict): Promise<{ ok: boolean }> => {
    if (!verdict.ok) {
      console.warn(`[devadidov] ${request} refused (${verdict.reason})`);
      return { ok: false };
    }
    if (services.dryRun) return { ok: true };
    try {
      if (await services.openAddress(verdict.url)) return { ok: true };
      throw new Error("no program took the address");
    } catch (error) {
      const message = messageOf(error);
      console.warn(`[devadidov] ${request} failed to hand off to the OS:`, message);
      return { ok: false };
    }
  };
  return {
    openExternal: (candidate) => open("external:open", validateExternalUrl(candidate)),
    openWebLink: (candidate) => open("external:openWebLink", validateEntryWebLink(candidate)),
  };
}

function parseAddress(candidate: unknown): URL | null {
  if (typeof candidate !== "string" || candidate.trim() === "") return null;
  return URL.parse(candidate.trim());
}

/** An address can hide its true host behind a name that looks like one: `https://discord.com@elsewhere`. */
function hasUserInfo(url: URL): boolean {
  return url.username !== "" || url.password !== "";
}

function refused(reason: LinkRefusal): LinkVerdict {
  return { ok: false, reason };
}
