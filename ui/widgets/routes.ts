/** Addresses inside the window that more than one screen builds. */

export const LIBRARY_ROUTE = "/browser";

/** The parts of an address that say which of a screen's forms is shown. */
const FORM_KEYS = ["tab", "topic", "for"];

/** Whether two addresses differ at most in what a screen notes of its filters. */
export function showSameForm(one: string, other: string): boolean {
  const [[path, query], [otherPath, otherQuery]] = [one.split("?"), other.split("?")];
  const [before, after] = [new URLSearchParams(query), new URLSearchParams(otherQuery)];
  return path === otherPath && FORM_KEYS.every((key) => before.get(key) === after.get(key));
}

export function highscribeHubMode(requested: string | null, entryId: string | null): "reading" | "laws" {
  if (requested === "reading" || requested === "laws") return requested;
  return entryId?.trim() ? "reading" : "laws";
}

export function highscribeHubPath(query: string): string {
  const entry = new URLSearchParams(query).get("entry")?.trim();
  return entry ? `/highscribe?entry=${encodeURIComponent(entry)}` : "/highscribe";
}

export const packBrowserPath = (packId: string): string =>
  `/browser?world=${encodeURIComponent(`pack/${packId}`)}`;

/** Where a world's lists of members are turned into offices. */
export const FACTION_MIGRATION_ROUTE = "/faction-update";

/** The settings of the open world: its identity, its history and its template. */
export const WORLD_SETTINGS_ROUTE = "/settings?topic=world";
