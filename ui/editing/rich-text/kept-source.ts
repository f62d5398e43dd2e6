/**
 * Keeps a text as it was written while its document is edited. Every block of the document remembers the source that it
 * was read from. An untouched block gives that source back; in a changed one only the words that changed are written
 * anew, as long as the whole still means what the document says.
 *
 * All functions are pure: an edit answers a new `KeptText`.
 */
import { Fragment, type Node } from "@tiptap/pm/model";
import { doAtOnce } from "../../store/in-steps.ts";
import {
  literalBlock,
  markdownToEditorHtml,
  meansTheSame,
  splitInSteps,
  splitMarkdown,
} from "./markdown-in.ts";
import { blocksToMarkdown, blockToMarkdown } from "./markdown-out.ts";
import { mergeIntoSpelling } from "./merge-text.ts";

interface KeptBlock {
  node: Node;
  source: string;
  /** What stands between this block and the one before; empty for the first. */
  before: string;
  /** Not edited since the text was opened. */
  isAsRead?: boolean;
}

export interface KeptText {
  /** As it is to be stored. */
  text: () => string;
  blocks: readonly KeptBlock[];
  /** What stands before the first block and after the last. */
  start: string;
  end: string;
  lineBreak: "\n" | "\r\n";
  /** The source of blocks that were changed or taken out, by the writer's own form of them: for undo, and moving. */
  earlier: ReadonlyMap<string, string>;
}

export interface OpenedText {
  document: Node;
  kept: KeptText;
}

/** In blocks, what is read in a few milliseconds. */
const STEP = 100;

export const openText = (text: string, parse: (html: string) => Node): OpenedText =>
  doAtOnce(openInSteps(text, parse));

/** Reads a text; `parse` makes a document of the editor's HTML. */
export function* openInSteps(text: string, parse: (html: string) => Node): Generator<void, OpenedText> {
  const { blocks, end } = yield* splitInSteps(text);
  const nodes: Node[] = [];
  for (let start = 0; start < blocks.length; start += STEP) {
    const read = blocks.slice(start, start + STEP);
    let part = parse(read.map((block) => block.html).join(""));
    if (part.childCount !== read.length) {
      // No text is known to read as more or fewer blocks than it has. Should one, it is shown as it is written.
      part = parse(read.map((block) => literalBlock(block.source)).join(""));
    }
    nodes.push(...part.children);
    yield;
  }
  // An empty text still has a paragraph to write in.
  const empty = parse("");
  const document = nodes.length === 0 ? empty : empty.copy(Fragment.from(nodes));
  const kept = blocks.length === 0 ? [{ source: "", before: "" }] : blocks;
  return {
    document,
    kept: {
      text: () => text,
      blocks: kept.map(({ source, before }, index) => ({
        node: document.child(index),
        source,
        before: index === 0 ? "" : before,
        isAsRead: true,
      })),
      start: blocks[0]?.before ?? "",
      end,
      lineBreak: text.includes("\r\n") ? "\r\n" : "\n",
      earlier: new Map(),
    },
  };
}

/** The text of edited blocks. To join those of a novel takes longer than a key may, so that waits until somebody asks. */
function joined(blocks: readonly KeptBlock[], { start, end, lineBreak }: KeptText): () => string {
  let known: string | undefined;
  return () => {
    if (known !== undefined) return known;
    let text = "";
    for (const { source, before } of blocks) {
      // A paragraph without words has nothing to say, and no line of its own.
      if (source !== "") text += text === "" ? source : (before || lineBreak + lineBreak) + source;
    }
    known = text === "" ? "" : start + text + end;
    return known;
  };
}

export function withEditedDocument(kept: KeptText, document: Node): KeptText {
  const { blocks } = kept;
  const nodes = document.children;
  const shorter = Math.min(blocks.length, nodes.length);
  let start = 0;
  while (start < shorter && blocks[start]!.node === nodes[start]) start += 1;
  let tail = 0;
  while (tail < shorter - start && blocks.at(-1 - tail)!.node === nodes.at(-1 - tail)) tail += 1;
  if (start === blocks.length && start === nodes.length) return kept;

  const old = blocks.slice(start, blocks.length - tail);
  const fresh = nodes.slice(start, nodes.length - tail);
  const earlier = withEarlier(kept, old);
  const above = blocks[start - 1];
  const below = blocks.slice(blocks.length - tail);
  const changed =
    old.length === fresh.length
      ? old.map((block, index) =>
          changedBlock(block, fresh[index]!, fresh[index - 1] ?? above?.node, kept, earlier),
        )
      : changedPassage(old, fresh, above?.node, kept, earlier);
  const edited = [
    ...closeFence(blocks.slice(0, start), changed.length + tail > 0, kept),
    ...closeFence(changed, tail > 0, kept),
    ...below,
  ];
  for (let index = start; index <= start + changed.length; index += 1) setApart(edited, index);
  return { ...kept, earlier, blocks: edited, text: joined(edited, kept) };
}

