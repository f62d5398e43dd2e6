/*
 * Draws the sidebar from the list of rows: it drops the rows that do not apply, finds the one that
 * the address lies under, and marks it. That row's section is handed to `useOpenSections`, which
 * joins it with what the person folded or opened by hand to decide what is open. Counts come from
 * the entries that the spoiler threshold lets through, and a folded section shows their sum in
 * place of its rows. The links only change the address after the `#`; the new location then draws
 * the sidebar again.
 */
import { Fragment, lazy, Suspense, useMemo, useState, type ReactNode } from "react";
import { useLocation } from "react-router";

import { mayOfferOwnerConsole, useAccountStore } from "../../account/account-store.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { visibleEntries } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Icon } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";
import {
  NavCluster,
  NavCount,
  NavLink,
  NavSection,
  SidebarFrame,
  WorldButton,
} from "../../widgets/sidebar-frame.tsx";
import { Tooltip } from "../../widgets/tooltip.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { chooseWorld, worldNameOf } from "./frame-world.ts";
import { countInLibrary } from "../../entries/apply-filters.ts";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { currentRow, SIDEBAR_SECTIONS, SIDEBAR_ROWS, type SidebarRow } from "./sidebar-rows.ts";

/**
 * `lazy` wants a default export, so the named one is handed over as such. The module is fetched
 * when the count is first drawn.
 */
const WarningsCount = lazy(async () => ({
  default: (await import("../../editing/warnings/warnings-count.tsx")).WarningsCount,
}));

/**
 * Without a fallback, the place of the count stays empty until its module has arrived.
 */
const warningsCount = (isFolded: boolean) => (
  <Suspense>
    <WarningsCount isFolded={isFolded} />
  </Suspense>
);

/**
 * Only the starting state. From then on `useOpenSections` keeps its own set and puts a new one in
 * its place at each change.
 */
const OPEN_AT_FIRST: ReadonlySet<string> = new Set(["World", "Story"]);

/** Where everything is. On a narrow window it is a drawer, see `SidebarDrawer`. */
export function Sidebar() {
  const isDrawerOpen = useUiStore((state) => state.sidebarDrawerOpen);
  // Their texts need not be looked through to count them, and the first cards wait for nothing.
  const entries = visibleEntries(
    useWorldStore((world) => world.entries),
    useSpoilerThreshold(),
  );
  const location = useLocation();
  const inLibrary = useMemo(() => countInLibrary(entries), [entries]);
  // A count of zero becomes undefined, so the row shows no number and `ifAny` can test it as a
  // condition. The library's count is passed on as it is, also when it is 0.
  const countOf = ({ to, counts }: SidebarRow) =>
    to === LIBRARY_ROUTE ? inLibrary : entryIndexOf(entries).byType.get(counts ?? "")?.length || undefined;
  const isOwner = useAccountStore(({ snapshot }) => mayOfferOwnerConsole(snapshot));
  // Filtered before the current row is looked for, so a hidden row can never be the marked one.
  // The result is one of these same objects, which is why `row === current` is enough below.
  const rows = SIDEBAR_ROWS.filter((row) => (!row.ifAny || countOf(row)) && (!row.ifOwner || isOwner));
  const current = currentRow(rows, location, entries);
  const sections = useOpenSections(current?.section);
  const tourSection = useUiStore((state) => state.tourSection);

  const rowsIn = (section: SidebarRow["section"]) => rows.filter((row) => row.section === section);
  // The default applies only to undefined: passing `false` shows no count at all. Calls go through
  // an arrow function, since `map(link)` would pass the index as the count.
  const link = (row: SidebarRow, count: ReactNode = countOf(row)) => (
    <RowLink key={row.to} row={row} count={count} current={row === current} />
  );
  // The first row of the foot keeps its label and the rest become icons, so this depends on the
  // order in the list.
  const [settings, ...signs] = rowsIn("foot");
  return (
    <SidebarFrame
      head={<WorldMenu />}
      foot={
        <>
          {settings && link(settings)}
          {signs.map((row) => (
            <FootIcon key={row.to} row={row} current={row === current} />
          ))}
        </>
      }
      open={isDrawerOpen}
      data-testid="sidebar"
    >
      {rowsIn("top").map((row) => link(row))}
      {SIDEBAR_SECTIONS.map((section) => {
        const own = rowsIn(section);
        // A section whose rows have all been filtered away gets no heading either.
        if (own.length === 0) return null;
        // The tour can hold a section open without touching what the person has chosen, so it
        // returns to that state when the tour moves on.
        const open = section === tourSection || sections.isOpen(section);
        // Rows without a count add 0. Warnings are not in this sum; they have a count of their own
        // beside it.
        const sum = own.reduce((total, row) => total + (countOf(row) ?? 0), 0);
        // They take a walk through the world, which the first cards need not wait for.
        const countsWarnings = entries.length > 0 && own.some((row) => row.countsWarnings);
        return (
          <NavSection
            key={section}
            title={section}
            count={
              !open && (
                <>
                  {countsWarnings && warningsCount(true)}
                  <NavCount count={sum} />
                </>
              )
            }
            open={open}
            onToggle={(wanted) => sections.setByHand(section, wanted)}
          >
            {own.map((row, index) => (
              <Fragment key={row.to}>
                {row.cluster !== own[index - 1]?.cluster && <NavCluster>{row.cluster}</NavCluster>}
                {row.countsWarnings ? link(row, open && countsWarnings && warningsCount(false)) : link(row)}
              </Fragment>
            ))}
          </NavSection>
        );
      })}
    </SidebarFrame>
  );
}

