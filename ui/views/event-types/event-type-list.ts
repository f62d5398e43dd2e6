/** The event types screen's working list: what may be saved, and how. */

import { firstFree, slugify } from "../../../common/new-ids.ts";
import { DEFAULT_EVENT_TYPES, type EventTypeConfig } from "../../../common/world-settings.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { CrossFamilySave, ForeignMember } from "../../store/world-state.ts";

/** The key of a new type, which events refer to and which stays when the name changes. */
export function eventTypeKeyFromName(name: string, inUse: readonly string[]): string {
  // A name that leaves no slug, such as "☾", falls back to "type", so there is a key even then.
  return firstFree(slugify(name) || "type", (key) => inUse.includes(key));
}

/**
 * Returns a new list and leaves the given rows alone. Adding "Festival" where "festival" is taken
 * gives the key "festival-2".
 */
export function withNewType(rows: readonly EventTypeConfig[], name: string): EventTypeConfig[] {
  const id = eventTypeKeyFromName(
    name,
    rows.map((row) => row.id),
  );
  // The row count picks the colours, going round the defaults: with ten of them, row 10 starts
  // again at 0.
  const { fill, stroke } = DEFAULT_EVENT_TYPES[rows.length % DEFAULT_EVENT_TYPES.length]!;
  return [...rows, { id, name: name.trim(), fill, stroke }];
}

/**
 * Matches by key, so a rename does not part events from their type.
 */
export function eventsOfType(entries: readonly LoadedEntry[], typeId: string): LoadedEntry[] {
  return entries.filter(({ type, entry }) => type === "event" && entry["type"] === typeId);
}

export interface ListProblem {
  title: string;
  message: string;
}

/**
 * Either case passes, but "#DDCC7" and "885500" do not.
 */
export const isColour = (text: string): boolean => /^#[0-9a-f]{6}$/i.test(text);

/** The first thing that keeps the list from being saved. */
export function listProblem(rows: readonly EventTypeConfig[]): ListProblem | null {
  const keys = new Set<string>();
  // Each row is checked for name, then colours, then key, so a blank name hides a bad colour in
  // the same row.
  for (const { id, name, fill, stroke } of rows) {
    if (name.trim() === "") return { title: "Missing name", message: "Every event type needs a name." };
    if (!isColour(fill) || !isColour(stroke)) {
      return {
        title: "Invalid colour",
        message: `"${name}" has an invalid colour. Use a six-digit hex (e.g. #DDCC77).`,
      };
    }
    // The set holds the keys of the rows above, so it is the second of two equal keys that is
    // reported.
    if (keys.has(id)) {
      return { title: "Duplicate key", message: `Duplicate key "${id}". Every type needs a unique key.` };
    }
    keys.add(id);
  }
  return null;
}

/**
 * Only the key counts: a renamed, recoloured or moved type is not dropped.
 */
export function droppedTypes(
  saved: readonly EventTypeConfig[],
  next: readonly EventTypeConfig[],
): EventTypeConfig[] {
  return saved.filter(({ id }) => !next.some((type) => type.id === id));
}

/** The new list and the dropped types' way to the Bin, as one change. */
export function saveWithDropped(
  types: readonly EventTypeConfig[],
  dropped: readonly EventTypeConfig[],
  token: string,
): CrossFamilySave {
  // The list must stay the first member, because every trash member points to it with
  // `causedByIndex: 0`.
  return {
    intent: `Save event types, moving ${dropped.length} to the Bin`,
    subsystem: "ui:event-type-reset",
    authored: [
      {
        family: "singleton",
        action: { family: "event-types", types },
        expected: token,
        derivation: "authored",
      },
      ...dropped.map(({ id }): ForeignMember => ({
        family: "list-item-lifecycle",
        action: "trash",
        list: "event-types",
        id,
        expected: token,
        derivation: "generated",
        causedByIndex: 0,
      })),
    ],
    entryEdits: [],
  };
}
