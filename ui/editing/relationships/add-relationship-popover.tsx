/*
 * Offers a button whose popover holds a form for relating one entry to another. The form collects
 * target, type, score, mode and notes; on submit, planRelationshipEdges turns them into edges and
 * addRelationship saves these together. Only after the save does the form report back, which
 * closes the popover and then tells the caller. A failure keeps the form open with its input, so
 * that it can be sent again.
 */
import { useMemo, useState, type FormEvent } from "react";

import type { RelationshipType } from "../../../common/relationships.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useRelationshipTypesStore } from "../../store/relationship-types-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { RadioList, type RadioChoice } from "../../widgets/radio-list.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { OfferedEntries } from "../form/fields/link-fields.tsx";
import { planRelationshipEdges, type AddRelationshipMode } from "./relationship-plan.ts";
import { addRelationship } from "./relationship-saves.ts";
import { relationshipTypeChoices } from "./relationship-words.ts";
import { RelationshipScoreSlider } from "./score-slider.tsx";

/**
 * Describes the first planned edge only, even when the chosen mode made a second one for the other
 * side.
 */
export interface AddedRelationship {
  edgeId: string;
  targetId: string;
  type: string;
  score: number;
}

export interface AddRelationshipPopoverProps {
  sourceId: string;
  disabled?: boolean | undefined;
  onAdded?: ((added: AddedRelationship) => void) | undefined;
}

/** A button that relates an entry to another one. */
export function AddRelationshipPopover({ sourceId, disabled, onAdded }: AddRelationshipPopoverProps) {
  // The open state is held here because the form has to close the popover itself, both after a
  // save and on "Not now".
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover
      label="Add a relationship"
      modal
      open={isOpen}
      onOpenChange={setOpen}
      data-testid="add-relationship"
      trigger={
        <Button look="quiet" size="small" icon="plus" disabled={disabled} data-testid="add-relationship-open">
          Add a relationship
        </Button>
      }
    >
      <AddRelationshipForm
        sourceId={sourceId}
        onDismiss={() => setOpen(false)}
        onAdded={(added) => {
          // Closes before it tells the caller, so whatever the caller does next finds the popover
          // already told to close.
          setOpen(false);
          onAdded?.(added);
        }}
      />
    </Popover>
  );
}

/**
 * Lets any entry be offered as a target; the picker itself leaves out the source, so an entry
 * cannot be related to itself.
 */
const ANY_ENTRY = { source_mode: "any" } as const;

interface AddRelationshipFormProps {
  sourceId: string;
  onDismiss: () => void;
  onAdded: (added: AddedRelationship) => void;
}

