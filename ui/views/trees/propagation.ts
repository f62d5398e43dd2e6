/** What changed in a parent, and how a child compares with it, field by field. */
import type { FrontMatter } from "../../../common/entries.ts";
import { isEmptyValue } from "../../store/rules/stored-values.ts";

/** Stands for an entry's prose beside its fields. */
export const BODY_KEY = "body";

export interface PropagatedChange {
  key: string;
  /** Absent where the field was missing. */
  prevValue: unknown;
  nextValue: unknown;
}

export interface FieldState {
  key: string;
  parentValue: unknown;
  childValue: unknown;
  childIsEmpty: boolean;
}

/** What an entry is by itself, and where it stands in its tree: never its parent's to give. */
export const NON_PROPAGATING_KEYS: ReadonlySet<string> = new Set([
  "id",
  "name",
  "entry_type",
  "object_uid",
  "created",
  "updated",
  "stub",
  "pack_origin",
  "aliases",
  "images",
  "hero_image",
  "coordinates",
  "parent_culture",
  "parent_species",
  "parent_place",
]);

export function diffPropagatedFields(change: {
  prev: FrontMatter;
  next: FrontMatter;
  prevBody: string;
  nextBody: string;
  nonPropagatingKeys: ReadonlySet<string>;
}): PropagatedChange[] {
  const { prev, next, prevBody, nextBody, nonPropagatingKeys } = change;
  const keys = new Set([...Object.keys(prev), ...Object.keys(next)]);
  const changes = [...keys]
    .filter((key) => !nonPropagatingKeys.has(key) && !isSameValue(prev[key], next[key]))
    .map((key) => ({ key, prevValue: prev[key], nextValue: next[key] }));
  if (prevBody !== nextBody) changes.push({ key: BODY_KEY, prevValue: prevBody, nextValue: nextBody });
  return changes.toSorted(byKeyBodyLast);
}

export function compareWithParentFields(pair: {
  parent: FrontMatter;
  child: FrontMatter;
  parentBody: string;
  childBody: string;
  nonPropagatingKeys: ReadonlySet<string>;
}): FieldState[] {
  const { parent, child, parentBody, childBody, nonPropagatingKeys } = pair;
  const stateOf = (key: string, parentValue: unknown, childValue: unknown): FieldState => ({
    key,
    parentValue,
    childValue,
    childIsEmpty: isEmptyValue(childValue),
  });
  return [
    ...Object.keys(parent)
      .filter((key) => !nonPropagatingKeys.has(key))
      .map((key) => stateOf(key, parent[key], child[key])),
    stateOf(BODY_KEY, parentBody, childBody),
  ].toSorted(byKeyBodyLast);
}

function byKeyBodyLast(one: { key: string }, other: { key: string }): number {
  if (one.key === BODY_KEY || other.key === BODY_KEY) return one.key === BODY_KEY ? 1 : -1;
  return one.key.localeCompare(other.key);
}

/** Values as a file's YAML gives them. */
function isSameValue(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (typeof one !== "object" || typeof other !== "object" || one === null || other === null) return false;
  if (one instanceof Date && other instanceof Date) return one.getTime() === other.getTime();
  if (Array.isArray(one) !== Array.isArray(other)) return false;
  const [keys, otherKeys] = [Object.keys(one), Object.keys(other)];
  return (
    keys.length === otherKeys.length &&
    keys.every(
      (key) =>
        Object.hasOwn(other, key) && isSameValue((one as FrontMatter)[key], (other as FrontMatter)[key]),
    )
  );
}
