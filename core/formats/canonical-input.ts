// The content of a one-file object as the canonical hash takes it, from the text of its file alone.
// Both sides of a comparison go through here: what lies on disk, and the exact text about to be written.
// Family readers and the payloads of the page strip or stamp something, so neither may stand in for a file.

import type { OneFileObjectKind } from "../../common/one-file.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { isPlainObject } from "./canonical-hash.ts";

export type CanonicalFileShape = "markdown" | "yaml-record";

export interface CanonicalInput {
  /** Every member of the file, also those that its family leaves out of the hash. */
  frontmatter: Record<string, unknown>;
  /** Empty for a file that is one YAML record. */
  body: string;
}

/** Text that cannot become a record without loss. */
export class CanonicalInputError extends Error {
  override readonly name = "CanonicalInputError";
  readonly reason: string;

  constructor(reason: string) {
    super(`canonical input: ${reason}`);
    this.reason = reason;
  }
}

export const CANONICAL_FILE_SHAPE_BY_KIND: Readonly<Record<OneFileObjectKind, CanonicalFileShape>> = {
  vocabulary: "markdown",
  edge: "yaml-record",
  schema: "yaml-record",
  calendar: "yaml-record",
  enum_list: "yaml-record",
};

/** A kind without a shape of its own is refused: a default could misread its files. */
export function canonicalInputForKind(text: string, objectKind: string): CanonicalInput {
  if (!Object.hasOwn(CANONICAL_FILE_SHAPE_BY_KIND, objectKind)) {
    throw new CanonicalInputError(`no canonical file shape is declared for object kind '${objectKind}'`);
  }
  return canonicalInputForBytes(text, CANONICAL_FILE_SHAPE_BY_KIND[objectKind as OneFileObjectKind]);
}

export function canonicalInputForBytes(text: string, shape: CanonicalFileShape): CanonicalInput {
  return shape === "markdown" ? markdownCanonicalInput(text) : yamlRecordCanonicalInput(text);
}

export function yamlRecordCanonicalInput(text: string): CanonicalInput {
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch (error) {
    throw new CanonicalInputError(`YAML parse failed: ${messageOf(error)}`);
  }
  return { frontmatter: assertLosslessRecord(document), body: "" };
}

export function markdownCanonicalInput(text: string): CanonicalInput {
  const { data, content, parseErrors } = parseMarkdownUncached(text);
  const [problem] = parseErrors;
  if (problem !== undefined) throw new CanonicalInputError(`frontmatter could not be parsed: ${problem}`);
  return { frontmatter: assertLosslessRecord(data), body: content };
}

/** Looks at the top of the document only; the values in it are for the canonical form to judge. */
function assertLosslessRecord(document: unknown): Record<string, unknown> {
  if (isPlainObject(document)) return document;
  if (document === undefined || document === null) {
    throw new CanonicalInputError("the document is empty, and an empty file is not a record");
  }
  if (typeof document === "object" && !Array.isArray(document)) {
    throw new CanonicalInputError(
      "the document parsed to a non-plain object, so its content cannot be represented",
    );
  }
  const kind = Array.isArray(document) ? "sequence" : typeof document;
  throw new CanonicalInputError(`the document is a ${kind}, not a mapping`);
}
