import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";

import type { TrashItem } from "../../common/bin.ts";
import type { CalendarDefinition } from "../../common/calendars.ts";
import { calendarRemoval, takeCalendarBack, useCalendarsStore } from "./calendars-store.ts";
import { newDraft } from "./edit-drafts.ts";
import { installFakeBridge, type FakeBridge } from "./testing/fake-bridge.ts";
import { resetWorldStores } from "./world-reset.ts";

let core: FakeBridge;
beforeEach(() => {
  core = installFakeBridge();
});
afterEach(() => {
  resetWorldStores();
  core.uninstall();
});

test("the calendar that a world counted by counts again once it is back, unless another was chosen since", async () => {
  const store = useCalendarsStore.getState;
  for (const id of ["gregorian", "moons", "tides"]) {
    await store().save({ id, name: id } as CalendarDefinition, newDraft());
  }
  await store().chooseActive("tides");
  const { calendar, draft } = store().openDraft("tides")!;
  const removal = calendarRemoval(calendar, draft).authored.find((member) => "trashItem" in member);
  const item = (removal as { trashItem?: unknown }).trashItem as TrashItem;

  await store().chooseActive("moons");
  await takeCalendarBack(item);
  expect(store().activeCalendarId).toBe("moons");
  await store().chooseActive("gregorian");
  await takeCalendarBack(item);
  expect(store().activeCalendarId).toBe("tides");
});

test("an active calendar whose file is held is read as soon as it is free", async () => {
  // Has to come before `load`, whose reading already sets the first timer.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const store = useCalendarsStore.getState;
  await store().load();
  // However often it was read in vain, there is a pause before the next time.
  for (let reading = 0; reading < 40; reading++) await store().refresh();
  await vi.advanceTimersByTimeAsync(1_000);
  // One load and 40 refreshes make 41, so no timer has gone off yet. Doubled without a cap from 5
  // seconds, the 20th pause would exceed what `setTimeout` can hold and end at once.
  expect(core.requestsOf("oneFileListWithTokens")).toHaveLength(41);
  expect(store().activeCalendar()).toBeUndefined();
  await core.bridge.calendarsSave({ id: "gregorian" } as CalendarDefinition, "absent");
  // Six seconds in all, enough for the first 5-second pause to end and the saved calendar to be
  // read.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(store().activeCalendar()).toBeDefined();
});
