/** A graph that was changed in two places at once: here, and by another program or computer. */

import { dequal } from "dequal";

import { isFilledText, isMapping, recordsIn } from "../../../../common/unknown-values.ts";
import { asText } from "../stored-values.ts";
import { storedGraphLists } from "./entry-graph.ts";

/** Null when both changed the same. */
type Join = (before: unknown, mine: unknown, theirs: unknown) => { value: unknown } | null;

/** Both changes in one graph; null when they touch each other, which only a person can decide. */
export function joinGraphs(before: unknown, mine: unknown, theirs: unknown): unknown {
  const joined = joinRecords(
    before,
    mine,
    theirs,
    (...versions) => joinWhole(...versions) ?? joinRows(...versions),
  );
  return joined && !hasLostEnds(joined.value, [mine, theirs]) ? joined.value : null;
}

const joinWhole: Join = (before, mine, theirs) => {
  if (dequal(mine, before) || dequal(mine, theirs)) return { value: theirs };
  return dequal(theirs, before) ? { value: mine } : null;
};

/** Nodes and connections go by their ids. Where a node stands is one change, what it holds another. */
const joinRows: Join = (...versions) => {
  const [before, mine, theirs] = versions.map(rowsById);
  if (!before || !mine || !theirs) return null;
  const rows = joinParts(
    [before, mine, theirs],
    (...row) => joinWhole(...row) ?? joinRecords(...row, joinWhole),
  );
  return rows && { value: [...rows.values()] };
};

function joinRecords(before: unknown, mine: unknown, theirs: unknown, join: Join): ReturnType<Join> {
  if (!isMapping(before) || !isMapping(mine) || !isMapping(theirs)) return null;
  const [one, two, three] = [before, mine, theirs].map((record) => new Map(Object.entries(record)));
  const parts = joinParts([one!, two!, three!], join);
  return parts && { value: Object.fromEntries(parts) };
}

type Parts = ReadonlyMap<string, unknown>;

function joinParts([before, mine, theirs]: readonly [Parts, Parts, Parts], join: Join): Parts | null {
  const joined = new Map<string, unknown>();
  for (const key of new Set([...theirs.keys(), ...mine.keys()])) {
    const part = join(before.get(key), mine.get(key), theirs.get(key));
    if (!part) return null;
    if (part.value !== undefined) joined.set(key, part.value);
  }
  return joined;
}

function rowsById(list: unknown): Parts | null {
  if (!Array.isArray(list)) return null;
  const rows = new Map<string, unknown>();
  for (const row of list) if (isMapping(row) && isFilledText(row["id"])) rows.set(row["id"], row);
  return rows.size === list.length ? rows : null;
}

/** Whether one connected what the other removed. */
function hasLostEnds(joined: unknown, versions: readonly unknown[]): boolean {
  const idsIn = (graph: unknown) =>
    storedGraphLists(graph).nodes.map((node) => isMapping(node) && node["id"]);
  const kept = new Set(idsIn(joined));
  const lost = new Set(versions.flatMap(idsIn).filter((id) => !kept.has(id)));
  return storedGraphLists(joined).edges.some(
    (edge) => isMapping(edge) && [edge["source"], edge["target"]].some((end) => lost.has(end as string)),
  );
}

/** What another version has in place of mine, a line for each part: nobody finds one speech among a hundred. */
export function graphDifferences(mine: unknown, theirs: unknown): string {
  const partsOf = (graph: unknown) => Object.values(storedGraphLists(graph)).flat();
  const known = new Set(partsOf(mine).map(asText));
  const others = new Set(recordsIn(partsOf(theirs)).map(({ id }) => id));
  return [
    ...partsOf(theirs)
      .map(asText)
      .filter((part) => !known.has(part)),
    ...recordsIn(partsOf(mine)).flatMap(({ id }) => (others.has(id) ? [] : `${asText(id)} is not in it.`)),
  ].join("\n");
}
