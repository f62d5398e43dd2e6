/**
 * Holds the room's address and its tabs. The keys are the `tab` values in links, and their order
 * is the order on screen.
 */
export const VODEZIZ_EVIZ_ROUTE = "/vodeziz-eviz";

export const VODEZIZ_EVIZ_TABS = {
  room: "Room",
  members: "Members",
  inbox: "Change Inbox",
  propose: "Propose",
  outbox: "Outbox",
  sent: "Sent changes",
  voice: "Voice",
  activity: "Activity",
} as const;

export type VodezizEvizTab = keyof typeof VODEZIZ_EVIZ_TABS;

export function tabRoute(tab: VodezizEvizTab): string {
  return `${VODEZIZ_EVIZ_ROUTE}?tab=${tab}`;
}
