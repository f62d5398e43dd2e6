/*
 * Checks how words are listed, cached, loaded and saved, mostly against real files on disk. The
 * results show which files count as words, when a cached row is used again and which saves are
 * refused. Order matters in the cache tests: the counters are shared between calls and are reset
 * after the first save, and the slow listing has to begin before the invalidation. The tests of
 * identity and comments need no disk, because they work on the text that `prepareVocabularyBytes`
 * returns.
 */
import { mkdir, symlink, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";

import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import {
  beginCachedListing,
  invalidateVocabularyIndexCache,
  resetVocabularyIndexCacheStats,
  vocabularyIndexCacheStats,
} from "../formats/vocabulary-index-cache.ts";
import { InvalidSlugError, prepareVocabularyBytes } from "../formats/vocabulary-word-format.ts";
import { row, wordFile } from "../../test/language-samples.ts";
import { loadVocabularyEntry, saveVocabularyEntry } from "./word-files.ts";
import { listAllVocabulary, listVocabulary } from "./word-index.ts";

const WORDS = "languages/wall/vocabulary";

test("a listing takes what it understands of each word, and no file that is not one or lies outside", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // `katta.MD` shows that the extension counts in any case and that the file name beats the `id`
  // inside. Of its three meanings only the one with an `english` text is kept, trimmed and without
  // its blank note, and the compound `3` is dropped. `Capital`, `-dash` and `Old Tongue` fail the
  // id pattern.
  await using home = await worldOnDisk({
    [`${WORDS}/katta.MD`]: `---\nid: other\nheadword: Ätta\nadded_by: AI\ncompounds_of: ["[[stone]]", " heart ", 3]\nmeanings: [bare, {context: x}, {english: " cat ", register: " low", notes: " "}]\n---\n`,
    [`${WORDS}/blank.md`]: '---\nheadword: " "\nadded_by: user\n---\n',
    [`${WORDS}/broken.md`]: "---\nheadword: [\n---\n",
    [`${WORDS}/Capital.md`]: wordFile("no", "no"),
    [`${WORDS}/-dash.md`]: wordFile("no", "no"),
    "languages/wall.md": "",
    "languages/Old Tongue/vocabulary/no.md": wordFile("no", "no"),
    "languages/under/vocabulary/eel.md": wordFile("eel", "road"),
  });
  await writeFile(join(home.folder, "secret.md"), wordFile("secret", "secret"));
  await symlink(join(home.folder, "secret.md"), join(home.world, WORDS, "link.md"));
  // Its name passes as a word's, so only the check that it is a file keeps it out.
  await mkdir(join(home.world, WORDS, "folder.md"));

  const at = (name: string) => ({ relativePath: `${WORDS}/${name}` });
  expect(await listVocabulary(home.world, "wall")).toEqual([
    row("Ätta", "cat", {
      ...at("katta.MD"),
      id: "katta",
      primaryRegister: "low",
      meanings: [{ english: "cat", register: "low" }],
      compoundsOf: ["stone", "heart"],
    }),
    row("blank", "", { ...at("blank.md"), addedBy: "user" }),
    row("broken", "", at("broken.md")),
  ]);
  // Sorted here because the languages come in the order in which the disk lists their folders.
  expect((await listAllVocabulary(home.world)).map(({ id }) => id).sort()).toEqual([
    "blank",
    "broken",
    "eel",
    "katta",
  ]);
  expect(await listVocabulary(home.world, "wordless")).toEqual([]);
  await expect(listVocabulary(home.world, "../wall")).rejects.toThrow(InvalidSlugError);
  await expect(loadVocabularyEntry(home.world, "wall", "link")).rejects.toThrow("link");
});

test("an unchanged word is not read again, and a saved one is, even when its stamp is the same", async () => {
  await using home = await worldOnDisk({ [`${WORDS}/vel.md`]: wordFile("vel", "sea") });
  // Both saves get the same time, and `stone` and `flint` are equally long, so neither time nor
  // size reveals the second save. The new row appears only if saving itself drops the old one from
  // the cache.
  async function saveKarn(english: string) {
    await saveVocabularyEntry(home.world, "wall", "karn", { meanings: [{ english }] }, "");
    await utimes(join(home.world, WORDS, "karn.md"), 1000, 1000);
  }
  await saveKarn("stone");
  resetVocabularyIndexCacheStats();
  await listVocabulary(home.world, "wall");
  await listVocabulary(home.world, "wall");
  expect(vocabularyIndexCacheStats()).toEqual({ filesRead: 2, cacheHits: 2 });

  await saveKarn("flint");
  expect(await listVocabulary(home.world, "wall")).toMatchObject([
    { primaryMeaning: "flint" },
    { id: "vel" },
  ]);
  // Two listings of two words made 2 reads and 2 hits. The third reads `karn` again and takes
  // `vel` from the cache, which adds one to each.
  expect(vocabularyIndexCacheStats()).toEqual({ filesRead: 3, cacheHits: 3 });
});

