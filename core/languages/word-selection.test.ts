/*
 * Fixes which words a request gets: how texts are folded, what a word scores for a passage, which
 * words fit a budget and which headwords are found in a text. The tables hold exact numbers, so a
 * changed weight or limit shows up as a failed row. Scoring is tested alone first and then through
 * `selectVocabulary`, which also has to survive a fault in it.
 */
import { expect, test, vi } from "vitest";

import { normaliseToken } from "../../common/languages/word-folding.ts";
import { slugify } from "../../common/new-ids.ts";
import { canonicalTermsInText } from "./established-words.ts";
import { row } from "../../test/language-samples.ts";
import { scoreEntry, tokenisePassage } from "./word-scoring.ts";
import { selectVocabulary, vocabularyDepthSettings } from "./word-selection.ts";

test.each([
  ["Þórr", "thorr", "thorr"],
  ["Ægir Øð", "aegirod", "aegir-od"],
  ["Vel'ra", "velra", "vel-ra"],
  ["straße", "strae", "strasse"],
  ["?!", "", ""],
])("%s is compared as %j and filed as %j", (text, token, slug) => {
  expect([normaliseToken(text), slugify(text)]).toEqual([token, slug]);
});

const two = { meanings: [{ english: "wall" }, { english: "guard", context: "of the tide" }] };
// The two numbers are the points towards the language and towards English. The writer's own
// `under` gets 70 for the gloss, 12 for the writer and 6 for glue, so 88. `the` earns nothing
// although the writer added it, since no gloss scored.
test.each([
  ["its headword and id", row("karn"), "Karn sings", 80, 140],
  ["an inflected headword", row("karn"), "karnath", 27, 54],
  ["a short headword inflected", row("vel"), "velath", 0, 0],
  ["a whole phrase", row("x", "stone heart"), "the stone heart of", 95, 48],
  ["each word of a phrase", row("x", "stone heart"), "stone heart,", 140, 70],
  ["a stem", row("x", "story"), "stories", 45, 23],
  ["two meanings and a context", row("x", "", two), "the wall guard tide", 163, 93],
  ["stopwords", row("x", "the", { addedBy: "user" }), "the", 0, 0],
  [
    "the writer's own glue",
    row("x", "under", { addedBy: "user", partOfSpeech: "preposition" }),
    "under",
    88,
    53,
  ],
])("a word is scored for %s", (_name, word, passage, writing, reading) => {
  const tokens = tokenisePassage(passage);
  expect([
    scoreEntry(word, tokens, "to-language", null),
    scoreEntry(word, tokens, "to-english", null),
  ]).toEqual([writing, reading]);
});

test.each([
  ["standard", 160, 160, "full"],
  ["vast", 161, 140, "retrieved"],
  ["quick", 61, 60, "retrieved"],
  ["thorough", 451, 400, "retrieved"],
])("at the depth %s, of %i words %i are sent", (depth, total, sent, strategy) => {
  // The words share one gloss and so one score, which leaves the depth alone to decide how many
  // are sent.
  const rows = Array.from({ length: total }, (_, number) => row(`w${number}`, "stone"));
  const selection = selectVocabulary(rows, {
    passage: "stone",
    direction: "to-language",
    ...vocabularyDepthSettings(depth),
  });
  expect([selection.entries.length, selection.strategy, selection.truncated]).toEqual([
    sent,
    strategy,
    sent < total,
  ]);
});

test("a small budget goes to pinned words, then the best matches, their compounds, glue and the register", () => {
  const rows = [
    row("aloft", "", { primaryRegister: "high" }),
    row("compound", "", { compoundsOf: ["neutral"] }),
    row("glue", "", { partOfSpeech: "pronoun" }),
    row("low", "stone", { primaryRegister: "low" }),
    row("neutral", "stone"),
    row("own", "", { primaryRegister: "high", addedBy: "user" }),
    row("pinned"),
    row("solemn", "stone", { primaryRegister: "high" }),
    row("unrelated"),
  ];
  // `solemn` has 70 + 30 for its register, `neutral` 70 + 8 for having none, and `low` just 70.
  // `compound` scores nothing and comes in through `neutral`. `unrelated` stays out even when the
  // budget has room for all nine.
  const order = ["pinned", "solemn", "neutral", "low", "compound", "glue", "own", "aloft"];
  const options = {
    passage: "stone",
    direction: "to-language",
    register: "high",
    pinnedIds: ["pinned"],
    fullListThreshold: -1,
  } as const;
  for (let budget = 0; budget <= rows.length; budget++) {
    const sent = selectVocabulary(rows, { ...options, budget }).entries.map(({ id }) => id);
    // A budget of 0 still sends the pinned word. The result comes by headword and not by rank, so
    // the expected ids are sorted.
    expect(sent).toEqual(order.slice(0, Math.max(1, budget)).sort());
  }
});

test("a fault in the scoring sends the first words instead", () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // A number has no `toLowerCase`, so scoring the meaning of `b` throws.
  const rows = [row("a"), row("b", "", { meanings: [{ english: 7 as never }] })];
  const selection = selectVocabulary(rows, { direction: "to-language", budget: 1, fullListThreshold: 0 });
  expect(selection).toMatchObject({ strategy: "fallback", entries: [{ id: "a" }] });
});

test.each([
  ["karn rests; ulith karn", []],
  ["Karn ulith sings", ["karn ulith"]],
  ["atesh", ["tesh"]],
  ["teshari", ["tesh"]],
  ["teshavar vela", []],
  ["teshi vel", ["teshi", "vel"]],
])("the established words of %j", (text, found) => {
  // A headword of two words must stand together and in order. `tesh` is found in `atesh` and
  // `teshari` but not in `teshavar`, the short `vel` is not found in `vela`, and an exact `teshi`
  // does not bring `tesh` along.
  const vocabulary = ["karn ulith", "tesh", "teshi", "vel"].map((headword) => row(headword));
  expect(canonicalTermsInText(text, vocabulary).map(({ headword }) => headword)).toEqual(found);
});
