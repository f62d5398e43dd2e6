/*
 * Checks the family tree all the way from recorded words to the places of the cards. The helper
 * edgesOf turns short records into entries and those into kin edges; place sends such edges on
 * through familyOf, inGenerations and placeFamilyTreeCharacters, in the test's own thread and
 * without a worker. Positions are top left corners, so an equal y means the same generation and a
 * greater y a later one.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { familyAround, familyOf, placeFamilyTreeCharacters } from "./family-layout.ts";
import { inGenerations, UNION_NODE } from "./generations.ts";
import { KIN_RELATION_OPTIONS, kinCategoryOf, kinEdgesOf, withoutKin } from "./kin.ts";
import { ENTRY_NODE } from "./nudge.ts";

/** "cy parent ann" is recorded on cy, and says that ann is cy's parent. */
function edgesOf(...records: string[]) {
  const relationships = new Map<string, { person: string; type: string }[]>();
  for (const record of records) {
    const [id, type, person] = record.split(" ") as [string, string, string];
    relationships.set(id, [...(relationships.get(id) ?? []), { person: `[[${person}]]`, type }]);
    // Who is only named by others gets a row too, with an empty list: “cy parent ann” makes cy
    // with one link and ann with none.
    if (!relationships.has(person)) relationships.set(person, []);
  }
  // Only these two fields are filled in, hence the cast below. Code that reads another field of
  // the entry finds undefined here.
  const rows = [...relationships].map(([id, list]) => ({ entry: { id, relationships: list } }));
  return kinEdgesOf(rows as unknown as LoadedEntry[]);
}
function place(ids: string, records: string[], saved = {}) {
  const family = familyOf(ids.split(" "), edgesOf(...records));
  return placeFamilyTreeCharacters({ ...family, positions: inGenerations(family.ties) }, saved);
}

test("a word is read whatever its letters, and one that nobody knows is the person's own", () => {
  expect(kinCategoryOf(" CUSTOM ")).toEqual({ category: "custom", orientation: "symmetric" });
  // An unknown word is custom as well, but runs forward from the person who recorded it, while the
  // word “custom” itself is symmetric.
  expect(kinCategoryOf("milk-brother")).toEqual({ category: "custom", orientation: "forward" });
  expect(kinCategoryOf("Father")).toEqual(kinCategoryOf("parent"));
  for (const { value } of KIN_RELATION_OPTIONS) expect(kinCategoryOf(value).category).not.toBe("custom");
});

test("what both record is one line, drawn from the parent", () => {
  const both = edgesOf("cy parent ann", "ann child cy", "bo rival ann", "ann rival bo");
  expect(both.map(({ category, source, target }) => [category, source, target])).toEqual([
    ["parent-child", "ann", "cy"],
    ["rival", "ann", "bo"],
  ]);
});

test("who forgets their only connection has none left", () => {
  const ann = { id: "ann", relationships: [{ person: "[[bo]]", type: "friend" }] };
  const [edge] = edgesOf("ann friend bo");
  // The patch is spread over ann, so it must carry relationships as an explicit undefined. If it
  // merely left the key out, the old list would survive the spread.
  expect({ ...ann, ...withoutKin(ann, edge!) }.relationships).toBeUndefined();
});

test("children stand below both parents, who share a union", () => {
  const { positions, unions, divider } = place("ann bo cy", ["cy parent ann", "cy parent bo"]);
  const at = (id: string) => positions.get(id)!;
  expect(at("ann").y).toBe(at("bo").y);
  expect(at("cy").y).toBeGreaterThanOrEqual(at("ann").y + ENTRY_NODE.height);
  expect(unions).toHaveLength(1);
  // The cards' shared middle, less 6, which is half the width of a union node, because position is
  // the union's left edge.
  expect(unions[0]!.position.x).toBeCloseTo((at("ann").x + at("bo").x + ENTRY_NODE.width) / 2 - 6);
  expect(divider).toBeNull();
});

test("a couple's adopted child is told from one born to them", () => {
  const { unionEdges } = familyOf(
    ["ann", "bo", "cy", "di"],
    edgesOf("cy adopted-parent ann", "cy adopted-parent bo", "di parent ann", "di parent bo"),
  );
  // Union edges run from partner to union and from union to child. Dropping those that end at a
  // union leaves the children.
  const children = unionEdges.filter(({ target }) => !target.startsWith("union:"));
  expect(children.map(({ target, isAdopted }) => [target, isAdopted])).toEqual([
    ["cy", true],
    ["di", false],
  ]);
});

