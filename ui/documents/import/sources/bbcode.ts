/** World Anvil's markup as Markdown. Brackets that it does not know are the writer's own text. */
import { withoutLineBreaks } from "../../../../common/display-words.ts";
import { hiddenBlock, quoted } from "./imported-note.ts";

export interface BbcodeReferences {
  /** The link to an article or a history. */
  mention(id: string, words: string): string;
  picture(id: string): string;
  /** The markup of a secret; undefined when the export does not hold it. */
  secret(id: string): string | undefined;
}

const paragraph = (text: string) => `\n\n${text}\n\n`;
const around = (mark: string) => (inner: string) =>
  inner.replaceAll(/^([ \t]*)(\S(?:.*\S)?)/gm, `$1${mark}$2${mark}`);
const heading = (level: number) => (inner: string) =>
  paragraph(`${"#".repeat(level)} ${inner.trim().replaceAll("\n", " ")}`);
const list = (mark: string) => (inner: string) =>
  paragraph(inner.trim().replaceAll(/\n+/g, "\n").replaceAll(/^- /gm, `${mark} `));
const cell = (inner: string) => ` ${withoutLineBreaks(inner.trim())} \uFDD3`;

/** The text and the label that may follow its last bar. A bar inside a link is none. */
function labelled(inner: string): [text: string, label: string] {
  const found = /\|([^|[\]\n]*)$/.exec(inner.trimEnd());
  return found ? [inner.slice(0, found.index), found[1]!.trim()] : [inner, ""];
}

function table(inner: string): string {
  const rows = inner
    .split("\n")
    .map((row) => row.trim())
    .filter(Boolean)
    .map((row) => row.split("\uFDD3").map((one) => one.trim()));
  const [head = "", ...rest] = rows.map((cells) => `| ${cells.join(" | ")}`.trimEnd());
  const width = Math.max(1, (rows[0]?.length ?? 0) - 1);
  return paragraph([head, `|${" --- |".repeat(width)}`, ...rest].join("\n"));
}

function quote(inner: string): string {
  const [text, author] = labelled(inner);
  return paragraph(quoted(author ? `${text.trim()}\n\n— ${author}` : text));
}

const PAIRS = new Map<string, (inner: string, setting: string) => string>([
  ["b", around("**")],
  ["i", around("*")],
  ["s", around("~~")],
  ...["u", "sup", "sub", "small", "color", "dc"].map((tag) => [tag, (inner: string) => inner] as const),
  ...["p", "center", "left", "right", "justify", "row", "col", "container", "section", "in"].map(
    (tag) => [tag, paragraph] as const,
  ),
  // The entry's name is the first heading.
  ...[1, 2, 3, 4, 5].map((level) => [`h${level}`, heading(level + 1)] as const),
  ["ul", list("-")],
  ["ol", list("1.")],
  // A list within belongs to its item, under a number too.
  ["li", (inner) => `\n- ${inner.trim().replaceAll(/\n+/g, "\n   ")}\n`],
  ["quote", quote],
  ["aloud", quote],
  ["url", (inner, address) => (address ? `[${inner}](${address})` : inner)],
  ["td", cell],
  ["th", cell],
  ["tr", (inner) => `\n${inner.replaceAll("\n", "")}\n`],
  ["table", table],
]);

// No setting is that long, and a long row of opened brackets would be read to its end from each of them.
const TAG = /\[(\/?)([a-z][a-z\d]{0,20})(?:[:|=]([^\]\n]{0,2000}))?\]/gi;
const DEEPEST = 40;

export function bbcodeToMarkdown(
  source: string,
  references: BbcodeReferences,
  within: readonly string[] = [],
): string {
  // What is hidden waits under a number until the end: inside a quote, a list or bold type its marker would hide nothing.
  const hidden: string[] = [];
  const hide = (markdown: string) => `\uFDD4${hidden.push(markdown) - 1}\uFDD4`;
  const withHidden = (text: string, block: (inner: string) => string): string => {
    if (!text.includes("\uFDD4")) return text;
    return text
      .split(/\n{2,}/)
      .map((part) => {
        const below: string[] = [];
        const rest = part.replaceAll(/\uFDD4(\d+)\uFDD4/g, (_mark, number: string) => {
          below.push(block(hidden[Number(number)] ?? ""));
          return "";
        });
        return [rest, ...below].join("\n\n");
      })
      .join("\n\n");
  };

  function single(tag: string, setting: string): string | undefined {
    const id = setting.split("|")[0]!;
    if (tag === "br") return "\n";
    if (tag === "hr") return paragraph("---");
    if (id === "") return undefined;
    if (tag === "img") return references.picture(id);
    if (tag === "history" || tag === "articleblock") return references.mention(id, "");
    if (tag !== "secret") return undefined;
    if (within.includes(id) || within.length > 2) return "";
    const secret = references.secret(id);
    return hide(
      secret === undefined
        ? "A secret that is not in the export."
        : bbcodeToMarkdown(secret, references, [...within, id]),
    );
  }

  const open = [{ tag: "", setting: "", written: "", text: "", spoilersWithin: 0 }];
  const add = (text: string) => void (open.at(-1)!.text += text);
  function close({ isWritten }: { isWritten: boolean }): void {
    const { tag, setting, written, text } = open.pop()!;
    if (tag !== "spoiler") return add(isWritten ? PAIRS.get(tag)!(text, setting) : written + text);
    const [words, label] = labelled(text);
    add(hide(withHidden(label ? `**${label}**\n\n${words}` : words, (inner) => inner)));
  }

  const text = source.replaceAll("\r\n", "\n").replaceAll(/[\uFDD3\uFDD4]/g, "");
  let at = 0;
  const prose = (to: number) => add(text.slice(at, to));
  const marks = new RegExp(String.raw`@\[([^\]\n]{0,2000})\]\(\w+:([^)\s]{1,200})\)|${TAG.source}`, "gi");
  for (const found of text.matchAll(marks)) {
    const [written, words = "", id, slash, name = "", setting = ""] = found;
    const tag = name.toLowerCase();
    prose(found.index);
    at = found.index + written.length;
    if (id !== undefined) add(references.mention(id, words));
    else if (slash && tag === "spoiler" && open.at(-1)!.spoilersWithin > 0) open.at(-1)!.spoilersWithin -= 1;
    else if (slash && open.some((one) => one.tag === tag)) {
      while (open.at(-1)!.tag !== tag) close({ isWritten: false });
      close({ isWritten: true });
    } else if (slash) add(written);
    // What is hidden already needs no more than to know where the inner one ends.
    else if (tag === "spoiler" && open.length >= DEEPEST && open.some((one) => one.tag === tag))
      open.at(-1)!.spoilersWithin += 1;
    else if (tag === "spoiler" || (PAIRS.has(tag) && open.length < DEEPEST))
      open.push({ tag, setting, written, text: "", spoilersWithin: 0 });
    else add(single(tag, setting) ?? written);
  }
  prose(text.length);
  while (open.length > 1) close({ isWritten: false });
  return withHidden(open[0]!.text, hiddenBlock)
    .replaceAll("\uFDD3", "")
    .replaceAll(/\n\s*\n/g, "\n\n")
    .trim();
}
