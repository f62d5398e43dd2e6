// Whether a family's own writer can hold all that a file holds now. What its round trip loses or alters was never
// editable, and a save would destroy it unasked; so this is decided before any byte moves, from the current file alone.
// What the user's new version leaves out is an ordinary edit, and no matter here.

import type { OneFileObjectKind } from "../../common/one-file.ts";
import { isMapping, messageOf, ownValue } from "../../common/unknown-values.ts";
import { CanonicalInputError, canonicalInputForKind } from "../formats/canonical-input.ts";
import type { CanonicalInput } from "../formats/canonical-input.ts";
import { canonicalContentHash } from "../formats/canonical-hash.ts";
import type { CanonicalHashDomain } from "../formats/canonical-hash.ts";
import type { RoundTrip } from "../formats/one-file-families.ts";
import { contentPaths } from "../formats/preserve-unknown-content.ts";

export type RepresentabilityVerdict =
  | { representable: true }
  | { representable: false; reason: "not-canonical-input" | "unreadable-by-family"; detail: string }
  | {
      representable: false;
      reason: "content-would-be-dropped" | "content-would-change";
      /** The lost paths; empty when every path survives and a value at one of them does not. */
      droppedPaths: string[];
      detail: string;
    };

export function assessWriterRepresentability(
  currentBytes: string,
  objectKind: OneFileObjectKind,
  roundTrip: RoundTrip,
  domain: CanonicalHashDomain,
): RepresentabilityVerdict {
  const before = readInput(currentBytes, objectKind);
  if (typeof before === "string") {
    return {
      representable: false,
      reason: "not-canonical-input",
      detail: `the current bytes are not a lossless canonical input: ${before}`,
    };
  }

  let afterBytes: string | null;
  try {
    afterBytes = roundTrip(currentBytes);
  } catch (error) {
    return unreadable(`this family's reader refused the current bytes: ${messageOf(error)}`);
  }
  if (afterBytes === null) {
    return unreadable(
      "this family's reader could not read the current bytes, so nothing can be proven about what a save would keep",
    );
  }
  const after = readInput(afterBytes, objectKind);
  if (typeof after === "string") {
    return unreadable(
      `this family re-serialised the file into bytes that are not a lossless canonical input: ${after}`,
    );
  }

  const said = partSaidBy(before.frontmatter, before.frontmatter);
  const droppedPaths = droppedContentPaths({ frontmatter: said }, after);
  if (droppedPaths.length > 0) {
    const them = droppedPaths.length === 1 ? "it" : "them";
    return {
      representable: false,
      reason: "content-would-be-dropped",
      droppedPaths,
      detail: `this file carries content this family's writer cannot hold, so saving it would delete ${them} without being asked: ${droppedPaths.join(", ")}. Nothing was written. A semantic hash difference proves a change happened; it never proves the user asked for this deletion`,
    };
  }

  // A path can survive while the writer tidies the value at its end.
  let isSameContent: boolean;
  try {
    const hashOf = (record: CanonicalInput): string =>
      canonicalContentHash(partSaidBy(said, record.frontmatter), record.body, domain);
    isSameContent = hashOf(before) === hashOf(after);
  } catch (error) {
    return unreadable(
      `the family round trip produced content with no stable semantic form: ${messageOf(error)}`,
    );
  }
  if (isSameContent) return { representable: true };
  return {
    representable: false,
    reason: "content-would-change",
    droppedPaths: [],
    detail:
      "every field survives this family's writer, but the writer CHANGES the value at one of them: it normalises or coerces authored content on the way to disk. Saving would silently rewrite something the user did not ask to change. Nothing was written",
  };
}

/** The places in the record of `before` that the record of `after` lacks. */
export function droppedContentPaths(
  before: Pick<CanonicalInput, "frontmatter">,
  after: Pick<CanonicalInput, "frontmatter">,
): string[] {
  const kept = new Set(contentPaths(after.frontmatter));
  return contentPaths(before.frontmatter)
    .filter((contentPath) => !kept.has(contentPath))
    .sort();
}

/**
 * What a record holds under the keys of the earlier one. A writer may put down in words what a missing or empty key means,
 * such as `custom: false`, and that changes nothing.
 */
function partSaidBy<Value>(earlier: unknown, value: Value): Value {
  if (Array.isArray(earlier) && Array.isArray(value)) {
    return value.map((element, place) => partSaidBy(earlier[place], element)) as Value;
  }
  if (!isMapping(earlier) || !isMapping(value)) return value;
  const said = Object.entries(value).filter(([key]) => (ownValue(earlier, key) ?? null) !== null);
  return Object.fromEntries(said.map(([key, inner]) => [key, partSaidBy(earlier[key], inner)])) as Value;
}

/** The reason as text when the bytes are no lossless input. */
function readInput(bytes: string, kind: OneFileObjectKind): CanonicalInput | string {
  try {
    return canonicalInputForKind(bytes, kind);
  } catch (error) {
    if (error instanceof CanonicalInputError) return error.reason;
    throw error;
  }
}

function unreadable(detail: string): RepresentabilityVerdict {
  return { representable: false, reason: "unreadable-by-family", detail };
}
