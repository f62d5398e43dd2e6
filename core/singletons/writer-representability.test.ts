/*
 * Gives small sample files to assessWriterRepresentability and compares its verdict. The table
 * takes round trip and hash domain from the family itself, so its rows depend on the real writers;
 * the last test puts in a writer of its own to reach a verdict that the table lacks.
 * `toMatchObject` looks just at the fields a row names, so a row with a reason alone leaves the
 * wording free.
 */
import type { OneFileObjectKind } from "../../common/one-file.ts";
import { expect, test } from "vitest";
import { oneFileObjectFamily } from "../formats/one-file-families.ts";
import { assessWriterRepresentability } from "./writer-representability.ts";

const stamps = "created_at: 2024-05-01T10:00:00Z\nupdated_at: 2024-05-01\n";

// The first string of a row is only its title, which the callback passes over.
test.each<[string, OneFileObjectKind, string, object]>([
  [
    "unknown keys and odd spellings that a save keeps",
    "enum_list",
    `id: a\nname: A\nlater: 1\ndescription: null\nvalues: [{ id: v, value: 12, later: x }]\n${stamps}`,
    { representable: true },
  ],
  [
    "a word with every kind of key",
    "vocabulary",
    "---\nid: sun\nlater: [[x]]\n---\nText",
    { representable: true },
  ],
  [
    "an entry type that leaves out what goes without saying",
    "schema",
    "id: a\nname: A\nfolder: a\nsort_order: 1\ncustom:\nfields:\n  - { id: t, name: T, type: data_table, columns: [{ id: c, name: C, type: text, hint: }] }\n",
    { representable: true },
  ],
  [
    "a key that the writer never puts on disk",
    "vocabulary",
    "---\nid: sun\nentry_type: word\n---\n",
    {
      reason: "content-would-be-dropped",
      droppedPaths: ["entry_type"],
      detail: expect.stringContaining("would delete it without being asked: entry_type. Nothing"),
    },
  ],
  [
    "an empty file",
    "enum_list",
    "",
    {
      reason: "not-canonical-input",
      detail:
        "the current bytes are not a lossless canonical input: the document is empty, and an empty file is not a record",
    },
  ],
  ["YAML that is no pick list", "enum_list", "id: a\n", { reason: "unreadable-by-family" }],
  ["broken front matter", "vocabulary", "---\nid: [\n---\n", { reason: "not-canonical-input" }],
])("%s", (_, kind, bytes, verdict) => {
  const { roundTrip, domain } = oneFileObjectFamily(kind);
  expect(assessWriterRepresentability(bytes, kind, roundTrip, domain)).toMatchObject(verdict);
});

test("a writer that tidies a value would change it unasked", () => {
  const { domain } = oneFileObjectFamily("schema");
  // `id: ' a '` becomes `id: a`: the path `id` is there before and after, so nothing counts as
  // dropped, and the differing hashes alone give the verdict.
  const trims = (bytes: string): string => bytes.replace("' a '", "a");
  expect(assessWriterRepresentability("id: ' a '\n", "schema", trims, domain)).toMatchObject({
    reason: "content-would-change",
    droppedPaths: [],
  });
});
