/*
 * Draws one proposed field value as a list item and answers each edit with a whole new proposal
 * through `onChange`. It holds no state: options, fitness and labels are worked out on each render
 * from the proposal, the field and the mapping context. Edits take two routes. A pick from the
 * select or an alternative's button goes through `chooseFieldValue`, which can bring that value's
 * evidence with it, while text goes through `typeFieldValue`, which marks the value as the
 * person's own.
 */
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { FIELD_KINDS } from "../../entries/field-kinds.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { Select } from "../../widgets/select.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { optionsOf } from "../extraction/candidate-types.ts";
import type { ReviewField } from "./field-mapping.ts";
import { importableField, type MappingContext, storedItems } from "./field-values.ts";
import { chooseFieldValue, type ReviewProposal, typeFieldValue, withField } from "./review-proposals.ts";
import { type Attribution, SourceEvidence } from "./source-evidence.tsx";
import { storedFormOf } from "./write-plan.ts";

interface ReviewFieldRowProps {
  proposal: ReviewProposal;
  field: ReviewField;
  context: MappingContext;
  /**
   * When undefined, the quotes are shown without a caption.
   */
  attribution: Attribution | undefined;
  onChange: (next: ReviewProposal) => void;
}

/** One proposed value: its tick, the value to correct, what it would replace, and the words behind it. */
export function ReviewFieldRow({ proposal, field, context, attribution, onChange }: ReviewFieldRowProps) {
  const { fieldId, fieldName, proposedValue, currentValue, alreadyApplied, support, edited } = field;
  // Looked up by the proposal's present type, so a changed type brings other options. Without a
  // definition the list is empty and the row falls back to a text box.
  const definition = importableField(schemaOf(context.schemas, proposal.typeId), fieldId);
  const options = definition ? optionsOf(definition, context.pickList) : [];
  // The write plan asks the same function about ticked fields and refuses the whole proposal when
  // one answers undefined, so the row shows that problem before saving. The notice appears for
  // unticked values too.
  const stored = storedFormOf(proposal, field, context);
  const isUnfit = stored === undefined;
  // `stored` may be undefined here. Items with a null target are passed over as no link; a target
  // without a known name sets off the note, which warns but does not block the write.
  const leadsNowhere = storedItems(stored).some((item) => {
    const id = wikiLinkTarget(item);
    return id !== null && context.nameOf(id) === undefined;
  });
  const label = `${fieldName} of ${proposal.name}`;
  // A picked option that is not among the alternatives is handled as typed text, so it counts as
  // the person's own.
  const choose = (value: string) => onChange(chooseFieldValue(proposal, fieldId, value, context));
  const type = (value: string) => onChange(typeFieldValue(proposal, fieldId, value, context));
  return (
    <li className="import-value">
      <TickBox
        checked={field.accepted}
        disabled={alreadyApplied}
        onChange={(accepted) => onChange(withField(proposal, fieldId, (one) => ({ ...one, accepted })))}
      >
        {fieldName}
      </TickBox>
      <div className="import-value__body">
        {options.length > 0 && field.mergeMode === "replace" ? (
          <Select
            aria-label={label}
            value={proposedValue}
            options={[...new Set([...options, proposedValue])]}
            onChange={choose}
          />
        ) : field.fieldType === "long_text" ? (
          <textarea
            className="hvk-input"
            aria-label={label}
            rows={3}
            value={proposedValue}
            onChange={({ target }) => type(target.value)}
          />
        ) : (
          <TextInput aria-label={label} aria-invalid={isUnfit} value={proposedValue} onChange={type} />
        )}
        {isUnfit && (
          <SeverityNotice severity="danger" variant="plain">
            {whatItTakes(field, options)}
          </SeverityNotice>
        )}
        {leadsNowhere && <p className="hvk-note">Links to an entry that your world does not have yet.</p>}
        {field.conflicts && (
          <SeverityNotice severity={field.accepted ? "warn" : "info"} variant="plain">
            {`${field.accepted ? "Replaces" : "Keeps"}: ${currentValue}`}
          </SeverityNotice>
        )}
        {currentValue !== "" && !field.conflicts && !alreadyApplied && (
          <p className="hvk-note">{`Adds to: ${currentValue}`}</p>
        )}
        {field.alternatives.length > 0 && (
          <div className="import-value__line">
            <span className="hvk-note">Also suggested</span>
            {field.alternatives.map((alternative, at) => (
              <Button
                key={at}
                size="small"
                title={alternative.value}
                onClick={() => choose(alternative.value)}
              >
                <span className="hvk-clip">{alternative.value}</span>
                {alternative.support === "unverified" && " (not backed)"}
              </Button>
            ))}
          </div>
        )}
        <div className="import-value__line">
          {alreadyApplied && <Chip tone="ok">Already there</Chip>}
          {edited && <Chip>Your own</Chip>}
          {!edited && support === "inferred" && <Chip tone="info">Worked out</Chip>}
          {!edited && support === "unverified" && <Chip tone="warn">Not backed</Chip>}
          <SourceEvidence excerpts={field.excerpts} support={support} attribution={attribution} />
        </div>
      </div>
    </li>
  );
}

/**
 * The order matters: an empty text is answered first, as naming the allowed values would not tell
 * the person that unticking is enough. With the options `Grim` and `Sly`, the value `merry` gives
 * "This field takes only: Grim, Sly."
 */
function whatItTakes({ fieldType, proposedValue }: ReviewField, options: readonly string[]): string {
  if (proposedValue.trim() === "") return "Type a value, or leave this unticked.";
  if (options.length > 0) return `This field takes only: ${options.join(", ")}.`;
  const kind = FIELD_KINDS[fieldType];
  // Not all kinds have a `typed` entry, so `in` must come before the read. A missing or empty one
  // leads to the general sentence.
  const wanted = "typed" in kind && kind.typed;
  return wanted ? `This field takes ${wanted}.` : "This field cannot take this value.";
}
