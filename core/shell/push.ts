/** What the core tells a page without being asked. */
import type { ListenerCall } from "../../common/bridge/kinds.ts";
import type { AppWindow, Messages } from "../../runtime/index.ts";

/** Pushes to the page of one window. */
export function pushTo<Pushed>(
  window: Pick<AppWindow, "send">,
  member: ListenerCall<readonly unknown[], Pushed>,
  payload: NoInfer<Pushed>,
): void {
  window.send(member.channel, payload);
}

/** Pushes to the page of every main window. */
export function pushToAll<Pushed>(
  messages: Pick<Messages, "sendToAll">,
  member: ListenerCall<readonly unknown[], Pushed>,
  payload: NoInfer<Pushed>,
): void {
  messages.sendToAll(member.channel, payload);
}
