/**
 * The words that entry graphs, their conditions and their consequences are written in. Files hold them, so a word that
 * was ever offered must stay.
 */

export const GRAPH_NODE_TYPES = [
  "start",
  "end",
  "dialogue-line",
  "choice",
  "condition",
  "consequence",
  "quest-marker",
  "subgraph-reference",
] as const;
export type EntryGraphNodeType = (typeof GRAPH_NODE_TYPES)[number];

const ALL_BUT_START = GRAPH_NODE_TYPES.filter((type) => type !== "start");

/** Which types of step may follow each type. */
export const ALLOWED_TARGET_TYPES: Readonly<Record<EntryGraphNodeType, readonly EntryGraphNodeType[]>> = {
  start: ALL_BUT_START,
  end: [],
  "dialogue-line": ALL_BUT_START,
  choice: ALL_BUT_START,
  condition: ALL_BUT_START,
  consequence: ALL_BUT_START,
  "quest-marker": ALL_BUT_START,
  "subgraph-reference": ALL_BUT_START,
};

/** How a quest moves on, in consequences and on quest markers. */
export const QUEST_STATES = ["start", "complete-objective", "complete", "fail"] as const;
export type QuestState = (typeof QUEST_STATES)[number];

/** What a condition can read of the relationship between two entries. */
export const RELATIONSHIP_FIELDS = ["type", "score", "notes"] as const;
export type RelationshipField = (typeof RELATIONSHIP_FIELDS)[number];

export const COMPARISON_OPERATORS = ["==", "!=", "<", "<=", ">", ">="] as const;
export type ComparisonOperator = (typeof COMPARISON_OPERATORS)[number];

export const MEMBERSHIP_OPERATORS = ["contains", "in", "intersection-not-empty"] as const;
export type MembershipOperator = (typeof MEMBERSHIP_OPERATORS)[number];

export const LOGICAL_OPERATORS = ["&&", "||"] as const;
export type LogicalOperator = (typeof LOGICAL_OPERATORS)[number];

export const ADJUST_OPERATORS = ["+", "-", "*", "/"] as const;
export type AdjustOperator = (typeof ADJUST_OPERATORS)[number];
