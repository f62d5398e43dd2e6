/*
 * Builds a small world in memory in which a character and a place share the id `ash`, and checks
 * `linksOf` and `mentionsOf` against each other from both ends.
 */
import { expect, test } from "vitest";

import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { computeBacklinks } from "../../store/backlinks.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { shownEntry } from "../../store/rules/visible-entries.ts";
import { linksOf, mentionsOf } from "./entry-links.ts";

test("of two entries with one id, a field's link leads to the one that the field is for, and mentions only that", () => {
  const row = (type: string, id: string, name: string, fields = {}) =>
    ({
      type,
      entry: { id, name, entry_type: type, ...fields },
      body: "",
      parseErrors: [],
    }) as unknown as LoadedEntry;
  const lady = row("character", "ash", "Lady Ash");
  const town = row("place", "ash", "Ash Town");
  const tam = row("character", "tam", "Tam", { home: "[[ash]]" });
  const bo = row("character", "bo", "Bo", { relationships: [{ person: "[[ash]]", type: "mother" }] });
  const entries = [lady, town, tam, bo];
  const fields = [
    { id: "home", name: "Home", type: "link", target_type: "place" },
    { id: "relationships", name: "Relationships", type: "relationship_list" },
  ] as SchemaFieldDef[];
  const schemas = [{ id: "character", fields }] as unknown as Schema[];
  const world = { entries, schemas, threshold: "all" } as const;
  // Backlinks are looked up by id alone, so this one list holds what was meant for the lady and
  // what was meant for the town. `mentionsOf` has to tell them apart.
  const backlinks = computeBacklinks(entries).get("ash") ?? [];
  const namesIn = (links: readonly { name: string }[]) => links.map(({ name }) => name);

  // Tam's `home` is for places and so finds the town; Bo's relationship list is for the connected
  // types and finds the lady, although both wrote `[[ash]]`.
  expect([tam, bo].map((source) => namesIn(linksOf(shownEntry(source, world), world)))).toEqual([
    ["Ash Town"],
    ["Lady Ash"],
  ]);
  expect([town, lady].map((one) => namesIn(mentionsOf(shownEntry(one, world), backlinks, world)))).toEqual([
    ["Tam"],
    ["Bo"],
  ]);
});
