/*
 * Shows one finished roll as a line: the dice asked for, a face for each, the modifier and the
 * total. It works nothing out itself, so `total` must already include the modifier. Turn 0 and a
 * blank reason are left out.
 */
import { Spinner } from "../../widgets/spinner.tsx";
import { type Roll, signed } from "./dice.ts";

/**
 * Dice with more sides show a number.
 */
const MOST_PIPS = 6;

export function DiceLine({ roll, turn, pending = false }: { roll: Roll; turn: number; pending?: boolean }) {
  const { count, sides, rolls, modifier, total, reason } = roll;
  return (
    <div className="hvk-dice" aria-busy={pending || undefined}>
      <span>
        ⚄ Tavro rolled {count}d{sides}
        {turn > 0 && ` · turn ${turn}`}
      </span>
      {rolls.map((value, place) => (
        <DieFace key={place} value={value} sides={sides} />
      ))}
      {signed(modifier)}
      <b>= {total}</b>
      {reason.trim() !== "" && <em>{reason}</em>}
      {pending && <Spinner />}
    </div>
  );
}

function DieFace({ value, sides }: { value: number; sides: number }) {
  // With pips the face has no text, so its value reaches the style sheet through `data-pips` and a
  // screen reader through the label.
  const hasPips = sides <= MOST_PIPS;
  return (
    <span
      className="hvk-die"
      role="img"
      aria-label={`Die showing ${value}`}
      data-pips={hasPips ? value : undefined}
    >
      {!hasPips && value}
    </span>
  );
}
