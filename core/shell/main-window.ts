/** The one window that shows the application, and all that guards it. */
import type { AppSettings } from "../../common/settings.ts";
import type { AppWindow, Desktop } from "../../runtime/index.ts";
import { windowIconPath } from "./app-icons.ts";
import type { PageMessage } from "../base/app-log.ts";
import type { CloseGuard } from "./close-guard.ts";
import { supportMailAddress, validateExternalUrl } from "./links/external-links.ts";
import { pageBackgroundFor } from "./themes.ts";
import { attachWindowRecovery } from "./window-recovery.ts";

/**
 * What the page may load. Files of the world come through the asset scheme, nothing comes from the network, and no
 * script runs that is not a file of ours.
 */
export const PAGE_POLICY = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: file: halvek-asset:",
  "media-src 'self' blob: file: halvek-asset:",
  "font-src 'self' data:",
  "connect-src 'self'",
].join("; ");

export interface MainWindowServices {
  readonly desktop: Pick<Desktop, "application" | "windows" | "dialogs" | "system">;
  readonly settings: () => AppSettings;
  readonly closeGuard: CloseGuard;
  readonly onPageMessage: (message: PageMessage) => void;
  /** For developers: addresses are checked but not opened. */
  readonly dryRunLinks: boolean;
}

export function createMainWindow(services: MainWindowServices): AppWindow {
  const { desktop, closeGuard } = services;
  const { accessibility, customThemes } = services.settings();
  const window = desktop.windows.create({
    width: 1200,
    height: 800,
    backgroundColour: pageBackgroundFor(accessibility.theme, customThemes),
    iconPath: windowIconPath(desktop.application),
  });

  window.on("console", services.onPageMessage);
  attachWindowRecovery(window, {
    ask: (question) => desktop.dialogs.showMessage(question, window),
    askBeside: (question) => desktop.dialogs.showMessage(question),
    quit: () => desktop.application.quit(),
  });
  window.on("new-window-refused", ({ address }) => void openInBrowser(address, services));
  window.on("navigation-refused", ({ address }) => void startSupportMail(address, services));

  closeGuard.watch(window);
  window.on("close", (event) => {
    if (closeGuard.letsPass) return;
    event.preventDefault();
    void closeGuard.resolveUnsavedThenClose(window, () => window.close());
  });
  return window;
}

/** Of all links that would lead the page away, only one that writes to support does anything. */
async function startSupportMail(
  address: string,
  { desktop, dryRunLinks }: MainWindowServices,
): Promise<void> {
  const mail = supportMailAddress(address);
  if (mail !== null && !dryRunLinks) await desktop.system.openAddress(mail).catch(() => false);
}

/** A link to a destination of ours that asks for a new tab gets one, in the person's browser. */
async function openInBrowser(address: string, { desktop, dryRunLinks }: MainWindowServices): Promise<void> {
  const verdict = validateExternalUrl(address);
  if (!verdict.ok) {
    console.warn(`[devadidov] window-open refused (${verdict.reason})`);
    return;
  }
  if (dryRunLinks) return;
  // The page asked for a window and got none; there is nobody to tell that the browser did not open either.
  await desktop.system.openAddress(verdict.url).catch(() => false);
}
