/** The fixed words for how two characters are connected, and how the trees draw each. */

/** What both ends are. A place can have the id of its lord. */
export const CONNECTED_TYPES: readonly string[] = ["character"];

export type ConnectionVisual = "family" | "bond-positive" | "bond-negative" | "custom";

export interface ConnectionType {
  id: string;
  label: string;
  visual: ConnectionVisual;
  directed: boolean;
  /** What the other character is to this one, when the connection is directed. */
  inverse?: string;
}

const FAMILY_CONNECTION_TYPES: readonly ConnectionType[] = [
  { id: "parent", label: "parent", visual: "family", directed: true, inverse: "child" },
  { id: "child", label: "child", visual: "family", directed: true, inverse: "parent" },
  { id: "sibling", label: "sibling", visual: "family", directed: false },
  { id: "half-sibling", label: "half-sibling", visual: "family", directed: false },
  {
    id: "adopted-parent",
    label: "adopted parent",
    visual: "family",
    directed: true,
    inverse: "adopted-child",
  },
  {
    id: "adopted-child",
    label: "adopted child",
    visual: "family",
    directed: true,
    inverse: "adopted-parent",
  },
  { id: "spouse", label: "spouse", visual: "family", directed: false },
];

const BOND_CONNECTION_TYPES: readonly ConnectionType[] = [
  { id: "friend", label: "friend", visual: "bond-positive", directed: false },
  { id: "lover", label: "lover", visual: "bond-positive", directed: false },
  { id: "mentor", label: "mentor", visual: "bond-positive", directed: true, inverse: "student" },
  { id: "rival", label: "rival", visual: "bond-negative", directed: false },
  { id: "ally", label: "ally", visual: "bond-positive", directed: false },
  { id: "enemy", label: "enemy", visual: "bond-negative", directed: false },
];

export const CONNECTION_TYPES: readonly ConnectionType[] = [
  ...FAMILY_CONNECTION_TYPES,
  ...BOND_CONNECTION_TYPES,
];

/** Offered beside the others, for a connection in the user's own words. */
export const CUSTOM_CONNECTION_TYPE: ConnectionType = {
  id: "custom",
  label: "Custom…",
  visual: "custom",
  directed: false,
};

const ALIASES: Readonly<Record<string, string>> = {
  father: "parent",
  mother: "parent",
  son: "child",
  daughter: "child",
  brother: "sibling",
  sister: "sibling",
  twin: "sibling",
  "half-brother": "half-sibling",
  "half-sister": "half-sibling",
  "adoptive-parent": "adopted-parent",
  "adoptive-mother": "adopted-parent",
  "adoptive-father": "adopted-parent",
  "adopted-son": "adopted-child",
  "adopted-daughter": "adopted-child",
  husband: "spouse",
  wife: "spouse",
  teacher: "mentor",
  student: "mentor",
  liege: "mentor",
  vassal: "mentor",
};

/** Family like a spouse, but not married. */
const PARTNER: ConnectionType = { id: "spouse", label: "partner", visual: "family", directed: false };

const TYPES_BY_WORD: ReadonlyMap<string, ConnectionType> = new Map([
  ...Object.entries(ALIASES).map(
    ([word, id]) => [word, CONNECTION_TYPES.find((type) => type.id === id)!] as const,
  ),
  ...CONNECTION_TYPES.map((type) => [type.id, type] as const),
  ["partner", PARTNER],
]);

/** The connection type a stored text names, or null. */
export function resolveConnectionType(text: unknown): ConnectionType | null {
  return typeof text === "string" ? (TYPES_BY_WORD.get(text.trim().toLowerCase()) ?? null) : null;
}

export function connectionVisual(text: unknown): ConnectionVisual {
  return resolveConnectionType(text)?.visual ?? "custom";
}

/** The text a connection is shown with: the user's own label, else the type's, else the type as written. */
export function connectionLabel(type: string, customLabel?: string | null): string {
  return customLabel?.trim() || (resolveConnectionType(type)?.label ?? type);
}
