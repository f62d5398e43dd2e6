/*
 * Checks which edges each layer finds in a small world, and which entries the web then shows. The
 * world is built once, with good connections next to ones that have to be dropped. One test calls
 * the layers directly with fixed node ids; the others run the stepwise choice of nodes to its end
 * at once.
 */
import { expect, test } from "vitest";

import type { RelationshipEdge, RelationshipType } from "../../../common/relationships.ts";
import { doAtOnce } from "../../store/in-steps.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { GRAPH_LAYERS, graphLayersOfTypes } from "./graph-layers.ts";
import { chooseWebNodes } from "./web-nodes.ts";

function row(type: string, id: string, fields: Record<string, unknown> = {}, body = ""): LoadedEntry {
  const entry = { id, name: id, entry_type: type, ...fields };
  return {
    type,
    relativePath: `${type}/${id}.md`,
    entry,
    body,
    rawFrontmatter: entry,
    parseErrors: [],
    byteHash: "absent",
  };
}
const edge = (id: string, from: string, to: string, type = "allied"): RelationshipEdge => ({
  id,
  from_entry_id: from,
  to_entry_id: to,
  type,
  score: 60,
  created_at: "",
  updated_at: "",
});
/**
 * Only the id and the colour matter to the layers, hence the cast.
 */
const allied = { id: "allied", colour: "#123456" } as RelationshipType;
const kin = (person: string, type = "sibling") => ({ person: `[[${person}]]`, type });

/**
 * Ann names Bo as sibling, but also herself, a rival and a row that is no mapping; none of those
 * three is kinship. Her text links Bo twice. Bo links an entry that does not exist, and the inn
 * claims kin without being a character. Edge 2 joins Cy to himself, and edge 3 has a type that is
 * not defined.
 */
const world = {
  entries: [
    row(
      "character",
      "ann",
      { relationships: [kin("bo"), kin("ann"), kin("cy", "rival"), "x"] },
      "[[bo]] [[bo]]",
    ),
    row("character", "bo", { relationships: [kin("ann")] }, "[[ann]] and [[gone]]"),
    row("character", "cy", { home: "[[inn]]" }),
    row("place", "inn", { relationships: [kin("ann")] }),
    row("place", "alone"),
  ],
  relationshipEdges: [edge("1", "ann", "cy"), edge("2", "cy", "cy"), edge("3", "bo", "inn", "unknown")],
  relationshipTypes: [allied],
};

test("each layer connects what is shown, and nothing with itself", () => {
  // The entry "alone" is not among the shown ids.
  const context = { ...world, nodeIds: new Set(["ann", "bo", "cy", "inn"]) };
  const edges = GRAPH_LAYERS.map((layer) => layer.computeEdges(context));
  // Edge 3 is kept and gets the neutral colour. Links count once per direction, so ann->bo and
  // bo->ann both stand. Links in fields count as well: ann->cy comes from the rival row, and
  // inn->ann from the row that is not kinship.
  expect(edges.map((layer) => layer.map(({ id, style }) => [id, style.stroke]))).toEqual([
    [
      ["typed:1", "#123456"],
      ["typed:3", "var(--fg-3)"],
    ],
    [
      ["kinship:ann->bo:sibling", "var(--canvas-kin)"],
      ["kinship:bo->ann:sibling", "var(--canvas-kin)"],
    ],
    [
      ["wikilink:ann->bo", "var(--canvas-link)"],
      ["wikilink:ann->cy", "var(--canvas-link)"],
      ["wikilink:bo->ann", "var(--canvas-link)"],
      ["wikilink:cy->inn", "var(--canvas-link)"],
      ["wikilink:inn->ann", "var(--canvas-link)"],
    ],
  ]);
  // Narrowed to "allied", the layer loses edge 3 with its undefined type.
  const [typed] = graphLayersOfTypes(new Set(["allied"]));
  expect(typed!.computeEdges(context).map(({ id }) => id)).toEqual(["typed:1"]);
});

const everything = { layers: GRAPH_LAYERS, hiddenTypes: new Set<string>(), focusId: null };

test("the web shows what is connected, or what lies around one entry", () => {
  const idsFor = (part: object) =>
    doAtOnce(chooseWebNodes(world, { ...everything, ...part }))
      .nodes.map(({ id }) => id)
      .toSorted();
  // Nothing names "alone" and it names nothing, so it has no place in the whole web.
  expect(idsFor({})).toEqual(["ann", "bo", "cy", "inn"]);
  expect(idsFor({ hiddenTypes: new Set(["place"]) })).toEqual(["ann", "bo", "cy"]);
  // The entry in focus is shown even without a single connection.
  expect(idsFor({ focusId: "alone" })).toEqual(["alone"]);
  const [typed] = GRAPH_LAYERS;
  // Edge 1 runs from Ann to Cy, so the surroundings of Cy are found against its direction too. Bo
  // and the inn are joined only to each other here and stay out.
  expect(idsFor({ layers: [typed], focusId: "cy" })).toEqual(["ann", "cy"]);
});

test("a person whose portrait has the same id is shown as the person", () => {
  // The asset stands first, so the order of the entries alone would choose it over the character.
  const entries = [row("asset", "ann"), ...world.entries];
  const { nodes } = doAtOnce(chooseWebNodes({ ...world, entries }, everything));
  expect(nodes.find(({ id }) => id === "ann")?.entryType).toBe("character");
});
