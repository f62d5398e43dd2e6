/** A review as plain data. Each change answers a new proposal, and nothing here writes. */
import { schemaOf } from "../../store/schemas-store.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import type { ConsolidatedEntity } from "../extraction/consolidation.ts";
import type { Excerpt } from "../extraction/extraction-run.ts";
import type { CandidateMatch, EntityMatcher } from "./entity-matcher.ts";
import {
  type BackedValue,
  compare,
  mapFactsOntoSchema,
  replacesUnseen,
  type ReviewField,
  type StrandedValue,
  type ValueToMap,
} from "./field-mapping.ts";
import { type ExistingEntry, existingKey, importableField, type MappingContext } from "./field-values.ts";

export type Decision = "create" | "update" | "ignore";

export interface ReviewProposal {
  /**
   * Stays the same when name or type change. `useReview` replaces proposals by it, and matches
   * write outcomes to them by it.
   */
  key: string;
  decision: Decision;
  name: string;
  typeId: string;
  /**
   * The name as the text has it, kept apart from the editable `name`. Links between suggestions
   * are resolved by it: when "Ash" is renamed "Ashling", a link to "Ash" still finds the entry.
   */
  originalName: string;
  originalTypeId: string;
  aliases: readonly string[];
  matches: readonly CandidateMatch[];
  /** The entry that an update writes to. */
  matchEntryId: string | null;
  fields: readonly ReviewField[];
  /**
   * Values that have no place under the present type. They are kept, not dropped, so that a later
   * change of type can take them up again.
   */
  stranded: readonly StrandedValue[];
  excerpts: readonly Excerpt[];
  reasoning?: string;
  mentionChunks: readonly number[];
}

/**
 * Only a confident match makes a proposal start as an update, and then its first match is the
 * target. Otherwise it starts as a new entry, with the candidates still listed in `matches` for
 * the person to choose from.
 */
export function buildReviewProposals(
  entities: readonly ConsolidatedEntity[],
  context: MappingContext,
  matcher: Pick<EntityMatcher, "matchesFor" | "isConfidentMatch">,
): ReviewProposal[] {
  return entities.map(({ facts, ...entity }) => {
    const { typeId, name, aliases } = entity;
    const matches = matcher.matchesFor({ type: typeId, name, aliases });
    const match = matcher.isConfidentMatch(matches) ? matches[0] : undefined;
    // Without `as const` the decision would widen to a plain string and no longer fit `Decision`.
    const target = {
      decision: match ? "update" : "create",
      typeId,
      matchEntryId: match?.entryId ?? null,
    } as const;
    const schema = schemaOf(context.schemas, typeId);
    // A fact whose field cannot be imported still gets a readable label, made from its field id,
    // as it may end up among the stranded values.
    const values = facts.map((fact) =>
      asFound({ ...fact, label: importableField(schema, fact.fieldId)?.name ?? humanizeLabel(fact.fieldId) }),
    );
    return {
      ...entity,
      ...target,
      originalName: name,
      originalTypeId: typeId,
      matches,
      ...mapFactsOntoSchema(values, schema, updatedEntry(target, context), context, "no-such-field"),
    };
  });
}

/**
 * The starting state of a value: ticked unless it is unverified, not edited, and without
 * alternatives. Stranded values pass through here again when the type changes.
 */
function asFound(found: BackedValue & { fieldId: string; label: string }): ValueToMap {
  return { ...found, accepted: found.support !== "unverified", edited: false, alternatives: [] };
}

/**
 * The entry is looked up by type and id together, so the same id under another type is a different
 * key. For `create` and `ignore` the answer is undefined, and values are then compared with no
 * entry at all.
 */
export function updatedEntry(
  { decision, typeId, matchEntryId }: Pick<ReviewProposal, "decision" | "typeId" | "matchEntryId">,
  { existing }: MappingContext,
): ExistingEntry | undefined {
  return decision === "update" && matchEntryId !== null
    ? existing.get(existingKey(typeId, matchEntryId))
    : undefined;
}

/**
 * Renews what depends on the value, the type or the target entry, so it must run after a change to
 * one of these. The tick is left for the callers to decide, each by its own rule.
 */
function compared(proposal: ReviewProposal, field: ReviewField, context: MappingContext): ReviewField {
  const definition = importableField(schemaOf(context.schemas, proposal.typeId), field.fieldId);
  return { ...field, ...compare(definition, field.proposedValue, updatedEntry(proposal, context), context) };
}

/** After its decision, its match or the world has changed. */
export function refreshProposal(proposal: ReviewProposal, context: MappingContext): ReviewProposal {
  const fields = proposal.fields.map((before) => {
    const now = compared(proposal, before, context);
    // A value goes off when it is already there, or when it has only now come to replace something
    // unseen. If it did so before the refresh, the person's own tick stands.
    const isOff = now.alreadyApplied || (replacesUnseen(now) && !replacesUnseen(before));
    // A value that was already there was off for that reason alone, so its old tick says nothing
    // and the default by support applies. Turning an update with post "cook" over "Cook" into a
    // new entry ticks it again.
    return {
      ...now,
      accepted: !isOff && (before.alreadyApplied ? before.support !== "unverified" : before.accepted),
    };
  });
  return { ...proposal, fields };
}

