import { useCallback, useEffect, useRef, type ReactNode } from "react";
import {
  createPath,
  NavigationType,
  Outlet,
  useBlocker,
  useLocation,
  useNavigate,
  useRouteError,
  type BlockerFunction,
  type Location,
} from "react-router";

import { useAccountStandingNotices } from "../../account/standing-notices.ts";
import { CaptureFrame } from "../../capture/capture-frame.tsx";
import { CoveredMicrophone } from "../../capture/capture-indicator.tsx";
import { useInvitationLinksFromOutside } from "../../collab/invitation-links.ts";
import { useDiscordNews } from "../../discord/discord-news.ts";
import { shownEntryName } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useViewMemoryScope } from "../../store/view-memory.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppFrame } from "../../widgets/app-frame.tsx";
import { Button } from "../../widgets/button.tsx";
import { keepKeyboardPlace } from "../../widgets/keyboard-place.ts";
import { LinkTargetsProvider } from "../../widgets/link-targets.ts";
import { showSameForm } from "../../widgets/routes.ts";
import { keepSecondPressesOnTheirScreen } from "../../widgets/second-press.ts";
import { useFocusAfterLeaving } from "../../widgets/use-focus-after-leaving.ts";
import { useEntryLinksFromOutside, useInAppLinks } from "../app-links.ts";
import {
  confirmLeaveForms,
  confirmLeaveScreen,
  hasFormWithWords,
  hasLeaveGuard,
  leaveForms,
  withdrawLeaveQuestion,
} from "../../services/close-guard.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { FrameBar } from "./frame-bar.tsx";
import { FrameOverlays } from "./frame-overlays.tsx";
import { useVisits } from "./frame-visits.ts";
import { entryLinkTargets } from "../../entries/link-targets.ts";
import { ENTRY_PAGES, visitedEntry } from "../../entries/way-back.ts";
import { useOtherEnglishNotice } from "./english-notice.ts";
import { useSpellCheckerWorldNames } from "./frame-words.ts";
import { DamagedSettingsBanner } from "../damaged-settings-banner.tsx";
import { IdentityBanners } from "../identity-banners.tsx";
import { KeptDraftsNotice } from "../kept-drafts-notice.tsx";
import { useKeyboardShortcuts } from "./shortcuts.ts";
import { screenAt } from "../routes.tsx";
import { SidebarDrawer } from "./sidebar-drawer.tsx";
import { Sidebar } from "./sidebar.tsx";
import { DesktopErrorScreen } from "../start-screens.tsx";

/** What stays around the screens of an open world. */
export function Frame() {
  const navigate = useNavigate();
  const go = useCallback((route: string) => leaveForms(() => navigate(route)), [navigate]);
  useInAppLinks(go);
  useEntryLinksFromOutside(go);
  useInvitationLinksFromOutside(go);
  useDiscordNews(go);
  useKeyboardShortcuts();
  useViewMemoryScope();
  useVisits();
  useFocusAfterLeaving(useLocation().pathname);
  useEffect(keepKeyboardPlace, []);
  useEffect(keepSecondPressesOnTheirScreen, []);
  useSpellCheckerWorldNames();
  useOtherEnglishNotice();
  useAccountStandingNotices();
  return (
    <WorldLinkTargets>
      <CaptureFrame>
        <AppFrame sidebar={<Sidebar />} label={useScreenName()}>
          <IdentityBanners />
          <DamagedSettingsBanner />
          <FeatureBanners />
          <FrameBar />
          <KeptDraftsNotice />
          <Outlet />
        </AppFrame>
        <SidebarDrawer />
        <FrameOverlays />
        <UnsavedWorkQuestion />
      </CaptureFrame>
    </WorldLinkTargets>
  );
}

function useScreenName(): string | undefined {
  const { pathname, search } = useLocation();
  const threshold = useSpoilerThreshold();
  const entryName = useWorldStore(({ entries }) => {
    const row = visitedEntry(entries, pathname + search);
    return row && shownEntryName(entries, row.entry.id, threshold, row.type);
  });
  return entryName ?? screenAt(pathname)?.title;
}

/** What must be seen wherever the person is, from a feature that they have used since the window opened. */
function FeatureBanners() {
  const banners = useUiStore((state) => state.banners);
  return banners.map((Banner) => <Banner key={Banner.name} />);
}

/** Lets every field of every screen link to the entries of the open world. */
function WorldLinkTargets({ children }: { children: ReactNode }) {
  const entries = useWorldStore((world) => world.entries);
  const targets = entryLinkTargets(entries, useSpoilerThreshold());
  return <LinkTargetsProvider value={targets}>{children}</LinkTargetsProvider>;
}

/** Stands between a screen with unsaved work and the way out of it. */
function UnsavedWorkQuestion() {
  const world = useWorldStore((state) => state.path);
  const passesForm = useRef(false);
  const blocker = useBlocker(
    useCallback<BlockerFunction>(
      ({ currentLocation, nextLocation, historyAction }) => {
        // A form's own buttons may lead anywhere; only Back goes past it.
        passesForm.current = historyAction === NavigationType.Pop && hasFormWithWords();
        return (
          (hasLeaveGuard() || passesForm.current) &&
          !isSamePlace(currentLocation, nextLocation, historyAction) &&
          // Whoever opens another world has been asked before.
          useWorldStore.getState().path === world
        );
      },
      [world],
    ),
  );
  const isAsking = useRef(false);
  const state = useRef(blocker.state);
  useEffect(() => {
    state.current = blocker.state;
    // An entry may go to the Bin, and its screen with it, while the question stands.
    if (blocker.state === "unblocked" && isAsking.current) withdrawLeaveQuestion();
    // The router hands out the same question anew with each of its changes.
    if (blocker.state !== "blocked" || isAsking.current) return;
    isAsking.current = true;
    void mayLeave(passesForm.current).then((isFree) => {
      isAsking.current = false;
      if (state.current !== "blocked") return;
      if (isFree) blocker.proceed();
      else blocker.reset();
    });
  }, [blocker]);
  return null;
}

/** A screen notes its filters by replacing its address, and keeps its form. Any other change may take the form away. */
function isSamePlace(one: Location, other: Location, how: NavigationType): boolean {
  if (one.pathname !== other.pathname) return false;
  if (one.pathname.startsWith(ENTRY_PAGES)) {
    const { entries } = useWorldStore.getState();
    return (
      visitedEntry(entries, one.pathname + one.search) ===
      visitedEntry(entries, other.pathname + other.search)
    );
  }
  if (one.search === other.search) return true;
  return how === NavigationType.Replace && showSameForm(createPath(one), createPath(other));
}

async function mayLeave(passesForm: boolean): Promise<boolean> {
  try {
    return (!passesForm || (await confirmLeaveForms())) && (await confirmLeaveScreen());
  } catch (error) {
    console.warn("[devadidov] the changes could not be finished before leaving:", error);
    return false;
  }
}

/** When the frame itself fails, there is nothing left to navigate with. A call or a recording may go on behind it. */
export function FrameCrash() {
  const error = useRouteError();
  return (
    <>
      <DesktopErrorScreen
        title="Tavro’s window stopped working"
        message={`Your world is safe: nothing was changed. ${error instanceof Error ? error.message : ""}`.trim()}
        actions={
          <Button look="primary" onClick={() => location.reload()}>
            Reload Tavro
          </Button>
        }
      />
      <CoveredMicrophone />
    </>
  );
}
