/*
 * Sets up the board picture, its tokens and regions, and the cards of a session, either in a
 * dialog or as a bare panel. The controls show what the session prop holds and keep no draft:
 * every edit goes straight to the session store through the change helpers, and the new values
 * have to come back down as props. Pieces are addressed by their place in the list, so the rows
 * must be drawn from the same order that the store holds.
 */
import { useState } from "react";

import { isOneOf } from "../../../common/unknown-values.ts";
import {
  piecesOf,
  type ProvingGroundBoard,
  type ProvingGroundSession,
  TOKEN_SHAPES,
} from "../../../common/campaign/proving-ground/session.ts";
import { slashedPath } from "../../editing/assets/asset-entries.ts";
import { ImageAssetPickerDialog } from "../../editing/assets/asset-picker.tsx";
import { confirmDialog } from "../../services/dialogs.tsx";
import { findEntryById } from "../../store/entry-index.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Select } from "../../widgets/select.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import {
  changePieces,
  changeRegions,
  changeTokens,
  newRegion,
  newToken,
  PIECE_COLOURS,
} from "./board-edits.ts";
import { BoardPicture } from "./board-picture.tsx";
import { addCard, CardEditor } from "./card-editor.tsx";
import { SaveProblem } from "./save-problem.tsx";
import { useProvingGroundSetupStore } from "./setup-store.ts";

const SHAPES = TOKEN_SHAPES.map((value) => ({ value, label: humanizeLabel(value) }));

/**
 * Closing only turns off the flag in the setup store. Edits have already reached the session by
 * then, which is why there is a single Done button and nothing to cancel.
 */
export function BoardEditorDialog({ session }: { session: ProvingGroundSession }) {
  const close = () => useProvingGroundSetupStore.getState().setBoardEditorOpen(false);
  return (
    <AppDialog
      title="Board and cards"
      wide
      quick
      onClose={close}
      actions={
        <Button look="primary" onClick={close}>
          Done
        </Button>
      }
    >
      <SaveProblem />
      <BoardEditor session={session} />
    </AppDialog>
  );
}

/**
 * The board may be absent while cards exist, so only the board's own tools, picture and rows wait
 * for it.
 */
export function BoardEditor({ session: { board, cards = [] } }: { session: ProvingGroundSession }) {
  const [isPicking, setPicking] = useState(false);

  // The picker hands back a wiki link, which is resolved in steps: link to target, target to asset
  // entry, entry to file path. The picker closes first, whether or not a path is found.
  function takePicture(link: string) {
    setPicking(false);
    const asset = findEntryById(useWorldStore.getState().entries, wikiLinkTarget(link) ?? "", "asset");
    const imageRef = slashedPath(asset?.entry["file_path"]);
    // Spreading the current board keeps its tokens and regions under the new picture. With no
    // board yet the spread adds nothing, and the same line makes the first one.
    if (imageRef !== "") changePieces((now) => piecesOf({ ...now.board, imageRef }, now.cards));
  }

  // A board that has neither a token list nor a region list goes without a question. The change
  // works on `now`, not on the board of this render, because the session may have moved on while
  // the question was open; the cards are passed through and stay.
  async function removeBoard() {
    const question = { title: "Remove the board?", okLabel: "Remove", cancelLabel: "Keep", danger: true };
    const isBare = !board?.tokens && !board?.regions;
    if (
      isBare ||
      (await confirmDialog("Its tokens and regions go with it. The picture stays in your world.", question))
    )
      changePieces((now) => piecesOf(undefined, now.cards));
  }

  // New pieces take their number from the list inside the change, not from this render, so two
  // quick clicks still get different places and colours. Cards are keyed by place for the same
  // reason that pieces are.
  return (
    <div className="proving-stack">
      <div className="hvk-actions">
        <Button icon="image" onClick={() => setPicking(true)}>
          {board ? "Change the picture…" : "Choose a board picture…"}
        </Button>
        {board && (
          <>
            <Button
              icon="circle-plus"
              onClick={() => changeTokens((tokens) => [...tokens, newToken(tokens.length)])}
            >
              Add a token
            </Button>
            <Button
              icon="square-dashed"
              onClick={() => changeRegions((regions) => [...regions, newRegion(regions.length)])}
            >
              Mark a region
            </Button>
            <IconButton icon="trash-2" label="Remove the board" onClick={() => void removeBoard()} />
          </>
        )}
      </div>
      {board && <BoardPicture board={board} canMove />}
      {board && <PieceRows board={board} />}
      {cards.map((card, place) => (
        <CardEditor key={place} card={card} place={place} />
      ))}
      <div className="hvk-actions">
        <Button icon="plus" onClick={addCard}>
          Add a card
        </Button>
      </div>
      {isPicking && <ImageAssetPickerDialog onSelect={takePicture} onDismiss={() => setPicking(false)} />}
    </div>
  );
}

