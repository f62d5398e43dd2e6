import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";

import { readLanguageEntry } from "../../common/languages/language-entry.ts";
import type { ProposedWord } from "../../common/languages/translator.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { withstandHostileAnswers } from "../../test/hostile-answers.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { acceptWord } from "./accept-word.ts";
import { row, scriptedModel, wordFile } from "../../test/language-samples.ts";
import { generateAdHocPronunciation, generatePronunciation, getPronunciationBatch } from "./pronunciation.ts";
import { regeneratePhrase, regenerateWord } from "./regenerate.ts";
import { translate } from "./translate.ts";

const WORDS = "languages/wall/vocabulary";
const FILES = {
  "languages/wall.md":
    "---\nname: Wallspeech\ntranslator_enabled: true\ntranslation_rules: |\n  Word order is verb first.\n  Stress falls on the last syllable.\n---\n",
  "languages/shut.md": '---\ntranslator_enabled: "true"\n---\n',
  "languages/broken.md": "---\nname: [\n---\n",
  "languages/Old Tongue.md": "---\ntranslator_enabled: true\n---\n",
  [`${WORDS}/karn.md`]: `${wordFile("Karn", "stone", "part_of_speech: noun\nfirst_used: 2020-01-02\n")}My notes.\n`,
  [`${WORDS}/vel.md`]: wordFile("vel", "sea", 'pronunciation: " VEL "\n'),
};
const INTO_WALL = { sourceLanguage: "english", targetLanguage: "wall", input: "The stone holds." };
const VETH = { headword: "Veth", english: "hold" };
const OVER_THE_LIMIT = { refuse: { kind: "rate-limit", message: "Too many." } };

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => undefined));

test("a translation is given the accepted words and the vocabulary, proposes each new word once, and writes nothing", async () => {
  await using home = await worldOnDisk(FILES);
  const answer = {
    translation: " Karn veth. ",
    notes: " ",
    new_words: [VETH, { ...VETH, headword: "véth" }, { headword: "x" }],
  };
  const model = scriptedModel(`Here it is: ${JSON.stringify(answer)} Enjoy.`);
  const pinnedWords = [{ headword: "ya", english: "indeed", register: "low" }];
  expect(await translate({ ...INTO_WALL, ...model, pinnedWords, worldRoot: home.world })).toMatchObject({
    translation: "Karn veth.",
    notes: null,
    proposed_words: [{ id: "veth", ...VETH }],
    vocabulary_used: { sent: 2, total: 2, strategy: "full" },
  });
  expect(model.asked()).toMatch(
    /- ya: indeed \[low\]\n\n## Vocabulary[^]*- Karn · noun: stone\n- vel: sea\n\n## Passage[^]*into Wallspeech:\n\nThe stone holds\.$/,
  );
  expect(model.calls[0]?.system).not.toMatch(/indeed|Karn|stone/);
  expect(await readdir(join(home.world, WORDS))).toEqual(["karn.md", "vel.md"]);
});

test("reading into English names the words of the passage, also beyond the budget, and proposes none", async () => {
  await using home = await worldOnDisk(FILES);
  const model = scriptedModel(
    `\`\`\`json\n${JSON.stringify({ translation: "Stones", new_words: [VETH] })}\n\`\`\``,
  );
  const request = {
    sourceLanguage: "wall",
    targetLanguage: "any",
    input: "vel akarn",
    vocabularyBudget: 1,
    vocabularyFullListThreshold: 0,
  };
  expect(await translate({ ...request, ...model, worldRoot: home.world })).toMatchObject({
    proposed_words: [],
  });
  expect(model.asked()).toMatch(
    /already in the passage[^]*- Karn: stone\n- vel: sea\n[^]*1 of 2 recorded words/,
  );
});

const NOT_JSON = { error: { kind: "bad-json", message: expect.stringContaining("even after a retry") } };
test.each([
  [
    "prose, then an object",
    ["Sorry.", { translation: "a" }],
    { model_used: "model-1", token_usage: { input: 20, cache_write: 6 } },
  ],
  ["prose twice", ["Sorry.", "Sorry."], NOT_JSON],
  ["prose, then a refusal", ["Sorry.", OVER_THE_LIMIT], NOT_JSON],
  ["a refusal", [OVER_THE_LIMIT], { error: { kind: "broker", message: "Too many.", detail: "rate-limit" } }],
  ["a list", ["[]"], { error: { message: expect.stringContaining("field was empty") } }],
])("only an answer without JSON is asked for again, and only once: %s", async (_name, answers, outcome) => {
  await using home = await worldOnDisk(FILES);
  const model = scriptedModel(...answers);
  expect(await translate({ ...INTO_WALL, ...model, worldRoot: home.world })).toMatchObject(outcome);
  expect(model.calls.map(({ messages }) => messages.length)).toEqual([1, 3].slice(0, answers.length));
});

