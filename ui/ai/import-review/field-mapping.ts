/** Lays proposed values onto the fields of a type. A value that fits none is kept aside, never dropped. */
import { type FactSupport, SUPPORT_RANK } from "../../../common/ai/proposals/extraction.ts";
import type { Schema, SchemaFieldDef, SchemaFieldType } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { HIDDEN_BY_FILTER } from "../../store/rules/visible-entries.ts";
import { mergeExcerpts } from "../extraction/consolidation.ts";
import type { Excerpt } from "../extraction/extraction-run.ts";
import {
  displayValue,
  type ExistingEntry,
  importableField,
  type MappingContext,
  type MergeMode,
  mergeModeOf,
  missingItems,
  readValue,
  splitItems,
  storedItems,
} from "./field-values.ts";

/**
 * A value with the passages it was read from and how well they bear it out.
 */
export interface BackedValue {
  value: string;
  support: FactSupport;
  excerpts: readonly Excerpt[];
}

/**
 * A value on its way to a field. `fieldId` is only what was proposed; the type may have no such
 * field, and then `label` is what the reader sees. `alternatives` are other readings that lost to
 * this one.
 */
export interface ValueToMap extends BackedValue {
  fieldId: string;
  label: string;
  accepted: boolean;
  edited: boolean;
  alternatives: readonly BackedValue[];
}

/** How a proposed value stands to what the entry holds. */
interface Comparison {
  /** For the screen; empty for a new entry. */
  currentValue: string;
  alreadyApplied: boolean;
  /** Writing it would replace another value. */
  conflicts: boolean;
}

export interface ReviewField extends Comparison {
  fieldId: string;
  fieldName: string;
  fieldType: SchemaFieldType;
  proposedValue: string;
  /** The tick. */
  accepted: boolean;
  /** The person typed the value. */
  edited: boolean;
  mergeMode: MergeMode;
  support: FactSupport;
  excerpts: readonly Excerpt[];
  alternatives: readonly BackedValue[];
}

/**
 * Keeps its own label and excerpts, since there is no field definition to take a name from.
 */
export interface StrandedValue extends BackedValue {
  fieldId: string;
  label: string;
  reason: "no-such-field" | "type-changed";
}

/**
 * Works in two passes: values are first gathered by field, joining those that meet in one, and
 * only then compared with the entry, so that the comparison sees the joined value. Without
 * `existing`, as for a new entry, nothing conflicts and the ticks stay as they came.
 */
export function mapFactsOntoSchema(
  values: readonly ValueToMap[],
  schema: Schema | undefined,
  existing: ExistingEntry | undefined,
  context: MappingContext,
  reason: StrandedValue["reason"],
): { fields: ReviewField[]; stranded: StrandedValue[] } {
  // A map keeps the place of a key that is set again, so fields come in the order in which their
  // first value did.
  const gathered = new Map<SchemaFieldDef, ValueToMap>();
  const stranded: StrandedValue[] = [];
  for (const one of values) {
    const { fieldId, label, alternatives } = one;
    // A value must both name a field and be readable by it. If not, it is set aside along with its
    // alternatives, each as a stranded value of its own under the same label.
    const field = importableField(schema, fieldId);
    if (field && readValue(field, one.value, context) !== undefined) {
      const held = gathered.get(field);
      gathered.set(field, held ? merge(held, one, field, context) : one);
    } else
      stranded.push(
        ...[evidenceOf(one), ...alternatives].map((value) => ({ ...value, fieldId, label, reason })),
      );
  }
  const fields = [...gathered].map(([field, one]): ReviewField => {
    // A tick survives only if there is something to write and the reader can see what it replaces.
    const comparison = compare(field, one.value, existing, context);
    return {
      fieldId: field.id,
      fieldName: field.name,
      fieldType: field.type,
      proposedValue: one.value,
      ...comparison,
      accepted: one.accepted && !comparison.alreadyApplied && !replacesUnseen(comparison),
      edited: one.edited,
      mergeMode: mergeModeOf(field),
      support: one.support,
      excerpts: one.excerpts,
      alternatives: one.alternatives,
    };
  });
  return { fields, stranded };
}

/** Nothing that the reader cannot see is replaced unless they tick it themselves. */
export const replacesUnseen = ({ conflicts, currentValue }: Comparison): boolean =>
  conflicts && currentValue === HIDDEN_BY_FILTER;

const evidenceOf = ({ value, support, excerpts }: BackedValue): BackedValue => ({ value, support, excerpts });
const isBacked = ({ support }: BackedValue): boolean => support !== "unverified";

/**
 * Joins two values for the same field; both were readable on their own. The result takes tick and
 * edited mark from the value that leads.
 */
function merge(
  held: ValueToMap,
  next: ValueToMap,
  field: SchemaFieldDef,
  context: MappingContext,
): ValueToMap {
  // The second value is not lost but offered as an alternative to the first, ahead of its own
  // alternatives.
  const offering = (first: ValueToMap, second: ValueToMap): ValueToMap => ({
    ...first,
    alternatives: [...first.alternatives, evidenceOf(second), ...second.alternatives],
  });
  // A field that holds one thing keeps the value that came first.
  if (mergeModeOf(field) === "replace") return offering(held, next);
  // Joined to a backed value, an unbacked one would be written under that one's tick.
  if (isBacked(held) !== isBacked(next)) return isBacked(held) ? offering(held, next) : offering(next, held);
  // `splitItems` also drops doubles: "Oda, Vane" and "Vane, Ilse" become three items. The support
  // with the lower rank is kept for the whole.
  return {
    ...held,
    value: splitItems(field, `${held.value}, ${next.value}`, context).join(", "),
    support: SUPPORT_RANK[next.support] < SUPPORT_RANK[held.support] ? next.support : held.support,
    excerpts: mergeExcerpts([...held.excerpts, ...next.excerpts]),
    alternatives: [...held.alternatives, ...next.alternatives],
  };
}

/**
 * For a list, a proposal conflicts with nothing, as it only adds. Where "Red" is stored in a field
 * for one thing, "Blue" conflicts and "Red" is already applied.
 */
export function compare(
  field: SchemaFieldDef | undefined,
  text: string,
  existing: ExistingEntry | undefined,
  context: MappingContext,
): Comparison {
  const stored = field && existing && ownValue(existing.values, field.id);
  // An empty text, null or empty list counts as nothing held, so filling it replaces nothing.
  if (!field || !existing || storedItems(stored).length === 0) {
    return { currentValue: "", alreadyApplied: false, conflicts: false };
  }
  const value = readValue(field, text, context);
  // Written by hand, a date may lack its era.
  const held = field.type === "date" ? readValue(field, asText(stored), context) : stored;
  // Applied means that the entry lacks none of the items. It may hold more: "Vane" is applied
  // where "Oda" and "Vane" are stored.
  const alreadyApplied = value !== undefined && missingItems(value, held).length === 0;
  // Visible and stored are compared by identity. A list that the reader sees only in part is
  // another array, and so counts as hidden.
  return {
    currentValue:
      ownValue(existing.visible, field.id) === stored ? displayValue(stored, context) : HIDDEN_BY_FILTER,
    alreadyApplied,
    conflicts: !alreadyApplied && mergeModeOf(field) === "replace",
  };
}
