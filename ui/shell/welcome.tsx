/*
 * Greets a person while no world is open, with buttons to make or open one and links to recent
 * worlds and to the account. What it shows hangs on shared stores: the list of recent folders
 * decides on the link to them and on the warning about the last world, and the account's session
 * decides on the account link. The warning also needs an answer from the bridge about where the
 * first folder in that list is, so it appears some time after the screen itself. The choice of a
 * world is handed on to other code, and nothing here waits for its result.
 */
import { useEffect, useState, type ReactNode } from "react";

import { ACCOUNT_ROUTES } from "../account/account-routes.ts";
import { useAccountStore } from "../account/account-store.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useRecentFoldersStore } from "../store/recent-folders-store.ts";
import { ASSISTANT_SCENE } from "../widgets/brand-art.ts";
import { Button } from "../widgets/button.tsx";
import { LinkButton } from "../widgets/link-button.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { useRecentWorlds } from "./worlds/change-folder.tsx";
import { useUiStore } from "../services/frame-state.ts";
import { chooseWorld, worldNameOf } from "./frame/frame-world.ts";
import { BrandLockup } from "./start-screens-logo.tsx";

/** Before any world is open. */
export function WelcomeScreen({ notice }: { notice: ReactNode }) {
  const openChangeFolder = useUiStore((state) => state.openChangeFolder);
  // A world that is deleted from the list leaves the list open over this screen, and the keyboard in there.
  const [takesFocus] = useState(() => !useUiStore.getState().changeFolderOpen);
  // Selecting the yes or no instead of the list spares the screen a new render when folders change
  // but some remain.
  const hasRecentWorlds = useRecentFoldersStore((state) => state.folders.length > 0);
  useRecentWorlds();
  return (
    <main className="shell-welcome" data-testid="welcome-screen">
      <div className="shell-welcome__side">
        <BrandLockup />
        {notice}
        <div>
          <LastWorldNotice />
          <h1 className="hvk-title hvk-title--large">Welcome to Tavro</h1>
          <p className="hvk-text">
            Let’s make your world. Choose a place on your computer to keep it, and Tavro will make a folder of
            its own for the world there and take care of the rest.
          </p>
          <div className="hvk-actions">
            <Button
              look="primary"
              size="large"
              autoFocus={takesFocus}
              onClick={() => void chooseWorld("new-world")}
            >
              Make a new world
            </Button>
            <Button size="large" onClick={() => void chooseWorld()}>
              Open a world I already have
            </Button>
          </div>
          <div className="shell-welcome__links">
            {hasRecentWorlds && (
              <Button look="link" data-testid="folder-picker-recent-worlds" onClick={openChangeFolder}>
                Recent worlds
              </Button>
            )}
            <AccountLink />
          </div>
        </div>
        <p className="hvk-note" data-testid="folder-picker-note">
          Your world stays on your computer and is always yours.
        </p>
      </div>
      <div
        aria-hidden
        className="shell-welcome__art"
        style={{ backgroundImage: `url("${ASSISTANT_SCENE.poster}")` }}
      />
    </main>
  );
}

function AccountLink() {
  const status = useAccountStore((account) => account.session.status);
  // Without a configured account service there is nothing to link to. A revoked session reads like
  // a signed-out one below, since in both cases the person has to sign in.
  if (status === "not-configured") return null;
  const canSignIn = status === "signed-out" || status === "revoked";
  return (
    <LinkButton look="link" href={`#${ACCOUNT_ROUTES.home}`}>
      {canSignIn ? "Sign in to your account" : "Your account"}
    </LinkButton>
  );
}

/** Whoever finds this screen in place of their world must not think that the world is gone. */
function LastWorldNotice() {
  // Undefined while the list is empty or not loaded yet. The effect then asks nothing, and runs
  // again once a first folder is there.
  const last = useRecentFoldersStore((state) => state.folders[0]?.path);
  const [missing, setMissing] = useState<string>();
  useEffect(() => {
    if (last === undefined) return;
    bridge()
      .recentFoldersWhereabouts(last)
      .then(
        (found) => setMissing(found === "here" ? undefined : last),
        (error: unknown) => console.warn("[devadidov] the last world could not be looked for:", error),
      );
  }, [last]);
  // The path is kept with the answer, so one about an earlier folder is never shown for the
  // present one. If the list's first folder changes from one world to another, the old warning
  // goes at once and a new one waits for its own answer.
  if (missing === undefined || missing !== last) return null;
  return (
    <SeverityNotice severity="warn" data-testid="last-world-not-found">
      <b>“{worldNameOf(last)}” was not found</b>
      <p>It was last in {last}. Connect its drive, or open the folder from where it is now.</p>
    </SeverityNotice>
  );
}
