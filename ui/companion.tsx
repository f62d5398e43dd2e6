/** Where the companion starts in an ordinary browser. It takes along nothing of the desktop's screens. */
import "./styles/fonts/fonts.css";
import "./styles/tokens.css";
import "./styles/base.css";
import "./styles/widgets.css";
import "./styles/rooms.css";
import "./campaign/campaign.css";
import "./campaign/stage.css";
import "./campaign/companion/companion.css";
import { createRoot } from "react-dom/client";

import { BrowserCompanion, type CompanionServices } from "./campaign/companion/browser-companion.tsx";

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

wearTheDevicesLight();
createRoot(document.getElementById("root")!).render(<BrowserCompanion services={COMPANION_SERVICES} />);
