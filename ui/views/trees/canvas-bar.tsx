/*
 * Draws what lies over a tree canvas: a bar with places for content, the name of what is shown,
 * the choice of how much of the tree is seen, and a legend of its lines. The choice itself is not
 * kept here. Mode and focus come with the route and the number of generations from the caller, and
 * a click goes back to them through callbacks. Only a number still being typed is local state, and
 * it passes through normalisedGenerations before it is handed on.
 */
import { useState, type FormEvent, type ReactNode } from "react";

import { Button } from "../../widgets/button.tsx";
import { FilterButton } from "../../widgets/filter-button.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { Tooltip } from "../../widgets/tooltip.tsx";
import type { TreeRoute } from "./tree-route.ts";

/**
 * Both the answer for something that is no number and the least that normalisedGenerations gives
 * back.
 */
export const DEFAULT_GENERATIONS = 3;
/**
 * All of these are odd and within 3 to 99, so they can go to onChange without being normalised.
 */
const PRESETS = [3, 5, 7];

/** As many generations above an entry as below it, and its own: an odd number. */
export function normalisedGenerations(count: number): number {
  // NaN would pass through Math.min and Math.max unchanged, so it has to be caught before them.
  // Infinity ends here too and gives 3, not 99.
  if (!Number.isFinite(count)) return DEFAULT_GENERATIONS;
  // The upper bound must be odd: 98 is raised to 99 in the next step, and nothing can come out
  // above that.
  const whole = Math.min(99, Math.max(DEFAULT_GENERATIONS, Math.floor(count)));
  // An even number goes up, not down: 8 becomes 9, and 4.7 is first cut to 4 and then becomes 5.
  return whole % 2 === 1 ? whole : whole + 1;
}

export interface TreeCanvasBarProps {
  /** What stands at its left: the tree's name, or the entry in its middle. */
  start: ReactNode;
  children?: ReactNode;
  /** Stands at the right end. */
  end?: ReactNode;
}

export function TreeCanvasBar({ start, children, end }: TreeCanvasBarProps) {
  return (
    <div className="tree-bar hvk-canvas__panel" data-testid="tree-bar">
      {start}
      {children}
      <div className="tree-bar__end">{end}</div>
    </div>
  );
}

export function TreeIdentityBar({
  glyph,
  title,
  meta,
}: {
  glyph?: ReactNode;
  title: string;
  /**
   * Null and an empty text both leave the line out.
   */
  meta?: string | null;
}) {
  return (
    <div className="tree-identity">
      {glyph}
      <b className="hvk-clip" title={title}>
        {title}
      </b>
      {meta && <span className="hvk-code">{meta}</span>}
    </div>
  );
}

/**
 * Without a focused entry "show all" looks chosen whatever the mode says, and "focused" cannot be
 * clicked. So a mode of "focused" that has lost its entry still shows a sensible state.
 */
function TreeModeChips({ mode, setMode, focusedId }: TreeRoute) {
  return (
    <div className="tree-bar__group" role="group" aria-label="What is shown">
      <Tooltip text={focusedId === null ? "Pick a focus entry first" : "Focus on the anchored entry"}>
        <FilterButton
          active={mode === "focused" && focusedId !== null}
          disabled={focusedId === null}
          onClick={() => setMode("focused")}
        >
          <span className="tree-mode">focused</span>
        </FilterButton>
      </Tooltip>
      <Tooltip text="Show every entry">
        <FilterButton active={mode === "show-all" || focusedId === null} onClick={() => setMode("show-all")}>
          <span className="tree-mode">show all</span>
        </FilterButton>
      </Tooltip>
    </div>
  );
}

export interface TreeRangeProps {
  route: TreeRoute;
  generations: number;
  isEverythingShown: boolean;
  onGenerations: (count: number) => void;
}

