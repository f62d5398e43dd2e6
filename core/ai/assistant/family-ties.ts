/** The forebears and the heirs of a character. */
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { findWikiLinksInString } from "../lore/link-finder.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

/**
 * "son of" and "daughter of" stand in both patterns, since the words alone do not tell which side
 * is sought. "Who is the son of Astrid?" therefore asks for ancestors and descendants alike.
 */
const ANCESTOR_PHRASES =
  /ancestor|ancestry|descended from|lineage|born to|(?:parent|parents|father|mother|son|daughter) of/i;
const DESCENDANT_PHRASES = /descendant|progeny|offspring|(?:children|child|son|daughter|heirs) of/i;
const PARENT_TYPES: ReadonlySet<string> = new Set(["parent", "father", "mother"]);
const CHILD_TYPES: ReadonlySet<string> = new Set(["child", "son", "daughter"]);

/**
 * From an id to the ids tied to it. An id can stand twice when both sides wrote the tie down;
 * `walk` removes the repeat.
 */
type Ties = Map<string, string[]>;

interface FamilyTies {
  parents: Ties;
  children: Ties;
  characters: ReadonlySet<string>;
}

interface WalkOptions {
  /** In generations. */
  maxDepth?: number;
}

export const ancestorsOf = (id: string, entries: readonly RetrievalEntry[], options?: WalkOptions) =>
  kinAlong("parents", id, entries, options);

export const descendantsOf = (id: string, entries: readonly RetrievalEntry[], options?: WalkOptions) =>
  kinAlong("children", id, entries, options);

/** Answers, for a character's id, the kin that the question asks for: ancestors first. Null when it asks for none. */
export function kinAskedFor(
  question: string,
  entries: readonly RetrievalEntry[],
): ((id: string) => RetrievalEntry[]) | null {
  const wantsAncestors = ANCESTOR_PHRASES.test(question);
  const wantsDescendants = DESCENDANT_PHRASES.test(question);
  if (!wantsAncestors && !wantsDescendants) return null;
  // Someone reached in both directions, through ties that run in a circle, is listed twice.
  return (id) => [
    ...(wantsAncestors ? ancestorsOf(id, entries) : []),
    ...(wantsDescendants ? descendantsOf(id, entries) : []),
  ];
}

/**
 * Kept by the identity of the list, so the ties are built once for each array. Entries changed
 * inside the same array would still get the old ties: a changed world needs a new array.
 */
const knownTies = new WeakMap<readonly RetrievalEntry[], FamilyTies>();

function kinAlong(
  direction: "parents" | "children",
  id: string,
  entries: readonly RetrievalEntry[],
  { maxDepth = 6 }: WalkOptions = {},
): RetrievalEntry[] {
  const ties = knownTies.get(entries) ?? buildParentChildEdges(entries);
  knownTies.set(entries, ties);
  // The kin come out in the order of the list, not by generation.
  const reached = walk(id, ties[direction], maxDepth);
  // A place that shares a forebear's id is no kin.
  return entries.filter(
    ({ id: kin, type }) => reached.has(kin) && (type === "character" || !ties.characters.has(kin)),
  );
}

/** A tie may be written down on either side. */
function buildParentChildEdges(entries: readonly RetrievalEntry[]): FamilyTies {
  const parents: Ties = new Map();
  const children: Ties = new Map();
  const characters = new Set<string>();
  const tie = (parent: string, child: string) => {
    parents.set(child, [...(parents.get(child) ?? []), parent]);
    children.set(parent, [...(children.get(parent) ?? []), child]);
  };
  for (const { id, type, frontmatter } of entries) {
    const { relationships } = frontmatter;
    if (type !== "character") continue;
    characters.add(id);
    if (!Array.isArray(relationships)) continue;
    for (const { person, type: written } of relationships.filter(isMapping)) {
      // Only the first link in the field counts. A person written without a link makes no tie.
      const other = findWikiLinksInString(person)[0]?.id;
      if (other === undefined || !isText(written)) continue;
      // The written type says what the other person is to this character: "Father" with a link to
      // Ari, on Bo's entry, makes Ari the parent and Bo the child.
      if (PARENT_TYPES.has(written.toLowerCase())) tie(other, id);
      if (CHILD_TYPES.has(written.toLowerCase())) tie(id, other);
    }
  }
  return { parents, children, characters };
}

/** An id without an entry is still walked through. */
function walk(start: string, ties: Ties, maxDepth: number): Set<string> {
  // The start counts as reached from the outset, so ties that lead back to it end there. It is
  // taken out at the end, so that nobody is their own kin.
  const reached = new Set([start]);
  let generation = [start];
  for (let depth = 0; depth < maxDepth; depth++) {
    // One pass is one generation. If both parents of a character share a forebear, that id is kept
    // once, in the second pass. Dropping ids already reached keeps a circle of ties from being
    // walked again.
    generation = [...new Set(generation.flatMap((id) => ties.get(id) ?? []))].filter(
      (id) => !reached.has(id),
    );
    for (const id of generation) reached.add(id);
  }
  reached.delete(start);
  return reached;
}