test("nothing is sent for a blank passage or a language that is missing, shut or damaged", async () => {
  await using home = await worldOnDisk(FILES);
  const options = { ...INTO_WALL, ...scriptedModel(), worldRoot: home.world };
  for (const [change, kind] of [
    [{ input: " " }, "empty-input"],
    [{ targetLanguage: "gone" }, "language-not-found"],
    [{ targetLanguage: "../languages/wall" }, "language-not-found"],
    [{ targetLanguage: "shut" }, "language-not-enabled"],
    [{ targetLanguage: "broken" }, "unknown"],
  ] as const) {
    expect(await translate({ ...options, ...change })).toMatchObject({ error: { kind } });
  }
  const oddlyNamed = { ...options, ...scriptedModel({ translation: "a" }), targetLanguage: "Old Tongue" };
  expect(await translate(oddlyNamed)).toMatchObject({ ok: true, vocabulary_used: { strategy: "fallback" } });
});

test("another word is neither one that was turned down nor one that the language has", async () => {
  await using home = await worldOnDisk(FILES);
  const model = scriptedModel(
    VETH,
    { ...VETH, headword: "KARN" },
    { headword: "x" },
    { ...VETH, headword: "Kárn" },
  );
  const ask = () =>
    regenerateWord({
      ...model,
      worldRoot: home.world,
      languageId: "wall",
      english: "hold",
      rejectionList: ["veth", " "],
    });
  for (const sentence of ["already turned down", "already a word", "missed headword or english"]) {
    expect(await ask()).toMatchObject({ error: { message: expect.stringContaining(sentence) } });
  }
  expect(await ask()).toMatchObject({ word: { headword: "Kárn" } });
  expect(model.asked()).toContain("respelling of one: veth.\n");
});

test("a part that is redone keeps its established words, also those that the budget left out", async () => {
  await using home = await worldOnDisk(FILES);
  const model = scriptedModel({ replacement: " veth akarn ", new_words: [VETH] });
  const request = {
    languageId: "wall",
    sourceInput: "sea",
    fullTranslation: "akarn vel",
    selectedText: "akarn",
    direction: "to-language",
  } as const;
  const sizes = { vocabularyBudget: 1, vocabularyFullListThreshold: 0 };
  expect(await regeneratePhrase({ ...request, ...sizes, ...model, worldRoot: home.world })).toMatchObject({
    replacement: "veth akarn",
    proposed_words: [{ id: "veth" }],
    vocabulary_used: { sent: 1 },
  });
  expect(model.asked()).toMatch(
    /the selected phrase[^]*- Karn: stone\n[^]*2 of 2 recorded[^]*- vel: sea\n- Karn · noun: stone\n/,
  );
});

test("an accepted word says where it came from", async () => {
  await using home = await worldOnDisk(FILES);
  const word = {
    headword: " Stone Heart ",
    english: "cruel",
    context: " ",
    compounds_of: ["Karn", "[[heart]]"],
    notes: " Rude. ",
  };
  const now = () => new Date("2026-03-04T05:06:07.089Z");
  const sourceInput = `${"a".repeat(159)}😀`;
  await acceptWord({ worldRoot: home.world, languageId: "wall", word, sourceInput, edited: true, now });
  const { data, content } = parseMarkdownUncached(await home.read(`${WORDS}/stone-heart.md`));
  expect([...Object.entries(data), content.trim()]).toEqual([
    ["id", "stone-heart"],
    ["language", "[[wall]]"],
    ["headword", "Stone Heart"],
    ["meanings", [{ english: "cruel" }]],
    ["added_by", "ai-generated"],
    [
      "ai_context",
      `Proposed by Tavro AI, edited and accepted by the writer on 2026-03-04T05:06:07.089Z. Coined while translating: ${"a".repeat(159)}`,
    ],
    ["first_used", "2026-03-04"],
    ["compounds_of", ["[[karn]]", "[[heart]]"]],
    ["object_uid", expect.any(String)],
    "Rude.",
  ]);
});

test("a word is found by its present headword, although its file keeps the old one", async () => {
  const renamed = { [`${WORDS}/karn.md`]: wordFile("Łarn", "stone") };
  await using home = await worldOnDisk({ ...FILES, ...renamed });
  const here = { worldRoot: home.world, languageId: "wall" };
  const accept = (headword: string) =>
    acceptWord({ ...here, word: { headword, english: "wall", compounds_of: ["łarn"] } });
  expect(await accept("łarn")).toMatchObject({
    error: { kind: "collision", existing: { id: "karn", headword: "Łarn", meaning: "stone" } },
  });
  await accept("veth");
  expect(await home.read(`${WORDS}/veth.md`)).toContain("[[karn]]");
  const model = scriptedModel({ headword: "łarn", english: "wall" });
  expect(await regenerateWord({ ...here, ...model, english: "wall", rejectionList: [] })).toMatchObject({
    error: { kind: "no-alternative" },
  });
});

