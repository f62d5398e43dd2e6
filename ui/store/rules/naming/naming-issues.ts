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

export interface TextPosition {
  start: number;
  end: number;
}

export interface NamingCandidate {
  entry_id: string;
  name: string;
  /** 0 to 1. */
  similarity: number;
  via: NameLikeness;
}

/** A fix that can be made without asking further. */
export type NamingAction =
  | {
      kind: "replace-text";
      payload: { entry_id: string; field: string; position: TextPosition; oldText: string; newText: string };
    }
  | { kind: "add-alias"; payload: { target_entry_id: string; alias: string } }
  | { kind: "rename-entry"; payload: { entry_id: string; new_name: string } }
  | { kind: "create-stub"; payload: { name: string; type?: string } };

export interface NamingIssue {
  /** The same for the same finding in every scan. */
  id: string;
  type: NamingIssueType;
  severity: "info" | "warning";
  source: {
    entry_id: string;
    /** A path as `entryTextFields` gives it, or `name` or `aliases`. */
    field: string;
    /** For a finding in prose. */
    position?: TextPosition;
  };
  candidates: NamingCandidate[];
  suggested_action: NamingAction | null;
}

export interface NameRow {
  entryId: string;
  name: string;
  normalised: string;
}

export interface AliasRow {
  entryId: string;
  entryName: string;
  alias: string;
  normalised: string;
}

export interface NameIndex<Entry extends ReadableEntry = ReadableEntry> {
  byId: ReadonlyMap<string, Entry>;
  names: readonly NameRow[];
  aliases: readonly AliasRow[];
  /** Every name, alias and id. */
  normalisedSet: ReadonlySet<string>;
  ownersByNormalised: ReadonlyMap<string, ReadonlySet<string>>;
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
  return words.replace(/^the (?=.)/, "") || folded;
}

export function buildNameIndex<Entry extends ReadableEntry>(entries: Iterable<Entry>): NameIndex<Entry> {
  const byId = new Map<string, Entry>();
  const names: NameRow[] = [];
  const aliases: AliasRow[] = [];
  const owners = new Map<string, Set<string>>();
  function own(text: string, entryId: string): string {
    const normalised = normaliseName(text);
    const ids = owners.get(normalised);
    if (ids) ids.add(entryId);
    else owners.set(normalised, new Set([entryId]));
    return normalised;
  }
  for (const row of entries) {
    const { id, name, aliases: otherNames }: FrontMatter = row.entry;
    if (typeof id !== "string") continue;
    byId.set(id, row);
    if (typeof name === "string" && name.trim() !== "") {
      names.push({ entryId: id, name, normalised: own(name, id) });
    }
    for (const other of listOrNone(otherNames)) {
      const alias = typeof other === "string" ? other.trim() : "";
      if (alias === "") continue;
      const entryName = typeof name === "string" ? name : id;
      aliases.push({ entryId: id, entryName, alias, normalised: own(alias, id) });
    }
    own(id, id);
  }
  return { byId, names, aliases, normalisedSet: new Set(owners.keys()), ownersByNormalised: owners };
}

/** Groups of entries whose names are nearly the same. A name can belong to a group through a third one. */
export function findSpellingVariants(
  { names }: Pick<NameIndex, "names">,
  { thresholds }: NamingScanOptions,
  issues: NamingIssue[],
): void {
  const groups = new Groups(names.length);
  const rows = names.map((row, position) => ({ ...row, position }));
  const similar = new SimilarNames(rows, ({ name, normalised }) => ({ text: name, normalised }));
  const differingOnlyInAccents = groupBy(rows, ({ name }) => plainName(name));
  for (const row of rows) {
    const alike = similar.find(row.name, row.normalised, thresholds.spellingVariant);
    for (const other of [...alike, ...differingOnlyInAccents.get(plainName(row.name))!]) {
      if (row.position >= other.position || row.entryId === other.entryId || row.name === other.name)
        continue;
      groups.join(row.position, other.position);
    }
  }
  for (const positions of groups.ofSeveral()) {
    const members = positions.map((position) => rows[position]!);
    const [source, ...others] = members.toSorted((a, b) => byLocale.compare(a.entryId, b.entryId));
    const candidates = others.map((other) => candidateFor(source!.name, other.entryId, other.name));
    issues.push(
      namingIssue("spelling-variant", "info", { entry_id: source!.entryId, field: "name" }, candidates),
    );
  }
}

/** Other names that two entries share, or that come close to the name of another entry. */
export function findAliasDuplicates(
  { byId, names, aliases }: Pick<NameIndex, "byId" | "names" | "aliases">,
  { thresholds }: NamingScanOptions,
  issues: NamingIssue[],
): void {
  const add = (source: NamingIssue["source"], candidates: NamingCandidate[]): void => {
    issues.push(namingIssue("alias-driven-duplicate", "warning", source, candidates));
  };
  for (const sharing of groupBy(aliases, (row) => row.normalised).values()) {
    const ids = [...new Set(sharing.map((row) => row.entryId))].toSorted(byCodeUnits);
    const [sourceId, ...others] = ids;
    if (others.length === 0) continue;
    const candidates = others.map((entry_id): NamingCandidate => {
      const name = byId.get(entry_id)?.entry["name"];
      return { entry_id, name: typeof name === "string" ? name : entry_id, similarity: 1, via: "identical" };
    });
    add({ entry_id: sourceId!, field: "aliases" }, candidates);
  }

  const similar = new SimilarNames(names, ({ name, normalised }) => ({ text: name, normalised }));
  for (const row of aliases) {
    for (const name of similar.find(row.alias, row.normalised, thresholds.aliasDrivenDuplicate)) {
      if (name.entryId === row.entryId || name.normalised === row.normalised || name.name === row.alias)
        continue;
      if (byCodeUnits(row.entryId, name.entryId) < 0) {
        const candidate = candidateFor(row.alias, name.entryId, name.name);
        add({ entry_id: row.entryId, field: "aliases" }, [candidate]);
      } else {
        const candidate = candidateFor(name.name, row.entryId, row.alias);
        add({ entry_id: name.entryId, field: "name" }, [candidate]);
      }
    }
  }
}

export function namingIssue(
  type: NamingIssueType,
  severity: NamingIssue["severity"],
  source: NamingIssue["source"],
  candidates: NamingCandidate[],
  suggested_action: NamingAction | null = null,
): NamingIssue {
  const { entry_id, field, position } = source;
  const about = candidates.map((candidate) => [candidate.entry_id, candidate.name]);
  const id = JSON.stringify([type, entry_id, field, position?.start, position?.end, about]);
  return { id, type, severity, source, candidates, suggested_action };
}

export function candidateFor(sourceText: string, entry_id: string, name: string): NamingCandidate {
  const { via, levenshtein } = compareNames(sourceText, name);
  return { entry_id, name, similarity: levenshtein.similarity, via: via ?? "edit-distance" };
}

const byLocale = new Intl.Collator();

/** Positions that are joined pair by pair into groups. */
class Groups {
  readonly #parents: number[];

  constructor(size: number) {
    this.#parents = Array.from({ length: size }, (_, position) => position);
  }

  join(one: number, other: number): void {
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
