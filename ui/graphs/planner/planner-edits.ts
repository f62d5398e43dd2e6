/** What can be done to a planner. An edit writes back what it did not understand as it was: other keys, broken lines. */
import { isMapping } from "../../../common/unknown-values.ts";
import { storedGraphLists } from "../../store/rules/graphs/entry-graph.ts";
import { writePlannerBody, type PlannerBody } from "../../store/rules/graphs/planner-body.ts";
import {
  PLANNER_NODE_TYPE,
  readPlanner,
  salvagePlannerEdge,
  serialisePlannerGraph,
  takeBeatId,
  type PlannerEdge,
  type PlannerGraph,
  type PlannerNode,
  type PlannerNodeData,
} from "../../store/rules/graphs/planner-graph.ts";

type StoredRecord = Readonly<Record<string, unknown>>;
export type BeatPosition = PlannerNode["position"];
/**
 * Each key may be given as undefined, which clears it.
 */
export type BeatChange = { [Key in keyof PlannerNodeData]?: PlannerNodeData[Key] | undefined };

/**
 * An edit returns a new planner with a changed `graph` or `body`, and passes `stored` on as it was
 * read.
 */
export interface Planner {
  graph: PlannerGraph;
  body: PlannerBody;
  /** What the file held when it was read. */
  stored: {
    graph: StoredRecord;
    body: string;
    /** By the id that each has in `graph`. */
    nodes: ReadonlyMap<string, StoredRecord>;
    edges: ReadonlyMap<string, StoredRecord>;
    /** What cannot be drawn. */
    strayNodes: readonly unknown[];
    strayEdges: readonly unknown[];
  };
}

/**
 * Pairs each drawn beat and line with the raw record it came from, so that storePlanner can write
 * back keys the planner does not know. What cannot be drawn is set aside as stray.
 */
export function openPlanner(storedGraph: unknown, storedBody: string): Planner {
  const { graph, body } = readPlanner(storedGraph, storedBody);
  const lists = storedGraphLists(storedGraph);
  // Matches by position: `graph.nodes` must hold one beat for each mapping in the stored list, in
  // the same order. The id is taken from the read beat, not from the raw record.
  const nodes = new Map(lists.nodes.filter(isMapping).map((raw, index) => [graph.nodes[index]!.id, raw]));
  const beatIds = new Set(nodes.keys());
  const edges = new Map<string, StoredRecord>();
  const strayEdges: unknown[] = [];
  const drawn = lists.edges.flatMap((raw, index) => {
    // Checked against the ids of the beats that are drawn.
    const edge = salvagePlannerEdge(raw, index, beatIds, []);
    if (!edge || !isMapping(raw)) {
      strayEdges.push(raw);
      return [];
    }
    // Two lines with one id would be changed and deleted as one.
    const id = edges.has(edge.id) ? freeLineId([...edges.keys(), ...valuesAt(lists.edges, "id")]) : edge.id;
    // Kept under the id it is drawn with, which for a repeated id is the new one.
    edges.set(id, raw);
    return { ...edge, id };
  });
  const strayNodes = lists.nodes.filter((raw) => !isMapping(raw));
  // A graph that is not a mapping counts as an empty one.
  const whole = isMapping(storedGraph) ? storedGraph : {};
  return {
    graph: { nodes: graph.nodes, edges: drawn },
    body,
    stored: { graph: whole, body: storedBody, nodes, edges, strayNodes, strayEdges },
  };
}

/**
 * The keys of a beat's data that the planner itself writes. They are never copied back from the
 * raw record, or a value that was cleared would return.
 */
const BEAT_KEYS = ["title", "image_asset", "entry_refs", "note", "needs_work", "collapsed"];

/** The entry's `graph` and body after an edit, and the id under which each beat was stored, in the order of the graph. */
export function storePlanner(before: Planner, after: Planner) {
  // `before` must be the planner as opened or last stored, as the comparisons below are by
  // identity, not by content.
  const { stored } = before;
  // The written nodes must stand in the order of `after.graph.nodes`, because the two are matched
  // by index below.
  const written = serialisePlannerGraph(after.graph, after.body);
  // Holds the beat objects themselves. An edit must therefore copy a beat that it changes and pass
  // on the others as they are.
  const untouched = new Set(before.graph.nodes);
  const nodes = written.graph.nodes.map((node, index) => {
    const beat = after.graph.nodes[index]!;
    const raw = stored.nodes.get(beat.id) ?? {};
    // An untouched beat goes back as its raw record, with only the id taken from what is written.
    if (untouched.has(beat)) return { ...raw, id: node.id };
    // Written values win over raw ones, and unknown keys survive both beside `data` and inside it.
    return { ...raw, ...node, data: { ...node.data, ...without(raw["data"], BEAT_KEYS) } };
  });
  // The label is among the keys left out, so a removed label does not come back from the raw line.
  const edges = written.graph.edges.map((edge) => ({
    ...edge,
    ...without(stored.edges.get(edge.id), ["id", "source", "target", "label"]),
  }));
  // Strays go behind the drawn ones. A body that no edit replaced is written exactly as it was
  // read.
  return {
    graph: {
      ...stored.graph,
      nodes: [...nodes, ...stored.strayNodes],
      edges: [...edges, ...stored.strayEdges],
    },
    body: after.body === before.body ? stored.body : written.body,
    beatIds: written.graph.nodes.map(({ id }) => id),
  };
}

/** Never the id of a text that has lost its beat, or one that a broken line still names. */
export function freeBeatId({ graph, body, stored }: Planner): string {
  const named = ["source", "target"].flatMap((end) => valuesAt(stored.strayEdges, end));
  return takeBeatId(new Set([...graph.nodes.map(({ id }) => id), ...body.texts.keys(), ...named]));
}

