/*
 * Draws one proposal with its decision, name, type, aliases and values, and keeps no state of its
 * own. Each control builds a whole new proposal and passes it to `onChange`; the change shows once
 * that proposal comes back as a prop. A new decision or target goes through `refreshProposal` and
 * a new type through `changeProposalType`, while a typed name or a removed alias is a plain copy.
 * The matches are worked out on each render from the current name, type and aliases, and feed both
 * the list of targets and the hint below the name.
 */
import { memo } from "react";

import { schemaOf } from "../../store/schemas-store.ts";
import { EntryTypeLabel } from "../../widgets/entry-type-label.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Segments } from "../../widgets/segments.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import type { EntityMatcher } from "./entity-matcher.ts";
import type { MappingContext } from "./field-values.ts";
import { ReviewFieldRow } from "./review-field-row.tsx";
import {
  changeProposalType,
  type Decision,
  refreshProposal,
  type ReviewProposal,
} from "./review-proposals.ts";
import { type Attribution, SourceEvidence } from "./source-evidence.tsx";

interface ProposalSectionProps {
  /**
   * Never changed in place: `memo` compares props by identity, so a proposal altered in itself
   * would not be drawn again.
   */
  proposal: ReviewProposal;
  context: MappingContext;
  matcher: EntityMatcher;
  /** Why it was not written. */
  problem: string | undefined;
  attribution: Attribution | undefined;
  /**
   * Takes the complete next proposal, not just what changed in it.
   */
  onChange: (next: ReviewProposal) => void;
}

/** One suggested entry, and all that can be decided about it. */
export const ProposalSection = memo(function ProposalSection(props: ProposalSectionProps) {
  const { proposal, context, matcher, problem, attribution, onChange } = props;
  const { decision, name, typeId, aliases, matchEntryId, fields, stranded } = proposal;
  // With the name field emptied, the heading and the labels for screen readers fall back to the
  // name first found.
  const title = name.trim() || proposal.originalName;
  // A type without a schema in the context still gets a readable label, made from its id.
  const typeName = schemaOf(context.schemas, typeId)?.name ?? humanizeLabel(typeId);
  // Looked up as it is called now, so that typing an entry's name or changing the type finds that entry.
  const matches = matcher.matchesFor({ type: typeId, name, aliases }).map(({ entryId }) => entryId);
  // The chosen entry stays in the list even if a new name no longer matches it, or the select
  // would have a value without an option. With matches a and b, a choice of c gives a, b, c; a
  // choice of a, or none, gives a, b. An empty list disables "Add to an entry", so that an update
  // cannot be chosen without a target.
  const targets = [...new Set([...matches, matchEntryId ?? []].flat())].map((value) => ({
    value,
    label: context.nameOf(value, typeId) ?? "An entry that is gone",
  }));
  // Sets the decision and, for an update, its target: the entry given, else the one chosen before,
  // else the best match. For the other decisions `matchEntryId` stays as it was, so that going
  // from update to ignore and back finds the same entry again. The refresh is needed because what
  // a value conflicts with, or whether it is already there, depends on the entry it is laid
  // against.
  const aim = (next: Decision, entryId = matchEntryId ?? matches[0] ?? null) =>
    onChange(
      refreshProposal(
        { ...proposal, decision: next, matchEntryId: next === "update" ? entryId : matchEntryId },
        context,
      ),
    );

  // An ignored proposal shrinks to its header, where the decision can still be taken back; its
  // values remain in the proposal. Aliases are shown only for a new entry. Stranded values are
  // keyed by position, as several may share label and text.
  return (
    <section className="import-proposal" aria-label={title} data-testid="import-proposal">
      <header className="import-proposal__head">
        <div>
          <EntryTypeLabel type={typeId} label={typeName} />
          <h3>{title}</h3>
        </div>
        <Segments
          label={`What to do with ${title}`}
          value={decision}
          onChange={(next) => aim(next)}
          options={[
            { value: "create", label: "New entry" },
            { value: "update", label: "Add to an entry", disabled: targets.length === 0 },
            { value: "ignore", label: "Ignore" },
          ]}
        />
      </header>
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      {decision !== "ignore" && (
        <>
          <div className="import-value__line">
            {proposal.reasoning && <p className="hvk-note">{proposal.reasoning}</p>}
            <SourceEvidence excerpts={proposal.excerpts} support="stated" attribution={attribution} />
          </div>
          <div className="hvk-fields">
            {decision === "update" ? (
              <SelectField
                label="Add to"
                value={matchEntryId}
                onChange={(entryId) => aim("update", entryId)}
                options={targets}
                allowEmpty={false}
              />
            ) : (
              <TextField
                label="Name"
                value={name}
                onChange={(typed) => onChange({ ...proposal, name: typed })}
                hint={
                  targets.length > 0 &&
                  `You already have: ${targets
                    .slice(0, 3)
                    .map(({ label }) => label)
                    .join(", ")}`
                }
              />
            )}
            <SelectField
              label="Type"
              value={typeId}
              onChange={(type) => type && onChange(changeProposalType(proposal, type, context))}
              options={context.schemas.map(({ id, name: label }) => ({ value: id, label }))}
              allowEmpty={false}
            />
          </div>
          {decision === "create" && aliases.length > 0 && (
            <div className="import-value__line">
              <span className="hvk-note">Also called</span>
              {aliases.map((alias) => (
                <Tag
                  key={alias}
                  onRemove={() => onChange({ ...proposal, aliases: aliases.filter((one) => one !== alias) })}
                >
                  {alias}
                </Tag>
              ))}
            </div>
          )}
          {fields.length > 0 && (
            <ul className="import-values">
              {fields.map((field) => (
                <ReviewFieldRow
                  key={field.fieldId}
                  {...{ proposal, field, context, attribution, onChange }}
                />
              ))}
            </ul>
          )}
          {decision === "update" && !fields.some(({ accepted }) => accepted) && (
            <p className="hvk-note">Nothing is ticked, so this entry stays as it is.</p>
          )}
          {stranded.length > 0 && (
            <div className="import-stranded">
              <p className="hvk-note">{`No field of the type “${typeName}” takes these, so they are not saved:`}</p>
              {stranded.map(({ label, value, excerpts, support }, at) => (
                <div key={at} className="import-value__line">
                  <span>{`${label}: ${value}`}</span>
                  <SourceEvidence excerpts={excerpts} support={support} attribution={attribution} />
                </div>
              ))}
            </div>
          )}
        </>
      )}
    </section>
  );
});
