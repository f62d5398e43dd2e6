/**
 * Addresses of our own scheme, which the system hands to the application: from a mail, another program or a page.
 * Anybody can send one, so only its scheme and host are looked at here. The handler of that host judges the rest, and
 * nothing of an address is ever logged here.
 */
import type { Application, AppWindow, SystemServices } from "../../../runtime/index.ts";
import { PRODUCT_NAME } from "../../base/data-folder.ts";
import { windowIconPath } from "../app-icons.ts";

export const HALVEK_PROTOCOL = "halvek";
const MAX_URL_LENGTH = 4096;

const NAMESPACES = ["auth", "invite", "open", "discord"] as const;
export type DeepLinkNamespace = (typeof NAMESPACES)[number];

export function classifyHalvekDeepLink(rawUrl: unknown): DeepLinkNamespace | "unknown" {
  if (typeof rawUrl !== "string" || rawUrl.length > MAX_URL_LENGTH) return "unknown";
  const url = URL.parse(rawUrl);
  if (url?.protocol !== `${HALVEK_PROTOCOL}:`) return "unknown";
  // The parser keeps the letter case of a host that belongs to no scheme it knows.
  const host = url.host.toLowerCase();
  return NAMESPACES.find((known) => known === host) ?? "unknown";
}

/** The launcher puts the address last, so of several only the last one counts. */
export function deepLinkFromArgv(argv: readonly string[]): string | null {
  const isLink = (argument: string) => argument.toLowerCase().startsWith(`${HALVEK_PROTOCOL}://`);
  return argv.map((argument) => argument.trim()).findLast(isLink) ?? null;
}

/** None of them throws: they run in events of the system, where nobody would catch it. */
export interface DeepLinkHandlers {
  /** Its window comes forward when the outcome is shown, not when the link is opened. */
  readonly auth: (rawUrl: string) => void;
  readonly invite: (rawUrl: string) => void;
  /** Whether the link was accepted. */
  readonly open: (rawUrl: string) => boolean;
  readonly discord: (rawUrl: string) => boolean;
}

export function createDeepLinkDispatcher(
  handlers: DeepLinkHandlers,
  bringForward: () => void,
): (rawUrl: string) => void {
  return function dispatchHalvekDeepLink(rawUrl) {
    const kind = classifyHalvekDeepLink(rawUrl);
    switch (kind) {
      case "auth":
        handlers.auth(rawUrl);
        break;
      case "invite":
        handlers.invite(rawUrl);
        // Whoever pressed an invitation is on the way to the application, whatever it was worth.
        bringForward();
        break;
      case "open":
      case "discord":
        if (handlers[kind](rawUrl)) bringForward();
        break;
      case "unknown":
        console.warn("halvek:// activation with unknown namespace ignored");
        break;
    }
  };
}

export function bringWindowForward(windows: readonly AppWindow[]): void {
  const [window] = windows;
  if (!window) return;
  if (window.isMinimised()) window.restore();
  window.focus();
}

/** Makes the system start this very copy for our addresses. */
export async function registerHalvekProtocol(
  application: Pick<Application, "argv" | "launcher" | "platform" | "resourcesFolder">,
  system: Pick<SystemServices, "registerProtocol">,
): Promise<void> {
  const [executable, script] = application.argv;
  if (executable === undefined || script === undefined) return;
  try {
    const registration = {
      scheme: HALVEK_PROTOCOL,
      applicationName: PRODUCT_NAME,
      ...(application.launcher
        ? { executable: application.launcher, args: [], icon: windowIconPath(application) }
        : { executable, args: [script] }),
    };
    if (await system.registerProtocol(registration)) return;
    console.warn("[halvek] the system did not take halvek:// links for this application");
  } catch (error) {
    console.warn("[halvek] halvek:// links could not be registered:", error);
  }
}
