// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { NEW_OPTION, newPoll, optionsToSend, shortNameToSend } from "./community-forms.ts";
import { sizeText } from "../../capture/dictation/install-words.ts";

test("a new poll opens at the next whole hour and runs for a fortnight", () => {
  for (const now of [new Date(2026, 0, 5, 10), new Date(2026, 0, 5, 10, 59, 59)]) {
    expect(newPoll(now)).toMatchObject({
      opensAt: new Date(2026, 0, 5, 11).toISOString(),
      closesAt: new Date(2026, 0, 19, 11).toISOString(),
    });
  }
});

test("every option gets a short name of its own, and keeps the one it has", () => {
  const typed = ["Café", "café!", "地図"].map((label) => ({ ...NEW_OPTION, label }));
  const sent = optionsToSend([...typed, { ...NEW_OPTION, optionUid: "cafe", label: "Renamed" }]);
  expect(sent.map(({ optionUid }) => optionUid)).toEqual(["cafe-2", "cafe-3", "option", "cafe"]);
});

test("what has no title is told so, and never replaces what has its short name", () => {
  const send = (title: string) => shortNameToSend("", { isNew: true, title }, ["maps"]);
  expect(send("Maps are coming")).toBe("maps-are-coming");
  expect(() => send(" ")).toThrow("Add a title");
  expect(() => send("Maps")).toThrow("already in use");
});

test("half a step of a model's size goes up", () => {
  expect([1_250_000, 150_000, 1000].map(sizeText)).toEqual(["1.3 MB", "0.2 MB", "0.0 MB"]);
});
