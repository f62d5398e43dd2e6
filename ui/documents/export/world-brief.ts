/** The world as one text, for an assistant outside Tavro. It holds what a bundle would hold. */
import type { BundleEntry } from "../../../common/documents/export-bundle.ts";
import { doAtOnce } from "../../store/in-steps.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { withDateAsText } from "../../store/rules/stored-values.ts";
import { buildExportBundle, type Bundle } from "./build-bundle.ts";
import { HOUSEKEEPING_KEYS } from "./engine-files.ts";

/** An entry as the brief tells it. */
export interface BriefBlock {
  id: string;
  text: string;
}

export interface ContextExportRequest {
  /**
   * The entries, the threshold and the filter serve only to build a bundle; they are ignored when
   * `bundle` is given.
   */
  entries: readonly LoadedEntry[];
  threshold: SpoilerThreshold;
  worldFilter: string;
  wrapperInstructions: string;
  worldFolderName: string;
  /** `YYYY-MM-DD`; today in UTC without it. */
  date?: string;
  /** For who has them already: a large world takes seconds. */
  bundle?: Bundle;
  /**
   * They must come from the same bundle: the included ids are read from the blocks, the dropped
   * ones from the bundle.
   */
  blocks?: readonly BriefBlock[];
}

export interface ContextExport {
  content: string;
  filename: string;
  estimatedTokens: number;
  includedEntryIds: string[];
  droppedEntryIds: string[];
}

export function buildContextExport(request: ContextExportRequest): ContextExport {
  const { entries, threshold, worldFilter, date = new Date().toISOString().slice(0, 10) } = request;
  const { bundle = buildExportBundle(entries, threshold, worldFilter) } = request;
  // Without blocks the generator is run to its end in one go, which holds up the caller for a
  // large world.
  const { blocks = doAtOnce(briefBlocksInSteps(bundle)) } = request;
  // Empty parts fall out before joining, so that blank instructions do not leave a separator at
  // the top of the text.
  const parts = [request.wrapperInstructions.trim(), ...blocks.map(({ text }) => text)];
  const content = `${parts.filter((part) => part !== "").join("\n\n---\n\n")}\n`;
  return {
    content,
    filename: `${request.worldFolderName}-world-brief-${date}.md`,
    estimatedTokens: estimateTokens([content]),
    includedEntryIds: blocks.map(({ id }) => id).filter((id) => id !== ""),
    droppedEntryIds: bundle.droppedEntries.map(({ id }) => id),
  };
}

/**
 * Yields after each entry, so that the caller can pause between them; the sorted blocks are the
 * return value. `includedEntries` and `entries` run in parallel: the type comes from the one and
 * the text from the other at the same index, so neither may be filtered or sorted alone.
 */
export function* briefBlocksInSteps({ includedEntries, entries }: Bundle): Generator<void, BriefBlock[]> {
  const blocks: BriefBlock[] = [];
  for (const [index, { entry, type }] of includedEntries.entries()) {
    blocks.push({ id: entry.id, text: blockOf(entries[index]!, type).trim() });
    yield;
  }
  // Sorting by id frees the text from the order in which the entries were gathered. Entries that
  // share an id keep their order, as the sort is stable.
  const { compare } = new Intl.Collator();
  return blocks.toSorted((one, other) => compare(one.id, other.id));
}

/**
 * The id, name and type come first. Because `others` is spread last, an `entry_type` in the
 * frontmatter itself replaces the value of `type` but keeps its third place.
 */
function blockOf({ frontmatter, body }: BundleEntry, type: string): string {
  const { id, name, ...others } = frontmatter;
  const lines = Object.entries({ id, name, entry_type: type, ...others })
    .filter(([key, value]) => value !== undefined && !HOUSEKEEPING_KEYS.has(key))
    .map(([key, value]) => contextFieldLine(key, withDateAsText(value)));
  return ["---", ...lines, "---", "", body].join("\n");
}

/**
 * A list gets an indented line for each element, but an empty one stays on the line of its key, as
 * in `tags: []`. JSON quoting keeps a text with line breaks on one line.
 */
export function contextFieldLine(key: string, value: unknown): string {
  if (!Array.isArray(value) || value.length === 0) return `${key}: ${JSON.stringify(value)}`;
  return [`${key}:`, ...value.map((element) => `  - ${JSON.stringify(element)}`)].join("\n");
}

/** About four bytes make a token, which also holds roughly for scripts whose letters take two or three. */
export function estimateTokens(texts: readonly string[]): number {
  const encoder = new TextEncoder();
  // The bytes are summed before the one rounding: two texts of 3 bytes make 6, and 6 / 4 gives 2.
  return Math.ceil(texts.reduce((bytes, text) => bytes + encoder.encode(text).length, 0) / 4);
}
