/*
 * Changes the one line in which a file states its identity, and no other byte. Written out anew from its parsed content, a
 * file would lose its layout, its comments and whatever is no UTF-8 text. So the edit is made on the bytes, and then
 * proved: read again, the file must say what it said before, and its identity.
 */
import { isDeepStrictEqual } from "node:util";

import type { MigrationObjectKind } from "../../common/identity.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { splitFrontMatter } from "../../common/front-matter.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { isValidObjectUid, OBJECT_UID_FIELD } from "../disk/object-uid.ts";

export type IdentityLineEdit = { ok: true; bytes: Buffer } | { ok: false; detail: string };

const isMarkdown = (kind: MigrationObjectKind) => kind === "entry" || kind === "vocabulary";

// ---- Bytes as characters -----------------------------------------------------------------------------------

/** One character a byte, so that every place in the text is a place in the file. */
const asCharacters = (bytes: Buffer) => bytes.toString("latin1");
const asBytes = (characters: string) => Buffer.from(characters, "latin1");

interface Region {
  start: number;
  end: number;
}

const BYTE_ORDER_MARK = "\u00EF\u00BB\u00BF";

/** The lines among which a file states its identity: a record's own, or those of a front matter as its reader finds it. */
function regionOf(characters: string, kind: MigrationObjectKind): Region | null {
  if (!isMarkdown(kind)) return { start: 0, end: characters.length };
  const mark = characters.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK.length : 0;
  const text = characters.slice(mark);
  const { block } = splitFrontMatter(text);
  if (!block) return null;
  const start = mark + text.indexOf("\n") + 1;
  return { start, end: start + block.length };
}

// ---- Giving an identity ------------------------------------------------------------------------------------

/** What a record without an identity becomes with one. */
export function giveIdentity(bytes: Buffer, kind: MigrationObjectKind, uid: string): IdentityLineEdit {
  const characters = asCharacters(bytes);
  const region = regionOf(characters, kind);
  if (!region) return { ok: false, detail: "no frontmatter block to extend" };
  const usual = fillEmptyLine(characters, region, uid) ?? addLine(characters, region, uid);
  const edit = proved(bytes, asBytes(usual), kind, uid);
  if (edit.ok || !isMarkdown(kind)) return edit;
  const others = [addFirstLine(characters, region, uid), addInBraces(characters, region, uid)];
  return others.map((given) => proved(bytes, asBytes(given), kind, uid)).find(({ ok }) => ok) ?? edit;
}

/** For a note without a front matter, which another program put among the entries: it gets one, before its text. */
export function beginWithIdentity(bytes: Buffer, kind: MigrationObjectKind, uid: string): IdentityLineEdit {
  const characters = asCharacters(bytes);
  const mark = characters.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : "";
  const lineBreak = characters.includes("\r\n") ? "\r\n" : "\n";
  const head = ["---", `${OBJECT_UID_FIELD}: ${uid}`, "---", ""].join(lineBreak);
  const text = characters.slice(mark.length);
  // A front matter without a single line gives way.
  const { block, body } = splitFrontMatter(text);
  const given = asBytes(mark + head + (block === "" ? body : text));
  return proved(bytes, given, kind, uid);
}

/** At the end of the region: a key in the first column closes whatever is still open above it. */
function addLine(characters: string, { start, end }: Region, uid: string): string {
  const before = characters.slice(0, end);
  const lineBreak = before.includes("\r\n") ? "\r\n" : "\n";
  const isOpen = end > start && !before.endsWith("\n");
  return `${before}${isOpen ? lineBreak : ""}${OBJECT_UID_FIELD}: ${uid}${lineBreak}${characters.slice(end)}`;
}

