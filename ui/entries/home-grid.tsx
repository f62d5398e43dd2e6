import {
  memo,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
  type FocusEvent,
  type KeyboardEvent,
} from "react";

import { schemaOf, useSchemasStore } from "../store/schemas-store.ts";
import { rowKey, type LoadedEntry } from "../store/loaded-entry.ts";
import { CardGrid } from "../widgets/card-grid.tsx";
import { HomeCard } from "./home-grid-card.tsx";
import { nextPlace } from "./home-grid-keys.ts";
import {
  CARD_SIZES,
  coveredTopOf,
  FIRST_CARDS,
  scrollerOf,
  useWindowedGrid,
  windowedGridStyle,
} from "./home-grid-window.ts";

export interface HomeGridProps {
  /** The same list as long as nothing changes: a new one draws the grid again. */
  rows: readonly LoadedEntry[];
  /** While cards are being chosen: the keys of the chosen ones. */
  selected?: ReadonlySet<string> | undefined;
  onSelect?: ((key: string, isSelected: boolean) => void) | undefined;
  /** The card that the keyboard is to begin at, and word of every move. */
  current?: string | undefined;
  onCurrentChange?: ((key: string) => void) | undefined;
  /** The Delete key was pressed on a card. Answers whether the entry went. */
  onRemove?: ((row: LoadedEntry) => Promise<boolean>) | undefined;
}

/**
 * The world's entries as cards. One stop for the Tab key; arrows, Home, End, Page Up and Page Down move within it. Of a
 * long list only the part in view is drawn.
 */
export const HomeGrid = memo(function HomeGrid(props: HomeGridProps) {
  const { rows, selected, onSelect, onCurrentChange, onRemove } = props;
  const grid = useRef<HTMLDivElement>(null);
  const windowed = useWindowedGrid(grid, rows.length, CARD_SIZES);
  const { isWindowed, view, rowHeight, update } = windowed;
  const schemas = useSchemasStore((state) => state.schemas);
  const [current, setCurrent] = useState(props.current);
  // Cards rise into place when the grid appears, not at every letter of a search.
  const [firstRows] = useState(rows);
  const start = view?.startIndex ?? 0;
  const drawn = isWindowed ? rows.slice(start, view?.endIndex ?? FIRST_CARDS) : rows;
  // The Tab key must find a card even when the current one is out of view or filtered away.
  const tabStop = drawn.find((row) => rowKey(row) === current) ?? drawn[0];

  const keepFocus = useFocusKeptInside(grid);

  const moveTo = useCallback(
    (key: string) => {
      setCurrent(key);
      onCurrentChange?.(key);
    },
    [onCurrentChange],
  );

  function onFocus(event: FocusEvent<HTMLDivElement>): void {
    const key = keyAt(event.target);
    if (key !== undefined && key !== current) moveTo(key);
  }

  function onKeyDown(event: KeyboardEvent<HTMLDivElement>): void {
    const element = grid.current;
    if (!element || event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return;
    const columns = view?.columns ?? columnsOf(element);
    const place = rows.findIndex((row) => rowKey(row) === current);
    const removed = event.key === "Delete" ? rows[place] : undefined;
    if (removed && onRemove) {
      const neighbour = selected ? undefined : (rows[place + 1] ?? rows[place - 1]);
      void onRemove(removed).then((isGone) => {
        const { activeElement } = document;
        if (!isGone || !neighbour || (activeElement !== document.body && !element.contains(activeElement)))
          return;
        cardOf(element, rowKey(neighbour))?.focus({ preventScroll: true });
      });
      return;
    }
    const scroller = scrollerOf(element);
    const stride =
      (rowHeight || element.querySelector<HTMLElement>("[data-key]")?.offsetHeight || 0) + CARD_SIZES.gap;
    const rowsInView = Math.max(1, Math.floor((scroller?.clientHeight ?? window.innerHeight) / stride) - 1);
    const next = nextPlace(event.key, { place, count: rows.length, columns, rowsInView });
    const row = next === null ? undefined : rows[next];
    if (next === null || !row) return;
    event.preventDefault();
    if (scroller) revealRow(scroller, element, Math.floor(next / columns) * stride, stride);
    update();
    cardOf(element, rowKey(row))?.focus({ preventScroll: scroller !== null });
  }

  return (
    <CardGrid
      ref={grid}
      role="group"
      aria-label="Entries"
      // Takes the focus over when the card that had it is scrolled out of the drawn part.
      tabIndex={-1}
      className="hvk-home-grid"
      data-testid="home-grid"
      data-windowed={isWindowed}
      data-total={rows.length}
      style={windowedGridStyle(windowed, CARD_SIZES)}
      onFocus={(event) => {
        keepFocus.entered();
        onFocus(event);
      }}
      onBlur={keepFocus.left}
      onKeyDown={onKeyDown}
    >
      {drawn.map((row) => {
        const key = rowKey(row);
        return (
          <HomeCard
            key={key}
            row={row}
            schema={schemaOf(schemas, row.type)}
            isTabStop={row === tabStop}
            arrives={!isWindowed && rows === firstRows}
            isSelected={selected?.has(key)}
            onSelect={onSelect}
          />
        );
      })}
    </CardGrid>
  );
});

const keyAt = (target: Element): string | undefined =>
  target.closest<HTMLElement>("[data-key]")?.dataset["key"];

/** What takes the focus for a card: the card itself, or the tick box inside while cards are being chosen. */
export function cardOf(grid: HTMLElement, key: string): HTMLElement | null {
  const card = grid.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`);
  return card?.querySelector("input") ?? card;
}

const columnsOf = (grid: HTMLElement): number => getComputedStyle(grid).gridTemplateColumns.split(" ").length;

/** Scrolls no further than it takes to show the row between what covers the edges of the scrolling part. */
function revealRow(scroller: HTMLElement, grid: HTMLElement, rowTop: number, rowHeight: number): void {
  const frame = scroller.getBoundingClientRect();
  const top = grid.getBoundingClientRect().top + rowTop;
  const above = top - (frame.top + coveredTopOf(scroller));
  const below = top + rowHeight - (frame.top + scroller.clientHeight);
  if (above < 0) scroller.scrollTop += above;
  else if (below > 0) scroller.scrollTop += below;
}

/** An element that is taken away takes the focus along, and the keyboard would start again at the top of the page. */
function useFocusKeptInside(grid: { current: HTMLElement | null }) {
  const isInside = useRef(false);
  useLayoutEffect(() => {
    if (isInside.current && document.activeElement === document.body)
      grid.current?.focus({ preventScroll: true });
  });
  return {
    entered: () => void (isInside.current = true),
    left: (event: FocusEvent) => {
      // React tells nothing of a focus that ends with its element, so this one went elsewhere of itself.
      if (!event.currentTarget.contains(event.relatedTarget)) isInside.current = false;
    },
  };
}
