/** How proposed content names the files that travel with it. */
import { isMapping } from "../unknown-values.ts";
import {
  isLowerCaseUuid,
  isTextUpTo,
  MAX_PROPOSAL_BINARY_BYTES,
  PROPOSAL_BINARY_REF_PREFIX,
  PROPOSAL_IMAGE_EXTS,
  type ProposalBinaryKind,
} from "./proposals.ts";

export const MAX_FILE_NAME_CHARS = 200;
const UUID_CHARS = 36;

export function proposalBinaryReference(binaryId: string): string {
  return PROPOSAL_BINARY_REF_PREFIX + binaryId;
}

/** Every text in a value, in order of appearance; never a member's name. Any depth is walked without recursion. */
export function* textsIn(value: unknown): Generator<string> {
  const waiting = [value];
  // A YAML alias can make a value hold itself.
  const seen = new Set<unknown>();
  while (waiting.length > 0) {
    const next = waiting.pop();
    if (typeof next === "string") yield next;
    if ((!Array.isArray(next) && !isMapping(next)) || seen.has(next)) continue;
    seen.add(next);
    for (const inner of Object.values(next).toReversed()) waiting.push(inner);
  }
}

/** The id behind each mention of the prefix, or null where no well-formed id follows it. */
export function* binaryReferencesIn(value: unknown): Generator<string | null> {
  for (const text of textsIn(value)) {
    for (let at = text.indexOf(PROPOSAL_BINARY_REF_PREFIX); at >= 0;) {
      const start = at + PROPOSAL_BINARY_REF_PREFIX.length;
      const id = text.slice(start, start + UUID_CHARS);
      yield isLowerCaseUuid(id) ? id : null;
      at = text.indexOf(PROPOSAL_BINARY_REF_PREFIX, start);
    }
  }
}

/** In order of first appearance. */
export function referencedBinaryIds(value: unknown, ids = new Set<string>()): Set<string> {
  for (const id of binaryReferencesIn(value)) if (id !== null) ids.add(id);
  return ids;
}

/** From the last dot to the end, in lower case; empty without a dot. */
export function extensionOf(filename: string): string {
  const dot = filename.lastIndexOf(".");
  return dot < 0 ? "" : filename.slice(dot).toLowerCase();
}

export function isProposalBinaryKind(value: unknown): value is ProposalBinaryKind {
  return value === "image" || value === "attachment";
}

export function isProposalBinarySize(value: unknown): value is number {
  return (
    typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= MAX_PROPOSAL_BINARY_BYTES
  );
}

export function proposalBinaryFilenameProblem(name: unknown, kind: ProposalBinaryKind): string | null {
  if (!isTextUpTo(MAX_FILE_NAME_CHARS, name)) return "a proposed file has no usable name";
  // oxlint-disable-next-line no-control-regex -- these are the very characters that a name may not hold
  if (/[/\\\u0000-\u001f\u007f]|^\.|\.\./.test(name)) {
    return "a proposed file’s name looks like a path, which a name may not be";
  }
  if (kind === "image" && !(PROPOSAL_IMAGE_EXTS as readonly string[]).includes(extensionOf(name))) {
    return `a proposed picture must be one of ${PROPOSAL_IMAGE_EXTS.join(", ")}`;
  }
  return null;
}
