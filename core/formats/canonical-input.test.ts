/*
 * Pins how the text of a one-file object becomes the input of its content hash, and which texts
 * are refused. Each text goes through canonicalInputForKind, which picks a parser by kind, and the
 * first test carries the result on into canonicalContentHash.
 */
import { expect, test } from "vitest";

import {
  canonicalContentHash,
  type CanonicalHashDomain,
  ENUM_LIST_CANONICAL_DOMAIN,
  RELATIONSHIP_EDGE_CANONICAL_DOMAIN,
  VOCABULARY_CANONICAL_DOMAIN,
} from "./canonical-hash.ts";
import { canonicalInputForKind, CanonicalInputError } from "./canonical-input.ts";

// The texts of a pair differ in line breaks, quotes, key order, comments or list layout. The first
// edge also has created_at and object_uid, so its hash must ignore both. In the enum_list row the
// number 12 must hash like the string "12".
test.each<[kind: string, domain: CanonicalHashDomain, one: string, other: string]>([
  [
    "edge",
    RELATIONSHIP_EDGE_CANONICAL_DOMAIN,
    "from: a\r\nto: 'b'\r\ncreated_at: 1\r\nobject_uid: x\r\n",
    "# by hand\nto: b\nfrom: a\n",
  ],
  ["enum_list", ENUM_LIST_CANONICAL_DOMAIN, "values: [{value: 12}]\n", 'values:\n  - value: "12"\n'],
  [
    "vocabulary",
    VOCABULARY_CANONICAL_DOMAIN,
    "---\nroot: [[ash]]\n---\ntree\n",
    '---\nroot: "[[ash]]"\n---\ntree\n',
  ],
])("two files of the kind %s that say the same have one hash", (kind, domain, one, other) => {
  const hashOf = (text: string): string => {
    const { frontmatter, body } = canonicalInputForKind(text, kind);
    return canonicalContentHash(frontmatter, body, domain);
  };
  expect(hashOf(one)).toBe(hashOf(other));
});

test("the input keeps what the hash leaves out", () => {
  // The identity comes back although the hash ignores it: fields are left out by the hash, not by
  // the parser.
  expect(canonicalInputForKind("object_uid: x\n", "edge")).toEqual({
    frontmatter: { object_uid: "x" },
    body: "",
  });
  // Without a front matter the whole text is body, and the empty mapping is accepted here, unlike
  // an empty YAML record.
  expect(canonicalInputForKind("only text", "vocabulary")).toEqual({ frontmatter: {}, body: "only text" });
});

// Reasons are matched as parts of the message, so rows ending in a colon leave the parser's own
// words open. The bare day is refused as a non-plain object because YAML reads it as a Date.
test.each<[kind: string, text: string, reason: string]>([
  ["edge", "", "the document is empty, and an empty file is not a record"],
  ["edge", "# only a comment\n", "the document is empty, and an empty file is not a record"],
  ["edge", "null\n", "the document is empty, and an empty file is not a record"],
  ["edge", "- a\n", "the document is a sequence, not a mapping"],
  ["edge", "hello\n", "the document is a string, not a mapping"],
  ["edge", "42\n", "the document is a number, not a mapping"],
  ["edge", "2026-01-02\n", "the document parsed to a non-plain object, so its content cannot be represented"],
  ["edge", "a: 1\na: 2\n", "YAML parse failed: "],
  ["edge", "a: 1\n---\nb: 2\n", "YAML parse failed: "],
  ["vocabulary", "---\na: [\n---\n", "frontmatter could not be parsed: failed to parse YAML frontmatter: "],
  ["entry", "a: 1\n", "no canonical file shape is declared for object kind 'entry'"],
])("a file of the kind %s that reads %j has no hash", (kind, text, reason) => {
  const read = () => canonicalInputForKind(text, kind);
  expect(read).toThrow(CanonicalInputError);
  // Again: an answer kept from the first try must not turn damage into an empty record.
  expect(read).toThrow(`canonical input: ${reason}`);
});
