/** How the screens of the open world were left, by each screen's key. */
import { useCallback, useState } from "react";

import type { SpoilerThreshold } from "../../common/settings.ts";
import { showsNoMore } from "../../common/spoiler-levels.ts";
import { useSpoilerThreshold } from "./use-visible-entries.ts";
import { useWorldStore } from "./world-store.ts";

let memoryOf: string | null = null;
const views = new Map<string, unknown>();

/** For the frame around all screens: another world begins without memories, also one that was open before. */
export function useViewMemoryScope(): void {
  // Not in an effect: the screens inside look up their memories while they are drawn.
  forgetUnlessOf(useWorldStore((world) => world.path));
}

function forgetUnlessOf(world: string | null): void {
  if (world === memoryOf) return;
  memoryOf = world;
  views.clear();
}

export function rememberView(key: string, state: unknown): void {
  views.set(key, state);
}

/** What the screen remembered under its key, undefined when nothing. */
export function recallView<State>(key: string): State | undefined {
  return views.get(key) as State | undefined;
}

interface Search {
  words: string;
  typedUnder: SpoilerThreshold;
}

const NO_SEARCH: Search = { words: "", typedUnder: "public" };

/**
 * Like `useState`, for the words of a search: they are there again when one comes back. They may name what is hidden, so
 * they wait while less is shown than when they were typed.
 */
export function useRememberedSearch(key: string): readonly [words: string, change: (words: string) => void] {
  const threshold = useSpoilerThreshold();
  const [search, setSearch] = useState(() => recallView<Search>(key) ?? NO_SEARCH);
  const change = useCallback(
    (words: string) => {
      const typed: Search = { words, typedUnder: threshold };
      rememberView(key, typed);
      setSearch(typed);
    },
    [key, threshold],
  );
  return [showsNoMore(search.typedUnder, threshold) ? search.words : "", change];
}
