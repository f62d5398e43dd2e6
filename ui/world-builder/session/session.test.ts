import { expect, test } from "vitest";

import { ANN, sessionWith } from "../../../test/builder-worlds.ts";
import { parseSession, serialiseSession } from "./session-text.ts";
import {
  currentThread,
  markSaved,
  openSubject,
  recordAiRun,
  reopenQuestion,
  settleQuestion,
  WORLD_SUBJECT,
} from "./session.ts";

const suggestion = {
  kind: "gap" as const,
  question: "Who?",
  why: "Unsaid.",
  entries: [{ type: "place", id: "ford", name: "Ford" }],
  followUps: ["Why?"],
};
const full = markSaved(
  recordAiRun(
    sessionWith(ANN, {
      "a.date": { text: "2024-03-01" },
      "a.yes": { yes: false, choices: ["no"] },
      "a.later": "deferred",
    }),
    {
      scope: "Ford",
      read: 1,
      leftOut: ["Mill"],
      trimmed: [],
      unreadable: 0,
      dropped: 2,
      suggestions: [suggestion, suggestion],
    },
  ),
  0,
  ["a.date", "ai-0-1"],
);

test("a session comes back from its file as it was", () => {
  expect(parseSession(full.id, serialiseSession(full))).toEqual(full);
  const newer = `${serialiseSession(full)}mood: { colour: red }\n`;
  expect(serialiseSession(parseSession(full.id, newer)!)).toContain("mood:\n  colour: red");
  expect(full.threads[0]!.saved).toEqual(["a.date"]);
  expect(full.ai[0]!.suggestions.map(({ status }) => status)).toEqual(["open", "saved"]);
});

test.each([
  ["text: ", "note: "],
  ["text: ", "constructor: "],
  [/stack:\n\s*- 0/, "stack: [4]"],
  ["kind: gap", "kind: hunch"],
  ["world_builder_session: 1", "world_builder_session: 2"],
])("a file with %s as %s is no session", (sound, spoilt) => {
  expect(parseSession(full.id, serialiseSession(full).replace(sound, spoilt))).toBeUndefined();
});

test("subjects stack six deep, and an earlier answer leads back to its subject", () => {
  let session = settleQuestion(openSubject(sessionWith(WORLD_SUBJECT, {}), ANN)!, "a.b", { text: "x" });
  for (const id of ["b", "c", "d"]) session = openSubject(session, { ...ANN, id })!;
  expect(openSubject(session, { ...ANN, name: "Renamed" })!.stack).toEqual([0, 1]);
  expect(openSubject(openSubject(session, { ...ANN, id: "e" })!, { ...ANN, id: "f" })).toBeUndefined();
  const reopened = reopenQuestion({ ...session, stack: [0, 3], state: "ended" }, ANN, "a.b")!;
  expect(reopened).toMatchObject({ stack: [0, 1], state: "active" });
  expect(currentThread(reopened).current).toBe("a.b");
});

test("a changed answer is to be saved again; one that is only looked at stays saved", () => {
  const savedAfter = (outcome: Parameters<typeof settleQuestion>[2]) =>
    currentThread(settleQuestion(full, "a.date", outcome));
  expect(savedAfter({ text: "Later" }).saved).toEqual([]);
  for (const outcome of [{ text: "2024-03-01" }, "skipped"] as const) {
    expect(savedAfter(outcome)).toMatchObject({ saved: ["a.date"], statuses: { "a.date": "answered" } });
  }
});