/**
 * The id must be free, as freeBeatId gives it, because the later edits find a beat by id alone.
 */
export function addBeat(planner: Planner, id: string, position: BeatPosition): Planner {
  const beat = { id, type: PLANNER_NODE_TYPE, position: rounded(position), data: { title: "" } };
  return withGraph(planner, { nodes: [...planner.graph.nodes, beat] });
}

/**
 * Merges the change into the data, and leaves other beats the same objects.
 */
export function changeBeat(planner: Planner, id: string, change: BeatChange): Planner {
  const nodes = planner.graph.nodes.map((beat) =>
    beat.id === id ? { ...beat, data: { ...beat.data, ...change } as PlannerNodeData } : beat,
  );
  return withGraph(planner, { nodes });
}

/**
 * Beats without a new position stay the same objects, so storePlanner still sees them as
 * untouched.
 */
export function moveBeats(planner: Planner, positions: ReadonlyMap<string, BeatPosition>): Planner {
  const nodes = planner.graph.nodes.map((beat) => {
    const position = positions.get(beat.id);
    return position ? { ...beat, position: rounded(position) } : beat;
  });
  return withGraph(planner, { nodes });
}

/**
 * An unknown id changes nothing, so no text is added without a beat. The map is copied, since the
 * earlier planner still holds the old one.
 */
export function setBeatText(planner: Planner, id: string, text: string): Planner {
  if (!planner.graph.nodes.some((beat) => beat.id === id)) return planner;
  return {
    ...planner,
    body: { ...planner.body, texts: new Map(planner.body.texts).set(id, text.trimEnd()) },
  };
}

/** The entry's body with other words before the first beat. */
export function bodyWithOpening({ texts }: PlannerBody, opening: string): string {
  return writePlannerBody({ opening: opening.trimEnd(), texts });
}

/** Its text and its lines go with it. */
export function deleteBeat(planner: Planner, id: string): Planner {
  // The body is replaced only if the beat had a text. Otherwise it stays the same object, and the
  // stored body is written back unchanged.
  const { graph, body } = planner;
  const texts = new Map(body.texts);
  return {
    ...planner,
    graph: {
      nodes: graph.nodes.filter((beat) => beat.id !== id),
      edges: graph.edges.filter(({ source, target }) => source !== id && target !== id),
    },
    body: texts.delete(id) ? { ...body, texts } : body,
  };
}

/**
 * Direction counts: a line from A to B rules out a second one from A to B, but not one from B to
 * A. A beat cannot lead to itself.
 */
export function canConnect({ edges }: PlannerGraph, source: string, target: string): boolean {
  return source !== target && !edges.some((edge) => edge.source === source && edge.target === target);
}

export function connectBeats(planner: Planner, source: string, target: string): Planner {
  const { graph, stored } = planner;
  if (!canConnect(graph, source, target)) return planner;
  // Ids of stray lines are avoided too, because those are written to the same list.
  const id = freeLineId(valuesAt([...graph.edges, ...stored.strayEdges], "id"));
  return withGraph(planner, { edges: [...graph.edges, { id, source, target }] });
}

export function labelLine(planner: Planner, id: string, label: string): Planner {
  const edges = planner.graph.edges.map((edge): PlannerEdge => (edge.id === id ? { ...edge, label } : edge));
  return withGraph(planner, { edges });
}

export function deleteLine(planner: Planner, id: string): Planner {
  return withGraph(planner, { edges: planner.graph.edges.filter((edge) => edge.id !== id) });
}

/** The wanted place, or the first to its right where no beat lies. */
export function freePlace({ nodes }: PlannerGraph, wanted: BeatPosition): BeatPosition {
  // Closer than 228 across and 120 down counts as taken, which keeps a gap of 8 between
  // neighbours.
  const isTaken = (x: number) =>
    nodes.some(
      ({ position }) =>
        Math.abs(position.x - x) < BEAT_SIZE.width + 8 && Math.abs(position.y - wanted.y) < BEAT_SIZE.height,
    );
  let { x } = wanted;
  // Steps are 260 wide, and a beat blocks less than 228 to either side, so it can block two steps
  // at most. Twice as many tries as beats is therefore enough. With one beat at 0, a wanted 0
  // becomes 260.
  for (let tries = 0; tries < 2 * nodes.length && isTaken(x); tries += 1) x += BEAT_SIZE.width + 40;
  return { x, y: wanted.y };
}

/** The height is that of a card with a title and three lines of text. */
export const BEAT_SIZE = { width: 220, height: 120 };

const withGraph = (planner: Planner, change: Partial<PlannerGraph>): Planner => ({
  ...planner,
  graph: { ...planner.graph, ...change },
});

const rounded = ({ x, y }: BeatPosition): BeatPosition => ({ x: Math.round(x), y: Math.round(y) });

/**
 * Starts one above the number of distinct ids and counts up past those in use: `line-1` and
 * `line-3` make it try 3, then give `line-4`.
 */
function freeLineId(ids: readonly string[]): string {
  const taken = new Set(ids);
  let number = taken.size + 1;
  while (taken.has(`line-${number}`)) number += 1;
  return `line-${number}`;
}

/**
 * Passes over rows that are no mapping or have no string there, as stray lines may be anything.
 */
function valuesAt(rows: readonly unknown[], key: string): string[] {
  return rows.flatMap((row) => (isMapping(row) && typeof row[key] === "string" ? [row[key]] : []));
}

/**
 * Gives an empty record for anything but a mapping, such as the missing raw record of a new line.
 */
function without(record: unknown, keys: readonly string[]): StoredRecord {
  if (!isMapping(record)) return {};
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));
}
