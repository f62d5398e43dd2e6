/*
 * Runs the whole naming scan over two fixed entries and one document whose body each test
 * supplies. The issues come back as their type, the phrase cut from the body by its position, and
 * the suggested fix, so a wrong offset shows up as a wrong phrase.
 */
import { expect, test } from "vitest";

import { scanNames } from "./naming-scan.ts";
import type { IgnoredName } from "./naming-scan.ts";

const entries = [
  { type: "place", entry: { id: "gate", name: "The Iron Gate" }, body: "" },
  { type: "character", entry: { id: "aldric", name: "Aldric Storm", aliases: ["Élan"] }, body: "" },
];

function issuesIn(body: string, ignored?: IgnoredName[]) {
  const scan = scanNames([...entries, { type: "document", entry: { id: "d", name: "D" }, body }], ignored);
  // Stepped by hand because the issues are the generator's return value, which a `for...of` loop
  // would drop.
  let step = scan.next();
  while (!step.done) step = scan.next();
  return step.value.map(({ type, source, suggested_action }) => {
    const { start, end } = source.position!;
    return { type, phrase: body.slice(start, end), fix: suggested_action };
  });
}

test("names that entries have, whole or in part, draw nothing", () => {
  // "King Aldric Storm" passes because it contains a known name, and "Rain" because a single
  // unknown word that begins a sentence is skipped.
  expect(issuesIn("Aldric's men held the Iron Gate for King Aldric Storm. Rain fell on Élan.")).toEqual([]);
});

test("a name written in another way is mended to the entry's own", () => {
  const body = "He asked Elan. Then Elan left.";
  expect(issuesIn(body)).toEqual([
    {
      type: "inconsistent-canonical-form",
      phrase: "Elan",
      fix: {
        kind: "replace-text",
        payload: {
          entry_type: "document",
          entry_id: "d",
          field: "body",
          position: { start: 9, end: 13 },
          oldText: "Elan",
          newText: "Élan",
        },
      },
    },
  ]);
  expect(issuesIn(body, [{ phrase: "Elan" }])).toEqual([]);
  // An ignored name with a type silences that type only.
  expect(issuesIn(body, [{ phrase: "Elan", type: "unresolved-reference" }])).toHaveLength(1);
});

test("a name that no entry has is offered the nearest one, or an entry of its own", () => {
  expect(issuesIn("The Iron Gates fell, and so did Harrowdeep.")).toMatchObject([
    { phrase: "Iron Gates", fix: { kind: "replace-text", payload: { newText: "Iron Gate" } } },
    { phrase: "Harrowdeep", fix: { kind: "create-stub", payload: { name: "Harrowdeep" } } },
  ]);
});
