// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";

import {
  notificationTimeText,
  parseNotificationState,
  sayIfElsewhere,
  useNotificationStore,
} from "./notifications.ts";

/**
 * Checks the notice store through its own actions, then the reading of stored records and the
 * wording of ages. The store is one object for the whole module, so its first state is caught here
 * and put back whole before each test. The actions taken from that state stay usable, since they
 * reach the present state through the store. The counter behind the ids lives in the store's
 * closure and is not put back.
 */
const initial = useNotificationStore.getState();
beforeEach(() => useNotificationStore.setState(initial, true));

const { push, dismiss, setPreference } = initial;
const now = () => useNotificationStore.getState();
const pushAll = (messages: readonly string[]) => {
  for (const message of messages) push({ kind: "product", message });
};

test("shows one toast at a time, keeps three waiting and counts the rest", () => {
  // "1" goes on screen at once, "2" to "4" fill the three waiting places, and "5" only raises the
  // count.
  pushAll(["1", "2", "3", "4", "5"]);
  expect(now().current?.message).toBe("1");
  expect(now().collapsed).toBe(1);
  const shown = [1, 2, 3].map(() => {
    dismiss();
    return now().current?.message;
  });
  expect(shown).toEqual(["2", "3", "4"]);
  // Nothing waits any more, so this empties the screen and resets the count. "5" was never a toast
  // but stands in the list.
  dismiss();
  expect(now()).toMatchObject({ current: null, collapsed: 0 });
  expect(now().events.map((event) => event.message)).toEqual(["5", "4", "3", "2", "1"]);
});

test("tells the same news once, and in place of the old news when it has been forgotten", () => {
  push({ kind: "product", message: "old", dedupeKey: "same" });
  push({ kind: "product", message: "again", dedupeKey: "same" });
  expect(now().events).toHaveLength(1);
  // 64 other keys push "same" out of the remembered ones, so the next push gets through. The old
  // event is still among the hundred kept and is replaced by its key.
  for (let at = 0; at < 64; at += 1) push({ kind: "product", message: "x", dedupeKey: `other ${at}` });
  push({ kind: "product", message: "new", dedupeKey: "same" });
  const same = now().events.filter((event) => event.key === "same");
  expect(same.map((event) => event.message)).toEqual(["new"]);
});

test("keeps the newest hundred", () => {
  pushAll(Array.from({ length: 101 }, (_, at) => String(at)));
  expect(now().events).toHaveLength(100);
  expect(now().events.at(-1)?.message).toBe("1");
});

test("drops what the person does not want to hear, but never what concerns their safety or work", () => {
  setPreference("product", false);
  // Changes nothing: the store ignores a choice about security or problem.
  setPreference("security", false);
  push({ kind: "product", message: "news" });
  push({ kind: "security", message: "someone signed in" });
  // Gets past the product preference switched off above, because sayIfElsewhere marks it as a
  // result.
  sayIfElsewhere({ kind: "product", message: "exported", to: "/export" });
  expect(now().events.map((event) => event.message)).toEqual(["exported", "someone signed in"]);
});

test.each([
  ["/account?tab=security", "/account"],
  ["/marketplace/salt-road", "/marketplace/salt"],
  ["/account", "/account?tab=data"],
])("tells somebody at %s how work has ended at %s", (address, to) => {
  location.hash = address;
  sayIfElsewhere({ kind: "problem", message: "not cancelled", to });
  expect(now().current?.message).toBe("not cancelled");
  // The address now matches the notice's route but for one more parameter, so the second notice is
  // not pushed.
  location.hash = `${to}${to.includes("?") ? "&" : "?"}sort=name`;
  sayIfElsewhere({ kind: "problem", message: "seen there", to });
  expect(now().events).toHaveLength(1);
});

test("reads of a damaged record what is sound", () => {
  const sound = { id: 1, kind: "problem", message: "m", at: 5 };
  const stored = {
    events: [
      sound,
      null,
      { ...sound, at: "5" },
      { ...sound, kind: "gossip" },
      { ...sound, id: 2, read: "yes", to: "https://elsewhere", key: 3 },
      { ...sound, id: 3, read: true, to: "/entries/x", key: "k" },
    ],
    prefs: { product: false, security: false, account: "no" },
  };
  // A wrong time or kind costs the whole event, while an unusable read, to or key only falls back
  // to false or null. Of the preferences, security stays on despite the stored false, and "no" is
  // not a boolean, so account takes its default.
  expect(parseNotificationState(stored)).toEqual({
    events: [
      { ...sound, read: false, to: null, key: null },
      { ...sound, id: 2, read: false, to: null, key: null },
      { ...sound, id: 3, read: true, to: "/entries/x", key: "k" },
    ],
    prefs: { account: true, security: true, problem: true, product: false },
  });
  for (const damaged of [undefined, "text", [], { events: {}, prefs: [] }]) {
    expect(parseNotificationState(damaged).events).toEqual([]);
  }
});

const MINUTE = 60;
const HOUR = 60 * MINUTE;
// Each unit is rounded from the one before: 89 minutes are 1.48 hours and give 1, 90 minutes are
// 1.5 and give 2. A time in the future counts as 0 seconds.
test.each([
  [-10, "Just now"],
  [44, "Just now"],
  [45, "1 min ago"],
  [89 * MINUTE, "1 hr ago"],
  [90 * MINUTE, "2 hr ago"],
  [30 * HOUR, "Yesterday"],
  [36 * HOUR, "2 days ago"],
  [6.4 * 24 * HOUR, "6 days ago"],
])("%d seconds are told as %s", (seconds, text) => {
  expect(notificationTimeText(0, seconds * 1000)).toBe(text);
});

test("six and a half days and more are told as a date", () => {
  const at = new Date(2026, 2, 3, 12).getTime();
  // 156 hours are 6.5 days and round to 7, the first count told as a date. Only the day is
  // matched, since the rest depends on the locale.
  expect(notificationTimeText(at, at + 6.5 * 24 * HOUR * 1000)).toMatch(/3/);
});
