/**
 * The texts of an import from another tool. While the import is planned, a reference whose final form is not known yet
 * is written as a token in the form of a wiki link; when it lands, every token becomes its final text.
 */

export type MigrationToken =
  /** A note, or a picture or attachment, by its place in the import's list of them. */
  | { kind: "item" | "asset"; index: number; display?: string }
  /** A link to a name that matched no note. */
  | { kind: "name"; name: string; display?: string };

/** The text without what would end a token early. */
export function cleanTokenText(text: string): string {
  return text
    .replace(/[[\]|]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
}

export function migrationItemToken(index: number, display = ""): string {
  return tokenText(`mig:${index}`, cleanTokenText(display));
}

export function migrationAssetToken(index: number, display = ""): string {
  return tokenText(`mig-asset:${index}`, cleanTokenText(display));
}

export function migrationNameToken(name: string, display = ""): string {
  const shownName = cleanTokenText(name);
  const shownDisplay = cleanTokenText(display);
  return tokenText(`mig-name:${shownName}`, shownDisplay === shownName ? "" : shownDisplay);
}

function tokenText(target: string, display: string): string {
  return display === "" ? `[[${target}]]` : `[[${target}|${display}]]`;
}

const TOKEN = /\[\[mig(-name|-asset|):([^|\]]*)(?:\|([^\]]*))?\]\]/g;

export function parseMigrationTokens(text: string): MigrationToken[] {
  return [...text.matchAll(TOKEN)].flatMap(
    ([, kind, body, display]) => readToken(kind!, body!, display) ?? [],
  );
}

export function replaceMigrationTokens(text: string, finalText: (token: MigrationToken) => string): string {
  return text.replace(TOKEN, (written: string, kind: string, body: string, display: string | undefined) => {
    const token = readToken(kind, body, display);
    return token ? finalText(token) : written;
  });
}

function readToken(kind: string, body: string, display: string | undefined): MigrationToken | null {
  const shown = display?.trim() ? { display } : {};
  if (kind === "-name") return { kind: "name", name: body, ...shown };
  if (!/^\d+$/.test(body)) return null;
  return { kind: kind === "-asset" ? "asset" : "item", index: Number(body), ...shown };
}

export interface SplitText {
  /** The text between the fences; null when the text has no front matter. */
  yaml: string | null;
  body: string;
}

export function splitFrontMatter(source: string): SplitText {
  const text = source.replace(/^\uFEFF/, "");
  const start = /^---[ \t]*\r?\n/.exec(text)?.[0].length;
  const none = { yaml: null, body: text };
  if (start === undefined) return none;
  const closingFence = /(?<=\n)---[ \t]*(?:\r?\n|$)/g;
  closingFence.lastIndex = start;
  const closing = closingFence.exec(text);
  if (!closing || closing.index === start) return none;
  const yaml = text.slice(start, closing.index).replace(/\r?\n$/, "");
  return { yaml, body: text.slice(closingFence.lastIndex) };
}

export interface LinkRewriters {
  /** Each answers the text to put in the link's place, or nothing to leave it as it is written. */
  wiki?: (link: { target: string; display?: string; embed: boolean }) => string | null | undefined;
  /** Gets links inside the import only, their destination still percent-encoded. */
  markdown?: (link: { destination: string; text: string; embed: boolean }) => string | null | undefined;
}

// A link ends where another one begins, or each bracket of a long row of them would be looked at from every one before.
const WIKI_LINK = /(!?)\[\[([^[\]\r\n]+)\]\]/g;
const MARKDOWN_LINK = /(!?)\[([^[\]\r\n]*)\]\(\s*(?:<([^<>\r\n]*)>|([^)\s]{1,2000}))(?:\s+"[^"]*")?\s*\)/g;
const INLINE_CODE = /((?<!`)`+[^`]+`+)/;

/** Offers every link outside code to the rewriters. */
export function rewriteLinks(text: string, { wiki, markdown }: LinkRewriters): string {
  function rewriteProse(prose: string): string {
    let rewritten = prose;
    if (wiki) {
      rewritten = rewritten.replace(WIKI_LINK, (link: string, mark: string, inner: string) => {
        const bar = inner.indexOf("|");
        const target = (bar < 0 ? inner : inner.slice(0, bar)).trim();
        const display = bar < 0 ? "" : inner.slice(bar + 1).trim();
        return wiki({ target, ...(display && { display }), embed: mark === "!" }) ?? link;
      });
    }
    if (markdown) {
      rewritten = rewritten.replace(
        MARKDOWN_LINK,
        (
          link: string,
          mark: string,
          shown: string,
          bracketed: string | undefined,
          bare: string | undefined,
        ) => {
          const destination = bracketed ?? bare ?? "";
          if (isExternalLink(destination) || destination.startsWith("#")) return link;
          return markdown({ destination, text: shown, embed: mark === "!" }) ?? link;
        },
      );
    }
    return rewritten;
  }
  return mapProse(text, rewriteProse, (code) => code);
}

export function withoutCode(text: string): string {
  return mapProse(
    text,
    (prose) => prose,
    () => "",
  );
}

function mapProse(
  text: string,
  changeProse: (prose: string) => string,
  changeCode: (code: string) => string,
): string {
  let fence = "";
  return text
    .split("\n")
    .map((line) => {
      const markers = /^\s*(`{3,}|~{3,})/.exec(line)?.[1];
      if (fence !== "") {
        // Markers of the other kind, or fewer of them, are part of the code.
        if (markers?.startsWith(fence)) fence = "";
        return changeCode(line);
      }
      if (markers) {
        fence = markers;
        return changeCode(line);
      }
      return line
        .split(INLINE_CODE)
        .map((part, index) => (index % 2 === 1 ? changeCode(part) : changeProse(part)))
        .join("");
    })
    .join("\n");
}

/** The tags of a text without their `#`, in its order, repeats included. */
export function collectTags(text: string): string[] {
  let inFence = false;
  return text.split("\n").flatMap((line) => {
    if (/^\s*(?:```|~~~)/.test(line)) {
      inFence = !inFence;
      return [];
    }
    if (inFence) return [];
    const prose = line.split(INLINE_CODE).filter((_, index) => index % 2 === 0);
    return [...prose.join(" ").matchAll(/(?<=^|[\s(,])#([\p{L}\p{M}\p{N}_/-]+)/gu)]
      .map(([, tag]) => tag!)
      .filter((tag) => /[\p{L}_/-]/u.test(tag));
  });
}

export function isExternalLink(target: string): boolean {
  return /^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(target);
}

export function parentFolder(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
}

export function lastPathSegment(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

/** Takes a file's name, not its path; the name of a hidden file has no extension. */
export function stripExtension(fileName: string): string {
  const dot = fileName.lastIndexOf(".");
  return dot > 0 ? fileName.slice(0, dot) : fileName;
}

/** With its dot, in lower case; empty for none. */
export function extensionOf(fileName: string): string {
  const dot = fileName.lastIndexOf(".");
  return dot > 0 ? fileName.slice(dot).toLowerCase() : "";
}
