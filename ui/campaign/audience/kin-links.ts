/** The family of a shared entry, as far as its audience has been told of the relatives too. */
import type { KinLink } from "../../../common/campaign/shared-payload.ts";
import type { KinRelation } from "../../../common/campaign/table-words.ts";
import { withoutHiddenItems } from "../../../common/shown-fields.ts";
import { recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { fieldVisible } from "../../store/rules/spoilers.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { kinCategoryOf } from "../../views/trees/kin.ts";
import type { Viewer } from "./object-reach.ts";
import { closedAmongNamed, type Source, type SourceEntry } from "./share-source.ts";

function relationOf(word: string): KinRelation | null {
  const { category, orientation } = kinCategoryOf(word);
  if (category.endsWith("parent-child")) return orientation === "reverse" ? "parent" : "child";
  if (category.endsWith("sibling")) return "sibling";
  return category === "spouse" ? "spouse" : null;
}

/** Whether a grant of the entry could tell of its family. */
export const recordsFamily = (fields: SourceEntry["fields"], { threshold }: Viewer): boolean =>
  fieldVisible(fields, "relationships", threshold) &&
  recordsIn(fields["relationships"]).some((row) => relationOf(textOrEmpty(row["type"])) !== null);

/** `shared` has the projection uid of each entry that the audience receives, by its object uid. */
export function kinOf(
  entry: SourceEntry,
  source: Source,
  { threshold }: Viewer,
  shared: ReadonlyMap<string, string>,
): KinLink[] {
  if (!fieldVisible(entry.fields, "relationships", threshold)) return [];
  const told = { relationships: entry.fields["relationships"] };
  const { relationships } = withoutHiddenItems(told, threshold, closedAmongNamed(told, source, threshold));
  const links = new Map<string, KinLink>();
  for (const row of recordsIn(relationships)) {
    const relation = relationOf(textOrEmpty(row["type"]));
    const relative = source.references
      .get(wikiLinkTarget(row["person"]) ?? "")
      ?.find(({ entryType }) => entryType === "character");
    if (!relation || !relative || relative.uid === entry.uid) continue;
    const to = shared.get(relative.uid);
    if (to !== undefined) links.set(relation + to, { to, relation });
  }
  return [...links.values()];
}
