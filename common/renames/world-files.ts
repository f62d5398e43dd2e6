/** The settings files of a world that name entries, and how each follows a new file name. */
import type { SingletonAction } from "../cross-family.ts";
import type { SingletonFamily, SingletonListing } from "../one-file.ts";
import { type InstalledPackRecord, isAboutEntry, namedEntriesOf } from "../packs/installed.ts";
import type { ByteToken } from "../persistence.ts";
import type {
  NamePatterns,
  SimPreset,
  SimPresetValues,
  Variable,
  VariableValues,
} from "../world-settings.ts";
import type { PackRegistryRow } from "../studio/registry.ts";
import type { FindingIgnore } from "../review-findings.ts";
import { isText } from "../unknown-values.ts";
import { mapFields, type PossibleTypes } from "../entry-references.ts";
import {
  type ReferenceCount,
  type RenameContext,
  rewriteId,
  rewriteIds,
  rewriteReferences,
} from "./references.ts";

export interface WorldFiles {
  "installed-packs": SingletonListing<InstalledPackRecord[]>;
  "pack-registry": SingletonListing<PackRegistryRow[]>;
  variables: SingletonListing<Variable[]>;
  "sim-presets": SingletonListing<SimPreset[]>;
  "name-patterns": SingletonListing<NamePatterns>;
  "ignores:lore-review": SingletonListing<FindingIgnore[]>;
  "ignores:rule-integrity": SingletonListing<FindingIgnore[]>;
}

/**
 * `satisfies` checks that each name is a key of `WorldFiles`, not that every key is here. A family
 * added there must be added here too, or it is not read.
 */
const FAMILIES = [
  "installed-packs",
  "pack-registry",
  "variables",
  "sim-presets",
  "name-patterns",
  "ignores:lore-review",
  "ignores:rule-integrity",
] as const satisfies readonly (keyof WorldFiles)[];

export interface WorldFileChange {
  family: SingletonFamily;
  action: SingletonAction;
  /** Of the file that the change was planned on. */
  expected: ByteToken;
}

/**
 * Reads all families at once. If one read fails the whole call fails, so no plan is made on half
 * of the files.
 */
export async function readWorldFiles(
  read: (family: SingletonFamily) => Promise<SingletonListing>,
): Promise<WorldFiles> {
  const listings = await Promise.all(FAMILIES.map(async (family) => [family, await read(family)] as const));
  return Object.fromEntries(listings) as object as WorldFiles;
}

/**
 * Only plans: the caller gets at most one change per family, each with the token of the listing it
 * was worked out from. `leftAlone` counts the references that could also mean another entry with
 * the old file name.
 */
export function planWorldFiles(
  files: WorldFiles,
  rename: RenameContext,
  /** Of the renamed entry. */
  objectUid: unknown,
): { changes: WorldFileChange[]; leftAlone: number } {
  // The helpers below all add to this one object, so each reference must be passed through them
  // just once.
  const count: ReferenceCount = { rewritten: 0, leftAlone: 0 };
  const changes: WorldFileChange[] = [];
  const change = (family: keyof WorldFiles, fields: object) =>
    changes.push({ family, action: { family, ...fields }, expected: files[family].token });

  const variables = files.variables.items;
  const changedVariables = changedOnes(variables, (variable) =>
    variable.default === undefined ? variable : withDefault(variable, rename, count),
  );
  if (changedVariables.length > 0) {
    change("variables", { action: { kind: "upsert-many", variables: changedVariables } });
  }

  // A preset holds bare values under variable names; whether `mill` is an id there is known only
  // from the variable of that name. The unchanged variables serve, as a new default does not alter
  // a type.
  const byName = new Map(variables.map((variable) => [variable.name, variable]));
  const changedPresets = changedOnes(files["sim-presets"].items, (preset) =>
    withPresetReferences(preset, byName, rename, count),
  );
  if (changedPresets.length > 0) {
    change("sim-presets", { action: { kind: "upsert-many", presets: changedPresets } });
  }

  const { fromId: from, toId: to, renamedType } = rename;
  // Cultures are named by file name in the patterns, so this matters only when a culture is
  // renamed.
  if (renamedType === "culture" && namesCulture(files["name-patterns"].items, from)) {
    change("name-patterns", { renameCulture: { from, to } });
  }

  // A pack finds its entries by type and file name, and would take this one for deleted.
  const renameEntry = { type: renamedType, from, to, object_uid: isText(objectUid) ? objectUid : null };
  const isOfAPack = files["installed-packs"].items
    .flatMap(namedEntriesOf)
    .some((row) => isAboutEntry(row, renameEntry));
  if (isOfAPack) change("installed-packs", { renameEntry });
  // Rows of the registry are compared by type and file name alone, without the `object_uid` that
  // goes along for installed packs.
  const isAuthoredForAPack = files["pack-registry"].items.some(({ entry_ids }) =>
    entry_ids.some(({ type, id }) => type === renamedType && id === from),
  );
  if (isAuthoredForAPack)
    change("pack-registry", { action: { kind: "rename-entry", type: renamedType, from, to } });

  // The id of a finding says which entry it is about; a finding whose id changes would show up again.
  for (const [family, followed] of [
    ["ignores:lore-review", loreFindingId],
    ["ignores:rule-integrity", ruleFindingId],
  ] as const) {
    // Ids that stay the same are dropped, so a file in which nothing moves gets no change at all.
    const moves = files[family].items
      .map(({ finding_id: id }) => ({ from: id, to: followed(id, rename, count) }))
      .filter((move) => move.from !== move.to);
    if (moves.length > 0) change(family, { action: { kind: "rekey", changes: moves } });
  }
  return { changes, leftAlone: count.leftAlone };
}

