/** Gathers what all passages found into one entity for each real one. */
import { hasText } from "../../../common/unknown-values.ts";
import type { Discovery, Excerpt, FoundFact } from "./extraction-run.ts";
import { nameKey, nameKeysOf, uniqueBy, valueKey } from "./name-keys.ts";

export interface ConsolidatedEntity {
  /** Unique within one consolidation. */
  key: string;
  /**
   * Discoveries of other types never join, so one name used for a character and a place gives two
   * entities.
   */
  typeId: string;
  name: string;
  /**
   * The other spellings, without the chosen name; those that differ just in case or spacing are
   * listed once.
   */
  aliases: string[];
  facts: FoundFact[];
  excerpts: Excerpt[];
  /** The passages that tell of it, ascending. */
  mentionChunks: number[];
  reasoning?: string;
}

interface Group {
  key: string;
  /**
   * Never empty, so that entityOf can take the type from members[0] and reduce the names without a
   * start value.
   */
  members: [Discovery, ...Discovery[]];
}

const FALLBACK_ANCHOR = "unnamed";

/** A discovery joins the first group of its type that has one of its names. Groups are never merged. */
export function consolidateDiscoveries(discoveries: readonly Discovery[]): ConsolidatedEntity[] {
  const groups: Group[] = [];
  // The type id is part of the key, so "character::oda" and "place::oda" lead to different groups.
  const byName = new Map<string, Group>();
  const timesUsed = new Map<string, number>();
  for (const discovery of discoveries) {
    const keys = nameKeysOf(discovery).map((key) => `${discovery.typeId}::${key}`);
    // The discovery's own name is tried before its aliases, so an alias decides just when the name
    // is still unknown.
    let group = keys.map((key) => byName.get(key)).find((known) => known !== undefined);
    if (group) group.members.push(discovery);
    else {
      // A name such as "?" leaves no key. Such discoveries share the fallback anchor, but the
      // count keeps them apart: "unnamed", then "unnamed-2".
      const anchor = keys[0] ?? `${discovery.typeId}::${FALLBACK_ANCHOR}`;
      const times = (timesUsed.get(anchor) ?? 0) + 1;
      timesUsed.set(anchor, times);
      groups.push((group = { key: times === 1 ? anchor : `${anchor}-${times}`, members: [discovery] }));
    }
    // A key stays with the group that had it first. If "Óda Vane" joins Oda's group and has the
    // alias "Tam", an earlier Tam still keeps "tam".
    for (const key of keys) if (!byName.has(key)) byName.set(key, group);
  }
  return groups.map(entityOf);
}

function entityOf({ key, members }: Group): ConsolidatedEntity {
  const names = members.map(({ name }) => name);
  // "Hesper Sallow" makes a better title than the "Hesper" of the first page.
  const name = names.reduce((best, one) => (isFullerForm(one, best) ? one : best));
  const reasoning = members.map((member) => member.reasoning).find(hasText);
  return {
    key,
    typeId: members[0].typeId,
    name,
    aliases: uniqueBy([name, ...names, ...members.flatMap(({ aliases }) => aliases)], valueKey).slice(1),
    facts: mergeFacts(members.flatMap(({ facts }) => facts)),
    excerpts: uniqueBy(
      members.flatMap(({ excerpts }) => excerpts),
      ({ quote }) => quote,
    ),
    mentionChunks: [...new Set(members.map(({ chunkIndex }) => chunkIndex))].sort(
      (one, other) => one - other,
    ),
    ...(reasoning !== undefined && { reasoning }),
  };
}

/**
 * The added spaces make it compare whole words: "Hesper Sallow" is fuller than "Hesper", but
 * "Odalys" is not fuller than "Oda".
 */
function isFullerForm(name: string, of: string): boolean {
  return nameKey(name) !== nameKey(of) && ` ${nameKey(name)} `.includes(` ${nameKey(of)} `);
}

/**
 * Groups by field and then by value key. Two different values for one field both survive as
 * separate facts, in the order in which they were first found.
 */
function mergeFacts(facts: readonly FoundFact[]): FoundFact[] {
  const byField = new Map<string, Map<string, FoundFact[]>>();
  for (const fact of facts.filter(({ fieldId, value }) => hasText(fieldId) && hasText(value))) {
    const byValue = byField.get(fact.fieldId) ?? new Map<string, FoundFact[]>();
    byField.set(fact.fieldId, byValue);
    byValue.set(valueKey(fact.value), [...(byValue.get(valueKey(fact.value)) ?? []), fact]);
  }
  return [...byField].flatMap(([fieldId, byValue]) =>
    [...byValue.values()].map((mentions): FoundFact => {
      const excerpts = mergeExcerpts(mentions.flatMap((mention) => mention.excerpts));
      const isStated = mentions.some(({ support }) => support === "stated");
      // Without a "stated" mention the quotes decide: one is enough for "inferred", and a mention
      // that claims "inferred" without a quote falls to "unverified".
      const support = isStated ? "stated" : excerpts.length > 0 ? "inferred" : "unverified";
      return { fieldId, value: mentions[0]!.value.trim(), support, excerpts };
    }),
  );
}

/** The same words in two passages are two pieces of evidence. */
export function mergeExcerpts(excerpts: readonly Excerpt[]): Excerpt[] {
  return uniqueBy(excerpts, ({ chunkIndex, quote }) => `${chunkIndex} ${valueKey(quote)}`);
}
