import { useCallback, useLayoutEffect, useRef, useState, type RefObject } from "react";

import { recallView, rememberView } from "../../store/view-memory.ts";
import { coveredTopOf, scrollerOf } from "../../entries/home-grid-window.ts";
import type { Library } from "./use-library.ts";

interface Place {
  /** The types and worlds that were on show: in another list the same height means nothing. */
  list: string;
  scrollTop: number;
  /** The grid's height, without which there would be nowhere to scroll to before the cards are laid out. */
  height: number;
  card: string | undefined;
}

// With the world's path: when another world opens, its library is there before this one has been taken away.
const viewKeyOf = (worldPath: string | null): string => `library place ${worldPath}`;

export interface RememberedPlace {
  /** The card that was current when the library was left. */
  card: string | undefined;
  rememberCard: (key: string) => void;
}

/** Whoever comes back from an entry finds the library where they left it; whoever filters it begins at its top. */
export function useRememberedPlace(
  grid: RefObject<HTMLElement | null>,
  worldPath: string | null,
  { shownFilters, search }: Pick<Library, "shownFilters" | "search">,
): RememberedPlace {
  const viewKey = viewKeyOf(worldPath);
  const list = JSON.stringify([[...shownFilters.types], [...shownFilters.worlds]]);
  const [before] = useState(() => {
    const left = recallView<Place>(viewKey);
    return left?.list === list ? left : undefined;
  });
  const card = useRef(before?.card);
  const shownList = useRef(list);
  useLayoutEffect(() => void (shownList.current = list), [list]);

  useLayoutEffect(() => {
    const element = grid.current;
    const scroller = element && scrollerOf(element);
    if (!scroller) return;
    if (before) {
      element.style.setProperty("min-height", `${before.height}px`);
      scroller.scrollTo(0, before.scrollTop);
      requestAnimationFrame(() => element.style.removeProperty("min-height"));
    }
    let scrollTop = scroller.scrollTop;
    // An element that is being taken away no longer knows how far it was scrolled.
    const follow = () => void (scrollTop = scroller.scrollTop);
    scroller.addEventListener("scroll", follow, { passive: true });
    return () => {
      scroller.removeEventListener("scroll", follow);
      rememberView(viewKey, {
        list: shownList.current,
        scrollTop,
        height: element.offsetHeight,
        card: card.current,
      } satisfies Place);
    };
  }, [grid, viewKey, before]);

  const shown = useRef({ shownFilters, search });
  useLayoutEffect(() => {
    if (shown.current.shownFilters === shownFilters && shown.current.search === search) return;
    shown.current = { shownFilters, search };
    const element = grid.current;
    const scroller = element && scrollerOf(element);
    if (!scroller) return;
    const above =
      element.getBoundingClientRect().top - scroller.getBoundingClientRect().top - coveredTopOf(scroller);
    if (above < 0) scroller.scrollBy(0, above);
  }, [grid, shownFilters, search]);

  const rememberCard = useCallback((key: string) => void (card.current = key), []);
  return { card: before?.card, rememberCard };
}