test("a listing that began before a word landed does not put the old row back", () => {
  const slow = beginCachedListing("/world", "wall");
  invalidateVocabularyIndexCache("/world", "wall", "karn");
  slow.keep(new Map([["karn.md", { modifiedMs: 1, size: 1, row: row("karn") }]]));
  // Asks with the very stamp that was offered, so a row would come back here if the late `keep`
  // had been accepted.
  expect(beginCachedListing("/world", "wall").unchanged("karn.md", 1, 1)).toBeUndefined();
});

// `prior` is the text on disk, or null for no file. An `undefined` uid means that the key must be
// absent, not empty.
test.each([
  ["a new word gets one of its own", null, expect.stringMatching(/^[0-9a-f-]{36}$/)],
  ["a word without one stays so", "---\nid: karn\n---\n", undefined],
  ["a malformed one is carried", "---\nobject_uid: odd\n---\n", "odd"],
])("the disk decides a word's identity: %s", (_name, prior, uid) => {
  // The claimed uid, the `id` and `entry_type` must not survive, while the unknown key `future`
  // must.
  const sent = {
    object_uid: "claimed",
    id: "other",
    entry_type: "word",
    future: { kept: [1] },
    first_used: "2026-03-04",
  };
  const { data } = parseMarkdownUncached(prepareVocabularyBytes("wall", "karn", sent, "", prior));
  // Comparing entries rather than objects also fixes the order of the keys.
  expect(Object.entries(data)).toEqual([
    ["id", "karn"],
    ["future", { kept: [1] }],
    ["first_used", "2026-03-04"],
    ...(uid ? [["object_uid", uid]] : []),
  ]);
});

test("a comment that somebody wrote into a word stays there", () => {
  const prior = "---\nid: karn\nheadword: karn # heard in Wrackham\n---\n";
  const saved = prepareVocabularyBytes("wall", "karn", { headword: "kaarn" }, "", prior);
  // Looks at the raw text, since parsing it would discard the comment.
  expect(saved).toContain("headword: kaarn # heard in Wrackham");
});

test("no save replaces a word that it was not built from, or that cannot be read", async () => {
  const files = {
    [`${WORDS}/karn.md`]: wordFile("karn", "stone"),
    [`${WORDS}/broken.md`]: "---\nid: [\n---\nNotes",
  };
  await using home = await worldOnDisk(files);
  // Written as bytes because a lone E6 before a line break is not valid UTF-8, and no text written
  // as UTF-8 could produce it.
  await writeFile(join(home.world, WORDS, "latin.md"), Buffer.from("---\nheadword: \xe6\n---\n", "latin1"));
  const save = (id: string, token?: string) => saveVocabularyEntry(home.world, "wall", id, {}, "", token);
  const broken = await loadVocabularyEntry(home.world, "wall", "broken");
  expect(broken).toMatchObject({ frontmatter: { id: "broken" }, body: files[`${WORDS}/broken.md`] });

  // `absent` claims that there is no file yet. The next save brings the token of another file,
  // which counts as stale, and the one after it has the right token but meets a file that cannot
  // be parsed.
  await expect(save("karn", "absent")).rejects.toMatchObject({ status: "target-exists" });
  await expect(save("karn", broken?.token)).rejects.toMatchObject({ status: "editor-stale" });
  await expect(save("broken", broken?.token)).rejects.toThrow(
    /Repair the file before saving\. \(failed to parse YAML/,
  );
  await expect(save("latin")).rejects.toThrow(/Repair the file before saving\. \(ENOTUTF8/);
  await expect(save("../../wall")).rejects.toThrow(InvalidSlugError);
  for (const [path, text] of Object.entries(files)) expect(await home.read(path)).toBe(text);
});
