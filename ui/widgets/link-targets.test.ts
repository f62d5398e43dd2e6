/*
 * Checks the order and the limits of what `find` returns, on a world of four entries whose ids are
 * their names in lower case.
 */
import { expect, test } from "vitest";
import { linkTargetsOf } from "./link-targets.ts";

const entry = (type: string, name: string) => ({ id: name.toLowerCase(), type, name });
const world = [
  entry("place", "Low Tide Inn"),
  entry("place", "Tidewrights' Hall"),
  entry("character", "Tide-Anna"),
  entry("place", "Merrowhythe"),
];
const names = (entries: readonly { name: string }[]) => entries.map(({ name }) => name);

test("names that begin with the text come first, and limits hold", () => {
  const { find } = linkTargetsOf(world, (text) => text.toLowerCase());
  // Folded, "tide-anna" sorts before "tidewrights' hall", since "-" comes before "w"; "low tide
  // inn" has the text further in.
  expect(names(find("TIDE", {}))).toEqual(["Tide-Anna", "Tidewrights' Hall", "Low Tide Inn"]);
  expect(names(find("tide", { types: ["place"], excludedIds: ["low tide inn"] }))).toEqual([
    "Tidewrights' Hall",
  ]);
  expect(find("", {})).toHaveLength(4);
});
