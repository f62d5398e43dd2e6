/**
 * Links and pictures that say where they lead: `[the gate](#/entries/north-gate)`, `[the gate][1]` with its address further
 * down, `<a href="…">`. Whatever names, counts or hides them finds them here.
 */

/** Neither an address nor a tag goes on below a blank line. A bracket that was never closed would take other links with it. */
const NO_BLANK_LINE = String.raw`(?!\n[ \t>]*\r?\n)`;
/**
 * In angle brackets stands any address, also one with half a pair of brackets in it. Where the end is missing, the address
 * is known all the same.
 */
export const ADDRESS = String.raw`\((?:(?:[ \t]*<[^<>\n]*>)?(?:${NO_BLANK_LINE}[^()]|\([^()]*\))*\)|[^\s()]+)`;
/** No half of a comment: the rest would be read. One with a link in it would be gone through again from there. */
const IN_LINK = String.raw`(?:<!--(?:(?!<!--|<a\b)[^])*?-->|(?!<a\b|<!--)[^])`;
/**
 * What looks like a tag is none where no attribute follows, and `if x <y and z = 3` has none. In a quote, each of its lines
 * begins with a sign.
 */
const TO_ATTRIBUTE = String.raw`(?:[^<>[\]\n]|\n(?:[ \t]*>)*)*=(?![=\x60]| \w)`;
/**
 * A link in HTML ends with `</a>`, also when it was mistyped and that stands paragraphs further down, and else with its
 * paragraph: what may be the words of a link counts as them.
 */
const TAG = String.raw`\\?<a\b(?=${TO_ATTRIBUTE})(?:${IN_LINK}*?<\/a\s*>|(?:${NO_BLANK_LINE}(?!-->)${IN_LINK})*)|<(?!a\b)[a-z]+\b(?=${TO_ATTRIBUTE})(?:(?!<[a-z]|-->)${NO_BLANK_LINE}[^>])*>?`;
/** What is no words in it. */
const SIGNS_OF_TAG =
  /\\?<\/?[a-z]+(?:\s+[\w:-]+\s*=\s*(?:"[^"\n]*"|'[^'\n]*'|["']?[^\s"'<>]*))*(?:[^\n<>]*>)?/gi;
/** Tells where the links of a name lead: `[1]: #/entries/north-gate "The gate"`. */
export const DEFINITION =
  /^(?:[ \t>]|[-*+][ \t]|\d+[.)][ \t])*\[(?!\^)((?:\\.|[^[\]\\\n])+)\]:[ \t]*(?:\n[ \t>]*)?(?:<[^<>\n]*>|\S+)(?:\s+(?:"[^"\n]*"|'[^'\n]*'|\([^()\n]*\)))?[ \t]*$/gm;
/** Words with brackets among them are found from their end: looked for from each bracket, ten thousand would take minutes. */
const LINK = new RegExp(
  `(?<definition>${DEFINITION.source})|\\[(?<name>[^[\\]]+)\\](?:\\[\\])?(?![[(])|\\](?:(?<address>${ADDRESS}(?:\\]${ADDRESS})?)|\\[(?<other>[^[\\]]+)\\])|(?<tag>${TAG})`,
  "gim",
);

const folded = (label = ""): string => label.trim().replace(/\s+/g, " ").toLowerCase();

/** What the text tells elsewhere of where a name's links lead, for the addresses that are meant. */
export function addressesNamedIn(text: string, isMeant: (address: string) => boolean): Map<string, string> {
  const named = new Map<string, string>();
  if (text.includes("]:")) {
    for (const [definition, label] of text.matchAll(DEFINITION))
      if (isMeant(definition)) named.set(folded(label), definition);
  }
  return named;
}

/**
 * The text with `inPlace` of each link whose address is meant. What is judged is the address with all that stands around it,
 * such as a title. The lines that only tell such an address go. A part of a text is given the names of the whole.
 */
export function replaceAddressed(
  text: string,
  isMeant: (address: string) => boolean,
  inPlace: (address: string, words: string, isPicture: boolean) => string,
  named = addressesNamedIn(text, isMeant),
): string {
  let shown = "";
  let from = 0;
  const links = new RegExp(LINK);
  for (let link = links.exec(text); link; link = links.exec(text)) {
    const { 0: found, index, groups = {} } = link;
    const { definition, name, address, other, tag } = groups;
    const written = definition ?? address ?? tag ?? named.get(folded(name ?? other));
    if (written === undefined || !isMeant(written)) {
      // What looks like a link may be none, and have one in it.
      if (!definition) links.lastIndex = index + 1;
      continue;
    }
    let start = index;
    let words = name ?? tag?.replace(SIGNS_OF_TAG, "") ?? "";
    if (found.startsWith("]")) {
      start = openingOf(text, from, index);
      words = text.slice(start, index).replace(/^\[/, "");
    }
    const isPicture = text[start - 1] === "!" && !tag;
    if (isPicture) start -= 1;
    // A picture that is all of a link's words.
    if (address?.includes(")](") && text[start - 1] === "[") start -= 1;
    shown += text.slice(from, start) + (definition ? "" : inPlace(written, words, isPicture));
    from = index + found.length;
  }
  return shown + text.slice(from);
}

const BLANK_LINE = /\n[ \t>]*\r?\n/;

/** Where the words begin that end there. They can hold brackets, in pairs or with a backslash. */
function openingOf(text: string, from: number, end: number): number {
  let open = 1;
  let at = end;
  while (open > 0 && --at >= from) {
    if (text[at - 1] === "\\") continue;
    if (text[at] === "]") open += 1;
    else if (text[at] === "[") open -= 1;
  }
  if (at >= from) return at;
  // Where the bracket is missing, they may be all of the paragraph above that place, but no other.
  const [paragraph = ""] = text.slice(from, end).split(BLANK_LINE).slice(-1);
  return Math.max(end - paragraph.length, text.lastIndexOf("[", end));
}
