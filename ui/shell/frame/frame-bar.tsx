/*
 * Builds the bar from the address and the shared stores, keeping no state of its own. The address
 * decides what stands at the start: an entry or desk document gets the entry's back button, a
 * screen marked with back gets one that follows the route trail, and the others show their title.
 * Going back tries the trail first and ends in the library when that leads nowhere.
 */
import { useLocation, useMatch, useNavigate } from "react-router";

import { AccountAvatar } from "../../account/account-avatar.tsx";
import { CaptureIndicator } from "../../capture/capture-indicator.tsx";
import { EntryBackButton } from "../../editing/read-view/entry-back-button.tsx";
import { useRouteTrailStore } from "../../store/route-trail.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { BackButton, JumpButton, TopBar } from "../../widgets/top-bar.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { goBack } from "../../entries/way-back.ts";
import { NotificationCentre } from "./notifications-centre.tsx";
import { screenAt } from "../routes.tsx";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { keysText } from "../../services/shortcuts-keys.ts";
import { toggleFocusMode } from "./shortcuts.ts";
import { UpdateReadyCue } from "../update-cues.tsx";
import { useIsOpening } from "./use-is-opening.ts";

/** The bar over every screen: where you are, or the way back, and what is always at hand. */
export function FrameBar() {
  const { pathname } = useLocation();
  // Undefined for an address without a screen, which then reads "Not found" unless it matches an
  // entry or a document.
  const screen = screenAt(pathname);
  const deskId = useMatch("/documents/:id")?.params.id;
  // The hook stands to the left of ??, so it runs on every render; behind it, it would be skipped
  // at times and break the order of hooks. At /documents/7 both ids are "7".
  const entryId = useMatch("/entries/:id")?.params.id ?? deskId;
  const openSidebarDrawer = useUiStore((state) => state.openSidebarDrawer);
  const toggleCommandPalette = useUiStore((state) => state.toggleCommandPalette);
  // Serves as the ref of an empty span, so the store is handed the element on mounting and null on
  // unmounting. An inline function in its place would be called again on every render.
  const setBarPlace = useUiStore((state) => state.setBarPlace);
  const isOpening = useIsOpening();
  const isFocusMode = useSettingsStore((settings) => settings.accessibility.focusMode);
  return (
    <TopBar
      start={
        <>
          <span className="shell-drawer-button">
            <IconButton icon="menu" label="Show the sidebar" onClick={openSidebarDrawer} />
          </span>
          {entryId !== undefined ? (
            <EntryBackButton entryId={entryId} />
          ) : screen?.back ? (
            <Back pathname={pathname} />
          ) : (
            <span className="hvk-topbar__here hvk-clip">{screen?.title ?? "Not found"}</span>
          )}
          <span ref={setBarPlace} style={{ display: "contents" }} />
          {isOpening && (
            <span className="hvk-note hvk-arrive">
              <Spinner>Opening…</Spinner>
            </span>
          )}
        </>
      }
    >
      <UpdateReadyCue />
      {isFocusMode && (
        <IconButton icon="minimize" label="Leave focus mode" shortcut="F" onClick={toggleFocusMode} />
      )}
      <JumpButton onClick={toggleCommandPalette} keys={keysText("K")} />
      <CaptureIndicator />
      <NotificationCentre />
      <AccountAvatar />
    </TopBar>
  );
}

/**
 * Names its goal only while the trail holds at most one step, when the origin is what comes next.
 * With more steps, or an empty label, it is passed no name.
 */
function Back({ pathname }: { pathname: string }) {
  const navigate = useNavigate();
  const origin = useRouteTrailStore((trail) => trail.origin);
  const hasOneStep = useRouteTrailStore((trail) => trail.stack.length <= 1);
  return (
    <BackButton
      to={hasOneStep ? origin?.label || undefined : undefined}
      onClick={() => {
        // False from goBack means that no step was taken, so the library is opened instead and the
        // button still leads somewhere.
        if (!goBack(pathname, (route) => void navigate(route))) void navigate(LIBRARY_ROUTE);
      }}
    />
  );
}
