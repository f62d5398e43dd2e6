/** What each type of node is called, how much room it takes, and where it can lead. */
import { listOrNone, recordsIn } from "../../../common/unknown-values.ts";
import type { EntryGraphNode } from "../../store/rules/graphs/entry-graph.ts";
import type { EntryGraphNodeType } from "../../store/rules/graphs/graph-words.ts";
import { asText } from "../../store/rules/stored-values.ts";
import type { IconName } from "../../widgets/icon.tsx";

export interface NodeTypeSpec {
  label: string;
  icon: IconName;
  /** What the ids of new nodes begin with. */
  stem: string;
  width: number;
  /** Of a card with a usual amount of text. */
  height: number;
}

export const NODE_TYPES: Readonly<Record<EntryGraphNodeType, NodeTypeSpec>> = {
  start: { label: "Start", icon: "play", stem: "start", width: 120, height: 40 },
  end: { label: "End", icon: "circle-stop", stem: "end", width: 120, height: 52 },
  "dialogue-line": {
    label: "Dialogue line",
    icon: "message-square-quote",
    stem: "line",
    width: 208,
    height: 96,
  },
  choice: { label: "Choice", icon: "split", stem: "choice", width: 220, height: 52 },
  condition: { label: "Condition", icon: "git-branch", stem: "condition", width: 184, height: 64 },
  consequence: { label: "Consequence", icon: "zap", stem: "consequence", width: 184, height: 64 },
  "quest-marker": { label: "Quest marker", icon: "signpost", stem: "marker", width: 200, height: 52 },
  "subgraph-reference": {
    label: "Subgraph reference",
    icon: "workflow",
    stem: "reference",
    width: 184,
    height: 70,
  },
};

export const SINGLE_OUTPUT = "output";

export function sizeOf({ type, data }: Pick<EntryGraphNode, "type" | "data">) {
  const { width, height } = NODE_TYPES[type];
  const consequences = type === "consequence" ? listOrNone(data["consequences"]).length : 0;
  const moreLines = type === "choice" ? choiceOptions(data).length : Math.max(0, consequences - 1);
  return { width, height: height + moreLines * 18 };
}

export function choiceOptions(data: EntryGraphNode["data"]) {
  return recordsIn(data["options"]).map(({ id, label, condition, consequence }) => ({
    id: asText(id ?? ""),
    label: asText(label ?? ""),
    condition,
    consequence,
  }));
}

/** Where a node has one output, its lines leave from it whatever their file calls it. */
export const hasSeveralOutputs = ({ type }: Pick<EntryGraphNode, "type">): boolean =>
  type === "choice" || type === "condition";

export interface NodeOutput {
  handle: string;
  label: string;
  /** Its place on the card's lower edge, in hundredths of the width. */
  at: number;
}

export function outputsOf({ type, data }: Pick<EntryGraphNode, "type" | "data">): NodeOutput[] {
  if (type === "end") return [];
  if (type === "condition") {
    return [
      { handle: "true", label: "If true", at: 30 },
      { handle: "false", label: "If false", at: 70 },
    ];
  }
  if (type !== "choice") return [{ handle: SINGLE_OUTPUT, label: "Next", at: 50 }];
  return choiceOptions(data).map(({ id, label }, place, all) => ({
    handle: id,
    label: `After “${label || id}”`,
    at: ((place + 1) * 100) / (all.length + 1),
  }));
}