function withEarlier(kept: KeptText, old: readonly KeptBlock[]): ReadonlyMap<string, string> {
  const added = old.flatMap(({ node, source, isAsRead }): [string, string][] => {
    if (!isAsRead) return [];
    const plain = written([node], undefined, kept);
    return plain === source || kept.earlier.has(plain) ? [] : [[plain, source]];
  });
  return added.length === 0 ? kept.earlier : new Map([...kept.earlier, ...added]);
}

/** What the writer makes of some blocks on its own. */
function written(nodes: readonly Node[], above: Node | undefined, { lineBreak }: KeptText): string {
  const [only] = nodes;
  const markdown = nodes.length === 1 ? blockToMarkdown(only!, above ?? null) : blocksToMarkdown(nodes);
  return lineBreak === "\n" ? markdown : markdown.replaceAll("\n", lineBreak);
}

function changedBlock(
  block: KeptBlock,
  node: Node,
  above: Node | undefined,
  kept: KeptText,
  earlier: ReadonlyMap<string, string>,
): KeptBlock {
  if (node === block.node) return block;
  const wanted = written([node], above, kept);
  const source =
    earlier.get(wanted) ?? changedSource(block.source, written([block.node], above, kept), wanted);
  return { node, source, before: block.before };
}

/** `source` with the change that leads from `plain`, the writer's own form of it, to `wanted`. */
function changedSource(source: string, plain: string, wanted: string): string {
  if (plain === wanted) return source;
  if (source === plain) return wanted;
  const merged = mergeIntoSpelling(plain, source, wanted);
  return merged !== null && meansTheSame(merged, wanted) && !showsKeptBack(merged) ? merged : wanted;
}

/**
 * A quote that is kept from readers is written plainly again, with a ">" before each line and no escaped brackets: an older
 * Tavro would show the rest of it.
 */
function showsKeptBack(source: string): boolean {
  let isMarked = false;
  return source.split(/\r?\n/).some((line) => {
    isMarked = line.trim() !== "" && (isMarked || /^\s*>\s*\\?\[(?:spoiler|audience):/i.test(line));
    return isMarked && (!line.startsWith(">") || line.includes("\\[spoiler:"));
  });
}

/** Blocks that were split, joined, added or taken out. */
function changedPassage(
  old: readonly KeptBlock[],
  fresh: readonly Node[],
  above: Node | undefined,
  kept: KeptText,
  earlier: ReadonlyMap<string, string>,
): KeptBlock[] {
  const blank = kept.lineBreak + kept.lineBreak;
  const plain = fresh.map((node, index) => ({
    node,
    source: written([node], fresh[index - 1] ?? above, kept),
    before: blank,
  }));
  const own = plain.map((block) => ({ ...block, source: earlier.get(block.source) ?? block.source }));
  const [first] = old;
  if (first && fresh.length > 0) {
    const source = old
      .map(({ before, source }, index) =>
        index === 0 || source === "" ? source : (before || blank) + source,
      )
      .join("");
    const filled = plain.filter((block) => block.source !== "");
    const wanted = filled.map((block) => block.source).join(blank);
    const changed = changedSource(
      source,
      written(
        old.map((block) => block.node),
        undefined,
        kept,
      ),
      wanted,
    );
    const { blocks } = splitMarkdown(changed);
    if (changed !== wanted && blocks.length === filled.length) {
      for (const [index, block] of filled.entries()) {
        const place = plain.indexOf(block);
        own[place] = { ...block, source: blocks[index]!.source, before: blocks[index]!.before || blank };
      }
    }
    own[0]!.before = first.before;
  }
  return own;
}

/** Blocks that stand close together, without a blank line, may need one after an edit. */
function setApart(blocks: KeptBlock[], index: number): void {
  const isClose = (block: KeptBlock | undefined) =>
    block !== undefined && block.before !== "" && !/\n[ \t]*\r?\n/.test(block.before);
  let first = index;
  while (first > 0 && isClose(blocks[first])) first -= 1;
  if (first === index) return;
  const group = blocks.slice(first, index + 1);
  const together = group.map(({ source, before }, place) => (place === 0 ? "" : before) + source).join("");
  const apart = group.map(({ source }) => markdownToEditorHtml(source)).join("");
  if (markdownToEditorHtml(together) === apart) return;
  for (let place = first + 1; place <= index; place += 1) blocks[place] = { ...blocks[place]!, before: "" };
}

/** A code block that ran to the end of the text must end before what now follows it. */
function closeFence(blocks: readonly KeptBlock[], followed: boolean, kept: KeptText): readonly KeptBlock[] {
  const last = blocks.at(-1);
  if (!followed || last?.node.type.name !== "codeBlock") return blocks;
  const fence = /^ {0,3}(`{3,}|~{3,})/.exec(last.source)?.[1];
  if (fence === undefined || new RegExp(`\\n {0,3}${fence}[${fence[0]}]*[ \\t]*$`).test(last.source))
    return blocks;
  return [...blocks.slice(0, -1), { ...last, source: written([last.node], undefined, kept) }];
}