test("a parent's child whom the other one has adopted is joined to each of them", () => {
  const { unionEdges, plainEdges } = familyOf(
    ["ann", "bo", "cy"],
    edgesOf("ann spouse bo", "cy parent ann", "cy adopted-parent bo"),
  );
  // A union edge has a single isAdopted flag for the couple, which cannot say that cy is born to
  // one and adopted by the other.
  expect(unionEdges.some(({ target }) => target === "cy")).toBe(false);
  expect(plainEdges.map(({ source, category }) => [source, category])).toEqual([
    ["ann", "parent-child"],
    ["bo", "adopted-parent-child"],
  ]);
});

test("nobody's children hang on the line of another couple", () => {
  // Plain midpoints would clash here: bo and di meet at (248 + 744) / 2 = 496, which is cy's
  // column, and ann and cy meet at 248, which is bo's. Those unions have to step aside.
  const row = { ann: { x: 0, y: 0 }, bo: { x: 248, y: 0 }, cy: { x: 496, y: 0 }, di: { x: 744, y: 0 } };
  const { unions } = place("ann bo cy di", ["ann spouse bo", "bo spouse di", "ann spouse cy"], row);
  const lines = Object.values(row).map(({ x }) => x + ENTRY_NODE.width / 2);
  const middles = unions.map(({ position }) => position.x + 6);
  for (const middle of middles) expect(lines).not.toContain(middle);
  expect(new Set(middles).size).toBe(3);
  const depth = Object.fromEntries(unions.map(({ id, position }) => [id, position.y]));
  expect(depth["union:ann+bo"]).toBeLessThan(depth["union:ann+cy"]!);
  // These two lines overlap between 248 and 496, so they need different heights.
  expect(depth["union:bo+di"]).not.toBe(depth["union:ann+cy"]);
});

test("who married into a family stands beside the partner, and a childless aunt beside her brother", () => {
  const { positions } = place("gran pa aunt love me", [
    "pa parent gran",
    "aunt parent gran",
    "me parent pa",
    "me parent love",
  ]);
  const rows = ["gran", "pa", "aunt", "love", "me"].map((id) => positions.get(id)!.y);
  expect(rows).toEqual([rows[0], rows[1], rows[1], rows[1], rows[4]]);
  // The comparison above would also pass if all five stood in one row; three distinct rows rule
  // that out.
  expect(new Set(rows).size).toBe(3);
});

test("a married sister stands beside her brother when only his parents are named", () => {
  const married = ["sis sibling me", "sis spouse love", "me parent ma"];
  // With one parent the tie is direct, with two it goes through their union; the sibling row must
  // find the parents either way.
  for (const records of [married, [...married, "me parent pa"]]) {
    const { positions } = place("ma pa me sis love", records);
    const rows = ["me", "sis", "love"].map((id) => positions.get(id)!.y);
    expect(new Set(rows).size).toBe(1);
    expect(rows[0]).toBeGreaterThan(positions.get("ma")!.y);
  }
});

test("who has no kin stands in four columns, whatever was saved", () => {
  const alone = place("a b c d e", [], { e: { x: 900, y: 900 } });
  // The fifth card wraps to the first column, and the 900 saved for it is ignored.
  expect([...alone.positions.values()].map(({ x }) => x)).toEqual([0, 248, 496, 744, 0]);
  expect(alone.positions.get("e")!.y).toBeGreaterThan(alone.positions.get("a")!.y);
  // A friend is no kin.
  expect(place("a b", ["a friend b"]).divider).not.toBeNull();
});

test("no couple's line runs through the words above those without kin", () => {
  // Only e has no kin, which is what brings the divider about.
  const { unions, divider } = place("a b c d e", ["a spouse b", "a spouse c", "a spouse d", "b spouse d"]);
  for (const { position } of unions) expect(position.y + UNION_NODE.height).toBeLessThan(divider!.y);
});

test("parents who are their own descendants do not stop the tree", () => {
  // putInRows starts from nodes with nothing above them, and a closed loop has none, so it relies
  // on dagre turning an edge round before the rows are set.
  expect(place("a b", ["a parent b", "b parent a"]).positions.size).toBe(2);
});

test("a focused family holds brothers and partners, but not the partner's own parents", () => {
  const edges = edgesOf(
    "me parent ma",
    "sis parent ma",
    "ma parent gran",
    "uncle parent gran",
    "kid parent me",
    "me spouse love",
    "love parent inlaw",
    "me friend pal",
  );
  // One generation reaches ma and, through her, sis; gran is two steps up, and pal is no kin.
  expect([...familyAround("me", edges, 1)].toSorted()).toEqual(["kid", "love", "ma", "me", "sis"]);
  expect(familyAround("me", edges, 2)).toContain("gran");
});