export function changeProposalType(
  proposal: ReviewProposal,
  typeId: string,
  context: MappingContext,
): ReviewProposal {
  if (typeId === proposal.typeId) return proposal;
  // Placed and stranded values are mapped together, which is what lets a change back to the old
  // type restore its fields with their ticks and alternatives.
  const values = [
    ...proposal.fields.map((field): ValueToMap => ({
      ...field,
      label: field.fieldName,
      value: field.proposedValue,
    })),
    ...proposal.stranded.map(asFound),
  ];
  // Asks as if updating, whatever the decision is, to learn whether the chosen id also exists
  // under the new type. If not, the match is cleared and an update becomes a new entry.
  const kept = updatedEntry({ ...proposal, decision: "update", typeId }, context);
  return {
    ...proposal,
    typeId,
    decision: proposal.decision === "ignore" ? "ignore" : kept ? "update" : "create",
    matchEntryId: kept?.id ?? null,
    ...mapFactsOntoSchema(values, schemaOf(context.schemas, typeId), kept, context, "type-changed"),
  };
}

/** One of the field's alternatives, which then trades places with the proposed value; or the person's own. */
export function chooseFieldValue(
  proposal: ReviewProposal,
  fieldId: string,
  value: string,
  context: MappingContext,
): ReviewProposal {
  return withField(proposal, fieldId, (field) => {
    const { proposedValue, support, excerpts, alternatives } = field;
    const chosen = alternatives.find((alternative) => alternative.value === value);
    if (!chosen) return typed(proposal, field, value, context);
    // The filter removes the chosen value and duplicates of it. With "Guard" proposed and "Cook"
    // as alternative, choosing "Cook" leaves "Guard" as the alternative.
    const others = [{ value: proposedValue, support, excerpts }, ...alternatives].filter(
      (one) => one.value !== value,
    );
    // Support and quotes move along with the value, so the evidence shown belongs to the text it
    // stands beside.
    const evidence = { support: chosen.support, excerpts: chosen.excerpts, alternatives: others };
    const now = compared(proposal, { ...field, ...evidence, proposedValue: value, edited: false }, context);
    // A swap never ticks a field. It keeps the tick, or takes it off when the entry already holds
    // the chosen value.
    return { ...now, accepted: field.accepted && !now.alreadyApplied };
  });
}

/** For each key press: a text on its way to another must not be taken for the choice of an alternative. */
export function typeFieldValue(
  proposal: ReviewProposal,
  fieldId: string,
  value: string,
  context: MappingContext,
): ReviewProposal {
  return withField(proposal, fieldId, (field) => typed(proposal, field, value, context));
}

function typed(
  proposal: ReviewProposal,
  field: ReviewField,
  value: string,
  context: MappingContext,
): ReviewField {
  const now = compared(proposal, { ...field, proposedValue: value, edited: true }, context);
  // A value that was already there was off because there was nothing to write, so typing something
  // else ticks it: "Cook" to "Cooks" goes on. An unticked unverified "9" changed to "10" stays
  // off.
  return { ...now, accepted: !now.alreadyApplied && (field.alreadyApplied || field.accepted) };
}

/**
 * Fields with another id keep their identity. An id that no field has changes nothing, though the
 * proposal object is still new.
 */
export function withField(
  proposal: ReviewProposal,
  fieldId: string,
  change: (field: ReviewField) => ReviewField,
): ReviewProposal {
  return {
    ...proposal,
    fields: proposal.fields.map((field) => (field.fieldId === fieldId ? change(field) : field)),
  };
}

/**
 * `emptyUpdate` is counted instead of `update`, not on top of it, so the three decisions and
 * `emptyUpdate` add up to the number of proposals.
 */
export type ReviewCounts = Record<
  Decision | "emptyUpdate" | "unverified" | "alreadyApplied" | "conflicts" | "stranded",
  number
>;

export function countReview(proposals: readonly ReviewProposal[]): ReviewCounts {
  const counts = {
    create: 0,
    update: 0,
    ignore: 0,
    emptyUpdate: 0,
    unverified: 0,
    alreadyApplied: 0,
    conflicts: 0,
    stranded: 0,
  };
  for (const { decision, fields, stranded } of proposals) {
    counts[decision === "update" && !fields.some(({ accepted }) => accepted) ? "emptyUpdate" : decision] += 1;
    counts.unverified += fields.filter(({ support }) => support === "unverified").length;
    counts.alreadyApplied += fields.filter(({ alreadyApplied }) => alreadyApplied).length;
    // An unticked conflict replaces nothing, so it is left out. The unverified and already applied
    // values above count whether ticked or not.
    counts.conflicts += fields.filter(({ conflicts, accepted }) => conflicts && accepted).length;
    counts.stranded += stranded.length;
  }
  return counts;
}
