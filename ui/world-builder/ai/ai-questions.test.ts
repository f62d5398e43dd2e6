/*
 * Tests the way to the AI and back: which entries of a made-up world are sent, what the person is
 * told about it beforehand, and what is kept of a reply. SECRET marks text in the first world that
 * must not reach a request.
 */
import { expect, test } from "vitest";

import { withstandHostileAnswers } from "../../../test/hostile-answers.ts";
import { ANN, row, worldOf } from "../../../test/builder-worlds.ts";
import { parseAiSuggestions } from "./question-reply.ts";
import { aiDisclosureSentence, aiQuestionRequest, planAiQuestionRequest } from "./question-request.ts";

test("what is connected is sent, and nothing that the spoiler filter hides", () => {
  const { snapshot } = worldOf(
    [
      row(
        "character",
        "Ann",
        {
          birthplace: "[[lair]]",
          pronouns: "SECRET",
          habits: ["Hums. <!-- SECRET"],
          field_spoilers: { birthplace: "hidden", pronouns: "hidden" },
          images: [{ path: "images/SECRET.png", spoiler_level: "hidden" }],
          relationships: [{ person: "[[cy]]", type: "father", label: "SECRET" }],
        },
        "Of [[Ford|the ford]], [[cy|SECRET]] and [[ann]].\n\n> [spoiler:hidden]\n> SECRET\n\nTall.<!-- SECRET -->",
      ),
      row("place", "Ford"),
      row("place", "Lair"),
      row("character", "Bo"),
      row("character", "Cy", { spoiler_level: "hidden" }, "SECRET"),
    ],
    ["bo", "ann"],
    ["ann", "cy"],
  );
  const plan = planAiQuestionRequest({ kind: "connected", entry: ANN }, snapshot);
  // Ann comes first as the one asked about, the others by type and then name. Lair is missing
  // because the one link to it stands in a hidden field.
  expect(plan.requests.flat().map(({ entry }) => entry.name)).toEqual(["Ann", "Bo", "Ford"]);
  // The pattern runs over the instruction too, so a word there that contains “lair” or ends in
  // “cy” would fail this test.
  expect(aiQuestionRequest(plan, 0).system).not.toMatch(/SECRET|lair|cy\b/);
});

test("a large world goes in five parts, and the person is told what is left out", () => {
  // P100 is cut to 6000 characters, and each of the others has a little over 5900 with its
  // heading. Ten fit into a part of 60,000 and eleven do not, so five parts hold 50.
  const rows = Array.from({ length: 200 }, (_, place) =>
    row("place", `P${100 + place}`, {}, "x".repeat(place === 0 ? 9000 : 5900)),
  );
  expect(aiDisclosureSentence(planAiQuestionRequest({ kind: "world" }, worldOf(rows).snapshot))).toBe(
    "Tavro will read 50 entries in 5 parts and suggest questions about them. 150 more entries are too many for one analysis and will not be read. Only the start of P100 will be read, as it is long. The text of these entries is sent to Tavro AI. Nothing in your world is changed.",
  );
});

const sound = {
  kind: "gap",
  question: "Who?",
  why: "Unsaid.",
  entries: [" Character/Ann"],
  follow_ups: ["Why?"],
};

test("a reply keeps twelve suggestions, each only about entries that were sent", () => {
  // Of these fifteen the first names an entry that was not sent. Twelve of the other fourteen are
  // kept, and 15 - 12 gives the 3 dropped.
  const suggestions = [
    { ...sound, entries: ["character/ann", "character/cy"] },
    ...Array.from({ length: 14 }, () => sound),
  ];
  expect(parseAiSuggestions(`Here: ${JSON.stringify({ suggestions })} Done.`, [ANN])).toMatchObject({
    suggestions: { length: 12 },
    dropped: 3,
  });
});

test("hostile replies", async () => {
  await withstandHostileAnswers(
    { suggestions: [sound] },
    (text) => parseAiSuggestions(text, [ANN]),
    ({ suggestions }) => {
      for (const { entries, question } of suggestions)
        expect([entries, question.length <= 400]).toEqual([[ANN], true]);
    },
  );
});
