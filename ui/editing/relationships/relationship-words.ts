/*
 * Puts relationship types and scores into words and colours for the controls that show them.
 * Scores get their sign in one place, which the type labels share.
 */
import type { RelationshipType } from "../../../common/relationships.ts";
import type { RelationshipCategory } from "../../../common/schemas.ts";
import type { ChoiceGroup } from "../../widgets/select.tsx";

/**
 * This order is also the order of the groups in the drop-down. A type whose category is not listed
 * here would appear in no group.
 */
export const RELATIONSHIP_CATEGORY_ORDER: readonly { id: RelationshipCategory; label: string }[] = [
  { id: "political", label: "Political" },
  { id: "organisational", label: "Organisational" },
  { id: "personal", label: "Personal" },
  { id: "ideological", label: "Ideological" },
];

/** 0, +60, -40. */
export function scoreText(score: number): string {
  return score > 0 ? `+${score}` : String(score);
}

export function relationshipTypeOptionLabel({ label, default_score }: RelationshipType): string {
  return `${label} (${scoreText(default_score)})`;
}

/** The world's kinds of relationship as the choices of a drop-down. */
export function relationshipTypeChoices(types: readonly RelationshipType[]): ChoiceGroup[] {
  return RELATIONSHIP_CATEGORY_ORDER.map(({ id, label }) => ({
    group: label,
    choices: types
      .filter(({ category }) => category === id)
      .map((type) => ({ value: type.id, label: relationshipTypeOptionLabel(type) })),
  })).filter(({ choices }) => choices.length > 0);
}

/**
 * Red, green and blue channels, mixed one by one in `scoreColour`.
 */
const NEUTRAL = [0x73, 0x73, 0x73];
const HOSTILE = [0xb9, 0x1c, 0x1c];
const FRIENDLY = [0x15, 0x80, 0x3d];

/** Grey at 0, towards red below it and towards green above it. */
export function scoreColour(score: number): string {
  // Scores beyond 100 either way get the full end colour. For -50 the share is 0.5, so 115, 115,
  // 115 moves halfway to 185, 28, 28 and gives 150, 72, 72, or #964848.
  const share = Math.min(100, Math.abs(score)) / 100;
  const end = score < 0 ? HOSTILE : FRIENDLY;
  const channels = NEUTRAL.map((from, index) => Math.round(from + (end[index]! - from) * share));
  return `#${channels.map((channel) => channel.toString(16).padStart(2, "0")).join("")}`;
}
