/*
 * Lets a person describe a picture and have it made in one of two ways. With their own image
 * server, `Candidates` takes over ordering and choosing, and the dialog only supplies the words.
 * With Tavro AI, `usePictureMaker` leads from setup through drawing to a preview, which is then
 * kept or discarded. Both ways share one description, which is also stored outside the component
 * so that it outlives the dialog.
 */
import { useState } from "react";

import type { PictureShape } from "../../../common/ai/ai-call.ts";
import { MAX_PICTURE_PROMPT_CHARS } from "../../../common/ai/pictures/picture-maker.ts";
import type { PictureMakerProps } from "../../editing/assets/picture-maker-slot.ts";
import { SignInLink } from "../../account/account-links.tsx";
import { bridge } from "../../bridge/devadidov.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { type Segment, Segments } from "../../widgets/segments.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { AiStatusNotice, useAiStatus } from "../ai-status.tsx";
import { Candidates } from "./candidates.tsx";
import { canHaveCandidates } from "./use-candidates.ts";
import { pictureFailureSentence } from "./picture-failures.ts";
import { usePictureMaker } from "./use-picture-maker.ts";

const SHAPES: readonly Segment<PictureShape>[] = [
  { value: "portrait", label: "Portrait" },
  { value: "square", label: "Square" },
  { value: "landscape", label: "Landscape" },
];

/**
 * Offered only where the entry can have candidates and no drawing is under way; elsewhere Tavro AI
 * is the one way.
 */
const MAKERS: readonly Segment<"own-server" | "tavro">[] = [
  { value: "own-server", label: "Your image server" },
  { value: "tavro", label: "Tavro AI" },
];

/** By entry. A dialog that is closed by a slip must not take a long description with it. */
const unfinished = new Map<string, string>();
// The keys are entry ids alone, and another world may have an entry with the same id.
resetWithWorld(() => unfinished.clear());

/** Has a picture drawn for an entry. Nothing is saved until it is kept. */
export function PictureMakerDialog(props: PictureMakerProps) {
  const { entryId, owner } = props;
  // Drops the stored words once a drawn picture is kept. A candidate that becomes the portrait
  // reports to `props.onKept` directly, so its description stays.
  const onKept = (path: string) => {
    unfinished.delete(entryId);
    props.onKept(path);
  };
  // `onKept` has to come after the spread, or the one from the props would win and the stored
  // words would never be dropped.
  const { state, notice, generate, keep, discard } = usePictureMaker({ ...props, onKept });
  const ai = useAiStatus();
  const [description, setDescription] = useState(() => unfinished.get(entryId) ?? "");
  // Writes to both places: React does not notice a change in the map, and the state is lost when
  // the dialog closes.
  const describe = (text: string) => {
    unfinished.set(entryId, text);
    setDescription(text);
  };
  const [shape, setShape] = useState<PictureShape>("portrait");
  // The row itself if it can be painted for, else null: it needs an owner, an image server and an
  // entry that may have candidates. The value doubles as the row for `Candidates`.
  const paintable = owner && bridge().bootInfo().hasImageServer && canHaveCandidates(owner) ? owner : null;
  // Read at the first render only. Where both ways are open, the person's own server is chosen to
  // begin with.
  const [maker, setMaker] = useState<"own-server" | "tavro">(paintable ? "own-server" : "tavro");
  // Checks `paintable` again, since the chosen maker stays in the state even if painting is no
  // longer possible. This also tells TypeScript that the row is not null where `Candidates` is
  // shown.
  const paintsCandidates = paintable !== null && maker === "own-server";
  // Spaces around the text do not count, so a description of spaces alone is empty and can be
  // neither generated nor painted.
  const length = description.trim().length;
  // Above zero means too long: 1200 characters over the limit read as "1,200 characters too long".
  // Exactly at the limit is still allowed.
  const excess = length - MAX_PICTURE_PROMPT_CHARS;
  const isSaving = state.kind === "saving";
  const isDrawing = state.kind === "drawing";
  // The presence of a picture, not the name of the state, decides between form and preview and
  // between Generate and Keep. After a failed save the picture is still there and can be kept
  // again.
  const picture = "picture" in state ? state.picture : undefined;
  // Just the two kinds that `pictureFailureSentence` has words for. "ineligible" has a notice of
  // its own below.
  const away =
    ai.status?.kind === "signed-out" || ai.status?.kind === "not-configured" ? ai.status.kind : undefined;

  // For Tavro AI, the quiet button only closes the dialog during setup; later it discards, reading
  // "Stop" while drawing and "Discard" beside a picture. For the own server a plain Close is
  // enough, because the run is recorded outside the dialog and goes on without it.
  return (
    <AppDialog
      top
      wide={paintsCandidates}
      title="Make a picture"
      // A picture takes minutes and is paid for: no slip of the hand may throw it away.
      onClose={state.kind === "setup" ? props.onDismiss : undefined}
      data-testid="picture-maker"
      actions={
        paintsCandidates ? (
          <Button look="quiet" onClick={props.onDismiss}>
            Close
          </Button>
        ) : (
          <>
            <Button
              look="quiet"
              disabled={isSaving}
              onClick={state.kind === "setup" ? props.onDismiss : discard}
            >
              {picture ? "Discard" : isDrawing ? "Stop" : "Not now"}
            </Button>
            <Button
              look="primary"
              icon={picture ? undefined : "sparkles"}
              disabled={state.kind === "setup" && (length === 0 || excess > 0 || !ai.canUse)}
              busy={isSaving || isDrawing}
              busyLabel={isSaving ? "Saving…" : "Drawing…"}
              onClick={picture ? keep : () => generate(description, shape)}
            >
              {picture ? "Keep" : "Generate"}
            </Button>
          </>
        )
      }
    >
      <div className="picture-maker">
        {paintable && state.kind === "setup" && (
          <Segments label="Made by" value={maker} onChange={setMaker} options={MAKERS} />
        )}
        {away && !paintsCandidates && (
          <SeverityNotice severity="info" actions={away === "signed-out" && <SignInLink />}>
            {pictureFailureSentence({ kind: away })}
          </SeverityNotice>
        )}
        {ai.status?.kind === "ineligible" && !paintsCandidates && <AiStatusNotice ai={ai} />}
        {picture ? (
          <>
            <img
              className="picture-maker__preview"
              src={picture.previewDataUrl}
              alt="The picture that was drawn"
            />
            <p className="hvk-note">
              It is not saved until you keep it. Discard it to change the description.
            </p>
          </>
        ) : (
          <>
            <TextAreaField
              label="Description"
              value={description}
              onChange={describe}
              readOnly={isDrawing}
              autoFocus
              rows={5}
              placeholder="An old bell-keeper on a sea wall at dusk, in watercolour"
              hint={
                paintsCandidates
                  ? "Say what it shows. Your server gets these words and the style."
                  : "Say what it shows and in which style. Only these words are sent."
              }
              error={
                excess > 0 && `The description is ${excess.toLocaleString("en-GB")} characters too long.`
              }
            />
            {paintsCandidates ? (
              <Candidates
                row={paintable}
                description={length === 0 || excess > 0 ? null : description}
                onPortrait={props.onKept}
              />
            ) : isDrawing ? (
              <Spinner>Drawing your picture. This can take a minute or two.</Spinner>
            ) : (
              <Segments label="Shape" value={shape} onChange={setShape} options={SHAPES} />
            )}
          </>
        )}
        {notice && !paintsCandidates && (
          <SeverityNotice severity="danger" live>
            {notice}
          </SeverityNotice>
        )}
      </div>
    </AppDialog>
  );
}
