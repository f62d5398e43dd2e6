/*
 * Holds the bundled entry types to their shipped text, their listed ids and their older wording.
 * The hash covers the texts joined in list order, so reordering the list fails it just as an edit
 * does. The other tests parse each text, then set it line by line against its artifact wording.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";

import { BUNDLED_SCHEMAS, ITEM_WORDING_SCHEMA_IDS, withArtifactWording } from "./built-in-schemas.ts";
import { parseSchemaYaml } from "./schema-format.ts";

test("the built-in texts are the shipped ones, byte for byte", () => {
  const texts = BUNDLED_SCHEMAS.map((schema) => schema.yaml).join("");
  // Worlds are compared with these texts. Whoever changes one puts its old text into EARLIER_SHIPPED_TEXTS first.
  expect(createHash("sha256").update(texts).digest("hex")).toBe(
    "bc0b07b980a9dd7fc32c70c1707c883cb3afb0b4180d1bfe943c36a0eeffa17a",
  );
});

test("every built-in type reads as the type it is listed as", () => {
  for (const { id, filename, yaml } of BUNDLED_SCHEMAS) {
    expect([parseSchemaYaml(yaml).id, filename]).toEqual([id, `${id}.yaml`]);
  }
});

test("the earlier wording differs in the names of the five types alone", () => {
  const changedLines = BUNDLED_SCHEMAS.flatMap(({ id, yaml }) => {
    const now = yaml.split("\n");
    const before = withArtifactWording(yaml).split("\n");
    // Lines are paired by index, which works because each replacement keeps the number of line
    // breaks.
    return before.filter((line, index) => line !== now[index]).map((line) => `${id}: ${line.trim()}`);
  });
  expect(changedLines).toEqual([
    "faction: name: Notable artifacts",
    "artifact: name: Artifact",
    "artifact: plural_name: Artifacts",
    "event: name: Artifacts present",
    "story-arc: name: Artifacts",
    "quest: name: Artifacts",
  ]);
  // Duplicates collapse here: artifact gives two lines above but counts once, and order does not
  // matter.
  expect(new Set(changedLines.map((line) => line.split(":")[0]))).toEqual(new Set(ITEM_WORDING_SCHEMA_IDS));
});
