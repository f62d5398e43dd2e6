/** How the entries of a world relate to each other, as the core and the screens both see it. */
import type { RelationshipCategory } from "./schemas.ts";

export const VALID_LINE_STYLES = ["solid", "dashed", "dotted"] as const;
export type RelationshipLineStyle = (typeof VALID_LINE_STYLES)[number];

/** In the order in which a refusal names them. */
export const VALID_CATEGORIES = [
  "political",
  "personal",
  "organisational",
  "ideological",
] as const satisfies readonly RelationshipCategory[];

/** One kind of relationship, from the world's catalogue. */
export interface RelationshipType {
  id: string;
  label: string;
  /** What a new edge of this type starts with, -100 to 100. */
  default_score: number;
  /** The type of the reciprocal edge of a pair; a type may name itself. */
  inverse_id?: string;
  /** `#` and six hexadecimal digits. */
  colour: string;
  line_style: RelationshipLineStyle;
  category: RelationshipCategory;
  /** False for a built-in type, which a refresh of the catalogue replaces. */
  custom: boolean;
}

/** One directed relationship between two entries. */
export interface RelationshipEdge {
  id: string;
  /** The edge's identity as a world object, kept exactly as its file holds it, well-formed or not. */
  object_uid?: unknown;
  from_entry_id: string;
  to_entry_id: string;
  /** The id of a relationship type. */
  type: string;
  score: number;
  notes?: string;
  /** The reciprocal edge of a mirrored pair. */
  mirror_of?: string;
  valid_from?: string;
  valid_to?: string;
  created_at: string;
  updated_at: string;
}

/** An edge as a screen sends it: without an id it is new, and the save stamps the times. */
export type RelationshipEdgeDraft = Omit<RelationshipEdge, "id" | "created_at" | "updated_at"> &
  Partial<Pick<RelationshipEdge, "id" | "created_at" | "updated_at">>;
