/*
 * Asks the language channels through a test bridge, with real files in a temporary world and the
 * translator's history in a data folder beside it. `openWorld` sets the active world that the
 * handlers look up for themselves, and collects achievements in a list instead of recording them.
 * Each test opens its own world, and the active world is shared state, so it is reset when the
 * test ends.
 */
import { readdir } from "node:fs/promises";
import { expect, onTestFinished, test, vi } from "vitest";

import { languageCalls as calls } from "../../common/bridge/languages.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { createTranslatorHistory } from "../languages/translator-history.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerLanguageChannels } from "./language-channels.ts";
import { createTestBridge } from "./registry-testing.ts";

async function openWorld() {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const home = await worldOnDisk({});
  // The active world is cleared before its folder is removed, so nothing started later can find a
  // world that is gone.
  onTestFinished(async () => {
    setActiveWorld(null);
    vi.unstubAllEnvs();
    await home[Symbol.asyncDispose]();
  });
  setActiveWorld(home.world);
  const { registry, ask } = createTestBridge();
  const achievements: string[] = [];
  registerLanguageChannels(registry, {
    history: createTranslatorHistory(home.dataFolder),
    spoilerThreshold: () => "all",
    recordAchievementCandidate: async (event) => void achievements.push(event),
  });
  return { home, ask, achievements };
}

test("only a new word of the person's own counts as coined, and a refusal is an answer", async () => {
  const { ask, achievements } = await openWorld();
  // Leaving out `token` and sending one are different cases: a save without it may overwrite,
  // while `absent` demands that the word does not exist yet.
  const save = (id: string, fields: unknown, token?: string) =>
    ask(calls.saveVocabularyEntry, "wall", id, fields, "", token);
  expect(await save("karn", {}, "absent")).toEqual({
    ok: true,
    id: "karn",
    relativePath: "languages/wall/vocabulary/karn.md",
  });
  // Saving an existing word again must not count as coining it, and the next word doesn't count
  // either because its front matter says that it was generated.
  await save("karn", { headword: "Karn" });
  await save("vel", { added_by: "ai-generated" }, "absent");
  expect(await save("karn", {}, "absent")).toMatchObject({
    ok: false,
    error: expect.stringContaining("already exists"),
  });
  expect(await save("tesh", {}, "")).toEqual({
    ok: false,
    error: expect.stringContaining("must carry the token"),
  });
  expect(await save("../x", {})).toMatchObject({ ok: false });
  // Front matter of the wrong kind is a caller's mistake and rejects, unlike the bad id just
  // above, which gets an ordinary answer.
  await expect(save("tesh", "no mapping")).rejects.toThrow("carries its frontmatter");
  expect(achievements).toEqual(["language_word_coined"]);
  expect([await ask(calls.listVocabulary, ".."), await ask(calls.loadVocabularyEntry, "wall", 3)]).toEqual([
    [],
    null,
  ]);
});

test("a word is accepted into the open world, whatever world the page names", async () => {
  const { home, ask } = await openWorld();
  const request = {
    languageId: "wall",
    word: { headword: "veth", english: "hold" },
    worldRoot: home.dataFolder,
  };
  // The request names the data folder as its world. The word must land in the open world all the
  // same, and no `languages` folder may appear in the other place.
  await ask(calls.translatorAcceptWord, request);
  expect(await home.read("languages/wall/vocabulary/veth.md")).toContain("english: hold");
  expect(await readdir(home.dataFolder)).not.toContain("languages");

  // Accepting needs an open world, but the history lives in the data folder and still answers
  // without one.
  setActiveWorld(null);
  await expect(ask(calls.translatorAcceptWord, request)).rejects.toThrow("no doverodiz folder is configured");
  expect(await ask(calls.translatorHistoryList)).toEqual([]);
});

test("a development build can answer without a model, and keeps the canned pronunciation like a real one", async () => {
  const { ask } = await openWorld();
  // The stub is switched on after the channels were registered, which works only because the
  // switch is read at each request.
  vi.stubEnv("DEVADIDOV_TRANSLATOR_STUB", "1");
  await ask(calls.saveVocabularyEntry, "wall", "stone-heart", {}, "");
  const pronounce = () =>
    ask(calls.translatorGeneratePronunciation, { languageId: "wall", wordId: "stone-heart" });
  // The second answer comes from what the first one stored, which is why only `cached` differs.
  expect([await pronounce(), await pronounce()]).toMatchObject([
    { pronunciation: "STONE-heart-HEART", cached: false },
    { pronunciation: "STONE-heart-HEART", cached: true },
  ]);
  // The canned translation repeats only the first 40 of the 100 letters sent.
  expect(await ask(calls.translatorTranslate, { input: "a".repeat(100) })).toMatchObject({
    translation: `stubword is a stubword. ${"a".repeat(40)}`,
  });
});
