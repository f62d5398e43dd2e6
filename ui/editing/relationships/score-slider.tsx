/*
 * Shows a score from -100 to 100 as a slider with a signed readout, and passes the number to a CSS
 * variable as a colour. It keeps no score of its own: the caller must hand the new one back
 * through `score`.
 */
import type { CSSProperties } from "react";

import { Range } from "../../widgets/range.tsx";
import { scoreColour, scoreText } from "./relationship-words.ts";

export interface RelationshipScoreSliderProps {
  score: number;
  /** Without it the score is only shown. */
  onChange?: ((score: number) => void) | undefined;
  step?: number | undefined;
  label?: string | undefined;
}

/**
 * Marks under the slider, spelled with a true minus sign and hidden from screen readers, which get
 * the readout instead.
 */
const TICKS = [-100, -50, 0, 50, 100];

/** From open hatred to full devotion. */
export function RelationshipScoreSlider(props: RelationshipScoreSliderProps) {
  const { score, onChange, step = 10 } = props;
  const readout = scoreText(score);
  // Taken from the props in a second step because the default label contains the readout.
  const { label = `Relationship score (${readout})` } = props;
  return (
    <div className="relationship-score" style={{ "--score": scoreColour(score) } as CSSProperties}>
      <Range
        label={label}
        min={-100}
        max={100}
        step={step}
        value={score}
        spoken={readout}
        disabled={!onChange}
        onChange={(next) => onChange?.(next)}
      />
      <output className="relationship-score__readout">{readout}</output>
      <div className="relationship-score__ticks" aria-hidden>
        {TICKS.map((tick) => (
          <span key={tick}>{scoreText(tick).replace("-", "−")}</span>
        ))}
      </div>
    </div>
  );
}
