// The new text of a faction or a character, and the proof, on the person's own data, that nothing else in it changed. Pure.

import type { FrontMatter } from "../../common/entries.ts";
import { joinFrontMatter, splitFrontMatter } from "../../common/front-matter.ts";
import type { CharacterChange, PlannedFaction } from "../../common/history/faction-migration.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { pruneUndefined } from "../formats/entry-file-format.ts";
import type { EntryFile } from "./faction-preview.ts";
import { LIST_KEY } from "./faction-rows.ts";

/**
 * The two kinds of plan are told apart throughout by `"roles" in planned`: a plan with `roles`
 * rewrites a faction, one without it removes rows from a character by their indexes.
 */
export type PlannedRewrite = PlannedFaction | CharacterChange;

/**
 * A text is returned only once `verifyTransformed` has read it back and found no problem. The edit
 * in place is tried first; if it is impossible or fails the proof, that is not reported, and the
 * whole front matter is written anew and proven in the same way. Only a failure of this second
 * text becomes the `problem`.
 */
export function rewriteEntry(
  file: EntryFile,
  planned: PlannedRewrite,
): { text: string } | { problem: string } {
  if (!file.isUtf8) return { problem: "the file is not UTF-8 text, and rewriting it would lose characters" };
  const frontmatter =
    "roles" in planned
      ? buildMigratedFactionFrontmatter(file.frontmatter, planned)
      : buildMigratedCharacterFrontmatter(file.frontmatter, planned.removedIndexes);
  const edited = editedInPlace(file.text, frontmatter, planned);
  if (edited !== null && verifyTransformed(file, edited, planned) === null) return { text: edited };
  // Unlike an editor's save this keeps an `entry_type`: it removes nothing that it was not asked to.
  const text = joinFrontMatter(yamlOf(frontmatter), file.body);
  const problem = verifyTransformed(file, text, planned);
  return problem === null ? { text } : { problem };
}

/**
 * An empty mapping gives no text at all, where a dump would write `{}`. With `noRefs`, an object
 * that occurs twice is written out twice and not as an anchor with an alias.
 */
function yamlOf(frontmatter: FrontMatter): string {
  return Object.keys(frontmatter).length === 0
    ? ""
    : yamlCompat.dump(pruneUndefined(frontmatter), { noRefs: true });
}

/**
 * The file with new lines for the list alone, so that the comments and the layout of all others stay. The comments in the
 * list itself go above what takes its place. Null where the list does not stand on lines of its own; whether the rest was
 * understood rightly, the proof tells.
 */
