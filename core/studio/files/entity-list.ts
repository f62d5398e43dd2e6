/** The entries that are planned for a pack. */
import { PACK_ID_RE } from "../../../common/packs/vocabulary.ts";
import { ENTITY_TIERS, type EntityListDraft, type EntityProposal } from "../../../common/studio/drafting.ts";
import { isFilledText, isOneOf, isText, mappingOrEmpty, shown } from "../../../common/unknown-values.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  filledTexts,
  listAt,
  readAuthorFile,
  salvageRows,
  ShapeError,
} from "./author-files.ts";

/**
 * One check with two wordings: the third part explains a fault in a stored row and may quote the
 * value, the fourth refuses a write and names what is asked for.
 */
type Rule = [
  key: string,
  isSound: (value: unknown) => boolean,
  onReading: (value: string) => string,
  onWriting: string,
];

const filled = (key: string): Rule => [
  key,
  isFilledText,
  () => "missing or empty",
  "must be a non-empty string",
];
/**
 * An empty string passes here but not under `filled`, so a proposal may have an empty rationale or
 * brief but needs a name.
 */
const text = (key: string): Rule => [key, isText, () => "missing or not a string", "must be a string"];
const word = (key: string, words: readonly string[]): Rule => [
  key,
  (value) => isOneOf(words, value),
  (value) => `"${value}" not in ${words.join(" | ")}`,
  `must be ${words.map((one) => `"${one}"`).join(" | ")}`,
];

const RULES = [
  filled("entry_id"),
  filled("name"),
  filled("entry_type"),
  word("tier", ENTITY_TIERS),
  word("origin", ["ai", "manual"]),
  text("rationale"),
  text("brief"),
];

/**
 * Answers the first broken rule in the order of RULES, or undefined for a sound row.
 */
const brokenRule = (row: Record<string, unknown>) => RULES.find(([key, isSound]) => !isSound(row[key]));

function inOrder(row: object): EntityProposal {
  const { entry_id, name, entry_type, tier, rationale, brief, origin } = row as EntityProposal;
  return {
    entry_id,
    name,
    entry_type,
    tier,
    ...filledTexts(row, "source_a_id", "source_b_id"),
    rationale,
    brief,
    origin,
  };
}

/**
 * A string answer is the reason why the row cannot be used. An unknown tier `huge` gives `tier
 * "huge" not in` and then the allowed words.
 */
function readProposal(row: Record<string, unknown>): EntityProposal | string {
  const rule = brokenRule(row);
  return rule ? `${rule[0]} ${rule[2](shown(row[rule[0]]))}` : inOrder(row);
}

const FILE: AuthorFile<EntityListDraft> = {
  path: "_author/entity-list.yaml",
  name: "entity-list",
  lineWidth: 100,
  empty: () => ({ proposals: [] }),
  salvage: (document, lose) => ({
    ...filledTexts(document, "proposed_at"),
    proposals: salvageRows(listAt(document, "proposals"), readProposal, lose),
  }),
};

export const readEntityListDraft = (base: AuthorFolder): Promise<EntityListDraft> =>
  readAuthorFile(base, FILE);

/**
 * Stricter than reading: one bad row throws before the file is touched, and a sound draft replaces
 * the whole list instead of being merged.
 */
export async function writeEntityListDraft(base: AuthorFolder, draft: unknown): Promise<void> {
  const refuse = (field: string, detail: string) =>
    new ShapeError("EntityListDraftShapeError", field, `entity-list draft invalid (${field}): ${detail}`);
  const given = mappingOrEmpty(draft);
  if (!Array.isArray(given["proposals"])) throw refuse("proposals", "must be a list");
  // A row that is no mapping becomes an empty one and so is refused for its `entry_id`.
  const proposals = given["proposals"].map(mappingOrEmpty).map((row, index) => {
    const { entry_id } = row;
    if (!isText(entry_id) || !PACK_ID_RE.test(entry_id)) {
      throw refuse(
        `proposals[${index}].entry_id`,
        `"${shown(entry_id)}" is not a valid slug (lowercase, digits, hyphens)`,
      );
    }
    const rule = brokenRule(row);
    // Indexes count from zero: a wrong tier in the second row is refused as `proposals[1].tier`.
    if (rule) throw refuse(`proposals[${index}].${rule[0]}`, rule[3]);
    return inOrder(row);
  });
  await changeAuthorFile(base, FILE, () => ({ ...filledTexts(given, "proposed_at"), proposals }));
}
