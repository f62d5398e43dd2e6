/*
 * Checks the helpers that turn times, identifiers, addresses and entry types into what the person
 * sees or follows. Each is tried with ordinary input and with blank, unreadable or unknown input,
 * where it has to fall back quietly.
 */
import { expect, test } from "vitest";
import { entryTypePlatePath, plateKeyForTypes } from "./brand-art.ts";
import { humanizeLabel, packDisplayName } from "./labels.ts";
import { lastCheckedText, relativeTimeText } from "./relative-time.ts";
import { highscribeHubMode, highscribeHubPath, packBrowserPath } from "./routes.ts";

/**
 * A fixed present, handed to each call, keeps the results independent of the clock.
 */
const now = Date.parse("2026-12-26T12:00:00Z");
const before = (seconds: number) => new Date(now - seconds * 1000).toISOString();
const [minute, hour, day] = [60, 3600, 86_400];

// Units are rounded down: 3599 seconds are 59 whole minutes, and 29 days are 4 whole weeks. A time
// in the future reads "just now".
test.each([
  [-hour, "just now"],
  [59, "just now"],
  [minute, "1 min ago"],
  [hour - 1, "59 mins ago"],
  [hour, "1 hour ago"],
  [6 * day, "6 days ago"],
  [29 * day, "4 weeks ago"],
  [45 * day, "1 month ago"],
  [800 * day, "2 years ago"],
])("%d seconds back reads %s", (seconds, text) => {
  expect(relativeTimeText(before(seconds), now)).toBe(text);
});

test("a time that cannot be read says nothing, or that nothing was checked yet", () => {
  expect(relativeTimeText("yesterday", now)).toBe("");
  expect([lastCheckedText(null, now), lastCheckedText("soon", now)]).toEqual(["not yet", "not yet"]);
  expect(lastCheckedText(before(5 * minute), now)).toBe("5 minutes ago");
  expect(lastCheckedText(before(25 * hour), now)).toBe("1 day ago");
});

test("identifiers become words", () => {
  expect(["lastSeenAt", "story_arc-id", "___"].map(humanizeLabel)).toEqual([
    "Last seen at",
    "Story arc id",
    "",
  ]);
  expect(["dark-elves_of.the_north", "-_."].map(packDisplayName)).toEqual([
    "Dark elves of the north",
    "This pack",
  ]);
});

test("addresses carry what people typed without breaking", () => {
  // An entry of nothing but encoded spaces counts as none and leaves the query out.
  expect(highscribeHubPath("?entry=%20%20")).toBe("/highscribe");
  expect(highscribeHubPath("entry= low tide ")).toBe("/highscribe?entry=low%20tide");
  expect(packBrowserPath("the tide")).toBe("/browser?world=pack%2Fthe%20tide");
  // A blank id opens the laws. With an id, an unknown mode falls back to reading, while "laws" is
  // kept.
  expect([
    highscribeHubMode(null, " "),
    highscribeHubMode("x", "id"),
    highscribeHubMode("laws", "id"),
  ]).toEqual(["laws", "reading", "laws"]);
});

test("a type without a plate keeps its key, others share one", () => {
  // "class" keeps its key alone, though it has no plate path; mixed with "place" it becomes "all".
  expect(plateKeyForTypes(new Set(["class"]))).toBe("class");
  expect(entryTypePlatePath("class")).toBeNull();
  expect(plateKeyForTypes(new Set(["tide"]))).toBe("all");
  expect(plateKeyForTypes(new Set(["place", "class"]))).toBe("all");
});
