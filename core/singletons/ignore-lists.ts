// What the person told the checks of a world to keep quiet about: four files, one for each kind of check, that differ in
// little more than the fields of their records.
//
// Screens read a list leniently. A save reads it again, strictly, and lands the whole file; what a newer version wrote
// into it is carried along or, where that has no certain place, refuses the save.

import path from "node:path";

import type { ExpectedPrior } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { crossRefIgnoreKey, findingIgnoreKey, namingIgnoreKey } from "../../common/review-findings.ts";
import type { CrossRefIgnore, FindingIgnore, NamingIgnore, NewIgnore } from "../../common/review-findings.ts";
import { hasText, isFilledText, isText } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { IGNORE_LIST_ANCHORS } from "../formats/preserve-unknown-content.ts";
import { isDateTimeText, oneOf, readRecord } from "./record-rules.ts";
import type { RecordRules } from "./record-rules.ts";
import { mergedSettingsText } from "./settings-yaml.ts";
import { SINGLETON_LABELS, singletonPath } from "../formats/singleton-keys.ts";
import { requirePriorOfDecision, saveSingleton, tokenOfExpectedPrior } from "../saving/singleton-save.ts";
import {
  expectedPriorFrom,
  SingletonWriteRefused,
  writablePriorFromBytes,
} from "../formats/singleton-write-gate.ts";
import type { WritablePrior } from "../formats/singleton-write-gate.ts";
import { CURRENT_VERSION, parseVersionedList, readVersionedList } from "./versioned-list-file.ts";
import type { VersionedListFormat } from "./versioned-list-file.ts";

export interface IgnoresFile<Ignore> {
  version: typeof CURRENT_VERSION;
  /** In the order in which they were added. */
  ignores: Ignore[];
}

export type IgnoresAction<Ignore extends { ignored_at: string }> =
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
  type File = IgnoresFile<Ignore>;
  type Action = IgnoresAction<Ignore>;
  const { family, record, identity, keyOf, rekey } = format;
  const label = SINGLETON_LABELS[family];
  const targetOf = (root: string): string => path.join(root, singletonPath(family));
  const fileWith = (ignores: Ignore[]): File => ({ version: CURRENT_VERSION, ignores });
  const listFormat: VersionedListFormat<Ignore> = {
    name: label.replace(" ", "-"),
    language: "YAML",
    listKey: "ignores",
    readItem: (element) => readRecord(element, record),
    dropped: { one: "entry", many: "entries" },
    identity,
  };

  /** For display; never fails. */
  async function listIgnores(root: string): Promise<Ignore[]> {
    return (await readVersionedList(root, singletonPath(family), listFormat)).items;
  }

  /**
   * Null when this version may not rewrite the text. It judges the file as a whole: a bad record is left out here too,
   * and refuses the save later, when it cannot be put back.
   */
  function parseStrict(text: string): File | null {
    const { items, isForeign } = parseVersionedList(text, singletonPath(family), listFormat);
    return isForeign ? null : fileWith(items);
  }

  /** Null when the action changes nothing. */
  function applyIgnoresAction({ ignores }: File, action: Action, now = new Date()): File | null {
    switch (action.kind) {
      case "delete": {
        const kept = ignores.filter((ignore) => keyOf(ignore) !== action.key);
        return kept.length === ignores.length ? null : fileWith(kept);
      }
      case "rekey": {
        if (!rekey || !Array.isArray(action.changes)) break;
        const moves = action.changes.filter(
          ({ from, to }) => isFilledText(from) && isFilledText(to) && from !== to,
        );
        const moved = rekey(ignores, new Map(moves.map(({ from, to }) => [from, to])));
        return moved && fileWith(moved);
      }
      case "upsert": {
        if (!Array.isArray(action.ignores)) break;
        if (action.ignores.length === 0) return null;
        const ignoredAt = now.toISOString();
        return fileWith(
          action.ignores.reduce((before, sent) => withIgnore(before, accepted(sent, ignoredAt)), ignores),
        );
      }
    }
    throw new Error(`${label}: there is no such change of this list. Nothing was saved.`);
  }

  /** In the place of the first record with its key, or at the end. */
  function withIgnore(ignores: Ignore[], ignore: Ignore): Ignore[] {
    const place = ignores.findIndex((one) => keyOf(one) === keyOf(ignore));
    return place < 0 ? [...ignores, ignore] : ignores.with(place, ignore);
  }

  /** A record that could not be read back would keep every later save from the file. */
  function accepted(sent: unknown, ignoredAt: string): Ignore {
    const ignore = readRecord({ ...(sent as object), ignored_at: ignoredAt }, record);
    if (ignore) return ignore;
    throw new Error(`${label}: this is nothing that can be ignored. Nothing was saved.`);
  }

  function prepareIgnoresBytes(root: string, prior: string | null, file: File): string {
    return mergedSettingsText({
      prior,
      next: file,
      write: (model) => yamlCompat.dump(model, { lineWidth: 100, noRefs: true }),
      known: parseStrict,
      refuse: (problem) =>
        new SingletonWriteRefused(
          label,
          targetOf(root),
          problem.kind === "unplaceable"
            ? problem.reason
            : "the existing file is not one this version can read",
        ),
      anchors: IGNORE_LIST_ANCHORS,
    });
  }

  /** The text that the action lands over the prior text; null when it changes nothing. */
  function planIgnoresAction(root: string, prior: string | null, action: Action): string | null {
    const next = applyIgnoresAction(
      fileOf(writablePriorFromBytes(prior, targetOf(root), label, parseStrict)),
      action,
    );
    return next && prepareIgnoresBytes(root, prior, next);
  }

  async function writeFile(root: string, file: File, expectedPrior: ExpectedPrior): Promise<void> {
    await saveSingleton(root, {
      family,
      label,
      intent: `Save ${label}`,
      subsystem: family,
      onRefusal: "refuse",
      expected: tokenOfExpectedPrior(expectedPrior),
      prepare: (prior) => prepareIgnoresBytes(root, prior, file),
    });
  }

  /** Answers the records after the change, and throws when it was refused. */
  async function edit(root: string, action: Action, expected: ByteToken | undefined): Promise<Ignore[]> {
    const target = targetOf(root);
    const prior = await requirePriorOfDecision(target, label, parseStrict, expected);
    const file = fileOf(prior);
    const next = applyIgnoresAction(file, action);
    if (!next) return file.ignores;
    await writeFile(root, next, expectedPriorFrom(prior));
    return next.ignores;
  }

  function fileOf(prior: WritablePrior<File>): File {
    return prior.kind === "absent" ? fileWith([]) : prior.value;
  }

  // `expected` is the token of the list that the person decided on.
  return {
    listIgnores,
    parseStrict,
    applyIgnoresAction,
    prepareIgnoresBytes,
    planIgnoresAction,
    writeFile,
    upsertIgnore: (root: string, ignore: NewIgnore<Ignore>, expected?: ByteToken) =>
      edit(root, { kind: "upsert", ignores: [ignore] }, expected),
    /** All of them or none. */
    upsertIgnores: (root: string, ignores: readonly NewIgnore<Ignore>[], expected?: ByteToken) =>
      edit(root, { kind: "upsert", ignores }, expected),
    deleteIgnore: (root: string, key: string, expected?: ByteToken) =>
      edit(root, { kind: "delete", key }, expected),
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
