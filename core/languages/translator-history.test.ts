import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";

import { worldOnDisk } from "../../test/world-on-disk.ts";
import { createTranslatorHistory } from "./translator-history.ts";

const FILE = "halvek-translator-history.json";
const record = (id: string) => ({
  id,
  timestamp: "",
  source_language: "english",
  target_language: "wall",
  input: "a",
  translation: "b",
});

test("changes made at once all stay, the oldest records give way, and what changes nothing writes nothing", async () => {
  await using home = await worldOnDisk({});
  const path = join(home.dataFolder, FILE);
  const earlier = Array.from({ length: 499 }, (_, number) => ({
    ...record(`${number}`),
    new_words_added: ["vel"],
    future: 1,
  }));
  const text = JSON.stringify([...earlier, { id: "without-texts" }]);
  await writeFile(path, text);
  const history = createTranslatorHistory(home.dataFolder);

  await history.recordAcceptedWords("gone", ["karn"]);
  await history.recordAcceptedWords("0", ["vel"]);
  expect([await history.deleteHistoryEntry("gone"), await readFile(path, "utf8")]).toEqual([false, text]);

  await Promise.all([
    history.addHistoryEntry(record("a")),
    history.recordAcceptedWords("0", ["karn", "vel"]),
    history.addHistoryEntry(record("b")),
  ]);
  const list = await history.listHistory();
  expect([list.length, list.at(-1)?.id]).toEqual([500, "497"]);
  expect(list.slice(0, 3)).toEqual([
    record("b"),
    record("a"),
    { ...earlier[0], new_words_added: ["vel", "karn"] },
  ]);
  expect(await history.deleteHistoryEntry("a")).toBe(true);
  await history.clearHistory();
  expect(await readFile(path, "utf8")).toBe("[]");
});

test.each(['[{"id": "cut off', '{"no": "list"}'])(
  "the damaged history %s is kept beside the new one",
  async (damaged) => {
    vi.spyOn(console, "warn").mockImplementation(() => undefined);
    await using home = await worldOnDisk({});
    await writeFile(join(home.dataFolder, FILE), damaged);
    const history = createTranslatorHistory(home.dataFolder);
    expect(await history.listHistory()).toEqual([]);
    expect(await history.addHistoryEntry(record("a"))).toEqual([record("a")]);
    const aside = (await readdir(home.dataFolder)).find((name) => name.endsWith(".damaged"));
    expect(await readFile(join(home.dataFolder, aside!), "utf8")).toBe(damaged);
  },
);