/** Going to a screen opens its section. Unless it was opened by hand, it folds again when the person leaves. */
function useOpenSections(visited: string | undefined) {
  // The sections to be left open wherever the person goes.
  const [kept, setKept] = useState(OPEN_AT_FIRST);
  // Remembers whether the section of the present screen was folded by hand during this visit.
  // Without it, that section could not be folded, since being visited alone holds it open.
  const [visit, setVisit] = useState({ section: visited, folded: false });
  // Set while drawing and not in an effect, so React draws again before anything shows the old
  // state. Moving between two screens of one section changes nothing here and leaves it folded.
  if (visit.section !== visited) setVisit({ section: visited, folded: false });
  return {
    isOpen: (section: string) => kept.has(section) || (section === visited && !visit.folded),
    // Folding World while the calendar is open takes it out of `kept` and marks the visit as
    // folded, so it closes at once. After a visit to Tools the mark is gone, and going to the maps
    // opens World again, but just for that visit.
    setByHand(section: string, open: boolean) {
      // A copy, because React would take the same set for no change and not draw again.
      const next = new Set(kept);
      if (open) next.add(section);
      else next.delete(section);
      setKept(next);
      if (section === visited) setVisit({ section, folded: !open });
    },
  };
}

/**
 * `count` may be a number or an element, such as the warnings that load later.
 */
interface RowProps {
  row: SidebarRow;
  count?: ReactNode;
  current: boolean;
}

/**
 * The test id is the address without its first slash, so `/calendar` gives `sidebar-calendar`, and
 * changing an address changes the id as well.
 */
function RowLink({ row: { to, label, icon }, count, current }: RowProps) {
  return (
    <NavLink
      href={`#${to}`}
      icon={icon}
      count={count}
      current={current}
      data-testid={`sidebar-${to.slice(1)}`}
    >
      {label}
    </NavLink>
  );
}

/**
 * The icon has no text, so the label goes into the tooltip and into `aria-label`. It shows no
 * count.
 */
function FootIcon({ row: { to, label, icon }, current }: RowProps) {
  return (
    <Tooltip text={label} side="top">
      <a
        className="hvk-button hvk-button--quiet hvk-button--icon hvk-button--small"
        href={`#${to}`}
        aria-label={label}
        aria-current={current ? "page" : undefined}
      >
        <Icon name={icon} />
      </a>
    </Tooltip>
  );
}

function WorldMenu() {
  const path = useWorldStore((world) => world.path) ?? "";
  // Read without a subscription: only functions are taken, and a change in the frame's state need
  // not draw the menu again.
  const { openChangeFolder, toggleCheatsheet, openAbout, startTour } = useUiStore.getState();
  return (
    <Menu
      trigger={<WorldButton name={worldNameOf(path)} title={path} data-testid="world-menu" />}
      lines={[
        { label: "Recent worlds…", icon: "history", onSelect: openChangeFolder },
        { label: "Open a world…", icon: "folder-open", onSelect: () => void chooseWorld() },
        { label: "Make a new world…", icon: "folder-plus", onSelect: () => void chooseWorld("new-world") },
        { kind: "rule" },
        { label: "Take the tour", icon: "compass", onSelect: startTour },
        { label: "Keyboard shortcuts", icon: "keyboard", shortcut: "?", onSelect: toggleCheatsheet },
        { label: "About Tavro", icon: "info", onSelect: openAbout },
      ]}
    />
  );
}
