/** What the list under a link that is being typed shows, and what the keys do there. */
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";

export type PopupMode =
  | { kind: "results"; highlighted: number }
  /** How the link to one entry is to read; the row after the choices is for a text of one's own. */
  | { kind: "display"; row: AnyEntry; highlighted: number }
  | { kind: "own-text"; row: AnyEntry };

export type PopupStep =
  | { kind: "show"; mode: PopupMode }
  | { kind: "link"; row: AnyEntry; display: string | null }
  | { kind: "cancel" };

export const FIRST_RESULT: PopupMode = { kind: "results", highlighted: 0 };

/** The entry's own name, which makes a link without a text of its own, then its other names. */
export function displayChoices(row: AnyEntry): (string | null)[] {
  return [null, ...new Set(wordsIn(row.entry["aliases"]))];
}

/** What a key does, or null when it is the editor's. */
export function stepForKey(mode: PopupMode, key: string, results: readonly AnyEntry[]): PopupStep | null {
  switch (mode.kind) {
    case "results": {
      if (key === "Escape") return { kind: "cancel" };
      const row = results[mode.highlighted];
      if (!row) return null;
      if (key === "Enter") return { kind: "link", row, display: null };
      if (key === "Tab") return { kind: "show", mode: { kind: "display", row, highlighted: 0 } };
      const highlighted = movedHighlight(key, mode.highlighted, results.length);
      return highlighted === null ? null : { kind: "show", mode: { kind: "results", highlighted } };
    }
    case "display": {
      if (key === "Escape") {
        return {
          kind: "show",
          mode: { kind: "results", highlighted: Math.max(0, results.indexOf(mode.row)) },
        };
      }
      const choices = displayChoices(mode.row);
      if (key === "Enter") {
        const display = choices[mode.highlighted];
        return display === undefined
          ? { kind: "show", mode: { kind: "own-text", row: mode.row } }
          : { kind: "link", row: mode.row, display };
      }
      const highlighted = movedHighlight(key, mode.highlighted, choices.length + 1);
      return highlighted === null ? null : { kind: "show", mode: { ...mode, highlighted } };
    }
    case "own-text":
      return key === "Escape"
        ? {
            kind: "show",
            mode: { kind: "display", row: mode.row, highlighted: displayChoices(mode.row).length },
          }
        : null;
    default:
      return mode satisfies never;
  }
}

function movedHighlight(key: string, from: number, rows: number): number | null {
  if (key === "ArrowDown") return (from + 1) % rows;
  return key === "ArrowUp" ? (from + rows - 1) % rows : null;
}
