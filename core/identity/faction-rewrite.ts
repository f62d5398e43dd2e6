// The new text of a faction or a character, and the proof, on the person's own data, that nothing else in it changed. Pure.

import type { FrontMatter } from "../../common/entries.ts";
import { joinFrontMatter } from "../../common/front-matter.ts";
import type { CharacterChange, PlannedFaction } from "../../common/history/faction-migration.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { pruneUndefined } from "../formats/entry-file-format.ts";
import type { EntryFile } from "./faction-preview.ts";
import { LIST_KEY } from "./faction-rows.ts";

export type PlannedRewrite = PlannedFaction | CharacterChange;

export function rewriteEntry(
  file: EntryFile,
  planned: PlannedRewrite,
): { text: string } | { problem: string } {
  if (!file.isUtf8) return { problem: "the file is not UTF-8 text, and rewriting it would lose characters" };
  const frontmatter =
    "roles" in planned
      ? buildMigratedFactionFrontmatter(file.frontmatter, planned)
      : buildMigratedCharacterFrontmatter(file.frontmatter, planned.removedIndexes);
  // Unlike an editor's save this keeps an `entry_type`: it removes nothing that it was not asked to.
  const yaml =
    Object.keys(frontmatter).length === 0
      ? ""
      : yamlCompat.dump(pruneUndefined(frontmatter), { noRefs: true });
  const text = joinFrontMatter(yaml, file.body);
  const problem = verifyTransformed(file, text, planned);
  return problem === null ? { text } : { problem };
}

/** The two new lists take the place of `members`. One that is no list but says something stays, and fails the proof. */
export function buildMigratedFactionFrontmatter(
  frontmatter: FrontMatter,
  planned: PlannedFaction,
): FrontMatter {
  const roles = planned.roles.map(({ id, title, order }) => ({ id, title, order }));
  const tenures = planned.tenures.map(({ id, role_id, character, start, end, notes }) => ({
    id,
    role_id,
    character,
    start,
    end,
    notes,
  }));
  const fields = Object.entries(frontmatter);
  const place = fields.findIndex(
    ([key, value]) => key === LIST_KEY.faction && (Array.isArray(value) || isEmpty(value)),
  );
  return Object.fromEntries(
    fields.toSpliced(place === -1 ? fields.length : place, 1, ["roles", roles], ["tenures", tenures]),
  );
}

function isEmpty(value: unknown): boolean {
  if (typeof value === "string") return value.trim() === "";
  return value === null || (isMapping(value) && Object.keys(value).length === 0);
}

export function buildMigratedCharacterFrontmatter(
  frontmatter: FrontMatter,
  removed: readonly number[],
): FrontMatter {
  const { [LIST_KEY.character]: rows, ...without } = frontmatter;
  if (!Array.isArray(rows)) return { ...frontmatter };
  const remaining = rows.filter((_row, index) => !removed.includes(index));
  return remaining.length === 0 ? without : { ...frontmatter, [LIST_KEY.character]: remaining };
}

function verifyTransformed(
  { frontmatter: before, body }: EntryFile,
  text: string,
  planned: PlannedRewrite,
): string | null {
  const { data: after, content, parseErrors } = parseMarkdownUncached(text);
  if (parseErrors.length > 0) return "transformed file does not parse";
  if (content !== body) return "body changed";

  const touched: string[] =
    "roles" in planned ? [LIST_KEY.faction, "roles", "tenures"] : [LIST_KEY.character];
  const unrelated = (fields: FrontMatter) => Object.keys(fields).filter((key) => !touched.includes(key));
  for (const key of unrelated(before)) {
    if (!Object.hasOwn(after, key)) return `unrelated field "${key}" was removed`;
    if (!isSame(before[key], after[key])) return `unrelated field "${key}" changed`;
  }
  const added = unrelated(after).find((key) => !Object.hasOwn(before, key));
  if (added !== undefined) return `unrelated field "${added}" was added`;
  if ("roles" in planned) return factionProblem(after, planned);

  const rows = before[LIST_KEY.character];
  const remaining = Array.isArray(rows)
    ? rows.filter((_row, index) => !planned.removedIndexes.includes(index))
    : [];
  if (remaining.length > 0)
    return isSame(after[LIST_KEY.character], remaining) ? null : "remaining memberships do not match";
  return Object.hasOwn(after, LIST_KEY.character)
    ? "faction_memberships should have been removed entirely"
    : null;
}

function factionProblem(after: FrontMatter, planned: PlannedFaction): string | null {
  if (Object.hasOwn(after, LIST_KEY.faction)) return "legacy members survived the migration";
  const { roles, tenures } = after as Record<string, Record<string, unknown>[] | undefined>;
  if (!Array.isArray(roles) || roles.length !== planned.roles.length) return "roles do not match the plan";
  if (!Array.isArray(tenures) || tenures.length !== planned.tenures.length)
    return "tenures do not match the plan";
  for (const [index, role] of planned.roles.entries()) {
    const wrong = (["id", "title"] as const).find((key) => roles[index]?.[key] !== role[key]);
    if (wrong) return `roles[${index}].${wrong} does not match the plan`;
  }
  const index = planned.tenures.findIndex((tenure, place) =>
    (["id", "role_id", "character"] as const).some((key) => tenures[place]?.[key] !== tenure[key]),
  );
  return index === -1 ? null : `tenures[${index}] does not match the plan`;
}

function isSame(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
