/**
 * The prose checks on the editor's document. They run a paragraph at a time, and what they found is kept as long as the
 * paragraph stays the same: a key press in a novel costs the checking of one paragraph.
 */
import type { Node } from "@tiptap/pm/model";
import type { EditorState, Transaction } from "@tiptap/pm/state";

import { doAtOnce } from "../../store/in-steps.ts";
import { MASK } from "./mask.ts";
import { checkProse, type ProseFinding } from "./prose-checks.ts";

export interface PlacedFinding extends ProseFinding {
  /** In the document. */
  place: { from: number; to: number };
}

/** One character for each position of the paragraph; links and code are masked. */
function lettersOf(paragraph: Node): string {
  return paragraph.children
    .map((child) => {
      if (child.type.name === "hardBreak") return "\n";
      const isProse =
        child.isText && !child.marks.some(({ type }) => type.name === "code" || type.name === "markdownText");
      return isProse ? child.text : MASK.repeat(child.nodeSize);
    })
    .join("");
}

/** What begins as it pleases, by the node that holds the paragraph. */
const SIGNS: Readonly<Record<string, string>> = { listItem: "- ", blockquote: "> " };

const checked = new WeakMap<Node, { around: string; findings: ProseFinding[] }>();

/** `before` is the markdown sign of a heading, an item or a quotation; `after` stands for a quotation that goes on. */
function findingsIn(paragraph: Node, before: string, after: string): ProseFinding[] {
  const known = checked.get(paragraph);
  if (known?.around === before + after) return known.findings;
  const letters = lettersOf(paragraph);
  const findings = checkProse(before + letters + after)
    .map((finding) => {
      // A lapse in the first word takes the sign along, which is no text of the document.
      const signs = Math.max(0, before.length - finding.start);
      return {
        ...finding,
        start: finding.start + signs - before.length,
        end: finding.end - before.length,
        phrase: finding.phrase.slice(signs),
        ...(finding.fix !== undefined && { fix: finding.fix.slice(signs) }),
      };
    })
    .filter(({ end }) => end <= letters.length);
  checked.set(paragraph, { around: before + after, findings });
  return findings;
}

export function* documentFindings(doc: Node): Generator<void, PlacedFinding[]> {
  const paragraphs: { node: Node; at: number; sign: string }[] = [];
  doc.descendants((node, at, parent) => {
    if (!node.isTextblock) return true;
    const sign = node.type.name === "heading" ? "# " : (SIGNS[parent?.type.name ?? ""] ?? "");
    if (!node.type.spec.code) paragraphs.push({ node, at, sign });
    return false;
  });
  const placed: PlacedFinding[] = [];
  for (const [index, { node, at, sign }] of paragraphs.entries()) {
    const goesOn = /^["“]/.test(paragraphs[index + 1]?.node.firstChild?.text ?? "");
    for (const finding of findingsIn(node, sign, goesOn ? '\n\n""' : "")) {
      const place = { from: at + 1 + finding.start, to: at + 1 + finding.end };
      placed.push({ ...finding, id: `${finding.rule}:${place.from}`, place });
    }
    yield;
  }
  return placed;
}

/** The same lapse in the text as it is now: words that were typed since have moved it. */
export function foundAgain(doc: Node, { rule, phrase, place }: PlacedFinding): PlacedFinding | undefined {
  const away = (found: PlacedFinding) => Math.abs(found.place.from - place.from);
  return doAtOnce(documentFindings(doc))
    .filter((found) => found.rule === rule && found.phrase === phrase)
    .toSorted((one, other) => away(one) - away(other))[0];
}

/** Changes only the letters that differ, so that links and emphasis around them stay. Null when the lapse is gone. */
export function fixing(state: EditorState, found: PlacedFinding): Transaction | null {
  const finding = foundAgain(state.doc, found);
  if (finding?.fix === undefined) return null;
  const { phrase, fix, place } = finding;
  let head = 0;
  while (head < fix.length && fix[head] === phrase[head]) head += 1;
  let tail = 0;
  while (head + tail < fix.length && fix.at(-1 - tail) === phrase.at(-1 - tail)) tail += 1;
  return state.tr.insertText(fix.slice(head, fix.length - tail), place.from + head, place.to - tail);
}
