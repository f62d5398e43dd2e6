import { useMemo, useState } from "react";
import { useLocation } from "react-router";

import { entryIndexOf } from "../../store/entry-index.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { Icon } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { NavLink, NavSection, SidebarFrame, WorldButton } from "../../widgets/sidebar-frame.tsx";
import { Tooltip } from "../../widgets/tooltip.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { chooseWorld, worldNameOf } from "./frame-world.ts";
import { countInLibrary } from "../../entries/apply-filters.ts";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { rowOf, screensIn, sidebarSections, type SidebarRow } from "./sidebar-rows.ts";

/** Where everything is. On a narrow window it is a drawer, see `SidebarDrawer`. */
export function Sidebar() {
  const isDrawerOpen = useUiStore((state) => state.sidebarDrawerOpen);
  const entries = useDoverodizStore((world) => world.entries);
  const schemas = useSchemasStore((state) => state.schemas);
  const sections = useMemo(() => sidebarSections(schemas, entryIndexOf(entries)), [schemas, entries]);
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const toggleSection = (eyebrow: string) => {
    const next = new Set(collapsed);
    if (!next.delete(eyebrow)) next.add(eyebrow);
    setCollapsed(next);
  };
  const foot = screensIn("foot");
  return (
    <SidebarFrame
      head={<WorldMenu />}
      foot={foot.length > 0 && <SidebarFoot rows={foot.map((screen) => rowOf(screen))} />}
      open={isDrawerOpen}
      data-testid="sidebar"
    >
      {screensIn(undefined).map((screen) => (
        <RowLink
          key={screen.path}
          row={rowOf(screen, screen.path === LIBRARY_ROUTE ? countInLibrary(entries) : undefined)}
        />
      ))}
      {sections.map(({ eyebrow, rows, count }) => (
        <NavSection
          key={eyebrow}
          title={eyebrow}
          count={count}
          open={!collapsed.has(eyebrow)}
          onToggle={() => toggleSection(eyebrow)}
        >
          {rows.map((row) => (
            <RowLink key={row.to} row={row} />
          ))}
        </NavSection>
      ))}
    </SidebarFrame>
  );
}

function useIsCurrent(to: string): boolean {
  const { pathname, search } = useLocation();
  // An address with a question is met by that question only; every other by its path.
  return to.includes("?") || to === LIBRARY_ROUTE ? pathname + search === to : pathname === to;
}

function RowLink({ row: { to, label, icon, count } }: { row: SidebarRow }) {
  return (
    <NavLink
      href={`#${to}`}
      icon={icon}
      count={count}
      current={useIsCurrent(to)}
      data-testid={`sidebar-${to.slice(1)}`}
    >
      {label}
    </NavLink>
  );
}

/** The first with its name, the others as signs beside it. */
function SidebarFoot({ rows: [first, ...others] }: { rows: readonly SidebarRow[] }) {
  return (
    <>
      {first && <RowLink row={first} />}
      {others.map((row) => (
        <FootIcon key={row.to} row={row} />
      ))}
    </>
  );
}

function FootIcon({ row: { to, label, icon } }: { row: SidebarRow }) {
  return (
    <Tooltip text={label} side="top">
      <a
        className="hvk-button hvk-button--quiet hvk-button--icon hvk-button--small"
        href={`#${to}`}
        aria-label={label}
        aria-current={useIsCurrent(to) ? "page" : undefined}
      >
        <Icon name={icon} />
      </a>
    </Tooltip>
  );
}

function WorldMenu() {
  const path = useDoverodizStore((world) => world.path) ?? "";
  const { openChangeFolder, toggleCheatsheet, openAbout, startTour } = useUiStore.getState();
  return (
    <Menu
      trigger={<WorldButton name={worldNameOf(path)} title={path} data-testid="world-menu" />}
      lines={[
        { label: "Recent worlds…", icon: "history", onSelect: openChangeFolder },
        { label: "Open or make a world…", icon: "folder-open", onSelect: () => void chooseWorld() },
        { kind: "rule" },
        { label: "Take the tour", icon: "compass", onSelect: startTour },
        { label: "Keyboard shortcuts", icon: "keyboard", shortcut: "?", onSelect: toggleCheatsheet },
        { label: "About Tavro", icon: "info", onSelect: openAbout },
      ]}
    />
  );
}
