/** How characters record whom they are related to, and what that means for a drawing. */
import type { FrontMatter } from "../../../common/entries.ts";
import { isMapping, listOrNone, textOrEmpty } from "../../../common/unknown-values.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";

/** Said of the one to the other: "Ann is … (of) Bo". */
export const KIN_RELATION_OPTIONS = [
  { value: "parent", label: "parent (of the other)" },
  { value: "child", label: "child (of the other)" },
  { value: "spouse", label: "spouse" },
  { value: "sibling", label: "sibling" },
  { value: "half-sibling", label: "half-sibling" },
  { value: "adopted-parent", label: "adopted parent" },
  { value: "adopted-child", label: "adopted child" },
  { value: "partner", label: "partner (unmarried)" },
  { value: "friend", label: "friend" },
  { value: "lover", label: "lover" },
  { value: "mentor", label: "mentor" },
  { value: "student", label: "student" },
  { value: "ally", label: "ally" },
  { value: "rival", label: "rival" },
  { value: "enemy", label: "enemy" },
  { value: "liege", label: "liege" },
  { value: "vassal", label: "vassal" },
] as const;

export type KinCategoryName =
  | "parent-child"
  | "sibling"
  | "half-sibling"
  | "adopted-parent-child"
  | "spouse"
  | "partner"
  | "lover"
  | "rival"
  | "enemy"
  | "mentor-student"
  | "liege-vassal"
  | "friend"
  | "ally"
  | "custom";

export interface KinCategory {
  category: KinCategoryName;
  /** How it is drawn between the character that records it and the one it names. */
  orientation: "forward" | "reverse" | "symmetric";
}

/** The recorded word says what the named character is to the one that records it, so a parent is drawn from there. */
const WORDS: readonly (KinCategory & { words: readonly string[] })[] = [
  { category: "parent-child", orientation: "reverse", words: ["parent", "mother", "father"] },
  { category: "parent-child", orientation: "forward", words: ["child", "son", "daughter"] },
  { category: "sibling", orientation: "symmetric", words: ["sibling", "brother", "sister", "twin"] },
  {
    category: "half-sibling",
    orientation: "symmetric",
    words: ["half-sibling", "half-brother", "half-sister"],
  },
  {
    category: "adopted-parent-child",
    orientation: "reverse",
    words: ["adopted-parent", "adoptive-parent", "adoptive-mother", "adoptive-father"],
  },
  {
    category: "adopted-parent-child",
    orientation: "forward",
    words: ["adopted-child", "adopted-son", "adopted-daughter"],
  },
  { category: "spouse", orientation: "symmetric", words: ["spouse", "husband", "wife"] },
  { category: "partner", orientation: "symmetric", words: ["partner"] },
  { category: "lover", orientation: "symmetric", words: ["lover"] },
  { category: "rival", orientation: "symmetric", words: ["rival"] },
  { category: "enemy", orientation: "symmetric", words: ["enemy"] },
  { category: "mentor-student", orientation: "reverse", words: ["mentor", "teacher"] },
  { category: "mentor-student", orientation: "forward", words: ["student", "pupil", "apprentice"] },
  { category: "liege-vassal", orientation: "reverse", words: ["liege"] },
  { category: "liege-vassal", orientation: "forward", words: ["vassal"] },
  { category: "friend", orientation: "symmetric", words: ["friend"] },
  { category: "ally", orientation: "symmetric", words: ["ally"] },
  { category: "custom", orientation: "symmetric", words: ["custom"] },
];

const CATEGORY_OF_WORD: ReadonlyMap<string, KinCategory> = new Map(
  WORDS.flatMap(({ words, category, orientation }) =>
    words.map((word) => [word, { category, orientation }] as const),
  ),
);

export function kinCategoryOf(word: string): KinCategory {
  const known = CATEGORY_OF_WORD.get(word.trim().toLowerCase());
  return known ?? { category: "custom", orientation: "forward" };
}

/** The categories that place characters in generations; the others are only drawn between them. */
export const LAID_OUT_AS_KIN: ReadonlySet<KinCategoryName> = new Set([
  "parent-child",
  "adopted-parent-child",
  "sibling",
  "half-sibling",
  "spouse",
  "partner",
]);

export interface KinEdge {
  id: string;
  /** The parent, mentor or liege; without a direction the id that sorts first. */
  source: string;
  target: string;
  category: KinCategoryName;
  /** The person's own words for a custom connection. */
  label?: string;
}

/** What one record of a character says; null when it names no other character. */
export function kinEdgeOf(recorderId: string, record: unknown): KinEdge | null {
  if (!isMapping(record)) return null;
  const person = wikiLinkTarget(record["person"]);
  if (person === null || person === recorderId) return null;
  const type = textOrEmpty(record["type"]);
  const { category, orientation } = kinCategoryOf(type);
  const isTurned = orientation === "reverse" || (orientation === "symmetric" && person < recorderId);
  const [source, target] = isTurned ? [person, recorderId] : [recorderId, person];
  const label = category === "custom" ? textOrEmpty(record["label"]).trim() || type.trim() : "";
  const id = [category, source, target, label].join("|");
  return { id, source, target, category, ...(label && { label }) };
}

/** Every connection between the given characters once, though both record it. */
export function kinEdgesOf(characters: readonly AnyEntry[]): KinEdge[] {
  const known = new Set(characters.map(({ entry }) => entry.id));
  const edges = new Map<string, KinEdge>();
  for (const { entry } of characters) {
    for (const record of listOrNone(entry["relationships"])) {
      const edge = kinEdgeOf(entry.id, record);
      if (edge && known.has(edge.source) && known.has(edge.target)) edges.set(edge.id, edge);
    }
  }
  return [...edges.values()];
}

/** What changes in a character that forgets a connection; null when it records none like it. */
export function withoutKin(
  character: FrontMatter,
  { id }: Pick<KinEdge, "id">,
): { relationships: readonly unknown[] | undefined } | null {
  const before = listOrNone(character["relationships"]);
  const left = before.filter((record) => kinEdgeOf(String(character["id"]), record)?.id !== id);
  if (left.length === before.length) return null;
  return { relationships: left.length > 0 ? left : undefined };
}
