/** The rules for the graph of a quest or dialogue. */

import { displayWords } from "../../../../common/display-words.ts";
import { isMapping, listOrNone } from "../../../../common/unknown-values.ts";
import { VARIABLE_SCOPES } from "../../../../common/world-settings.ts";
import { salvageEntryGraph, storedGraphLists } from "./entry-graph.ts";
import type { ReportFinding } from "../entry-warning.ts";
import { expressionReporter } from "./expression-findings.ts";
import type { DeclaredVariable } from "./expression-checks.ts";
import { findInvalidConnections, findUnconnectedOutputs, findUnreachableNodes } from "./graph-connections.ts";

export function checkGraphStructure(stored: unknown, report: ReportFinding): void {
  // An entry without a graph has nothing to check and gets no findings.
  if (stored === undefined || stored === null) return;
  // The checks need well-formed nodes and edges, so they run on the salvaged graph and not on what
  // is stored.
  const { graph } = salvageEntryGraph(stored);
  for (const { edgeId, reason } of findInvalidConnections(graph)) {
    report(`graph.edges.${edgeId}`, "entry-graph-invalid-connection", reason);
  }
  for (const { id, type } of findUnreachableNodes(graph)) {
    const message = `A ${displayWords(type)} step cannot be reached from any Start step.`;
    report(`graph.nodes.${id}`, "entry-graph-unreachable-node", message);
  }
  for (const { nodeId, sourceHandle, reason } of findUnconnectedOutputs(graph)) {
    // A handle goes into the place of the finding: the "true" branch of node n1 is reported at
    // graph.nodes.n1.handles.true. Without a handle, or with an empty one, the place is the node
    // itself.
    const output = sourceHandle ? `.handles.${sourceHandle}` : "";
    report(`graph.nodes.${nodeId}${output}`, "entry-graph-missing-connection", reason);
  }
}

/** A run of a graph is about a character, a faction and a place, so its nodes may use variables of every scope. */
const boundScopes = new Set(VARIABLE_SCOPES);

export function checkGraphExpressions(
  stored: unknown,
  variables: ReadonlyMap<string, DeclaredVariable>,
  report: ReportFinding,
): void {
  const { condition, consequence, consequences } = expressionReporter({ variables, boundScopes }, report);
  // Walks the stored nodes, not the salvaged graph that checkGraphStructure uses, so each shape is
  // tested here before it is read.
  for (const node of storedGraphLists(stored).nodes) {
    // The id is part of the path of every finding, so a node without a text id is passed over, as
    // is one whose data is no mapping.
    if (!isMapping(node) || !isMapping(node["data"]) || typeof node["id"] !== "string") continue;
    const { data } = node;
    const path = ["graph", "nodes", node["id"], "data"];
    // Types that have no case here hold no expression that is checked.
    switch (node["type"]) {
      case "dialogue-line":
        condition(data["condition"], [...path, "condition"]);
        consequence(data["consequence"], [...path, "consequence"]);
        break;
      case "choice":
        // The index counts the options that are passed over too, so the path fits the stored list:
        // after a damaged first option, the second is still reported at 1. Filtering beforehand
        // would shift it to 0.
        listOrNone(data["options"]).forEach((option, index) => {
          if (!isMapping(option)) return;
          condition(option["condition"], [...path, "options", index, "condition"]);
          consequence(option["consequence"], [...path, "options", index, "consequence"]);
        });
        break;
      case "condition":
        condition(data["condition"], [...path, "condition"]);
        break;
      case "consequence":
        // This step holds a list, where lines and options hold a single consequence, hence the
        // other function and key.
        consequences(data["consequences"], [...path, "consequences"]);
        break;
    }
  }
}
