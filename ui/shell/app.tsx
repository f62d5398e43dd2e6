/*
 * Draws the whole window in two stages. `App` holds the gate: `enter` settles the licence, starts
 * loading the last world without waiting for it, and its answer decides whether `WorldWindow` is
 * mounted. From then on the world store's status and path choose between the welcome screen, the
 * router's screens, and a cover that lies over those screens while a world loads or has failed.
 * Dialogs, toasts and the find bar stand beside the gate, so they are there in each of its states.
 */
import { useEffect, useState, useSyncExternalStore } from "react";
import { RouterProvider } from "react-router/dom";

import { messageOf } from "../../common/unknown-values.ts";
import { isAccountAddress } from "../account/account-routes.ts";
import { useAccountBoot } from "../account/use-account-boot.ts";
import { bridge } from "../bridge/devadidov.ts";
import { CoveredMicrophone } from "../capture/capture-indicator.tsx";
import { followOutsideChanges } from "../store/outside-changes.ts";
import { useWorldStore } from "../store/world-store.ts";
import { Button } from "../widgets/button.tsx";
import { runAgreementGate } from "./agreement.ts";
import { AgreementDialog } from "./agreement-dialog.tsx";
import { useAccessibilityStyles } from "./app-appearance.ts";
import { useInAppLinks } from "./app-links.ts";
import type { AppRouter } from "./app-router.ts";
import { ChangeFolderView } from "./worlds/change-folder.tsx";
import { useWindowCloseGuard } from "../services/close-guard.ts";
import { DialogHost } from "../services/dialogs.tsx";
import { FindBar } from "./find/find-bar.tsx";
import { chooseWorld } from "./frame/frame-world.ts";
import { NewWorldDialogHost } from "./worlds/new-world-dialog.tsx";
import {
  goOnWithoutTheHistory,
  goOnWithoutTheSave,
  goOnWithoutTheTypes,
  openAgain,
} from "./worlds/open-anyway.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { ToastHost } from "../services/notifications-toasts.tsx";
import { DesktopErrorScreen, StartingScreen, WorldLoadingScreen } from "./start-screens.tsx";
import { WaitingLinkNotice } from "./waiting-link-notice.tsx";
import { WelcomeScreen } from "./welcome.tsx";

export interface AppProps {
  /** The folder that was open when Tavro was closed. */
  lastWorld: string | null;
  router: AppRouter;
}

/**
 * "asking" is the state that runs `enter`, so setting it again asks again. "declined" shows the
 * same starting screen, but nothing runs from it. An object carries the reason why the answer
 * could not be kept.
 */
type Gate = "asking" | "open" | "declined" | { failure: string };

/** Everything in the window. First the licence, then a world, then its screens. */
export function App({ lastWorld, router }: AppProps) {
  useAccessibilityStyles();
  // Tells the core that a page which was just loaded has nothing unsaved, whatever the one before it said.
  useWindowCloseGuard(false);
  const [gate, setGate] = useState<Gate>("asking");
  useEffect(
    () =>
      bridge().onSaveNotice((message) => useNotificationStore.getState().push({ kind: "problem", message })),
    [],
  );

  useEffect(() => {
    if (gate === "asking") void enter(lastWorld).then(setGate);
  }, [gate, lastWorld]);

  return (
    <>
      {gate === "open" ? (
        <WorldWindow router={router} />
      ) : typeof gate === "object" ? (
        <DesktopErrorScreen
          title="Tavro could not note your answer"
          message={`Your answer to the licence was not saved: ${gate.failure}`}
          actions={
            <Button look="primary" onClick={() => setGate("asking")}>
              Ask me again
            </Button>
          }
        />
      ) : (
        <StartingScreen />
      )}
      <AgreementDialog />
      <ChangeFolderView />
      <NewWorldDialogHost />
      <DialogHost />
      <ToastHost />
      <FindBar />
    </>
  );
}

/** Asks for the licence, and opens the world that was open last. */
async function enter(lastWorld: string | null): Promise<Gate> {
  try {
    // Only the licence stands inside the `try`: a failure caught here is reported as an answer
    // that was not saved, which would be wrong for a world that does not open.
    if ((await runAgreementGate(bridge())) === "declined") return "declined";
  } catch (error) {
    return { failure: messageOf(error) };
  }
  // Not awaited, so the gate opens while the world is still loading. `WorldWindow` follows the
  // rest through the store.
  if (lastWorld !== null) void useWorldStore.getState().loadInto(lastWorld);
  return "open";
}

