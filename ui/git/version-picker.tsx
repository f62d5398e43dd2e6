/*
 * Draws the days as one group of radio buttons and reports the commit of the one that is clicked.
 * It keeps no selection of its own: the parent passes the chosen hash back in, and that decides
 * which button is checked.
 */
import { moveBetweenRadios } from "../widgets/radio-keys.ts";
import type { HistoryDay } from "./version-list.ts";

export interface VersionPickerProps {
  days: readonly HistoryDay[];
  /** The commit of the version on screen. */
  selected: string | undefined;
  onChoose: (commit: string) => void;
}

/** One stop for the Tab key; the arrows go from version to version. */
export function VersionPicker({ days, selected, onChoose }: VersionPickerProps) {
  // Just the checked button has tabIndex 0 and the rest have -1, which makes the group a single
  // Tab stop. Keys are handled on the group, so one handler serves the versions of all days.
  return (
    <div
      role="radiogroup"
      aria-label="Versions"
      className="git-versions"
      onKeyDown={moveBetweenRadios}
      data-testid="history-versions"
    >
      {days.map(({ label, versions }) => (
        <section key={label} aria-label={label}>
          <h2 className="hvk-eyebrow">{label}</h2>
          {versions.map(({ hash, time, sentence, draftNames }) => (
            <button
              key={hash}
              type="button"
              role="radio"
              className="git-version"
              aria-checked={hash === selected}
              tabIndex={hash === selected ? 0 : -1}
              onClick={() => onChoose(hash)}
            >
              <span className="git-version__time">{time}</span>
              <span>
                {draftNames.map((name) => (
                  <strong key={name} className="git-version__draft">
                    {name}
                  </strong>
                ))}
                {sentence}
              </span>
            </button>
          ))}
        </section>
      ))}
    </div>
  );
}