function editedInPlace(text: string, frontmatter: FrontMatter, planned: PlannedRewrite): string | null {
  const { block } = splitFrontMatter(text);
  if (!block) return null;
  // `oldKey` names the lines to be replaced, `newKeys` what is written in their place. For a
  // character both are the same list, only shorter.
  const [oldKey, newKeys] =
    "roles" in planned
      ? [LIST_KEY.faction, ["roles", "tenures"]]
      : [LIST_KEY.character, [LIST_KEY.character]];
  // A `members` that is no list is still there, and not ours to take away.
  if ("roles" in planned && Object.hasOwn(frontmatter, oldKey)) return null;
  // The lookbehind splits after each line break and keeps it, so joining the lines gives back the
  // block exactly.
  const lines = block.split(/(?<=\n)/);
  // Only a plain key at the very start of a line is found. A character's list written otherwise
  // ends the attempt below, while a faction without such a line gets its new lists at the end of
  // the block.
  const first = lines.findIndex((line) => line.startsWith(`${oldKey}:`));
  if (first === -1 && oldKey === LIST_KEY.character) return null;
  const start = first === -1 ? lines.length : first;
  // The list ends at the next line that starts with something other than white space, `#`, `-` or
  // a closing bracket. Items may stand at the margin without indentation, so a leading `-` does
  // not begin a new field.
  const next = lines.findIndex((line, index) => index > start && /^[^\s#\-\]}]/.test(line));
  let end = next === -1 ? lines.length : next;
  // Blank lines and comments at the margin belong to the field that follows. With `members:`, an
  // indented row, `# dates` and `founded: 3`, `end` goes back from 3 to 2 and `# dates` stays
  // where it was.
  while (end > start + 1 && /^(?:#|\s*$)/.test(lines[end - 1]!)) end--;

  const list = lines.slice(start, end);
  // A list that has lost its last row is not in `frontmatter`, so nothing but its comments is
  // written for it.
  const replacement = Object.fromEntries(
    newKeys.flatMap((key) => (Object.hasOwn(frontmatter, key) ? [[key, frontmatter[key]]] : [])),
  );
  const written = [...commentsIn(list).map((comment) => `${comment}\n`), yamlOf(replacement)].join("");
  // The dump breaks its lines with `\n` alone, so they are brought into line with a block that
  // uses `\r\n`.
  const lineBreak = block.includes("\r\n") ? "\r\n" : "\n";
  const newBlock = [...lines.slice(0, start), written.replaceAll("\n", lineBreak), ...lines.slice(end)].join(
    "",
  );
  // The block begins after the first line, which is the opening fence. Everything before and after
  // the block is taken over from the old text character by character.
  const blockAt = text.indexOf("\n") + 1;
  return text.slice(0, blockAt) + newBlock + text.slice(blockAt + block.length);
}

/** A `#` begins a comment exactly when the lines say the same without what follows it. */
function commentsIn(lines: readonly string[]): string[] {
  // Reads the lines as a front matter of their own. Null stands for lines that do not parse.
  const meaningOf = (some: readonly string[]) => {
    const { data, parseErrors } = parseMarkdownUncached(joinFrontMatter(some.join(""), ""));
    return parseErrors.length > 0 ? null : JSON.stringify(data);
  };
  const meaning = meaningOf(lines);
  return lines.flatMap((line, index) => {
    // Each `#` at the start or after white space is tried from the left. In `notes: "see # 4" #
    // old`, cutting at the first breaks the quoted text, so the meaning differs; cutting at the
    // second changes nothing, and `# old` is the comment. Lines of bare `#` signs are passed over.
    for (const { index: at } of line.matchAll(/(?<=^|\s)#(?=.*[^#\s])/g)) {
      if (meaningOf(lines.with(index, `${line.slice(0, at)}\n`)) === meaning)
        return [line.slice(at).trimEnd()];
    }
    return [];
  });
}

/** The two new lists take the place of `members`. One that is no list but says something stays, and fails the proof. */
export function buildMigratedFactionFrontmatter(
  frontmatter: FrontMatter,
  planned: PlannedFaction,
): FrontMatter {
  const roles = planned.roles.map(({ id, title, order }) => ({ id, title, order }));
  // `ownFields` comes last and would win over a key of the same name above it. `withOwnFields`
  // renames fields that bear one of these six names.
  const tenures = planned.tenures.map(({ id, role_id, character, start, end, notes, ownFields }) => ({
    id,
    role_id,
    character,
    start,
    end,
    notes,
    ...ownFields,
  }));
  const fields = Object.entries(frontmatter);
  const place = fields.findIndex(
    ([key, value]) => key === LIST_KEY.faction && (Array.isArray(value) || isEmpty(value)),
  );
  // The new lists stand where `members` stood: `id, members, founded` becomes `id, roles, tenures,
  // founded`. Without a place they go to the end, where the delete count of 1 finds nothing to
  // remove.
  return Object.fromEntries(
    fields.toSpliced(place === -1 ? fields.length : place, 1, ["roles", roles], ["tenures", tenures]),
  );
}

/**
 * Blank text, null and a mapping without keys say nothing, so a `members` with such a value may be
 * replaced.
 */
function isEmpty(value: unknown): boolean {
  if (typeof value === "string") return value.trim() === "";
  return value === null || (isMapping(value) && Object.keys(value).length === 0);
}

export function buildMigratedCharacterFrontmatter(
  frontmatter: FrontMatter,
  removed: readonly number[],
): FrontMatter {
  // The given front matter is left as it is; a new object is returned. `removed` counts in the
  // list as it was before any row went, and a list with no row left loses its key too.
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
  // The proof compares what the new text parses to, not what was meant to be written, so a slip in
  // cutting lines or in dumping shows here.
  const { data: after, content, parseErrors } = parseMarkdownUncached(text);
  if (parseErrors.length > 0) return "transformed file does not parse";
  if (content !== body) return "body changed";

  const touched: string[] =
    "roles" in planned ? [LIST_KEY.faction, "roles", "tenures"] : [LIST_KEY.character];
  // Both directions are needed: going through the old keys finds fields that were lost or changed,
  // going through the new ones finds fields that were added.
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
  // Tenures are compared by position, so their order must be that of the plan. Own fields are
  // checked along with the ids because they hold what a person wrote.
  const index = planned.tenures.findIndex(
    ({ id, role_id, character, ownFields }, place) =>
      !Object.entries({ id, role_id, character, ...ownFields }).every(([key, value]) =>
        isSame(tenures[place]?.[key], value),
      ),
  );
  return index === -1 ? null : `tenures[${index}] does not match the plan`;
}

/**
 * The order of keys counts: `{a: 1, b: 2}` and `{b: 2, a: 1}` are not the same here. A property
 * that is undefined is the same as an absent one.
 */
function isSame(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
