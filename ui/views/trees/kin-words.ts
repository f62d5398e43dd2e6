/*
 * Turns connections between characters into looks and words. The category of an edge picks its
 * line and legend row. The words depend on the category and on the end that is asked about, but a
 * label on the edge goes before them. The text on a line also builds on the look, as family
 * connections get none.
 */
import type { ConnectionVisual } from "../../store/rules/connection-types.ts";
import type { LegendRow } from "./canvas-bar.tsx";
import type { KinCategoryName, KinEdge } from "./kin.ts";

interface KinLook extends LegendRow {
  visual: ConnectionVisual;
  className: string;
}

const blood = { label: "Parent and child", stroke: "var(--canvas-kin)", className: "kin-blood" };
export const ADOPTED = {
  label: "Adopted",
  stroke: "var(--canvas-kin)",
  dash: "6 4",
  className: "kin-adopted",
};
const siblings = { label: "Siblings", stroke: "var(--canvas-kin)", dash: "2 4", className: "kin-siblings" };
const bond = { label: "Bond", stroke: "var(--canvas-link)", className: "kin-bond" };
const quarrel = { label: "Rival or enemy", stroke: "var(--danger)", dash: "6 4", className: "kin-quarrel" };
const own = { label: "Other", stroke: "var(--fg-3)", dash: "2 4", className: "kin-other" };

export const COUPLE: LegendRow & { className: string } = {
  label: "Couple and children",
  stroke: "var(--canvas-kin)",
  className: "kin-blood",
};

/**
 * The type asks for every category, so a new one does not compile until it has a look here.
 * Spouses and partners share the line of parent and child.
 */
const LOOKS: Readonly<Record<KinCategoryName, KinLook>> = {
  "parent-child": { ...blood, visual: "family" },
  "adopted-parent-child": { ...ADOPTED, visual: "family" },
  sibling: { ...siblings, visual: "family" },
  "half-sibling": { ...siblings, visual: "family" },
  spouse: { ...blood, visual: "family" },
  partner: { ...blood, visual: "family" },
  lover: { ...bond, visual: "bond-positive" },
  friend: { ...bond, visual: "bond-positive" },
  ally: { ...bond, visual: "bond-positive" },
  "mentor-student": { ...bond, visual: "bond-positive" },
  "liege-vassal": { ...bond, visual: "bond-positive" },
  rival: { ...quarrel, visual: "bond-negative" },
  enemy: { ...quarrel, visual: "bond-negative" },
  custom: { ...own, visual: "custom" },
};

export const kinLook = ({ category }: KinEdge): KinLook => LOOKS[category];

/** What one end of a connection is to the other. */
const ROLES: Partial<Record<KinCategoryName, { source: string; target: string }>> = {
  "parent-child": { source: "parent", target: "child" },
  "adopted-parent-child": { source: "adopted parent", target: "adopted child" },
  "mentor-student": { source: "mentor", target: "student" },
  "liege-vassal": { source: "liege", target: "vassal" },
};

/** What the character at the other end is to this one. */
export function roleOfOther(edge: KinEdge, id: string): string {
  // kinEdgeOf gives a label to custom edges only, so the words below serve the other categories.
  if (edge.label) return edge.label;
  const roles = ROLES[edge.category];
  // Without a direction both ends are the same to each other, so the category itself, such as
  // friend or rival, is the word.
  if (!roles) return edge.category;
  // On a parent-child edge from Ann to Bo, Ann's side reads child and Bo's side reads parent.
  return edge.source === id ? roles.target : roles.source;
}

/** Written on the line; what the legend tells for all needs no words. */
export function edgeLabel(edge: KinEdge): string | undefined {
  if (edge.label) return edge.label;
  const { visual } = kinLook(edge);
  if (visual === "family") return undefined;
  // The line names the role of its source: mentor for mentor-student, and the bare category, such
  // as ally, where there are no roles.
  return ROLES[edge.category]?.source ?? edge.category;
}