function AddRelationshipForm({ sourceId, onDismiss, onAdded }: AddRelationshipFormProps) {
  useLoaded(useRelationshipTypesStore);
  // Decides only whether the hint about family shows. A source that is not found counts as no
  // character.
  const isCharacter = useWorldStore(({ entries }) => findEntryById(entries, sourceId)?.type === "character");
  const types = useRelationshipTypesStore((state) => state.types);
  const typesById = useMemo(() => new Map(types.map((type) => [type.id, type])), [types]);
  const [targetId, setTargetId] = useState<string | null>(null);
  const [typeId, setTypeId] = useState<string>();
  /** Until the person chooses, both follow the type. */
  const [ownScore, setOwnScore] = useState<number>();
  const [ownMode, setOwnMode] = useState<AddRelationshipMode>();
  const [notes, setNotes] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  const type = typeId === undefined ? undefined : typesById.get(typeId);
  // Undefined both when the type names no inverse and when the named one is not among the loaded
  // types. In either case the mode falls back to "mirror" and the paired choice is disabled.
  const inverse = type?.inverse_id === undefined ? undefined : typesById.get(type.inverse_id);
  // Uses `??` so that a score of 0 set by hand holds: with a default of 40 and an own score of 0,
  // the result is 0. A type without a default starts at 0.
  const score = ownScore ?? type?.default_score ?? 0;
  const mode = ownMode ?? (inverse ? "paired-inverse" : "mirror");

  async function add(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Narrows the target and the type for the code below, and stops a second submit while the
    // first is still saving, which would add the relationship twice.
    if (targetId === null || !type || isBusy) return;
    setBusy(true);
    setProblem(null);
    // Declared outside the try so that the catch can read it. It is still 0 when the planning
    // itself throws, and then the bare message is shown.
    let count = 0;
    try {
      const edges = planRelationshipEdges(mode, {
        sourceId,
        targetId,
        type,
        score,
        notes,
        typesById,
        // Handed in as a function because the plan may need an id for more than one edge.
        newId: () => crypto.randomUUID(),
      });
      count = edges.length;
      await addRelationship(edges);
      // Reached only when the save went through. The busy state is not reset on this path, because
      // onAdded closes the popover.
      onAdded({ edgeId: edges[0]!.id, targetId, type: type.id, score });
    } catch (error) {
      const message = messageOf(error);
      // With two edges the person could wonder whether one side was kept, so the message says that
      // neither was.
      setProblem(count === 2 ? `Neither relationship was saved (${message}).` : message);
      // Makes the form usable again, with everything that was filled in still there.
      setBusy(false);
    }
  }

  return (
    <form className="relationship-form" onSubmit={(event) => void add(event)}>
      <OfferedEntries field={ANY_ENTRY} allEntryTypes={[]} onLink={setTargetId}>
        {(choose) => (
          <LinkPicker
            label="Related to"
            value={targetId}
            excludedIds={[sourceId]}
            onChange={(entry) => (entry ? choose(entry.id) : setTargetId(null))}
            data-testid="add-relationship-target"
          />
        )}
      </OfferedEntries>
      <SelectField
        label="How"
        hint={isCharacter ? "Parents, siblings and partners are under “Kin and allegiance”." : undefined}
        value={typeId}
        emptyLabel="Choose what they are"
        options={relationshipTypeChoices(types)}
        onChange={(chosen) => {
          setTypeId(chosen);
          // A mode chosen for the previous type may not fit this one: "paired-inverse" needs a
          // counterpart. Clearing it brings back the default for the new type. A score set by hand
          // is kept, so after the slider was moved, a new type's default score no longer applies.
          setOwnMode(undefined);
        }}
        data-testid="add-relationship-type"
      />
      {type && (
        <>
          <RelationshipScoreSlider score={score} onChange={setOwnScore} />
          <div data-testid="add-relationship-mode">
            <RadioList
              label="Who it holds for"
              value={mode}
              onChange={setOwnMode}
              options={modeChoices(type, inverse)}
            />
          </div>
        </>
      )}
      <TextAreaField label="Notes" optional rows={2} value={notes} onChange={setNotes} />
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      <div className="hvk-actions relationship-form__foot">
        <Button look="quiet" disabled={isBusy} onClick={onDismiss}>
          Not now
        </Button>
        <Button
          look="primary"
          type="submit"
          busy={isBusy}
          disabled={targetId === null || !type}
          data-testid="add-relationship-save"
        >
          Add
        </Button>
      </div>
    </form>
  );
}

/**
 * Words each mode with the chosen type's own labels. For a type "Mentor" with the inverse
 * "Student", the paired choice reads "Mentor here, Student there."; without an inverse it stays in
 * the list, disabled, and its note says why.
 */
function modeChoices(
  { label }: RelationshipType,
  inverse: RelationshipType | undefined,
): RadioChoice<AddRelationshipMode>[] {
  return [
    {
      value: "paired-inverse",
      label: "Each in their own way",
      note: inverse ? `${label} here, ${inverse.label} there.` : `“${label}” has no counterpart.`,
      disabled: !inverse,
    },
    { value: "mirror", label: "Both the same", note: `${label} here and there.` },
    { value: "independent", label: "This side only", note: `${label} here, nothing there.` },
  ];
}