/** How much of the tree is shown. Without an entry in its middle there are no generations to count from. */
export function TreeRange({ route, generations, isEverythingShown, onGenerations }: TreeRangeProps) {
  return (
    <>
      <TreeModeChips {...route} />
      {route.focusedId !== null && (
        <GenerationsSelector
          value={generations}
          isEverythingShown={isEverythingShown}
          onChange={(count) => {
            // Choosing a number also leaves "show all"; otherwise the new number would be set
            // while the route still asked for every entry.
            onGenerations(count);
            route.setMode("focused");
          }}
          onShowAll={() => route.setMode("show-all")}
        />
      )}
    </>
  );
}

export interface GenerationsSelectorProps {
  value: number;
  isEverythingShown: boolean;
  onChange: (generations: number) => void;
  onShowAll: () => void;
}

export function GenerationsSelector(props: GenerationsSelectorProps) {
  const { value, isEverythingShown, onChange, onShowAll } = props;
  // Null means the field is closed and the button stands in its place. An empty text is an open
  // field with nothing in it, so the two must not be treated alike.
  const [typed, setTyped] = useState<string | null>(null);
  // The value from outside may be even or out of range. It is brought into the same form as the
  // presets before it is compared: a value of 4 marks the button for 5.
  const current = normalisedGenerations(value);
  // Decides whether the last button bears the number or reads "More". While everything is shown no
  // number counts as chosen.
  const isOwnNumber = !isEverythingShown && !PRESETS.includes(current);
  const apply = (event: FormEvent) => {
    // Without this the browser would send the form and load the page anew.
    event.preventDefault();
    // A blank field closes without a change. The check is needed because Number("") is 0, which
    // would be applied as 3.
    if (typed?.trim()) onChange(normalisedGenerations(Number(typed)));
    setTyped(null);
  };
  return (
    <div className="tree-bar__group" role="group" aria-label="Generations">
      <span className="hvk-note">Generations</span>
      {PRESETS.map((preset) => (
        <Tooltip key={preset} text={`Show ${preset} generations`}>
          <FilterButton active={!isEverythingShown && current === preset} onClick={() => onChange(preset)}>
            {preset}
          </FilterButton>
        </Tooltip>
      ))}
      {typed === null ? (
        <Tooltip text="Enter a custom number of generations">
          <FilterButton
            active={isOwnNumber}
            onClick={() => setTyped(isEverythingShown ? "" : String(current))}
          >
            {isOwnNumber ? current : "More"}
          </FilterButton>
        </Tooltip>
      ) : (
        <form className="tree-bar__group" onSubmit={apply}>
          <TextInput
            type="number"
            min={3}
            step={2}
            className="tree-bar__number"
            placeholder="e.g. 21"
            aria-label="Generations"
            autoFocus
            value={typed}
            onChange={setTyped}
            onKeyDown={(event) => {
              if (event.key !== "Escape") return;
              // Escape is used up by closing the field, so key handlers further up the tree do not
              // act on it as well.
              event.stopPropagation();
              setTyped(null);
            }}
          />
          <Tooltip text="Apply">
            <Button type="submit" size="small">
              OK
            </Button>
          </Tooltip>
        </form>
      )}
      <Tooltip text="Show every entry in this tree">
        <FilterButton active={isEverythingShown} onClick={onShowAll}>
          All
        </FilterButton>
      </Tooltip>
    </div>
  );
}

export interface LegendRow {
  /**
   * Also the key of its row in the list, so no two rows may share a label.
   */
  label: string;
  /** A colour of the theme, as a style value. */
  stroke: string;
  /**
   * Left out for a solid line, which is then drawn a little thicker, 1.5 instead of 1.25.
   */
  dash?: string | undefined;
}

export function TreeEdgeLegend({ rows }: { rows: readonly LegendRow[] }) {
  return (
    <div className="tree-legend hvk-canvas__panel">
      <h2 className="hvk-eyebrow">Edges</h2>
      {rows.map(({ label, stroke, dash }) => (
        <div key={label} className="tree-legend__row">
          <svg width="32" height="10" aria-hidden>
            <line
              x1="0"
              y1="5"
              x2="32"
              y2="5"
              style={{ stroke, strokeDasharray: dash, strokeWidth: dash ? 1.25 : 1.5 }}
            />
          </svg>
          {label}
        </div>
      ))}
    </div>
  );
}
