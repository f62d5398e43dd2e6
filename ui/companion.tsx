/** Where the companion starts in an ordinary browser. It takes along nothing of the desktop's screens. */
import "./styles/fonts/fonts.css";
import "./styles/tokens.css";
import "./styles/base.css";
import "./styles/widgets.css";
import "./styles/rooms.css";
import "./campaign/campaign.css";
import "./campaign/stage.css";
import "./campaign/companion/companion.css";
import "./styles/forced-colours.css";
import { createRoot } from "react-dom/client";

import { BrowserCompanion, type CompanionServices } from "./campaign/companion/browser-companion.tsx";
import { LoneScreen } from "./campaign/companion/frame-parts.tsx";
import { Button } from "./widgets/button.tsx";

/** Put in by the build; null when it was given no addresses. */
declare const COMPANION_SERVICES: CompanionServices | null;

function wearTheDevicesLight(): void {
  const prefersLight = matchMedia("(prefers-color-scheme: light)");
  const wear = () =>
    Object.assign(
      document.documentElement.dataset,
      prefersLight.matches ? { theme: "vellum", themeMode: "light" } : { theme: "hearth", themeMode: "dark" },
    );
  prefersLight.addEventListener("change", wear);
  wear();
}

/** A bad line may bring everything but the looks. They are asked for until they arrive. */
function fetchLostStyles(): void {
  if (getComputedStyle(document.documentElement).getPropertyValue("--space-1") !== "") return;
  const lost = document.querySelector<HTMLLinkElement>("link[rel=stylesheet]")!;
  const again = lost.cloneNode() as HTMLLinkElement;
  again.onerror = () => setTimeout(fetchLostStyles, 2000);
  lost.replaceWith(again);
}

const Broken = () => (
  <LoneScreen icon="unplug" heading="This page has stopped working" phase="broken" testId="player-broken">
    <p className="hvk-text">
      It is not anything you did. Your place at the table and what you were writing are kept.
    </p>
    <Button look="primary" onClick={() => location.reload()}>
      Load it again
    </Button>
  </LoneScreen>
);

wearTheDevicesLight();
fetchLostStyles();
const root = createRoot(document.getElementById("root")!, {
  onUncaughtError(error) {
    console.error(error);
    // Everything has just been taken off the page.
    root.render(<Broken />);
  },
});
root.render(<BrowserCompanion services={COMPANION_SERVICES} />);
