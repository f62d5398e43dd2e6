import "./styles/index.css";
import { createRoot } from "react-dom/client";

import { messageOf } from "../common/unknown-values.ts";
import { bridge } from "./bridge/devadidov.ts";
import { App } from "./shell/app.tsx";
import { createAppRouter } from "./shell/app-router.ts";
import { keepFormOfCopies } from "./entries/copied-passages.ts";
import { takeArrangementsAlong } from "./shell/worlds/cloned-world.ts";
import { takeKeptWorkAlong } from "./shell/worlds/moved-world.ts";
import { startAppUpdateMirror } from "./shell/app-updates.ts";
import { chooseSpellLanguage } from "./shell/settings/spell-language.ts";
import { connectScreenHandlers } from "./services/close-guard.ts";
import { tellWhatWasCutShort } from "./services/long-runs.ts";
import { useUiStore } from "./services/frame-state.ts";
import { DesktopErrorScreen } from "./shell/start-screens.tsx";
import { keepFindingsCurrent } from "./store/findings-refresh.ts";
import { flushKeptDrafts } from "./store/kept-drafts.ts";
import { useSettingsStore } from "./store/settings-store.ts";
import { followClonedWorlds, followMovedWorlds } from "./store/world-identity-store.ts";
import { Button } from "./widgets/button.tsx";

/**
 * The splash stays until there is something to show in the person's own theme. If that never comes, the boot watchdog,
 * which waits for the splash to go, offers a way out.
 */
async function start(): Promise<void> {
  connectScreenHandlers(useUiStore.getState().registerScreenHandlers);
  startAppUpdateMirror();
  keepFindingsCurrent();
  followMovedWorlds(takeKeptWorkAlong);
  followClonedWorlds(takeArrangementsAlong);
  keepTypingWhenThePageGoes();
  keepFormOfCopies();
  tellWhatWasCutShort();
  const page = document.getElementById("root");
  if (!page) throw new Error(`The page ${location.href} has no element with the id "root".`);

  let lastWorld: string | null;
  try {
    ({ doverodizPath: lastWorld } = await bridge().getSettings());
    await useSettingsStore.getState().load();
  } catch (error) {
    // Going on with the defaults would write them over the person's own settings.
    createRoot(page).render(
      <DesktopErrorScreen
        title="Tavro could not read its settings"
        message={messageOf(error)}
        actions={
          <Button look="primary" onClick={() => location.reload()}>
            Try again
          </Button>
        }
      />,
    );
    return;
  }
  bridge().onSpellLanguageChosen(chooseSpellLanguage);
  createRoot(page).render(<App lastWorld={lastWorld} router={createAppRouter()} />);
}

/** Unsaved typing is written a second later at most; a page that is hidden may have less time left. */
function keepTypingWhenThePageGoes(): void {
  const keep = () => void flushKeptDrafts();
  addEventListener("pagehide", keep);
  document.addEventListener("visibilitychange", () => document.hidden && keep());
}

void start();
