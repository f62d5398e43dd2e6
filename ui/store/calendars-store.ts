import type { CalendarDefinition } from "../../common/calendars.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { bridge } from "../bridge/devadidov.ts";
import { draftFor, expectedTokenFor, type EditDraft } from "./edit-drafts.ts";
import { fetchSingletonWithToken, singletonDraftFor, singletonExpectedToken } from "./singleton-reads.ts";
import { createWorldData } from "./world-data.ts";

interface CalendarsData {
  calendars: readonly CalendarDefinition[];
  tokens: Readonly<Record<string, ByteToken>>;
  activeCalendarId: string | null;
  activeCalendarToken: ByteToken | null;
}

interface CalendarsActions {
  /** The calendar by which the world counts its days; undefined until the calendars are read. */
  activeCalendar(): CalendarDefinition | undefined;
  openDraft(id: string): { calendar: CalendarDefinition; draft: EditDraft } | null;
  /** Saves over the version the draft was made from and answers the draft for the next save; throws the refusal. */
  save(calendar: CalendarDefinition, draft: EditDraft): Promise<EditDraft>;
  /** Throws the refusal. */
  chooseActive(id: string): Promise<void>;
}

export const useCalendarsStore = createWorldData<CalendarsData, CalendarsActions>({
  empty: { calendars: [], tokens: {}, activeCalendarId: null, activeCalendarToken: null },
  async read() {
    const { items, tokens } = await bridge().oneFileListWithTokens("calendar");
    // After the list: listing the calendars of a new world makes the built-in ones, and one of them is then active.
    const active = await fetchSingletonWithToken<string>("active-calendar");
    return {
      calendars: items as CalendarDefinition[],
      tokens,
      activeCalendarId: active.items,
      activeCalendarToken: active.token,
    };
  },
  actions: ({ get }) => ({
    activeCalendar() {
      const { calendars, activeCalendarId } = get();
      return calendars.find((calendar) => calendar.id === activeCalendarId);
    },
    openDraft(id) {
      const { calendars, tokens } = get();
      const calendar = calendars.find((one) => one.id === id);
      return calendar ? { calendar, draft: draftFor(id, tokens[id]) } : null;
    },
    async save(calendar, draft) {
      await bridge().calendarsSave(calendar, expectedTokenFor(draft, calendar.id));
      await get().refresh();
      return draftFor(calendar.id, get().tokens[calendar.id]);
    },
    async chooseActive(id) {
      const draft = singletonDraftFor("active-calendar", get().activeCalendarToken);
      await bridge().calendarsConfigSetActive(id, singletonExpectedToken("active-calendar", draft));
      await get().refresh();
    },
  }),
});
