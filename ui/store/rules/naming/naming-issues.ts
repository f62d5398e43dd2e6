/** Names across a world that may be one name written in two ways. */

import type { FrontMatter } from "../../../../common/entries.ts";
import { groupBy } from "../../../../common/groups.ts";
import { listOrNone } from "../../../../common/unknown-values.ts";
import type { ReadableEntry } from "../entry-texts.ts";
import { foldForSearch } from "../folded-text.ts";
import { compareNames, plainName } from "./naming.ts";
import type { NameLikeness } from "./naming.ts";
import { SimilarNames } from "./similar-names.ts";
import { byCodeUnits } from "../../../../common/text-order.ts";

export type NamingIssueType =
  | "spelling-variant"
  | "unresolved-reference"
  | "alias-driven-duplicate"
  | "inconsistent-canonical-form";

/**
 * Offsets into the text of the one field that the source names, with `end` just after the last
 * character, as `slice` takes them.
 */
export interface TextPosition {
  start: number;
  end: number;
}

/** Ids are unique within a type only. */
export interface EntryRef {
  entry_type: string;
  entry_id: string;
}

/**
 * The similarity is measured between the texts as written, not their normalised forms, so it can
 * lie below the threshold that led to the issue.
 */
export interface NamingCandidate extends EntryRef {
  name: string;
  /** 0 to 1. */
  similarity: number;
  via: NameLikeness;
}

/** A fix that can be made without asking further. */
export type NamingAction =
  | {
      kind: "replace-text";
      payload: EntryRef & { field: string; position: TextPosition; oldText: string; newText: string };
    }
  | { kind: "add-alias"; payload: { target_entry_type: string; target_entry_id: string; alias: string } }
  | { kind: "rename-entry"; payload: EntryRef & { new_name: string } }
  | { kind: "create-stub"; payload: { name: string; type?: string } };

export interface NamingIssue {
  /** The same for the same finding in every scan. */
  id: string;
  type: NamingIssueType;
  severity: "info" | "warning";
  source: EntryRef & {
    /** A path as `entryTextFields` gives it, or `name` or `aliases`. */
    field: string;
    /** For a finding in prose. */
    position?: TextPosition;
  };
  /**
   * Their order is part of the issue's id, so whoever makes an issue has to put them in a stable
   * order first.
   */
  candidates: NamingCandidate[];
  suggested_action: NamingAction | null;
}

export interface NameRow extends EntryRef {
  name: string;
  normalised: string;
}

export interface AliasRow extends EntryRef {
  entryName: string;
  alias: string;
  normalised: string;
}

/**
 * Entries that share a name or alias keep a row each, so a normalised form can occur several times
 * in the rows but once in the set.
 */
export interface NameIndex {
  names: readonly NameRow[];
  aliases: readonly AliasRow[];
  /** Every name, alias and id. */
  normalisedSet: ReadonlySet<string>;
}

export interface NamingScanOptions {
  /** The similarity, from 0 to 1, from which two names are reported. */
  thresholds: { spellingVariant: number; aliasDrivenDuplicate: number };
}

export const DEFAULT_NAMING_OPTIONS: NamingScanOptions = {
  thresholds: { spellingVariant: 0.8, aliasDrivenDuplicate: 0.85 },
};

/** Equal for names that count as the same: case, accents, punctuation and a leading article do not. */
export function normaliseName(name: string): string {
  const folded = foldForSearch(name);
  const words = folded.replace(/[^\p{L}\p{N}]+/gu, " ").trim();
  // The article goes only when a word follows it: "the iron gate" becomes "iron gate", but a name
  // that is just "The" stays "the". A name of punctuation alone leaves no words and keeps its
  // folded form, so that such names do not all become equal.
  return words.replace(/^the (?=.)/, "") || folded;
}

/**
 * Entries whose id is not a string are left out, as no issue could refer to them. A blank or
 * missing name gives no name row, but the aliases and the id of that entry still count.
 */