/** A world that is read again goes on showing its screens for this long. */
const COVER_AFTER_MS = 400;

function WorldWindow({ router }: { router: AppRouter }) {
  useAccountBoot(router);
  useEffect(followOutsideChanges, []);
  const status = useWorldStore((world) => world.status);
  const path = useWorldStore((world) => world.path);
  // The world whose screens are there. They stay while it is read again, for they may hold unsaved work.
  const [shown, setShown] = useState<string | null>(null);
  // With "/a" shown, reading "/a" again keeps it, whatever the status. Loading "/b" gives null,
  // which unmounts the screens of "/a", and "/b" follows once it is ready.
  const next = status === "ready" || path === shown ? path : null;
  // Set while drawing, not in an effect, so React draws again before anything reaches the page. It
  // settles at once, because `next` then equals `shown`.
  if (next !== shown) setShown(next);
  // Idle with a path still counts as waiting; idle without one means that there is no world.
  const isWaiting = status === "loading" || (status === "idle" && path !== null);
  // With no screens underneath, the cover comes at once. Over screens that stay, a reading of 300
  // ms passes without it. An error never waits.
  const isCovered = useIsLong(isWaiting, next === null ? 0 : COVER_AFTER_MS) || status === "error";

  // Account pages can be shown without a world. The router's address is not React state, so it is
  // subscribed to here.
  const isAtAccount = useSyncExternalStore(router.subscribe, () =>
    isAccountAddress(router.state.location.pathname),
  );

  const hasNoWorld = status === "idle" && path === null;
  if (hasNoWorld && !isAtAccount) return <BeforeAnyWorld router={router} />;
  return (
    <>
      {(next !== null || hasNoWorld) && (
        <div inert={isCovered}>
          <RouterProvider router={router} />
        </div>
      )}
      {isCovered && (
        <div className="shell-cover">
          {status === "error" ? (
            <WorldErrorScreen />
          ) : (
            <WorldLoadingScreen onRetry={openAgain} onChooseFolder={chooseWorld} />
          )}
          <CoveredMicrophone />
        </div>
      )}
    </>
  );
}

/**
 * Shown in place of the router's screens, so it listens for links itself. A link to an account
 * address makes `WorldWindow` mount the router instead.
 */
function BeforeAnyWorld({ router }: { router: AppRouter }) {
  useInAppLinks(router.navigate);
  return <WelcomeScreen notice={<WaitingLinkNotice router={router} />} />;
}

/** True once the state has lasted for the delay; at once without one. */
function useIsLong(isOn: boolean, delay: number): boolean {
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    if (!isOn) return;
    const timer = setTimeout(() => setLong(true), delay);
    // Runs when the state ends or the delay changes, so the next wait starts from zero.
    return () => {
      clearTimeout(timer);
      setLong(false);
    };
  }, [isOn, delay]);
  // `isOn` ends the answer in the same drawing, before the clean-up has run. A delay of 0 does not
  // wait for the timer either.
  return isOn && (isLong || delay === 0);
}

function WorldErrorScreen() {
  const message = useWorldStore((world) => world.errorMessage);
  const obstacle = useWorldStore((world) => world.obstacle);
  // Looked at apart from `obstacle`, because unreadable entry types have a way out of their own.
  const hasUnreadableTypes = useWorldStore((world) => world.unreadableTypes.length > 0);
  const path = useWorldStore((world) => world.path);
  return (
    <DesktopErrorScreen
      title="This world could not be opened"
      message={message ?? `Tavro could not read the world at ${path}.`}
      actions={
        <>
          <Button look="primary" onClick={() => void openAgain()}>
            Try again
          </Button>
          {obstacle === "save" && (
            <Button onClick={() => void goOnWithoutTheSave()}>Go on without that save</Button>
          )}
          {obstacle === "history" && (
            <Button onClick={() => void goOnWithoutTheHistory()}>Open it anyway</Button>
          )}
          {hasUnreadableTypes && <Button onClick={() => void goOnWithoutTheTypes()}>Open it anyway</Button>}
          <Button onClick={() => void chooseWorld()}>Choose a different folder</Button>
        </>
      }
    />
  );
}
