/*
 * The pencil button takes a snapshot of the relationship and its partner edge from the store at
 * the moment of opening, and the form edits against that snapshot. Saving and removing both go
 * through one wrapper, which closes the form on success and on failure reads the edges again
 * through the bridge. If that reading differs from the snapshot, the person chooses between the
 * saved version and their own words. Either choice makes the newer reading the snapshot for the
 * next attempt.
 */
import { dequal } from "dequal";
import { useEffect, useRef, useState, type FormEvent } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { EdgePairPlan } from "../../store/edge-pairs.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { Button } from "../../widgets/button.tsx";
import { ChangedElsewhere } from "../../widgets/changed-elsewhere.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import {
  changeRelationship,
  openRelationship,
  readRelationshipAgain,
  removeRelationship,
} from "./relationship-saves.ts";
import { RelationshipScoreSlider } from "./score-slider.tsx";

export interface EditRelationshipPopoverProps {
  edgeId: string;
  /** Names the relationship, here and in the Bin. */
  label: string;
  disabled?: boolean | undefined;
}

/** The score and the notes of a relationship, for both of its sides, and the way to the Bin. */
export function EditRelationshipPopover({ edgeId, label, disabled }: EditRelationshipPopoverProps) {
  // The popover is open exactly while this holds a plan. An edge that the store no longer has
  // gives null, so the popover stays shut. Closing unmounts the form and drops what was typed.
  const [opened, setOpened] = useState<EdgePairPlan | null>(null);
  return (
    <Popover
      label={label}
      modal
      open={opened !== null}
      onOpenChange={(opens) => setOpened(opens ? (openRelationship(edgeId) ?? null) : null)}
      data-testid="edit-relationship"
      trigger={
        <IconButton
          small
          icon="pencil"
          label={`Change “${label}”`}
          disabled={disabled}
          data-testid="edit-relationship-open"
        />
      }
    >
      {opened && <EditRelationshipForm opened={opened} label={label} onDone={() => setOpened(null)} />}
    </Popover>
  );
}

interface EditRelationshipFormProps {
  opened: EdgePairPlan;
  label: string;
  onDone: () => void;
}

function EditRelationshipForm({ opened: first, label, onDone }: EditRelationshipFormProps) {
  // `first` stays what the popover was opened with; comparing the two by identity tells `save`
  // whether a newer reading was adopted.
  const [opened, setOpened] = useState(first);
  /** What another program has saved since. */
  const [rival, setRival] = useState<EdgePairPlan>();
  // A ref, because the cleanup below closes over the first render and would see only the initial
  // value of a state.
  const wasRefused = useRef(false);
  // The lists behind the form learn of it once nobody writes in them.
  useEffect(() => () => void (wasRefused.current && useRelationshipEdgesStore.getState().refresh()), []);
  const { edge } = opened;
  // Undefined until the slider moves. The two sides may hold different scores, and saving notes
  // alone must leave each its own.
  const [score, setScore] = useState<number>();
  const [notes, setNotes] = useState(edge.notes ?? "");
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  // A slider moved away and back still counts as a change, while notes typed back to their old
  // text do not.
  const isChanged = score !== undefined || notes !== (edge.notes ?? "");

  async function attempt(failure: string, action: () => Promise<void>): Promise<void> {
    setBusy(true);
    setProblem(null);
    try {
      await action();
      onDone();
    } catch (error) {
      wasRefused.current = true;
      // Three results are possible: a plan, undefined when the edge is gone, or `opened` itself
      // when the reading fails. The last equals the snapshot, so only the error is shown and no
      // choice is offered.
      const now = await readRelationshipAgain(opened).catch(() => opened);
      setRival(dequal(now?.drafts, opened.drafts) ? undefined : now);
      setProblem(withReason(`${failure}:`, now ? error : "this relationship was removed elsewhere."));
      setBusy(false);
    }
  }
  // Leaves score and notes alone, so keeping one's own words needs nothing more than this.
  const adopt = (saved: EdgePairPlan) => {
    setOpened(saved);
    setRival(undefined);
    setProblem(null);
  };
  const save = (event: FormEvent) => {
    event.preventDefault();
    if (isChanged && !isBusy) {
      // Undefined lets `changeRelationship` look in the store. After an adoption the store still
      // has the older edges, so the adopted plan must be handed over itself.
      const current = opened === first ? undefined : opened;
      void attempt("Nothing was saved", () => changeRelationship(opened, { notes, score }, current));
    }
  };

  return (
    <form className="relationship-form" onSubmit={save}>
      <h2 className="hvk-eyebrow">{label}</h2>
      <RelationshipScoreSlider score={score ?? edge.score} onChange={setScore} />
      <TextAreaField label="Notes" rows={3} value={notes} onChange={setNotes} />
      {rival ? (
        <ChangedElsewhere
          what="This relationship"
          onShowSaved={() => {
            // Back to undefined, so that the slider follows the adopted edge and the score no
            // longer counts as changed.
            setScore(undefined);
            setNotes(rival.edge.notes ?? "");
            adopt(rival);
          }}
          onKeepMine={() => adopt(rival)}
        />
      ) : (
        problem && (
          <SeverityNotice severity="danger" live>
            {problem}
          </SeverityNotice>
        )
      )}
      <div className="hvk-actions relationship-form__foot">
        <Button
          look="danger"
          disabled={isBusy}
          onClick={() =>
            void attempt("Nothing was moved to the Bin", () => removeRelationship(opened, label))
          }
          data-testid="edit-relationship-remove"
        >
          Move to Bin
        </Button>
        <Button look="quiet" disabled={isBusy} onClick={onDone}>
          Not now
        </Button>
        <Button
          look="primary"
          type="submit"
          busy={isBusy}
          disabled={!isChanged}
          data-testid="edit-relationship-save"
        >
          Save
        </Button>
      </div>
    </form>
  );
}