export function buildNameIndex(entries: Iterable<ReadableEntry>): NameIndex {
  const names: NameRow[] = [];
  const aliases: AliasRow[] = [];
  const normalisedSet = new Set<string>();
  function own(text: string): string {
    const normalised = normaliseName(text);
    normalisedSet.add(normalised);
    return normalised;
  }
  for (const { type, entry } of entries) {
    const { id, name, aliases: otherNames }: FrontMatter = entry;
    if (typeof id !== "string") continue;
    const ref: EntryRef = { entry_type: type, entry_id: id };
    if (typeof name === "string" && name.trim() !== "") {
      names.push({ ...ref, name, normalised: own(name) });
    }
    for (const other of listOrNone(otherNames)) {
      const alias = typeof other === "string" ? other.trim() : "";
      if (alias === "") continue;
      const entryName = typeof name === "string" ? name : id;
      aliases.push({ ...ref, entryName, alias, normalised: own(alias) });
    }
    // An id gets no row, so it is not compared with names here; it only makes its words known to
    // the check of prose.
    own(id);
  }
  return { names, aliases, normalisedSet };
}

const isSameEntry = (one: EntryRef, other: EntryRef): boolean =>
  one.entry_id === other.entry_id && one.entry_type === other.entry_type;

/** Groups of entries whose names are nearly the same. A name can belong to a group through a third one. */
export function findSpellingVariants(
  { names }: Pick<NameIndex, "names">,
  { thresholds }: NamingScanOptions,
  issues: NamingIssue[],
): void {
  const groups = new Groups(names.length);
  const rows = names.map((row, position) => ({ ...row, position }));
  const similar = new SimilarNames(rows, ({ name, normalised }) => ({ text: name, normalised }));
  // Accents and capitals can push short names under the threshold: "Élan" and "Elan" differ in one
  // letter of four, 0.75. Sharing the plain form "elan" joins them all the same.
  const differingOnlyInAccents = groupBy(rows, ({ name }) => plainName(name));
  for (const row of rows) {
    const alike = similar.find(row.name, row.normalised, thresholds.spellingVariant);
    for (const other of [...alike, ...differingOnlyInAccents.get(plainName(row.name))!]) {
      // A pair is joined from its earlier row, which also skips a row that meets itself. Two
      // entries with exactly the same name are not joined here, but can still land in one group
      // through a third spelling.
      if (row.position >= other.position || isSameEntry(row, other) || row.name === other.name) continue;
      groups.join(row.position, other.position);
    }
  }
  for (const positions of groups.ofSeveral()) {
    const members = positions.map((position) => rows[position]!);
    // The smallest id becomes the source, so that entries with different ids give the same issue
    // in whatever order they are loaded.
    const [source, ...others] = members.toSorted((a, b) => byLocale.compare(a.entry_id, b.entry_id));
    // Likeness is told against the source, not against the name that brought the member in.
    // "Aldrickk" beside "Aldríc" is three edits in eight letters, 0.625, though both are in the
    // group.
    const candidates = others.map((other) => candidateFor(source!.name, other, other.name));
    issues.push(namingIssue("spelling-variant", "info", sourceAt(source!, "name"), candidates));
  }
}

