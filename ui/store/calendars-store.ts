import type { TrashItem } from "../../common/bin.ts";
import type { CalendarDefinition } from "../../common/calendars.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { bridge } from "../bridge/devadidov.ts";
import { draftFor, expectedTokenFor, type EditDraft } from "./edit-drafts.ts";
import type { LoadedEntry } from "./loaded-entry.ts";
import { fetchSingletonWithToken, singletonDraftFor, singletonExpectedToken } from "./singleton-reads.ts";
import { saveInWorld, saveSettingsFile } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";
import type { CrossFamilySave, ForeignMember } from "./world-state.ts";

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

/** A changed calendar, saved together with the entries whose dates follow it. */
export function calendarChange(
  calendar: CalendarDefinition,
  draft: EditDraft,
  entryEdits: readonly LoadedEntry[],
): CrossFamilySave {
  return {
    intent: `Save calendar ${calendar.name}`,
    subsystem: "ui:calendars",
    authored: [
      {
        family: "one-file",
        writer: "calendar",
        address: { kind: "calendar", id: calendar.id },
        data: calendar,
        expected: expectedTokenFor(draft, calendar.id),
        derivation: "authored",
      },
    ],
    entryEdits,
  };
}

/** What a world counts by when it has no other calendar. */
const LAST_CALENDAR = "gregorian";

/**
 * How a calendar leaves the world. The world always counts by some calendar, so for the active one another takes its
 * place in the same change.
 */
export function calendarRemoval(calendar: CalendarDefinition, draft: EditDraft): CrossFamilySave {
  const { calendars, activeCalendarId, activeCalendarToken } = useCalendarsStore.getState();
  const others = calendars.filter(({ id }) => id !== calendar.id);
  const next = others.find(({ id }) => id === LAST_CALENDAR) ?? others[0];
  const chooseAnother: ForeignMember[] =
    activeCalendarId === calendar.id && next
      ? [
          {
            family: "singleton",
            action: { family: "active-calendar", id: next.id },
            expected: singletonExpectedToken(
              "active-calendar",
              singletonDraftFor("active-calendar", activeCalendarToken),
            ),
            derivation: "authored",
          },
        ]
      : [];
  return {
    intent: `Move calendar ${calendar.name} to the Bin`,
    subsystem: "ui:calendars",
    authored: [
      ...chooseAnother,
      {
        family: "one-file-lifecycle",
        action: "trash",
        address: { kind: "calendar", id: calendar.id },
        expected: expectedTokenFor(draft, calendar.id),
        derivation: "authored",
        trashItem: {
          key: `calendar:${calendar.id}`,
          kind: "calendar",
          label: calendar.name,
          ...(chooseAnother.length > 0 &&
            next && { extra: { activeCalendar: calendar.id, standIn: next.id } }),
        },
      },
    ],
    entryEdits: [],
  };
}

/**
 * Reads the calendars again once one is back from the Bin. The world counts by it as before, unless the person has
 * chosen another since.
 */
export async function takeCalendarBack({ extra }: TrashItem): Promise<void> {
  const store = useCalendarsStore.getState;
  await store().refresh();
  const id = extra?.["activeCalendar"];
  if (typeof id !== "string" || store().activeCalendarId !== extra?.["standIn"]) return;
  if (store().calendars.some((calendar) => calendar.id === id)) await store().chooseActive(id);
}

const FIRST_PAUSE_MS = 5_000;
/** A timer that is told to wait for weeks goes off at once. */
const LONGEST_PAUSE_MS = 3_600_000;
let pauseMs = FIRST_PAUSE_MS;

/**
 * Another program can hold the active calendar's file for some seconds, and until it is read, dates are taken for wrong ones.
 * Each pause is twice as long as the one before.
 */
function lookAgainLater(): void {
  setTimeout(() => {
    const { status, activeCalendar, refresh } = useCalendarsStore.getState();
    if (status === "ready" && !activeCalendar()) void refresh();
  }, pauseMs);
  pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS);
}

export const useCalendarsStore = createWorldData<CalendarsData, CalendarsActions>({
  empty: { calendars: [], tokens: {}, activeCalendarId: null, activeCalendarToken: null },
  async read() {
    const { items, tokens } = await bridge().oneFileListWithTokens("calendar");
    // After the list: listing the calendars of a new world makes the built-in ones, and one of them is then active.
    const active = await fetchSingletonWithToken<string>("active-calendar");
    const calendars = items as CalendarDefinition[];
    if (active.items && !calendars.some(({ id }) => id === active.items)) lookAgainLater();
    else pauseMs = FIRST_PAUSE_MS;
    return {
      calendars,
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
      await saveInWorld([`calendars/${calendar.id}.yaml`], `Save calendar ${calendar.name}`, (core) =>
        core.calendarsSave(calendar, expectedTokenFor(draft, calendar.id)),
      );
      await get().refresh();
      return draftFor(calendar.id, get().tokens[calendar.id]);
    },
    async chooseActive(id) {
      const draft = singletonDraftFor("active-calendar", get().activeCalendarToken);
      await saveSettingsFile("active-calendar", `Count the days by calendar ${id}`, (core) =>
        core.calendarsConfigSetActive(id, singletonExpectedToken("active-calendar", draft)),
      );
      await get().refresh();
    },
  }),
});
