import type { AppWindow, MessageSender } from "../../runtime/index.ts";

/** Only the page of the first open window counts; a second window or a page inside the page does not. */
export function isMainWindowSender(windows: readonly AppWindow[], sender: MessageSender): boolean {
  const first = windows[0];
  return first !== undefined && !first.isDestroyed() && first === sender.window && sender.isTopFrame;
}

/**
 * Wraps the handlers of a privileged family, so that they run for a trusted sender only and never see
 * who it was. The label names the family in the refusal.
 */
export function senderGuard(isTrusted: (sender: MessageSender) => boolean, label: string) {
  return <Args extends readonly unknown[], Answer>(handler: (...args: Args) => Answer) =>
    (sender: MessageSender, ...args: Args): Answer => {
      if (!isTrusted(sender)) throw new Error(`${label}: untrusted sender`);
      return handler(...args);
    };
}
