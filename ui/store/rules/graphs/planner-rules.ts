/** What is unfinished in a narrative planner. */

import { isFilledText, isMapping } from "../../../../common/unknown-values.ts";
import { storedGraphLists } from "./entry-graph.ts";
import type { ReportFinding } from "../entry-warning.ts";
import { readPlannerBody } from "./planner-body.ts";

/**
 * Works on the stored graph as it is, not on what `readPlanner` mends, so missing and repeated ids
 * still show here.
 */
export function checkPlanner(storedGraph: unknown, body: string, report: ReportFinding): void {
  const { nodes, edges } = storedGraphLists(storedGraph);
  if (nodes.length === 0) return;
  const { texts } = readPlannerBody(body);
  // Either end of an edge connects a beat. A missing end adds undefined, which no filled id
  // matches.
  const connected = new Set(edges.filter(isMapping).flatMap(({ source, target }) => [source, target]));
  const seen = new Set<string>();
  nodes.forEach((node, index) => {
    if (!isMapping(node)) return;
    const { id, data } = node;
    const field = `graph.nodes[${index}]`;
    const storedTitle = isMapping(data) ? data["title"] : undefined;
    const title = typeof storedTitle === "string" ? storedTitle.trim() : "";
    // A text stored under the beat's id makes up for a blank title, and a title of spaces is
    // trimmed to a blank one.
    if (title === "" && !(typeof id === "string" && texts.has(id))) {
      report(`${field}.data.title`, "narrative-empty-node", "A beat has no title or text yet.", "info");
    }
    if (!isFilledText(id)) return;
    // Returns before the connection check, so an id that two beats share is reported as isolated
    // at most once.
    if (seen.has(id)) {
      const message = "Two beats share the same key. Delete one and add it again.";
      report(`${field}.id`, "narrative-duplicate-node-id", message, "info");
    }
    seen.add(id);
    if (!connected.has(id)) {
      const beat = title === "" ? "A beat" : `The beat "${title}"`;
      const message = `${beat} is not connected to any other beat.`;
      report(`${field}.id`, "narrative-isolated-node", message, "info");
    }
  });
}
