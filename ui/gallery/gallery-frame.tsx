/*
 * Wraps a gallery page in the application's frame: a sidebar with made-up numbers, a top bar, and
 * the page's own content below it. The caller gives what stands at the start of the bar and the
 * children; everything else is fixed here. Two booleans are the whole state, one for the "World"
 * section and one for the drawer, which is opened from the top bar but drawn by the sidebar.
 */
import { useState, type ReactNode } from "react";
import { AppFrame } from "../widgets/app-frame.tsx";
import { Avatar } from "../widgets/avatar.tsx";
import type { IconName } from "../widgets/icon.tsx";
import { IconButton } from "../widgets/icon-button.tsx";
import { Menu } from "../widgets/menu.tsx";
import { NavLink, NavSection, SidebarFrame, WorldButton } from "../widgets/sidebar-frame.tsx";
import { JumpButton, TopBar } from "../widgets/top-bar.tsx";

const nothing = () => undefined;
/**
 * Name, icon and, where there is one, a count. "Connections" has none, so its link gets undefined.
 * The name is also the React key and the link's fragment, as in "#Maps", so no two rows may share
 * one.
 */
const world: readonly [string, IconName, number?][] = [
  ["Places", "tree-pine", 64],
  ["Families", "users-round", 11],
  ["Factions", "flag", 17],
  ["Timeline", "hourglass", 58],
  ["Maps", "map", 6],
  ["Connections", "waypoints"],
];

export function GalleryFrame({ start, children }: { start: ReactNode; children: ReactNode }) {
  const [open, setOpen] = useState(true);
  // The state lives here because its two users are siblings under AppFrame: JumpButton turns it
  // round, and SidebarFrame gets it as `open`.
  const [drawer, setDrawer] = useState(false);
  const sidebar = (
    <SidebarFrame
      open={drawer}
      head={
        <Menu
          trigger={<WorldButton name="The Tessmark" />}
          lines={[{ label: "Open another world…", icon: "folder-open", onSelect: nothing }]}
        />
      }
      foot={
        <>
          <NavLink href="#settings" icon="settings">
            Settings
          </NavLink>
          <IconButton small icon="trash-2" label="Bin" />
          <IconButton small icon="circle-question-mark" label="Help" />
        </>
      }
    >
      <NavLink href="#all" icon="library" count={312} current>
        All entries
      </NavLink>
      <NavLink href="#ask" icon="message-circle-question-mark">
        Ask Tavro
      </NavLink>
      <NavLink href="#build" icon="compass">
        World Builder
      </NavLink>
      <NavSection title="World" count={167} open={open} onToggle={setOpen}>
        {world.map(([name, icon, count]) => (
          <NavLink key={name} href={`#${name}`} icon={icon} count={count}>
            {name}
          </NavLink>
        ))}
      </NavSection>
      <NavSection title="Languages" count={3} open={false} onToggle={nothing}>
        {null}
      </NavSection>
    </SidebarFrame>
  );
  return (
    <AppFrame sidebar={sidebar}>
      <TopBar start={start}>
        <JumpButton onClick={() => setDrawer(!drawer)} />
        <IconButton icon="bell" label="Notifications" />
        <Avatar name="Nell Ashdown" />
      </TopBar>
      {children}
    </AppFrame>
  );
}
