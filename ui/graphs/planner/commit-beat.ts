/** Turning a beat into an entry of the world, with placeholders for the links that lead nowhere yet. */
import { slugify } from "../../../common/new-ids.ts";
import { freeEntryId, isFreeEntryId, STUB_BODY } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { rewriteWikiLinks } from "../../store/rules/wiki-links.ts";
import type { WorldState } from "../../store/world-state.ts";

export interface LinkRow {
  /** The link's target, as the beat has it. */
  linkId: string;
  name: string;
  create: boolean;
  type: string;
  id: string;
}

export interface BeatCommit {
  name: string;
  id: string;
  type: string;
  body: string;
  rows: readonly LinkRow[];
}

export interface CommitRefusal {
  name?: string;
  id?: string;
  /** By `linkId`. */
  rows?: ReadonlyMap<string, string>;
}

export interface CommitWorld {
  isFree: (type: string, id: string) => boolean;
  /** As it stands in a sentence. */
  typeName: (type: string) => string;
  createEntry: WorldState["createEntry"];
}

const ID_REQUIRED = "Id is required.";

/**
 * The file name that follows the name. One that an entry of another type has would take its links; one that the own type
 * has is left to be refused, because the beat may have been committed already.
 */
export function idForBeat(name: string, type: string, entries: readonly LoadedEntry[]): string {
  const wanted = slugify(name);
  return isFreeEntryId(entries, type, wanted) ? freeEntryId(entries, wanted) : wanted;
}

/** Answers null once all is written. A refusal writes nothing; what was made before a failure stays. */
export async function commitBeat(commit: BeatCommit, world: CommitWorld): Promise<CommitRefusal | null> {
  const [name, id] = [commit.name.trim(), commit.id.trim()];
  const rows = rowsToCreate(commit.rows);
  const refusal = refusalOf({ ...commit, name, id, rows }, world);
  if (refusal) return refusal;

  await world.createEntry(commit.type, { id, name }, withLinksTo(rows, commit.body));
  for (const row of rows) {
    // Creating over an entry that came meanwhile would replace its text.
    if (!world.isFree(row.type, row.id)) throw new Error(takenSentence(row, world));
    await world.createEntry(row.type, { id: row.id, name: row.name, needs_followup: true }, STUB_BODY);
  }
  return null;
}

/** A placeholder may get another file name than the link gave; the link then follows it. */
export function withLinksTo<Value>(rows: readonly LinkRow[], value: Value): Value {
  return rowsToCreate(rows)
    .filter(({ linkId, id }) => linkId !== id)
    .reduce((before, { linkId, id }) => rewriteWikiLinks(before, linkId, id).value, value);
}

function rowsToCreate(rows: readonly LinkRow[]): LinkRow[] {
  return rows.filter(({ create }) => create).map((row) => ({ ...row, id: row.id.trim() }));
}

function refusalOf({ name, id, type, rows }: BeatCommit, world: CommitWorld): CommitRefusal | null {
  const inRows = (problemOf: (row: LinkRow, index: number) => string | null) => {
    const problems = new Map<string, string>();
    rows.forEach((row, index) => {
      const problem = problemOf(row, index);
      if (problem !== null) problems.set(row.linkId, problem);
    });
    return problems.size > 0 ? { rows: problems } : null;
  };
  if (name === "") return { name: "Name is required." };
  const idProblem = shapeProblem(id);
  if (idProblem) return { id: idProblem };
  const misshapen = inRows((row) => shapeProblem(row.id));
  if (misshapen) return misshapen;
  if (!world.isFree(type, id)) return { id: takenSentence({ type, id }, world) };
  return inRows((row, index) => {
    if (row.type === type && row.id === id)
      return `Same as the beat entry (${world.typeName(type)} "${id}").`;
    const isRepeated = rows.slice(0, index).some((other) => other.type === row.type && other.id === row.id);
    return isRepeated || !world.isFree(row.type, row.id) ? takenSentence(row, world) : null;
  });
}

/** An id names a file. */
function shapeProblem(id: string): string | null {
  if (id === "") return ID_REQUIRED;
  return slugify(id) === id ? null : "Use lowercase letters, numbers and single hyphens, like north-gate.";
}

function takenSentence({ type, id }: { type: string; id: string }, { typeName }: CommitWorld): string {
  return `A ${typeName(type)} with the file name "${id}" already exists.`;
}
