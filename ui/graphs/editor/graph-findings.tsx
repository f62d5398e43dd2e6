/*
 * Gathers what is wrong with a graph into messages, and lists them with buttons that lead to the
 * place. graphFindings puts unread parts first, then faults within nodes, invalid connections,
 * unreachable nodes and unconnected outputs. A finding about a node or a connection carries a
 * selection, which GraphFindings hands to onSelect when its button is pressed.
 */
import { listOrNone, textOrEmpty } from "../../../common/unknown-values.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import type { EntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import type { DeclaredVariable } from "../../store/rules/graphs/expression-checks.ts";
import { isConsequence } from "../../store/rules/graphs/expressions.ts";
import {
  findInvalidConnections,
  findUnconnectedOutputs,
  findUnreachableNodes,
} from "../../store/rules/graphs/graph-connections.ts";
import { checkGraphExpressions } from "../../store/rules/graphs/graph-entry-rules.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import type { GraphSelection } from "../canvas/graph-canvas.tsx";
import { isConsequenceDraft } from "../expressions/expression-words.ts";
import { expressionFault } from "../expressions/parse-expression.ts";
import { choiceOptions, NODE_TYPES } from "./node-types.ts";

export interface GraphFinding {
  message: string;
  /**
   * Absent for unread parts, which have nothing on the canvas to select; such a finding gets no
   * button.
   */
  about?: GraphSelection & { label: string };
}

interface Surroundings {
  /** What `salvageEntryGraph` could not read. */
  unread: readonly string[];
  /**
   * Asked before cycleThrough, so a cycle is looked for only through an entry that exists.
   */
  hasEntry: (id: string) => boolean;
  /** By the id of the referenced entry. */
  cycleThrough: (id: string) => string | undefined;
  /** Null until they are read. */
  variables: ReadonlyMap<string, DeclaredVariable> | null;
}

export function graphFindings(
  graph: EntryGraph,
  { unread, hasEntry, cycleThrough, variables }: Surroundings,
): GraphFinding[] {
  const types = new Map(graph.nodes.map(({ id, type }) => [id, type]));
  // The id must belong to a node of this graph, or the lookup of its label throws.
  const onNode = (id: string, message: string): GraphFinding => ({
    message,
    about: { kind: "node", id, label: NODE_TYPES[types.get(id)!].label },
  });
  const inNodes = graph.nodes.flatMap((node) => {
    const { id, type, data } = node;
    const options = choiceOptions(data);
    // Both places are read whatever the node's type; what is absent is passed over below.
    const conditions = [data["condition"], ...options.map(({ condition }) => condition)];
    const messages = conditions.map((condition) => {
      // A missing condition is no fault here. The type's own check further down reports it for
      // condition nodes.
      if (condition === undefined || condition === null || !expressionFault(condition)) return undefined;
      // The second call, with true, tells a draft from a broken condition: a fault that remains
      // means it cannot be read, one that disappears means that something is still to be filled
      // in.
      const fault = expressionFault(condition, true);
      return fault ? `A condition cannot be read. ${fault}` : "A condition is not filled in yet.";
    });
    const consequences = [
      data["consequence"],
      ...listOrNone(data["consequences"]),
      ...options.map(({ consequence }) => consequence),
    ];
    for (const one of consequences) {
      // Missing and complete consequences need no message; the rest are split into drafts and
      // unreadable ones.
      if (one === undefined || one === null || isConsequence(one)) continue;
      const fault = isConsequenceDraft(one) ? "is not filled in yet" : "cannot be read";
      messages.push(`A consequence ${fault}, so it changes nothing.`);
    }
    // Nodes are checked one at a time so that each message can be tied to its node. Until the
    // variables are read the check is left out, rather than run against an empty list.
    if (variables)
      checkGraphExpressions({ nodes: [node] }, variables, (_field, _rule, message) => messages.push(message));
    if (type === "condition" && (data["condition"] ?? null) === null) messages.push("No condition is set.");
    if (type === "choice" && options.length === 0) messages.push("This choice has no options.");
    if (type === "subgraph-reference") {
      const target = linkedId(textOrEmpty(data["targetEntry"]));
      if (target === "") messages.push("This reference names no entry yet.");
      else
        messages.push(
          hasEntry(target) ? cycleThrough(target) : `No quest or dialogue “${target}” was found.`,
        );
    }
    // A node says the same thing once: two options with unfilled conditions give one "A condition
    // is not filled in yet."
    return [...new Set(messages)].flatMap((message) => (message ? onNode(id, message) : []));
  });
  // The file keeps what the canvas leaves out, so a warning's ending from ", dropped" onwards is
  // cut off.
  return [
    ...unread.map((warning) => ({
      message: `Not shown here, and kept in the file: ${warning.replace(/, dropped.*$/, "").replace("salvaged node", "node shown")}.`,
    })),
    ...inNodes,
    ...findInvalidConnections(graph).map(({ edgeId, reason }): GraphFinding => ({
      message: reason,
      about: { kind: "edge", id: edgeId, label: "Connection" },
    })),
    ...findUnreachableNodes(graph).map(({ id }) => onNode(id, "It cannot be reached from any Start node.")),
    ...findUnconnectedOutputs(graph).map(({ nodeId, reason }) => onNode(nodeId, reason)),
  ];
}

export function GraphFindings(props: {
  findings: readonly GraphFinding[];
  onSelect: (selection: GraphSelection) => void;
}) {
  const { findings, onSelect } = props;
  if (findings.length === 0) return null;
  // Two findings can have the same message, even about the same kind of node, so the place in the
  // list serves as the key.
  return (
    <section className="hvk-stack" aria-label="Problems">
      <h3 className="hvk-field__label">Problems ({findings.length})</h3>
      {findings.map(({ message, about }, place) => (
        <SeverityNotice key={place} severity="warn" variant="plain">
          {about && (
            <button type="button" className="graph-finding" onClick={() => onSelect(about)}>
              {about.label} <span className="hvk-code">{about.id}</span>
            </button>
          )}
          {message}
        </SeverityNotice>
      ))}
    </section>
  );
}