/** Other names that two entries share, or that come close to the name of another entry. */
export function findAliasDuplicates(
  { names, aliases }: Pick<NameIndex, "names" | "aliases">,
  { thresholds }: NamingScanOptions,
  issues: NamingIssue[],
): void {
  const add = (source: NamingIssue["source"], candidates: NamingCandidate[]): void => {
    issues.push(namingIssue("alias-driven-duplicate", "warning", source, candidates));
  };
  for (const sharing of groupBy(aliases, (row) => row.normalised).values()) {
    // An entry that lists one alias in two spellings, such as "Iron Gate" and "iron gate", is kept
    // once, or it would be reported as sharing the alias with itself.
    const [source, ...others] = sharing
      .filter((row, place) => sharing.findIndex((other) => isSameEntry(row, other)) === place)
      .toSorted((a, b) => byCodeUnits(a.entry_id, b.entry_id));
    if (others.length === 0) continue;
    const candidates = others.map(({ entry_type, entry_id, entryName: name }): NamingCandidate => {
      return { entry_type, entry_id, name, similarity: 1, via: "identical" };
    });
    add(sourceAt(source!, "aliases"), candidates);
  }

  const similar = new SimilarNames(names, ({ name, normalised }) => ({ text: name, normalised }));
  for (const row of aliases) {
    for (const name of similar.find(row.alias, row.normalised, thresholds.aliasDrivenDuplicate)) {
      // An alias that normalises to the other entry's name is passed over; only names that are
      // close without being equal are reported from here on.
      if (isSameEntry(name, row) || name.normalised === row.normalised || name.name === row.alias) continue;
      // The smaller id is the source whichever side holds the alias, and the field tells which
      // side that is. In the other branch the candidate's name is therefore the alias.
      if (byCodeUnits(row.entry_id, name.entry_id) < 0) {
        add(sourceAt(row, "aliases"), [candidateFor(row.alias, name, name.name)]);
      } else {
        add(sourceAt(name, "name"), [candidateFor(name.name, row, row.alias)]);
      }
    }
  }
}

/**
 * Copies just the reference. The rows of the spelling check carry a numeric `position`, which
 * would otherwise end up where an issue keeps its place in the text.
 */
const sourceAt = ({ entry_type, entry_id }: EntryRef, field: string) => ({ entry_type, entry_id, field });

export function namingIssue(
  type: NamingIssueType,
  severity: NamingIssue["severity"],
  source: NamingIssue["source"],
  candidates: NamingCandidate[],
  suggested_action: NamingAction | null = null,
): NamingIssue {
  const { entry_type, entry_id, field, position } = source;
  const about = candidates.map((candidate) => [candidate.entry_type, candidate.entry_id, candidate.name]);
  // Built from what was found and where, without similarity or severity, so the id outlives a
  // change in how likeness is measured. Written as JSON, a name that holds a comma or a quote
  // cannot blur into the next part.
  const id = JSON.stringify([type, entry_type, entry_id, field, position?.start, position?.end, about]);
  return { id, type, severity, source, candidates, suggested_action };
}

export function candidateFor(
  sourceText: string,
  { entry_type, entry_id }: EntryRef,
  name: string,
): NamingCandidate {
  const { via, levenshtein } = compareNames(sourceText, name);
  // Members joined through a third name may be unlike by every measure of `compareNames`, which
  // then gives null for `via`.
  return { entry_type, entry_id, name, similarity: levenshtein.similarity, via: via ?? "edit-distance" };
}

const byLocale = new Intl.Collator();

/** Positions that are joined pair by pair into groups. */
class Groups {
  /**
   * Each slot holds a position nearer to the root of its group, and a root holds itself.
   */
  readonly #parents: number[];

  constructor(size: number) {
    this.#parents = Array.from({ length: size }, (_, position) => position);
  }

  join(one: number, other: number): void {
    // Only a root is rewritten, so the whole group of `one` moves along and no cycle can arise
    // that would keep `#rootOf` looping. Joining two of the same group changes nothing.
    this.#parents[this.#rootOf(one)] = this.#rootOf(other);
  }

  /** The groups of two positions or more. */
  ofSeveral(): number[][] {
    const groups = new Map<number, number[]>();
    for (const position of this.#parents.keys()) {
      const root = this.#rootOf(position);
      groups.set(root, [...(groups.get(root) ?? []), position]);
    }
    return [...groups.values()].filter((group) => group.length > 1);
  }

  #rootOf(position: number): number {
    const parents = this.#parents;
    let root = position;
    while (parents[root] !== root) {
      // Halving the way up keeps later look-ups short.
      parents[root] = parents[parents[root]!]!;
      root = parents[root]!;
    }
    return root;
  }
}