/**
 * With no pieces there is nothing to drag, so the hint is left out along with the rows.
 */
function PieceRows({ board: { tokens = [], regions = [] } }: { board: ProvingGroundBoard }) {
  if (tokens.length + regions.length === 0) return null;
  return (
    <div className="proving-stack proving-stack--close">
      <p className="hvk-note">
        Drag a piece, or move it with the arrow keys. A region is sized by its corner.
      </p>
      {tokens.map((token, place) => {
        // Lays the changed fields over the token as drawn and puts the result at the same place.
        // `with` copies the list, leaving the old one untouched, and throws a RangeError if the
        // place is no longer in it.
        const change = (part: Partial<typeof token>) =>
          changeTokens((all) => all.with(place, { ...token, ...part }));
        // The key is the place, so a row keeps its input and focus while its token is replaced at
        // each keystroke. The select gives back a plain string, and `isOneOf` lets through only a
        // known shape. Removing a token moves the later ones up by one, and their spoken numbers
        // with them.
        return (
          <div key={place} className="proving-row">
            <TextInput
              aria-label={`Name of token ${place + 1}`}
              placeholder="Name of the token"
              value={token.label}
              onChange={(label) => change({ label })}
            />
            <Select
              aria-label={`Shape of token ${place + 1}`}
              value={token.shape}
              options={SHAPES}
              onChange={(shape) => isOneOf(TOKEN_SHAPES, shape) && change({ shape })}
            />
            <ColourSelect
              of={`token ${place + 1}`}
              value={token.colour}
              onChange={(colour) => change({ colour })}
            />
            <IconButton
              icon="x"
              label={`Remove token ${place + 1}`}
              onClick={() => changeTokens((all) => all.toSpliced(place, 1))}
            />
          </div>
        );
      })}
      {regions.map((region, place) => {
        // Same rule as for tokens: the other fields, position and size among them, are carried
        // over from the region as drawn.
        const change = (part: Partial<typeof region>) =>
          changeRegions((all) => all.with(place, { ...region, ...part }));
        // There are no fields for position or size here, since both are set on the picture by
        // dragging or with the arrow keys.
        return (
          <div key={place} className="proving-row">
            <TextInput
              aria-label={`Name of region ${place + 1}`}
              placeholder="Name of the region"
              value={region.label}
              onChange={(label) => change({ label })}
            />
            <ColourSelect
              of={`region ${place + 1}`}
              value={region.colour}
              onChange={(colour) => change({ colour })}
            />
            <IconButton
              icon="x"
              label={`Remove region ${place + 1}`}
              onClick={() => changeRegions((all) => all.toSpliced(place, 1))}
            />
          </div>
        );
      })}
    </div>
  );
}

/**
 * Offers the palette, and also the present colour when that is not part of it, as can happen with
 * a table made elsewhere.
 */
function ColourSelect({
  of,
  value,
  onChange,
}: {
  /**
   * Names the piece for the spoken label: "token 2" gives "Colour of token 2".
   */
  of: string;
  value: string;
  onChange: (colour: string) => void;
}) {
  // An exact text match, so a palette colour written in capitals counts as a colour of its own.
  const isOffered = PIECE_COLOURS.some((colour) => colour.value === value);
  // Without the extra option the select would hold a value that none of its options has. Once a
  // palette colour is chosen, the extra one is gone at the next render.
  const options = isOffered ? PIECE_COLOURS : [{ value, label: "Its own" }, ...PIECE_COLOURS];
  return <Select aria-label={`Colour of ${of}`} value={value} options={options} onChange={onChange} />;
}
