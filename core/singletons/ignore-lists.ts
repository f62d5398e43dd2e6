// What the person told the checks of a world to keep quiet about: four files, one for each kind of check, that differ in
// little more than the fields of their records.
//
// Screens read a list leniently. A save reads it again, strictly, and lands the whole file; what a newer version wrote
// into it is carried along or, where that has no certain place, refuses the save.

import type { ByteToken } from "../../common/persistence.ts";
import { crossRefIgnoreKey, findingIgnoreKey, namingIgnoreKey } from "../../common/review-findings.ts";
import type { CrossRefIgnore, FindingIgnore, NamingIgnore, NewIgnore } from "../../common/review-findings.ts";
import { hasText, isFilledText, isText } from "../../common/unknown-values.ts";
import { isDateTimeText, oneOf, readRecord } from "./record-rules.ts";
import type { RecordRules } from "./record-rules.ts";
import { singletonLabel, singletonPath } from "../formats/singleton-keys.ts";
import { CURRENT_VERSION, readVersionedList, versionedListIn } from "./versioned-list-file.ts";
import type { VersionedListFormat } from "./versioned-list-file.ts";
import { yamlSettingsFile } from "./yaml-settings-file.ts";

type IgnoresAction<Ignore extends { ignored_at: string }> =
  | { kind: "upsert"; ignores: readonly NewIgnore<Ignore>[] }
  /** Removes every record with that key. */
  | { kind: "delete"; key: string }
  /** An entry got a new id, and the ids of the findings about it changed with it. Only lists of findings know it. */
  | { kind: "rekey"; changes: readonly { from: string; to: string }[] };

interface IgnoreListFormat<Ignore> {
  family: "ignores:crossref" | "ignores:naming" | "ignores:lore-review" | "ignores:rule-integrity";
  record: RecordRules<Ignore>;
  identity: VersionedListFormat<Ignore>["identity"];
  keyOf: (ignore: Ignore) => string;
  /** The records with those findings moved; null when none is among them. */
  rekey?: (ignores: readonly Ignore[], moves: ReadonlyMap<string, string>) => Ignore[] | null;
}

export type IgnoreList<Ignore extends { ignored_at: string }> = ReturnType<typeof createIgnoreList<Ignore>>;

