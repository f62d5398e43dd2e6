/** A narrative planner's beats and the lines between them: how they are read from an entry and written back. */

import { isFilledText, isFiniteNumber, isMapping, listOrNone } from "../../../../common/unknown-values.ts";
import { storedGraphLists } from "./entry-graph.ts";
import { canNameBeat, readPlannerBody, writePlannerBody } from "./planner-body.ts";
import type { PlannerBody } from "./planner-body.ts";

export const PLANNER_NODE_TYPE = "narrative-beat";

export interface PlannerNodeData {
  title: string;
  image_asset?: string;
  /** Wiki links or bare ids of the entries the beat is about. */
  entry_refs?: string[];
  note?: string;
  needs_work?: boolean;
  collapsed?: boolean;
}

export interface PlannerNode {
  id: string;
  type: string;
  position: { x: number; y: number };
  data: PlannerNodeData;
}

export interface PlannerEdge {
  id: string;
  source: string;
  target: string;
  label?: string;
}

export interface PlannerGraph {
  nodes: PlannerNode[];
  edges: PlannerEdge[];
}

export interface ReadPlanner {
  graph: PlannerGraph;
  /** The beats' texts. One that no beat has is written back too: remove it together with its beat. */
  body: PlannerBody;
  /** One sentence for each part that was dropped or mended. */
  warnings: string[];
}

/** A beat is someone's writing: one without an id or a place, or with the id of another, is mended and kept. */
export function readPlanner(storedGraph: unknown, body: string): ReadPlanner {
  const warnings: string[] = [];
  const stored = storedGraphLists(storedGraph, warnings);
  const plannerBody = readPlannerBody(body);
  const nodes = readNodes(stored.nodes, new Set(plannerBody.texts.keys()), warnings);
  const nodeIds = new Set(nodes.map(({ id }) => id));
  const edges = stored.edges.flatMap((raw, index) => salvagePlannerEdge(raw, index, nodeIds, warnings) ?? []);
  return { graph: { nodes, edges }, body: plannerBody, warnings };
}

function readNodes(
  stored: readonly unknown[],
  idsOfTexts: ReadonlySet<string>,
  warnings: string[],
): PlannerNode[] {
  const taken = new Set(idsOfTexts);
  for (const raw of stored) if (isMapping(raw) && isFilledText(raw["id"])) taken.add(raw["id"]);
  const kept = new Set<string>();
  return stored.flatMap((raw, index) => {
    const node = `graph.nodes[${index}]`;
    if (!isMapping(raw)) {
      warnings.push(`${node} is not an object, dropped`);
      return [];
    }
    let id = raw["id"];
    if (!isFilledText(id) || kept.has(id)) {
      const problem = isFilledText(id) ? `id "${id}" duplicates an earlier node` : "missing valid id";
      id = takeBeatId(taken);
      warnings.push(`${node} ${problem}, given a new one`);
    }
    kept.add(id as string);
    const position = isMapping(raw["position"]) ? raw["position"] : {};
    const { x, y } = position;
    const placed = isFiniteNumber(x) && isFiniteNumber(y);
    if (!placed) warnings.push(`${node} missing valid position, moved to the origin`);
    return {
      id: id as string,
      type: isFilledText(raw["type"]) ? raw["type"] : PLANNER_NODE_TYPE,
      position: placed ? { x, y } : { x: 0, y: 0 },
      data: plannerNodeData(isMapping(raw["data"]) ? raw["data"] : {}),
    };
  });
}

/** The data a planner stores of a beat; everything else is left out. */
function plannerNodeData(data: { readonly [Key in keyof PlannerNodeData]?: unknown }): PlannerNodeData {
  const { title, image_asset, note, needs_work, collapsed } = data;
  const entry_refs = listOrNone(data.entry_refs).filter(isFilledText);
  return {
    title: typeof title === "string" ? title : "",
    ...(isFilledText(image_asset) && { image_asset }),
    ...(entry_refs.length > 0 && { entry_refs }),
    ...(isFilledText(note) && { note }),
    ...(typeof needs_work === "boolean" && { needs_work }),
    ...(typeof collapsed === "boolean" && { collapsed }),
  };
}

/** Reads one connection, or answers null and adds to `warnings` why. */
export function salvagePlannerEdge(
  raw: unknown,
  index: number,
  keptNodeIds: ReadonlySet<string>,
  warnings: string[],
): PlannerEdge | null {
  function drop(problem: string): null {
    warnings.push(`graph.edges[${index}] ${problem}, dropped`);
    return null;
  }
  if (!isMapping(raw)) return drop("is not an object");
  const { id, source, target, label } = raw;
  if (!isFilledText(id)) return drop("missing valid id");
  if (!isFilledText(source)) return drop(`(id "${id}") missing source`);
  if (!isFilledText(target)) return drop(`(id "${id}") missing target`);
  if (!keptNodeIds.has(source)) return drop(`(id "${id}") source "${source}" does not match a valid node`);
  if (!keptNodeIds.has(target)) return drop(`(id "${id}") target "${target}" does not match a valid node`);
  return { id, source, target, ...(isFilledText(label) && { label }) };
}

/** The front matter's `graph` and the entry's body. A beat whose id the body cannot hold is stored under a new one. */
export function serialisePlannerGraph(
  graph: PlannerGraph,
  { opening, texts }: PlannerBody,
): { graph: PlannerGraph; body: string } {
  const taken = new Set([...graph.nodes.map(({ id }) => id), ...texts.keys()]);
  const renames = new Map<string, string>();
  for (const { id } of graph.nodes) if (!canNameBeat(id)) renames.set(id, takeBeatId(taken));
  const newId = (id: string): string => renames.get(id) ?? id;

  const nodes = graph.nodes.map(({ id, type, position: { x, y }, data }) => {
    return { id: newId(id), type, position: { x, y }, data: plannerNodeData(data) };
  });
  const edges = graph.edges.map(({ id, source, target, label }) => {
    return { id, source: newId(source), target: newId(target), ...(label && { label }) };
  });
  // In the order of the graph, and after them the texts that belong to no beat.
  const ordered = new Map(graph.nodes.map(({ id }) => [newId(id), texts.get(id) ?? ""]));
  for (const [id, text] of texts) if (!renames.has(id) && !ordered.has(id)) ordered.set(id, text);
  return { graph: { nodes, edges }, body: writePlannerBody({ opening, texts: ordered }) };
}

export function takeBeatId(taken: Set<string>): string {
  let number = taken.size + 1;
  while (taken.has(`beat-${number}`)) number += 1;
  const id = `beat-${number}`;
  taken.add(id);
  return id;
}
