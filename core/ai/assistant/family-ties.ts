/** The forebears and the heirs of a character, for questions that ask for them. */
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { findWikiLinksInString } from "../lore/link-finder.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

const ANCESTOR_PHRASES =
  /ancestor|ancestry|descended from|lineage|born to|(?:parent|parents|father|mother|son|daughter) of/i;
const DESCENDANT_PHRASES = /descendant|progeny|offspring|(?:children|child|son|daughter|heirs) of/i;
const PARENT_TYPES: ReadonlySet<string> = new Set(["parent", "father", "mother"]);
const CHILD_TYPES: ReadonlySet<string> = new Set(["child", "son", "daughter"]);
const GENERATIONS = 6;

type Ties = Map<string, string[]>;

/** Answers, for a character's id, the kin that the question asks for: ancestors first. Null when it asks for none. */
export function kinAskedFor(
  question: string,
  entries: readonly RetrievalEntry[],
): ((id: string) => RetrievalEntry[]) | null {
  const wantsAncestors = ANCESTOR_PHRASES.test(question);
  const wantsDescendants = DESCENDANT_PHRASES.test(question);
  if (!wantsAncestors && !wantsDescendants) return null;
  const { parents, children } = buildParentChildEdges(entries);
  const directions = [...(wantsAncestors ? [parents] : []), ...(wantsDescendants ? [children] : [])];
  const characters = new Set(entries.filter(({ type }) => type === "character").map(({ id }) => id));
  return (id) =>
    directions.flatMap((ties) => {
      const reached = walk(id, ties);
      // A place that shares a forebear's id is no kin.
      return entries.filter(
        ({ id: kin, type }) => reached.has(kin) && (type === "character" || !characters.has(kin)),
      );
    });
}

/** A tie may be written down on either side. */
function buildParentChildEdges(entries: readonly RetrievalEntry[]): { parents: Ties; children: Ties } {
  const parents: Ties = new Map();
  const children: Ties = new Map();
  const tie = (parent: string, child: string) => {
    parents.set(child, [...(parents.get(child) ?? []), parent]);
    children.set(parent, [...(children.get(parent) ?? []), child]);
  };
  for (const { id, type, frontmatter } of entries) {
    const { relationships } = frontmatter;
    if (type !== "character" || !Array.isArray(relationships)) continue;
    for (const { person, type: written } of relationships.filter(isMapping)) {
      const other = findWikiLinksInString(person)[0]?.id;
      if (other === undefined || !isText(written)) continue;
      if (PARENT_TYPES.has(written.toLowerCase())) tie(other, id);
      if (CHILD_TYPES.has(written.toLowerCase())) tie(id, other);
    }
  }
  return { parents, children };
}

/** An id without an entry is still walked through. */
function walk(start: string, ties: Ties): Set<string> {
  const reached = new Set([start]);
  let generation = [start];
  for (let depth = 0; depth < GENERATIONS; depth++) {
    generation = [...new Set(generation.flatMap((id) => ties.get(id) ?? []))].filter(
      (id) => !reached.has(id),
    );
    for (const id of generation) reached.add(id);
  }
  reached.delete(start);
  return reached;
}
