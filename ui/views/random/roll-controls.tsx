/*
 * Draws the controls of a roll and the list of what it gave, and keeps no state of its own. The
 * options come in through props, and each change goes back to the owner as a whole new object. The
 * rolling itself is left to the owner too, which passes the results down as text with an optional
 * richer display.
 */
import type { ReactNode } from "react";

import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Select } from "../../widgets/select.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { CopyButton } from "./copy-button.tsx";

export interface RollOptions {
  count: number;
  repeats: boolean;
}

/**
 * With a count of 1 the question about repeats is not shown.
 */
export const FIRST_OPTIONS: RollOptions = { count: 1, repeats: false };

/**
 * Kept as strings because Select compares them with String(options.count). A starting count should
 * be one of these, or no option matches it.
 */
const COUNTS = [1, 2, 3, 5, 10, 20].map(String);

/** How many results a roll gives, and the button that rolls. */
export function RollControls(props: {
  options: RollOptions;
  onChange: (options: RollOptions) => void;
  disabled: boolean;
  onRoll: () => void;
}) {
  // Each change copies the other option along. A tick for repeats thus survives going from 5
  // results to 1, where its box is hidden, and is there again on going back.
  const { options, onChange, disabled, onRoll } = props;
  return (
    <div className="hvk-actions random-controls">
      <Button look="primary" icon="dices" disabled={disabled} onClick={onRoll} data-testid="random-roll">
        Roll
      </Button>
      <label className="random-controls__count">
        Results
        <Select
          value={String(options.count)}
          options={COUNTS}
          onChange={(count) => onChange({ ...options, count: Number(count) })}
          data-testid="random-count"
        />
      </label>
      {options.count > 1 && (
        <TickBox checked={options.repeats} onChange={(repeats) => onChange({ ...options, repeats })}>
          The same one may come up again
        </TickBox>
      )}
    </div>
  );
}

export interface RollResult {
  text: string;
  /** In place of the plain text. */
  shown?: ReactNode;
}

/**
 * The live region stays in place whether there are results or not, so that screen readers can
 * announce the change. The position serves as key because the same text may come up twice.
 * CopyButton gets the plain text even where something else is shown.
 */
export function RollResults({ results, onClear }: { results: readonly RollResult[]; onClear: () => void }) {
  return (
    <section className="random-results" aria-live="polite">
      {results.length === 0 ? (
        <p className="hvk-note random-waiting">
          <Icon name="dices" />
          Nothing rolled yet.
        </p>
      ) : (
        <>
          <ol aria-label="Results" data-testid="random-results">
            {results.map(({ text, shown = text }, position) => (
              <li key={position}>
                <span>{shown}</span>
                <CopyButton text={text} />
              </li>
            ))}
          </ol>
          <Button look="quiet" size="small" onClick={onClear}>
            Clear
          </Button>
        </>
      )}
    </section>
  );
}
