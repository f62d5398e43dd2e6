import { useCallback } from "react";
import { useSearchParams } from "react-router";

import { wikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";

/**
 * `focused` shows what is near one entry, `show-all` every entry of the tree; in `chooser` the entry in the middle is
 * still to be chosen.
 */
export type TreeMode = "focused" | "show-all" | "chooser";

const MODES: readonly TreeMode[] = ["focused", "show-all", "chooser"];

export interface TreeRoute {
  mode: TreeMode;
  setMode: (mode: TreeMode) => void;
  /** The entry in the middle, as a wiki link. */
  focusLink: string | null;
  setFocusLink: (link: string | null) => void;
  focusedId: string | null;
}

/** The address alone holds the mode and the focus, so a view can be linked to, and Back finds the one before. */
export function useTreeRoute(): TreeRoute {
  const [query, setQuery] = useSearchParams();
  const focusedId = query.get("focus")?.trim() || null;
  const named = MODES.find((mode) => mode === query.get("mode"));
  const change = useCallback(
    (key: string, value: string | null) =>
      setQuery(
        (current) => {
          const next = new URLSearchParams(current);
          if (value === null) next.delete(key);
          else next.set(key, value);
          return next;
        },
        { replace: true },
      ),
    [setQuery],
  );
  return {
    mode: named ?? (focusedId === null ? "show-all" : "focused"),
    setMode: (mode) => change("mode", mode),
    focusLink: focusedId === null ? null : wikiLink(focusedId),
    setFocusLink: (link) => change("focus", link === null ? null : wikiLinkTarget(link)),
    focusedId,
  };
}

/** Followed as a link, it is a step of its own in the history. */
export function focusHref(treePath: string, id: string): string {
  return `#${treePath}?${new URLSearchParams({ focus: id }).toString()}`;
}
