/** What is new on each tab. News is a badge: it never changes the page. */
import type { Tab } from "../frame-parts.tsx";
import type { CompanionView } from "../table/host-model.ts";

/**
 * The order here is the order in the tab bar, and the first tab is the one PlayerFrame falls back
 * to. `as const` keeps the `to` values literal, which PlayerPage is built from.
 */
export const PLAYER_TABS = [
  { to: "scene", label: "Scene", icon: "clapperboard" },
  { to: "known", label: "What I know", icon: "book-open" },
  { to: "character", label: "Character", icon: "user-round" },
  { to: "encounter", label: "Fight", icon: "list-ordered" },
  { to: "sessions", label: "Sessions", icon: "scroll-text" },
  { to: "material", label: "Notes", icon: "notebook-pen" },
] as const satisfies readonly Tab[];

export type PlayerPage = (typeof PLAYER_TABS)[number]["to"];

/** What counts as seen once that page has been open. */
export function itemsOn(page: PlayerPage, { known, recaps }: CompanionView): string[] {
  // The prefix keeps entries and recaps apart in the one set of seen items. Only the uid counts,
  // so an entry whose content changes is not news again.
  if (page === "known") return known.map(({ projectionUid }) => `entry ${projectionUid}`);
  return page === "sessions" ? recaps.map(({ session }) => `recap ${session}`) : [];
}

export function playerTabs(
  view: CompanionView,
  { page, seen, characterNews }: { page: PlayerPage; seen: ReadonlySet<string>; characterNews: number },
): Tab[] {
  // An announced fight counts as well as a running one.
  const isFightOn = view.encounter !== null || view.encounterUpcoming;
  return PLAYER_TABS.filter(({ to }) => to !== "character" || view.character || view.progress).map((tab) => {
    // A fight shows a dot, not a count. It goes while the page is open and comes back on leaving,
    // for as long as the fight is on.
    if (tab.to === "encounter")
      return { ...tab, badge: isFightOn && page !== tab.to ? { text: "•", spoken: "a fight is on" } : null };
    const count =
      tab.to === "character" ? characterNews : itemsOn(tab.to, view).filter((item) => !seen.has(item)).length;
    // The visible number stops at "9+" while the spoken one stays exact: 12 items give "9+" and
    // "12 new".
    return {
      ...tab,
      badge: count > 0 ? { text: count > 9 ? "9+" : `${count}`, spoken: `${count} new` } : null,
    };
  });
}
