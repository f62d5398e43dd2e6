import { create } from "zustand";

import type { CalendarDate } from "./rules/calendar.ts";
import { resetWithWorld } from "./world-reset.ts";

interface SelectedDayState {
  /** Null until a day of the calendar was chosen. */
  day: CalendarDate | null;
  selectDay(day: CalendarDate | null): void;
}

/** The day that the calendar shows, kept while the person looks at other screens. */
export const useSelectedDayStore = create<SelectedDayState>()((set) => ({
  day: null,
  selectDay: (day) => set({ day }),
}));
resetWithWorld(() => useSelectedDayStore.getState().selectDay(null));