/** For fields that are all indented, or end in a line `...` of their own. */
function addFirstLine(characters: string, { start, end }: Region, uid: string): string {
  const region = characters.slice(start, end);
  const lineBreak = region.includes("\r\n") ? "\r\n" : "\n";
  const [indentation = ""] = /^[ \t]*(?=[^\s#])/m.exec(region) ?? [];
  return `${characters.slice(0, start)}${indentation}${OBJECT_UID_FIELD}: ${uid}${lineBreak}${characters.slice(start)}`;
}

/** For fields that are all in braces, as in `{ id: mill }`. */
function addInBraces(characters: string, { start, end }: Region, uid: string): string {
  const closing = start + characters.slice(start, end).lastIndexOf("}");
  const before = characters.slice(0, Math.max(closing, start)).trimEnd();
  const comma = /[{,]$/.test(before) ? "" : ", ";
  return `${before}${comma}${OBJECT_UID_FIELD}: ${uid}${characters.slice(before.length)}`;
}

const EMPTY_LINE = new RegExp(`^${OBJECT_UID_FIELD}:[ \\t]*(?:~|null|Null|NULL)?[ \\t]*(?=\\r?$)`, "gm");

/** A key may stand there without a value. A second one would make the file unreadable. */
function fillEmptyLine(characters: string, { start, end }: Region, uid: string): string | null {
  const region = characters.slice(start, end);
  if (!region.match(EMPTY_LINE)) return null;
  const filled = region.replace(EMPTY_LINE, `${OBJECT_UID_FIELD}: ${uid}`);
  return characters.slice(0, start) + filled + characters.slice(end);
}

const WHOLE_LINE = new RegExp(`^${OBJECT_UID_FIELD}:[^\\r\\n]*`, "gm");

/** For an identity that another program damaged: one in capitals is itself again, and any other gives way to `uid`. */
export function mendIdentity(bytes: Buffer, kind: MigrationObjectKind, uid: string): IdentityLineEdit {
  const characters = asCharacters(bytes);
  const region = regionOf(characters, kind);
  if (!region) return { ok: false, detail: "no frontmatter block to mend" };
  const own = String(declaredUid(bytes, kind)).toLowerCase();
  const mended = isValidObjectUid(own) ? own : uid;
  const lines = characters
    .slice(region.start, region.end)
    .replace(WHOLE_LINE, `${OBJECT_UID_FIELD}: ${mended}`);
  const given = asBytes(characters.slice(0, region.start) + lines + characters.slice(region.end));
  return proved(bytes, given, kind, mended);
}

/** The content of a file apart from its identity; null when it cannot be read. */
function contentOf(
  bytes: Buffer,
  kind: MigrationObjectKind,
): { data: object; uid: unknown; body: string } | null {
  const text = bytes.toString("utf8");
  let document: unknown;
  let body = "";
  if (isMarkdown(kind)) {
    const { data, content, parseErrors } = parseMarkdownUncached(text);
    document = parseErrors.length === 0 ? data : null;
    body = content;
  } else {
    try {
      document = yamlCompat.load(text);
    } catch {
      return null;
    }
  }
  if (!isMapping(document)) return null;
  const { [OBJECT_UID_FIELD]: uid, ...data } = document;
  return { data, uid, body };
}

/** Read again, the file must say what it said before, and its identity. */
function proved(before: Buffer, bytes: Buffer, kind: MigrationObjectKind, uid: string): IdentityLineEdit {
  const old = contentOf(before, kind);
  const given = contentOf(bytes, kind);
  const saysTheSame =
    old !== null &&
    given !== null &&
    given.uid === uid &&
    given.body === old.body &&
    isDeepStrictEqual(given.data, old.data);
  return saysTheSame
    ? { ok: true, bytes }
    : { ok: false, detail: "rewrite would have changed more than the identity" };
}

// ---- Replacing an identity ---------------------------------------------------------------------------------

const IDENTITY_LINE = new RegExp(
  `^(${OBJECT_UID_FIELD}:[ \\t]*(['"]?))([^'"\\r\\n]*?)(\\2[ \\t]*\\r?)$`,
  "gm",
);

/** The file with `toUid` in place of `fromUid`. */
export function reidentifyBytes(
  bytes: Buffer,
  kind: MigrationObjectKind,
  fromUid: string,
  toUid: string,
): IdentityLineEdit {
  const refuse = (detail: string): IdentityLineEdit => ({ ok: false, detail });
  if (!isValidObjectUid(fromUid) || !isValidObjectUid(toUid) || fromUid === toUid) {
    return refuse("the old and new identities must be two different valid identities");
  }
  const characters = asCharacters(bytes);
  const region = regionOf(characters, kind);
  if (!region) return refuse("the file has no readable header to carry its identity in");

  const lines = [...characters.slice(region.start, region.end).matchAll(IDENTITY_LINE)].filter(
    ([, , , value]) => value === fromUid,
  );
  const [line] = lines;
  if (!line) {
    const given = replacedWhereItStands(bytes, kind, region, fromUid, toUid);
    return given
      ? { ok: true, bytes: given }
      : refuse("the file does not state the shared identity on one line of its own");
  }
  if (lines.length > 1) return refuse("the file states its identity more than once");
  const valueAt = region.start + line.index + line[1]!.length;
  const given = asBytes(characters.slice(0, valueAt) + toUid + characters.slice(valueAt + fromUid.length));

  try {
    if (declaredUid(bytes, kind) !== fromUid) return refuse("the file does not carry the shared identity");
    if (declaredUid(given, kind) !== toUid) {
      return refuse("the rewritten file does not read back with its new identity");
    }
  } catch (error) {
    return refuse(`the file could not be read as what it is (${messageOf(error)})`);
  }
  return { ok: true, bytes: given };
}

/** For a key in quotes, a comment behind the value or all fields on one line: which place counts, only a reader can tell. */
function replacedWhereItStands(
  bytes: Buffer,
  kind: MigrationObjectKind,
  { start, end }: Region,
  fromUid: string,
  toUid: string,
): Buffer | null {
  const characters = asCharacters(bytes);
  let at = characters.indexOf(fromUid, start);
  while (at >= 0 && at < end) {
    const given = asBytes(characters.slice(0, at) + toUid + characters.slice(at + fromUid.length));
    if (proved(bytes, given, kind, toUid).ok) return given;
    at = characters.indexOf(fromUid, at + 1);
  }
  return null;
}

/** The identity that a file states, as its own reader finds it. Throws for a record that is no YAML. */
export function declaredUid(bytes: Buffer, kind: MigrationObjectKind): unknown {
  const text = bytes.toString("utf8");
  const data = isMarkdown(kind) ? parseMarkdownUncached(text).data : yamlCompat.load(text);
  return isMapping(data) && Object.hasOwn(data, OBJECT_UID_FIELD) ? data[OBJECT_UID_FIELD] : undefined;
}