/** `<what was compared>::<entry>::<words>` */
function loreFindingId(id: string, rename: RenameContext, count: ReferenceCount): string {
  // Only the second part is an entry: for `law`, `body-cross-entry::law::near::law` becomes
  // `body-cross-entry::old-law::near::law`. It carries no type, so a clash leaves it alone.
  const parts = id.split("::");
  const [, entry] = parts;
  return entry === undefined ? id : parts.with(1, rewriteId(entry, null, rename, count)).join("::");
}

/** `<rule>::<problem>…`, or `rule-contra:<rule>:<entry>:<number>` */
function ruleFindingId(id: string, rename: RenameContext, count: ReferenceCount): string {
  // The type is known here, so renaming a place `law` does not touch a rule `law`.
  const followRule = (rule: string) => rewriteId(rule, ["rule"], rename, count);
  if (!id.startsWith("rule-contra:")) {
    const [rule = "", ...rest] = id.split("::");
    return [followRule(rule), ...rest].join("::");
  }
  const [kind, rule, entry, number, ...more] = id.split(":");
  // An id that does not have exactly four parts is kept as it is, since it would not be clear
  // which part is the entry.
  if (rule === undefined || entry === undefined || number === undefined || more.length > 0) return id;
  return [kind, followRule(rule), rewriteId(entry, null, rename, count), number].join(":");
}

/**
 * Compares by identity: `change` must hand back the very same item when nothing changed, or
 * untouched items would be saved as well.
 */
function changedOnes<Item>(items: readonly Item[], change: (item: Item) => Item): Item[] {
  return items.flatMap((item) => {
    const after = change(item);
    return after === item ? [] : after;
  });
}

function withDefault(variable: Variable, rename: RenameContext, count: ReferenceCount): Variable {
  const value = withValueReferences(variable.default, variable, rename, count);
  return value === variable.default ? variable : { ...variable, default: value };
}

/** A value is an entry's id only where its variable says so. In any other text, a link is still one. */
function withValueReferences(
  value: unknown,
  variable: Variable | undefined,
  rename: RenameContext,
  count: ReferenceCount,
): unknown {
  // Without a known target type the value is treated as text, so a bare `mill` stays and only
  // links in it can follow.
  const types = referenceTypesOf(variable);
  return types ? rewriteIds(value, types, rename, count) : rewriteReferences(value, null, rename, count);
}

/**
 * Covers a variable that holds one reference and one whose elements are references. Either gives a
 * type only when its target is named.
 */
function referenceTypesOf(variable: Variable | undefined): readonly string[] | undefined {
  if (variable?.type === "entry-reference") return variable.target_type ? [variable.target_type] : undefined;
  if (variable?.element_type !== "entry-reference" || !variable.element_target_type) return undefined;
  return [variable.element_target_type];
}

/**
 * The type of entry whose ids are the keys of each scope. `global` has no such level, and any
 * other scope needs a row here, because the lookup casts the name unchecked.
 */
const SCOPE_TYPES = { perCharacter: "character", perFaction: "faction", perPlace: "place" } as const;

function withPresetReferences(
  preset: SimPreset,
  variables: ReadonlyMap<string, Variable>,
  rename: RenameContext,
  count: ReferenceCount,
): SimPreset {
  const followValues = (values: VariableValues): VariableValues =>
    mapFields(values, (value, name) => withValueReferences(value, variables.get(name), rename, count));
  // `global` maps variable names straight to values; the other scopes have entry ids in between.
  // There the values are followed first, then the ids, each by its own type.
  const values: SimPresetValues = mapFields(preset.values, (scope, name) => {
    if (name === "global") return followValues(scope as VariableValues);
    const types = [SCOPE_TYPES[name as keyof typeof SCOPE_TYPES]];
    const entities = mapFields(scope as Record<string, VariableValues>, (held) =>
      followValues(held as VariableValues),
    );
    return mapKeys(entities, (id) => rewriteId(id, types, rename, count));
  });
  // Either end of a pair such as `mill::inn` may be an entry of any type, so with a clash each
  // matching end is counted as left alone.
  const anyType: PossibleTypes = null;
  const relationships = mapKeys(preset.relationships, (pair) =>
    pair
      .split("::")
      .map((id) => rewriteId(id, anyType, rename, count))
      .join("::"),
  );
  // Keeps the identity that `changedOnes` looks at, so an unaffected preset is not saved again.
  const isSame = values === preset.values && relationships === preset.relationships;
  return isSame ? preset : { ...preset, values, relationships };
}

function mapKeys<Value>(
  record: Record<string, Value>,
  change: (key: string) => string,
): Record<string, Value> {
  // Each key is changed once and the result kept, because `change` also counts; calling it again
  // while rebuilding would count the same reference twice.
  const keys = new Map(Object.keys(record).map((key) => [key, change(key)]));
  if ([...keys].every(([before, after]) => before === after)) return record;
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [keys.get(key), value]));
}

/**
 * A culture is named either by its own key or by a `list` step in the patterns of another.
 * `hasOwn` keeps a name like `constructor` from matching what every object inherits.
 */
function namesCulture(patterns: NamePatterns, culture: string): boolean {
  return (
    Object.hasOwn(patterns, culture) ||
    Object.values(patterns).some((steps) =>
      steps.some((step) => step.kind === "list" && step.culture === culture),
    )
  );
}