test("accepting never replaces a word, even when two are accepted at once", async () => {
  await using home = await worldOnDisk(FILES);
  const accept = (headword: string, english = "x") =>
    acceptWord({ worldRoot: home.world, languageId: "wall", word: { headword, english } });
  expect(await accept("karn")).toMatchObject({
    error: { kind: "collision", existing: { id: "karn", headword: "Karn", meaning: "stone" } },
  });
  // An accent makes another word of it, which needs a file of its own.
  expect(await accept("kárn")).toMatchObject({ word: { id: "karn-2", headword: "kárn" } });
  // Windows has no file of that name.
  expect(await accept("aux")).toMatchObject({ word: { id: "aux-2" } });
  expect(await accept("?!")).toMatchObject({ error: { kind: "invalid" } });
  expect(await accept("veth", " ")).toMatchObject({ error: { kind: "invalid" } });
  const both = await Promise.all([accept("veth", "one"), accept("veth", "other")]);
  expect(both.filter(({ ok }) => ok)).toHaveLength(1);
  expect(await home.read(`${WORDS}/karn.md`)).toBe(FILES[`${WORDS}/karn.md`]);
});

test("a pronunciation is asked for once and kept in the word's file, with all else that it holds", async () => {
  await using home = await worldOnDisk(FILES);
  const model = scriptedModel(
    { pronunciation: " KARN " },
    { pronunciation: "KAR-ən" },
    { pronunciation: "other" },
  );
  const options = { ...model, worldRoot: home.world, languageId: "wall", wordId: "karn" };
  expect(await generatePronunciation(options)).toMatchObject({ pronunciation: "KARN", cached: false });
  expect(model.asked()).toBe(
    "Word: Karn.\nSound rules this language has recorded:\nStress falls on the last syllable.",
  );
  expect(await generatePronunciation(options)).toMatchObject({
    pronunciation: "KARN",
    cached: true,
    model_used: null,
  });
  await generatePronunciation({ ...options, force: true });
  await generateAdHocPronunciation({ ...options, word: "karn" });
  expect(await home.read(`${WORDS}/karn.md`)).toMatch(
    /first_used: 2020-01-02\n[^]*pronunciation: KAR-ən\n[^]*My notes\.\n$/,
  );

  expect(
    await getPronunciationBatch({ ...options, slugs: ["vel", "constructor", "__proto__", "vel"] }),
  ).toEqual({
    vel: { inVocabulary: true, pronunciation: "VEL" },
    constructor: { inVocabulary: false, pronunciation: null },
    ["__proto__"]: { inVocabulary: false, pronunciation: null },
  });
  expect(await generatePronunciation({ ...options, languageId: "shut" })).toMatchObject({
    error: { kind: "language-not-enabled" },
  });
  expect(await generatePronunciation({ ...options, wordId: "gone" })).toMatchObject({
    error: { kind: "word-not-found" },
  });
});

test("an edit that lands while the model thinks wins over its pronunciation", async () => {
  await using home = await worldOnDisk(FILES);
  const edited = wordFile("Karn", "flint");
  const answer = await generatePronunciation({
    worldRoot: home.world,
    languageId: "wall",
    wordId: "karn",
    async sendMessage(call) {
      await writeFile(join(home.world, WORDS, "karn.md"), edited);
      return scriptedModel({ pronunciation: "KARN" }).sendMessage(call);
    },
  });
  expect([answer.ok, await home.read(`${WORDS}/karn.md`)]).toEqual([true, edited]);
});

test("whatever the model answers, only texts come of it", async () => {
  const word = {
    ...VETH,
    context: "of walls",
    register: "high",
    part_of_speech: "verb",
    compounds_of: ["vel"],
  };
  const asked = (text: string) => ({
    ...scriptedModel(text, text),
    worldRoot: "",
    languageId: "wall",
    loadLanguage: async () => readLanguageEntry({ translator_enabled: true }, "wall"),
    listVocabulary: async () => [row("vel", "sea")],
    loadVocabulary: async () => null,
  });
  const expectTexts = (...values: unknown[]) =>
    expect(values.filter((value) => typeof value !== "string" || value.trim() === "")).toEqual([]);
  const textsIn = (words: ProposedWord[]) => words.flatMap((one) => Object.values(one).flat());

  await withstandHostileAnswers(
    { translation: "Veth.", literal_gloss: "hold", notes: "None.", new_words: [word] },
    (text) => translate({ ...INTO_WALL, ...asked(text) }),
    (one) =>
      one.ok &&
      expectTexts(
        one.translation,
        one.literal_gloss ?? "-",
        one.notes ?? "-",
        ...textsIn(one.proposed_words),
      ),
  );
  await withstandHostileAnswers(
    word,
    (text) => regenerateWord({ ...asked(text), english: "hold", rejectionList: [] }),
    (one) => one.ok && expectTexts(...textsIn([one.word])),
  );
  await withstandHostileAnswers(
    { replacement: "Veth", notes: "None.", new_words: [VETH] },
    (text) =>
      regeneratePhrase({
        ...asked(text),
        sourceInput: "",
        fullTranslation: "",
        selectedText: "a",
        direction: "to-language",
      }),
    (one) => one.ok && expectTexts(one.replacement, one.notes ?? "-", ...textsIn(one.proposed_words)),
  );
  await withstandHostileAnswers(
    { pronunciation: "VETH" },
    (text) => generateAdHocPronunciation({ ...asked(text), word: "veth" }),
    (one) => one.ok && expectTexts(one.pronunciation),
  );
});
