/**
 * Makes a log line safe to hand to someone who helps: prose, addresses, paths, names and keys go, the words of the
 * program stay. The order of the steps matters; each works on what the one before has left.
 */

const MAX_LINE = 600;

// Kept addresses wait between these two characters while the other rules run. The rules stop at them, and a text that
// holds them itself loses them first, so no text can pass for a kept address.
const KEPT_START = "\uE000";
const KEPT_END = "\uE001";

const TOKENS: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  // A JSON Web Token: "eyJ" is how every JSON object begins in Base64url.
  [/eyJ[\w-]+(?:\.[\w-]*){0,2}/g, "<token>"],
  [/bearer\s+\S+/gi, "Bearer <token>"],
  [/\bsb_(?:secret|publishable)_[\w-]+/g, "<key>"],
  [/\bsk-[\w-]{8,}/g, "<key>"],
  [/\b[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\b/gi, "<id>"],
];

// An address goes on behind a token that was just replaced: the rest of its query may hold the next one. No scheme is
// longer than 60; without that end a long run of dotted words would be read again from each of them.
const ADDRESS = /\b[a-z][a-z0-9+.-]{0,60}:\/\/(?:<(?:token|key|id)>|[^\s"'`)<>\uE000\uE001])+/gi;

const PLACES: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  // The look-behind lets a run be tried from its start only; a megabyte without a blank would take minutes otherwise.
  [
    /(?<![^\s@"'<>()\uE000\uE001])[^\s@"'<>()\uE000\uE001]+@[^\s@"'<>()\uE000\uE001]+\.[^\s@"'<>()\uE000\uE001]+/g,
    "<email>",
  ],
  [/\b[a-z]:[\\/][^\s:)"'\uE000]*/gi, "<path>"],
  [/\\\\[^\s:)"'\uE000]+/g, "<path>"],
  [/(?<=^|[\s(=])\/(?:[^\s/:)"'\uE000]+\/)+[^\s:)"'\uE000]*/g, "<path>"],
  [/~[\\/][^\s:)"'\uE000]*/g, "<path>"],
];

/** `ownServiceHosts` are hosts whose address paths may stay, in lower case. */
export function scrubLogText(text: string, ownServiceHosts: readonly string[]): string {
  const kept: string[] = [];
  const keep = (address: string) => {
    kept.push(keptUrl(address, ownServiceHosts));
    return `${KEPT_START}${kept.length - 1}${KEPT_END}`;
  };

  let scrubbed = withoutSourceExcerpts(text).replace(/[\uE000\uE001]/g, "\uFFFD");
  scrubbed = replaceAll(scrubbed, TOKENS);
  scrubbed = scrubbed.replace(ADDRESS, keep);
  scrubbed = replaceAll(scrubbed, PLACES);
  scrubbed = scrubbed.split("\n").map(replaceQuotes).join("\n");
  scrubbed = scrubbed.replace(/[\w+/=-]{32,}/g, "<opaque>");
  scrubbed = scrubbed.replace(
    /\uE000(\d+)\uE001/g,
    (_placeholder, index: string) => kept[Number(index)] ?? "",
  );
  scrubbed = scrubbed.replace(/\s+/g, " ").trim();
  return scrubbed.length > MAX_LINE ? `${scrubbed.slice(0, MAX_LINE - 1)}…` : scrubbed;
}

function replaceAll(text: string, rules: readonly (readonly [RegExp, string])[]): string {
  return rules.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text);
}

/** A parser's error quotes numbered lines of the person's file, and points at a place with a line of carets. */
function withoutSourceExcerpts(text: string): string {
  const isExcerpt = (line: string) => /^\s*(?:>\s*)?\d+\s*\|/.test(line) || /^\s*-*\^+\s*$/.test(line);
  return text
    .split(/\r?\n/)
    .filter((line) => !isExcerpt(line))
    .join("\n");
}

function keptUrl(address: string, ownServiceHosts: readonly string[]): string {
  const scheme = address.slice(0, address.indexOf(":")).toLowerCase();
  const url = scheme === "http" || scheme === "https" ? parseUrl(address) : null;
  if (!url) return `${scheme}://…`;
  if (!ownServiceHosts.includes(url.hostname)) return `${scheme}://${url.hostname}/…`;
  return `${scheme}://${url.hostname}${url.pathname.replace(/%3C(token|key|id)%3E/g, "<$1>")}`;
}

function parseUrl(address: string): URL | null {
  try {
    return new URL(address);
  } catch {
    return null;
  }
}

const QUOTATION_MARKS = ['""', "''", "``", "“”", "‘’"];

/** Quotes hold what people wrote or named, unless their text is plainly the program's. */
function replaceQuotes(line: string): string {
  const marks = new Map(
    QUOTATION_MARKS.map(([opening = "", closing = ""]) => [
      opening,
      { closing, last: line.lastIndexOf(closing) },
    ]),
  );
  let result = "";
  let from = 0;
  for (const { 0: opening, index } of line.matchAll(/["'`“‘]/g)) {
    const mark = marks.get(opening);
    if (!mark || index < from || mark.last <= index) continue;
    const end = line.indexOf(mark.closing, index + 1);
    const isTechnical = TECHNICAL.some((pattern) => pattern.test(line.slice(index + 1, end)));
    result += line.slice(from, index) + (isTechnical ? line.slice(index, end + 1) : '"…"');
    from = end + 1;
  }
  return result + line.slice(from);
}

const SYSTEM_ERRORS =
  "ENOENT|EACCES|EPERM|EEXIST|EBUSY|EISDIR|ENOTDIR|ENOTEMPTY|EMFILE|ENFILE|ENOSPC|EROFS|EPIPE|ECONNRESET|" +
  "ECONNREFUSED|ECONNABORTED|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH|ENOTFOUND|EADDRINUSE|EADDRNOTAVAIL|EAI_AGAIN|" +
  "EAI_FAIL|EPROTO|EINVAL|EXDEV|ECANCELED";

const TECHNICAL: readonly RegExp[] = [
  /^$/,
  /^\d{1,6}$/,
  /^[\w.-]+\.(?:yml|yaml|json|exe|msi|blockmap|zip|7z|dmg|pkg|appimage|deb|rpm|nupkg)$/i,
  /^(?:latest|beta|alpha|stable|next)(?:-[a-z0-9]+)?$/i,
  /^(?:net::)?ERR_[A-Z0-9_]{2,40}$/,
  new RegExp(`^(?:${SYSTEM_ERRORS})$`),
  /^(?:application|text|image|audio|video|multipart)\/[a-z0-9.+-]+$/,
  /^(?:content-[a-z]+|(?:x|cf)-[a-z0-9-]+)$/,
  /^(?:cache-control|date|etag|expires|last-modified|server|connection|accept-ranges|age|vary|location)$/,
  /^(?:retry-after|transfer-encoding)$/,
];
