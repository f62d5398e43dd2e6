/** What a person arranged by hand in a tree view. It stays on this computer and is no part of the world. */

export interface TreePosition {
  x: number;
  /** Grows downwards. */
  y: number;
}

/** A point that connections can be led through. */
export interface TreeJunction {
  id: string;
  /** `family`, `bond-positive`, `bond-negative`, or `custom-` and the label of the custom connections it takes. */
  type: string;
  position: TreePosition;
}

export interface TreeConnectionRoute {
  source: string;
  target: string;
  /** In the order the connection passes them; none for a direct one. */
  viaJunctions: string[];
}

/** For each filter category the values that are chosen. */
export type TreeFilters = Record<string, string[]>;

export interface TreeLayout {
  junctions: TreeJunction[];
  /** By entry id. */
  nodePositions: Record<string, TreePosition>;
  connections: TreeConnectionRoute[];
  propagation_enabled: boolean;
  /** Entries that a focused view shows although nothing leads to them. */
  pinnedCharacters: string[];
  leader_prompt_dismissed: boolean;
  filters: TreeFilters;
  /** By the id of a faction's office. */
  rolePositions: Record<string, TreePosition>;
}

export function emptyTreeLayout(): TreeLayout {
  return {
    junctions: [],
    nodePositions: {},
    connections: [],
    propagation_enabled: false,
    pinnedCharacters: [],
    leader_prompt_dismissed: false,
    filters: {},
    rolePositions: {},
  };
}

/** Whether a connection may be led through a junction; its category is that of its connection type. */
export function junctionAcceptsConnection(
  junctionType: string,
  category: "family" | "bond-positive" | "bond-negative" | "custom",
  customLabel?: string,
): boolean {
  if (category !== "custom") return junctionType === category;
  const label = customLabel?.trim() ?? "";
  return label !== "" && junctionType === `custom-${label}`;
}
