/** Which pins a reader may see. */
import { useMemo } from "react";

import { linkedId } from "../../store/rules/stored-shapes.ts";
import type { MapPin } from "../../store/rules/map-pins.ts";
import { leadsToHidden } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { pinsOf } from "./pin-edits.ts";

export interface Linked {
  linked_entry: string;
  linked_entries?: readonly string[] | undefined;
}

/** Ids, the main one first; stored as ids or as links. */
export function linksOf({ linked_entry, linked_entries = [] }: Linked): string[] {
  return [...new Set([linked_entry, ...linked_entries].map(linkedId))].filter(Boolean);
}

export function storedLinks(ids: string[]) {
  return { linked_entry: ids[0] ?? "", linked_entries: ids.length > 1 ? ids : undefined };
}

/** A pin that stands for a hidden entry is hidden with it: its name and its place would give the entry away. */
export function useShownPins(stored: unknown): { pins: MapPin[]; hiddenCount: number } {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  return useMemo(() => {
    const all = pinsOf(stored);
    const isHidden = leadsToHidden({ entries, threshold });
    const pins = all.filter((pin) => {
      const [id] = linksOf(pin);
      return id === undefined || !isHidden(id);
    });
    return { pins, hiddenCount: all.length - pins.length };
  }, [stored, entries, threshold]);
}