function createIgnoreList<Ignore extends { ignored_at: string }>(format: IgnoreListFormat<Ignore>) {
  const { family, record, identity, keyOf, rekey } = format;
  const label = singletonLabel(family);
  const listFormat: VersionedListFormat<Ignore> = {
    name: label.replace(" ", "-"),
    language: "YAML",
    listKey: "ignores",
    readItem: (element) => readRecord(element, record),
    dropped: { one: "entry", many: "entries" },
    identity,
  };

  const file = yamlSettingsFile<Ignore[], IgnoresAction<Ignore>>({
    family,
    empty: [],
    // Judges the file as a whole: a bad record is left out here too, and refuses the save later, when it cannot be put
    // back.
    understand(document) {
      const { items, isForeign } = versionedListIn(document, listFormat);
      return isForeign ? null : items;
    },
    documentOf: (ignores) => ({ version: CURRENT_VERSION, ignores }),
    apply(before, action) {
      const next = applied(before, action);
      return next && { next };
    },
    subsystem: family,
    read: listIgnores,
    unplaceable: () =>
      `“${singletonPath(family)}” holds something that this version of Tavro can neither read nor keep, such as a ` +
      "date without quotes. Open the file in a text editor and mend it",
  });

  async function listIgnores(root: string): Promise<Ignore[]> {
    return (await readVersionedList(root, singletonPath(family), listFormat)).items;
  }

  /** In the order in which they were added. Null when the action changes nothing. */
  function applied(before: Ignore[], action: IgnoresAction<Ignore>): Ignore[] | null {
    switch (action.kind) {
      case "delete": {
        const kept = before.filter((ignore) => keyOf(ignore) !== action.key);
        return kept.length === before.length ? null : kept;
      }
      case "rekey": {
        if (!rekey || !Array.isArray(action.changes)) break;
        const moves = action.changes.filter(
          ({ from, to }) => isFilledText(from) && isFilledText(to) && from !== to,
        );
        return rekey(before, new Map(moves.map(({ from, to }) => [from, to])));
      }
      case "upsert": {
        if (!Array.isArray(action.ignores)) break;
        if (action.ignores.length === 0) return null;
        const ignoredAt = new Date().toISOString();
        return withIgnores(
          before,
          action.ignores.map((sent) => accepted(sent, ignoredAt)),
        );
      }
    }
    throw new Error(`${label}: there is no such change of this list. Nothing was saved.`);
  }

  /** Each in the place of the first record with its key, or at the end. A new world's names are ignored by the thousand. */
  function withIgnores(before: readonly Ignore[], added: readonly Ignore[]): Ignore[] {
    const ignores = [...before];
    const places = new Map(before.map((ignore, place) => [keyOf(ignore), place] as const).reverse());
    for (const ignore of added) {
      const place = places.get(keyOf(ignore)) ?? ignores.length;
      places.set(keyOf(ignore), place);
      ignores[place] = ignore;
    }
    return ignores;
  }

  /** A record that could not be read back would keep every later save from the file. */
  function accepted(sent: unknown, ignoredAt: string): Ignore {
    const ignore = readRecord({ ...(sent as object), ignored_at: ignoredAt }, record);
    if (ignore) return ignore;
    throw new Error(`${label}: this is nothing that can be ignored. Nothing was saved.`);
  }

  // `expected` is the token of the list that the person decided on.
  return {
    ...file,
    listIgnores,
    upsertIgnore: (root: string, ignore: NewIgnore<Ignore>, expected?: ByteToken) =>
      file.change(root, { kind: "upsert", ignores: [ignore] }, expected),
    /** All of them or none. */
    upsertIgnores: (root: string, ignores: readonly NewIgnore<Ignore>[], expected?: ByteToken) =>
      file.change(root, { kind: "upsert", ignores }, expected),
    deleteIgnore: (root: string, key: string, expected?: ByteToken) =>
      file.change(root, { kind: "delete", key }, expected),
  };
}

export const crossRefIgnores = createIgnoreList<CrossRefIgnore>({
  family: "ignores:crossref",
  record: {
    linkText: hasText,
    sourceEntryType: { optional: isText },
    sourceField: { optional: isText },
    note: { optional: isText },
    ignored_at: isDateTimeText,
  },
  identity: { field: "linkText", none: "<unnamed>" },
  keyOf: crossRefIgnoreKey,
});

export const namingIgnores = createIgnoreList<NamingIgnore>({
  family: "ignores:naming",
  record: {
    phrase: hasText,
    type: { optional: isText },
    note: { optional: isText },
    ignored_at: isDateTimeText,
  },
  identity: { field: "phrase", none: "<unnamed>" },
  keyOf: namingIgnoreKey,
});

const ofFindings = {
  record: {
    kind: oneOf("finding"),
    finding_id: isFilledText,
    ignored_at: isDateTimeText,
    note: { optional: isText },
  },
  identity: { field: "finding_id", none: "<unidentified>" },
  keyOf: findingIgnoreKey,
  rekey: rekeyFindings,
} as const;

export const loreReviewIgnores = createIgnoreList<FindingIgnore>({
  family: "ignores:lore-review",
  ...ofFindings,
});
/** For the findings of both checks that have to do with rules. */
export const ruleIntegrityIgnores = createIgnoreList<FindingIgnore>({
  family: "ignores:rule-integrity",
  ...ofFindings,
});

function rekeyFindings(
  ignores: readonly FindingIgnore[],
  moves: ReadonlyMap<string, string>,
): FindingIgnore[] | null {
  if (!ignores.some(({ finding_id }) => moves.has(finding_id))) return null;
  const before = new Set(ignores.map(({ finding_id }) => finding_id));
  return ignores.flatMap((ignore) => {
    const to = moves.get(ignore.finding_id);
    if (to === undefined) return [ignore];
    // The finding that has the new id already is ignored as it is.
    return before.has(to) ? [] : [{ ...ignore, finding_id: to }];
  });
}
