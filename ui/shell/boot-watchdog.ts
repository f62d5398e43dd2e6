/**
 * Replaces the splash by a way out when the application has not appeared behind it. A script of its own, built apart:
 * it must run when the application's code does not.
 */
import type { BootInfo } from "../../common/bridge/application.ts";
import { SUPPORT_EMAIL, SUPPORT_SITE, supportLine } from "../../common/maker.ts";
import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { describeOs } from "./describe-os.ts";

const TIMEOUT_MS = 20_000;

export function armBootWatchdog(): void {
  // Read once, on arming, and used again when the screen is built 20 seconds later. Null does not
  // count as switched off, so the watchdog is armed without a bridge too.
  const info = readBootInfo();
  if (info?.disableWatchdog) return;
  setTimeout(() => {
    // Looked up when the timer fires, since the question is what stands in the page by then.
    const root = document.getElementById("root");
    // The application replaces the splash when it appears, and nothing else does.
    if (root && document.getElementById("halvek-splash")) root.replaceChildren(errorScreen(info));
  }, TIMEOUT_MS);
}

function readBootInfo(): BootInfo | null {
  // A missing bridge and a bridge that throws both end as null, so neither keeps the watchdog from
  // being armed.
  try {
    return bridgeIfPresent()?.bootInfo() ?? null;
  } catch {
    return null;
  }
}

function errorScreen(info: BootInfo | null): HTMLElement {
  const logo = element("img");
  Object.assign(logo, { src: "./brand/logos/halvek-lockup.webp", alt: "Tavro", width: 220, height: 70 });

  const actions = element("div");
  // Reloading needs nothing from the bridge, so this button is there in every case.
  actions.append(button("Reload Tavro", () => location.reload()));
  // The second button needs both the flag and the method. The method is called apart from its
  // bridge object, so it must not depend on `this`.
  const relaunch = info?.canRelaunch ? bridgeIfPresent()?.relaunchApp : undefined;
  if (relaunch) actions.append(button("Restart Tavro", () => void relaunch()));

  const screen = element("section");
  screen.id = "halvek-boot-error";
  screen.setAttribute("role", "alert");
  screen.append(
    logo,
    element("h1", "Tavro is taking longer than usual to start."),
    element(
      "p",
      "If this screen stays, the app may not have loaded correctly. Reload it below. If it keeps happening, get in touch and include the line below.",
    ),
    actions,
    element("p", `Email: ${SUPPORT_EMAIL}`),
    element("p", `Support: https://${SUPPORT_SITE}`),
    element("p", supportLine(info?.buildVersion, describeOs(navigator.userAgent), new Date())),
  );
  return screen;
}

/**
 * The text goes in through textContent, so a version such as "<b>9</b>" is shown letter by letter
 * and makes no elements. The tag decides the return type: "img" gives an HTMLImageElement.
 */
function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, text = ""): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  made.textContent = text;
  return made;
}

function button(label: string, onClick: () => void): HTMLButtonElement {
  const made = element("button", label);
  // Without a type, a button counts as a submit button.
  made.type = "button";
  made.addEventListener("click", onClick);
  return made;
}
