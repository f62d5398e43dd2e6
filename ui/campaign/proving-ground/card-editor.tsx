/*
 * Edits one card of the session: its title, its rows of label and value, and its description. The
 * editor holds no draft; each keystroke builds a whole new card and puts it in the list at
 * `place`, by way of `changePieces`, which leaves the board as it was. The card must therefore
 * come back through the props for the fields to show what was typed.
 */
import { piecesOf, type ProvingGroundCard } from "../../../common/campaign/proving-ground/session.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { changePieces } from "./board-edits.ts";

/**
 * A session without cards hands `make` an empty list.
 */
const changeCards = (make: (cards: ProvingGroundCard[]) => ProvingGroundCard[]) =>
  changePieces(({ board, cards = [] }) => piecesOf(board, make(cards)));

/**
 * Starts with one blank row, so that there is something to fill in straight away.
 */
export const addCard = (): void =>
  changeCards((cards) => [
    ...cards,
    { id: crypto.randomUUID(), title: "", values: [{ label: "", value: "" }] },
  ]);

export function CardEditor({ card, place }: { card: ProvingGroundCard; place: number }) {
  const { title, values, description = "" } = card;
  // The merge is shallow: a change to one row has to pass the full `values` list, or the other
  // rows would be lost.
  const change = (part: Partial<ProvingGroundCard>) =>
    changeCards((cards) => cards.with(place, { ...card, ...part }));
  // A card with blank rows and no description goes without a question.
  async function remove() {
    const hasWords = description !== "" || values.some(({ label, value }) => label + value !== "");
    const question = { title: "Remove this card?", okLabel: "Remove", cancelLabel: "Keep", danger: true };
    // Matched by object, not by place, because the list may shift while the question is open. The
    // card must still be the same object in the store to be found.
    if (!hasWords || (await confirmDialog("What is written on it will be lost.", question)))
      changeCards((cards) => cards.filter((other) => other !== card));
  }
  // Rows are keyed by line, so typing in one keeps its focus although the row object is replaced.
  // The last row may be removed too, which leaves an empty list.
  return (
    <div className="proving-card" role="group" aria-label={`Card ${place + 1}`}>
      <div className="proving-row">
        <TextInput
          aria-label="Title of the card"
          placeholder="Rusty key"
          value={title}
          onChange={(text) => change({ title: text })}
        />
        <IconButton icon="trash-2" label="Remove the card" onClick={() => void remove()} />
      </div>
      {values.map((row, line) => (
        <div key={line} className="proving-row">
          <TextInput
            aria-label={`Label ${line + 1}`}
            placeholder="Uses"
            value={row.label}
            onChange={(label) => change({ values: values.with(line, { ...row, label }) })}
          />
          <TextInput
            aria-label={`Value ${line + 1}`}
            placeholder="2"
            value={row.value}
            onChange={(value) => change({ values: values.with(line, { ...row, value }) })}
          />
          <IconButton
            icon="x"
            label={`Remove value ${line + 1}`}
            onClick={() => change({ values: values.toSpliced(line, 1) })}
          />
        </div>
      ))}
      <div className="hvk-actions">
        <Button
          look="quiet"
          size="small"
          icon="plus"
          onClick={() => change({ values: [...values, { label: "", value: "" }] })}
        >
          Add a value
        </Button>
      </div>
      <TextAreaField
        label="Description"
        optional
        rows={2}
        value={description}
        onChange={(text) => change({ description: text })}
      />
    </div>
  );
}
