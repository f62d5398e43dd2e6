/** What the page asks of the open world's calendars. None is deleted here: a calendar leaves with a larger change. */
import { oneFileCalls } from "../../common/bridge/one-file.ts";
import type { CalendarDefinition } from "../../common/calendars.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { getActiveCalendar, setActiveCalendar } from "../singletons/active-calendar.ts";
import { listCalendars, upsertCalendar } from "../schemas/calendars.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerCalendarChannels(registry: BridgeRegistry): void {
  const calls = oneFileCalls;

  registry.handle(calls.calendarsList, () => listCalendars(requireWorldRoot()));

  registry.handle(calls.calendarsSave, (calendar, token) => {
    const root = requireWorldRoot();
    if (!isMapping(calendar)) throw new Error("No calendar was saved: none was described.");
    return upsertCalendar(root, calendar as unknown as CalendarDefinition, textOrUndefined(token));
  });

  registry.handle(calls.calendarsConfigGetActive, () => readActiveCalendar(requireWorldRoot()));

  registry.handle(calls.calendarsConfigSetActive, (id, token) =>
    setActiveCalendar(requireWorldRoot(), id as string, textOrUndefined(token)),
  );
}

/** Installs the built-in calendars first, so that a new world has an active one. */
export async function readActiveCalendar(root: string): Promise<string> {
  return getActiveCalendar(root, await listCalendars(root));
}
