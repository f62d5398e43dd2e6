/*
 * Shows the order form for pictures from an image server and the pictures painted so far as tiles.
 * Only the chosen style and count are kept here; the run, the list on disk and the problems come
 * from `useCandidates`, which also carries out each action. An order goes out with the description
 * from the props, its pictures turn up as tiles while it runs, and a press on a tile makes that
 * one the portrait. `onPortrait` is then called by the hook, not by the tile.
 */
import { useState } from "react";

import { STYLE_PRESET_IDS } from "../../../common/ai/pictures/style-presets.ts";
import { cardPictureAddress, worldAssetUrlFor } from "../../../common/asset-url.ts";
import { counted } from "../../../common/display-words.ts";
import type { PictureMakerProps } from "../../editing/assets/picture-maker-slot.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { type Segment, Segments } from "../../widgets/segments.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { useCandidates } from "./use-candidates.ts";

const STYLES = STYLE_PRESET_IDS.map((id) => ({ value: id, label: humanizeLabel(id) }));
/**
 * Texts, because they serve as both value and label of a segment. They become numbers only when
 * the order is sent.
 */
const COUNTS: readonly Segment<string>[] = ["1", "2", "4", "10"].map((count) => ({
  value: count,
  label: count,
}));

/**
 * The row has to pass `canHaveCandidates`; the dialog checks that before it shows this component.
 */
export interface CandidatesProps {
  row: LoadedEntry;
  /** Null while there are no words to paint by, or too many. */
  description: string | null;
  /** A candidate is the entry's portrait now. */
  onPortrait: PictureMakerProps["onKept"];
}

/** Has the person's own image server paint several pictures, of which they choose one. */
export function Candidates({ row, description, onPortrait }: CandidatesProps) {
  // `isBusy` covers choosing and removing, not painting, so a finished picture can be chosen while
  // the rest are painted. `isAnyPainted` looks at the runs of all entries and holds back the
  // removal, which is not limited to this entry.
  const { candidates, painting, problem, isBusy, isAnyPainted, ...actions } = useCandidates(row, onPortrait);
  // The first preset may be undefined as far as the types know; Paint is disabled in that case.
  const [presetId, setPresetId] = useState(STYLE_PRESET_IDS[0]);
  // Has to be one of `COUNTS`, or no segment would be marked.
  const [count, setCount] = useState("4");
  const isPainting = painting?.kind === "painting";
  // Without a run, or after one that ended well, `painting` is undefined and both of these stay
  // empty.
  const failed = painting?.kind === "failed" ? painting : null;
  // A problem with choosing, removing or listing goes before the failure of the last run. The
  // detail belongs to the run, so it is shown only when the run's own message is.
  const failure = problem ?? failed?.message;
  return (
    <>
      <div className="picture-maker__order">
        <SelectField
          label="Style"
          value={presetId}
          onChange={setPresetId}
          options={STYLES}
          allowEmpty={false}
        />
        <div className="hvk-field">
          <span className="hvk-field__label">How many</span>
          <Segments label="How many" value={count} onChange={setCount} options={COUNTS} />
        </div>
        <Button
          look="primary"
          icon="sparkles"
          disabled={description === null || presetId === undefined}
          busy={isPainting}
          busyLabel="Painting…"
          onClick={() =>
            description !== null &&
            presetId !== undefined &&
            actions.paint({ description, presetId, batchSize: Number(count) })
          }
        >
          Paint
        </Button>
      </div>
      {isPainting && (
        <Spinner>
          {`Painting ${counted(painting.count, "picture")}. Each appears here when it is done, also if you leave.`}
        </Spinner>
      )}
      {failure && (
        <SeverityNotice severity="danger" live>
          {failure}
          {!problem && failed?.detail && (
            <details>
              <summary>What is wrong</summary>
              <code className="hvk-code">{failed.detail}</code>
            </details>
          )}
        </SeverityNotice>
      )}
      {candidates.length > 0 && (
        <>
          <p className="hvk-note">Press a picture to make it the portrait.</p>
          <div className="picture-maker__candidates">
            {candidates.map((candidate) => (
              <button
                key={candidate.path}
                type="button"
                className="hvk-picker__tile"
                disabled={isBusy}
                aria-label={`Make picture ${candidate.candidateIdx + 1} of batch ${candidate.batchN + 1} the portrait`}
                onClick={() => actions.promote(candidate)}
              >
                <img src={cardPictureAddress(worldAssetUrlFor(candidate.path))} alt="" loading="lazy" />
              </button>
            ))}
          </div>
          <Button look="quiet" icon="trash-2" disabled={isBusy || isAnyPainted} onClick={actions.removeAll}>
            Remove all candidates…
          </Button>
        </>
      )}
    </>
  );
}
