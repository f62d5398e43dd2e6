/**
 * Dates on maps, in campaigns and in the World Builder follow a changed calendar as those of entries do. Whoever keeps
 * them stands on a floor above, and hands in how to find them.
 */
import { useNotificationStore } from "../../services/notifications.ts";
import type { ChangedDates } from "./dates-that-follow.ts";

export interface CalendarChange {
  calendarId: string;
  /** The world counts by it, and so does every date that names no calendar. */
  isActive: boolean;
  dates: ChangedDates;
}

export interface DatesElsewhere {
  /** How many the changed calendar has no day or no words for. */
  lost: number;
  /** Called once the calendar is saved. Throws when some were not written. */
  follow: () => Promise<void>;
}

type FindDates = (change: CalendarChange) => Promise<DatesElsewhere>;
const finders = new Map<string, FindDates>();

/** `where` stands in a sentence: "on maps". */
export function connectDates(where: string, find: FindDates): void {
  finders.set(where, find);
}

export async function findDatesElsewhere(change: CalendarChange): Promise<DatesElsewhere> {
  const found = await Promise.all(
    [...finders].map(async ([where, find]) => ({ where, ...(await find(change)) })),
  );
  return {
    lost: found.reduce((sum, { lost }) => sum + lost, 0),
    async follow() {
      for (const { where, follow } of found) {
        await follow().catch((error: unknown) => {
          console.warn(`[devadidov] dates ${where} could not follow the calendar:`, error);
          const message = `The calendar is saved, but some dates ${where} could not follow it. Look at them, and write them again where they are wrong.`;
          useNotificationStore.getState().push({ kind: "problem", message, isResult: true });
        });
      }
    },
  };
}
