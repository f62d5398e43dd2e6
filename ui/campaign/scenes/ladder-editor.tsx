/** The steps by which the table is told of an entry. */
import { Fragment, useState } from "react";
import { Button } from "../../widgets/button.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { type Patch, patchedRecord } from "../../store/rules/patched-record.ts";
import { MediaField } from "../board/media-field.tsx";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import { CampaignSection, Seen } from "../section-card.tsx";
import type { Ladder, Rung } from "../store/scene-deck.ts";
import { removeRung } from "./deck-edits.ts";
import { presentationRungRows } from "./deck-view.ts";
import type { EntryPiece } from "./live-stage.ts";
import type { PieceProps } from "./piece-editors.tsx";
import { TwoStepDestroyButton } from "./two-step-destroy-button.tsx";
import { editItem } from "./use-scene.ts";

/**
 * Makes a new object and a new lines array each time, so no two rungs share them. As it stands,
 * such a rung tells players nothing: preparedBoxes finds neither name, text nor art in it.
 */
export const newRung = (): Rung => ({ label: "", lines: [], includesEntryProse: false });

/**
 * Holds only which rung is open and which remove button is armed. The ladder itself comes from the
 * item, and each edit builds a new one and hands it to setLadder.
 */
export function LadderEditor({ scene, item }: PieceProps<EntryPiece>) {
  const { ladder } = item;
  // A single rung starts open, several start closed. This is read when the editor mounts and does
  // not follow later changes to the ladder.
  const [open, setOpen] = useState<number | null>(ladder.rungs.length === 1 ? 0 : null);
  // One value serves all the rungs, so arming the button of one disarms that of another.
  const [armed, setArmed] = useState<string | null>(null);
  // The stage counts rungs, so taking one out would step the table on to what it has not been told.
  const isOnTable = useLiveStage().live?.liveSceneUid === scene.scene_uid;
  // Replaces the ladder whole, so a caller must spread the old one or lose the fields it does not
  // mean to change, such as preparedRungIndex.
  const setLadder = (next: Ladder) => editItem(scene, item, { ladder: next });

  function add(): void {
    // A new rung goes at the end, where it shifts no index. The prepared rung and the live stage
    // both count by index, which is why adding is allowed while the Scene is on the table and
    // removing is not.
    setLadder({ ...ladder, rungs: [...ladder.rungs, newRung()] });
    // The length from before the addition is the index of the new rung: with two rungs there, the
    // new one stands at index 2 and opens.
    setOpen(ladder.rungs.length);
  }

  return (
    <CampaignSection
      title="What they are told"
      actions={
        <Button look="quiet" size="small" icon="plus" onClick={add}>
          Add rung
        </Button>
      }
    >
      {ladder.rungs.length === 0 && (
        <p className="hvk-note">Without a rung, the table is told nothing of this entry.</p>
      )}
      {presentationRungRows(ladder).map(({ index, label, prepared, nameSentence, artSentence }) => {
        // The rows are made from this same ladder, and each index must point into its rungs; the
        // assertion rests on that.
        const rung = ladder.rungs[index]!;
        // Copies the array with one rung exchanged and leaves the old ladder as it was. The patch
        // names only the fields that change, so the others of that rung stay.
        const change = (patch: Patch<Rung>) =>
          setLadder({ ...ladder, rungs: ladder.rungs.with(index, patchedRecord(rung, patch)) });
        // Marks the rung that the entry opens with, not the one a live table has reached. Play
        // only steps upwards from there: with the prepared index at 1 of three rungs, rung 0 is
        // skipped, 1 comes first and 2 comes later.
        const seenBy = prepared ? "players" : "gm";
        return (
          <Fragment key={index}>
            <button
              type="button"
              className="hvk-cue"
              data-seen={seenBy}
              aria-expanded={open === index}
              onClick={() => setOpen(open === index ? null : index)}
            >
              <span className="hvk-count">{index + 1}</span>
              <span className="hvk-cue__text">
                <b className="hvk-clip">{label}</b>
                <span className="hvk-note">{nameSentence}</span>
              </span>
              <Seen by={seenBy}>
                {prepared ? "First" : index < ladder.preparedRungIndex ? "Skipped" : "Later"}
              </Seen>
            </button>
            {open === index && (
              <div className="hvk-stack scene-rung">
                <TextField
                  label="Your name for this rung"
                  placeholder="A figure on the road"
                  value={rung.label}
                  onChange={(next) => change({ label: next })}
                />
                <TextField
                  label="What they may call it"
                  optional
                  value={rung.shownName ?? ""}
                  onChange={(name) => change({ shownName: name.trimStart() || undefined })}
                />
                <TextAreaField
                  label="What they read"
                  rows={3}
                  value={rung.lines.join("\n")}
                  onChange={(text) => change({ lines: text === "" ? [] : text.split("\n") })}
                />
                <TickBox
                  checked={rung.includesEntryProse}
                  onChange={(includesEntryProse) => change({ includesEntryProse })}
                >
                  The whole entry, for those who may read it
                </TickBox>
                <div title={artSentence}>
                  <MediaField
                    label="Portrait"
                    kind="image"
                    path={rung.artRef}
                    onChange={(artRef) => change({ artRef })}
                  />
                </div>
                <div className="hvk-actions">
                  {!prepared && (
                    <Button size="small" onClick={() => setLadder({ ...ladder, preparedRungIndex: index })}>
                      Tell this first
                    </Button>
                  )}
                  {!isOnTable && (
                    <TwoStepDestroyButton
                      armed={armed}
                      armedKey={String(index)}
                      setArmed={setArmed}
                      label="Remove rung"
                      armedLabel="Remove for good"
                      cancelLabel="Keep"
                      onDestroy={() => {
                        // Rungs have no uid of their own, so the one to remove is named by its
                        // index in the ladder of this render.
                        setLadder(removeRung(ladder, index));
                        // The rungs after the removed one move down, so an index left open would
                        // now belong to another: with rung 1 of three gone, the former rung 2
                        // would stand open in its place.
                        setOpen(null);
                      }}
                    />
                  )}
                </div>
              </div>
            )}
          </Fragment>
        );
      })}
    </CampaignSection>
  );
}
