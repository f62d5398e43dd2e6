import { afterEach, expect, test, vi } from "vitest";

import type { Devadidov } from "../../../common/bridge/devadidov.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { teachNames } from "./frame-words.ts";

afterEach(() => {
  globalThis.devadidov = undefined;
});

/** A word of letters only, another for each number. */
const wordOf = (number: number) =>
  `W${String(number).replaceAll(/\d/g, (digit) => "abcdefghij"[Number(digit)] ?? "")}`;

test("teaches each name once, and again what the spell checker did not take", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const taught: (readonly string[])[] = [];
  let isFull = true;
  globalThis.devadidov = {
    spellLearnWords: async (words) => {
      // Refuses the second batch, so the first call ends with exactly 500 words taken and the
      // others forgotten again.
      if (isFull && taught.length === 1) throw new Error("full");
      taught.push(words);
      return { added: words.length, total: 0 };
    },
  } as Partial<Devadidov> as Devadidov;
  // Digits are spelled as letters because only letters count as part of a word: "W12" would shrink
  // to "W" and be dropped as too short.
  const words = Array.from({ length: 1200 }, (_, at) => wordOf(at));
  const entries = words.map((name) => ({ entry: { name } }) as LoadedEntry);

  await teachNames(entries);
  expect(taught).toEqual([words.slice(0, 500)]);
  isFull = false;
  await teachNames(entries);
  // 1200 names with 3 endings, in 2 ways of writing, make 7200 words, below the limit of 15,000.
  // The second call brings the 6700 that were still due, and the flattened batches show that none
  // came twice.
  const forms = ["", "'s", "’s"].flatMap((ending) => words.map((word) => word + ending));
  expect(taught.flat()).toEqual([...forms, ...forms.map((word) => word.toUpperCase())]);
  const { length } = taught;
  await teachNames(entries);
  expect(taught).toHaveLength(length);
  warn.mockRestore();

  const names = [{ entry: { name: "Ar-Gimilz", aliases: ["Kel’Thuzz 2"] } } as unknown as LoadedEntry];
  await teachNames(names);
  const common = [
    "Ar",
    "Gimilz",
    "Kel'Thuzz",
    "Kel’Thuzz",
    "Gimilz's",
    "Gimilz’s",
    "Kel’Thuzz’s",
    "Kel’Thuzz's",
    "KEL’THUZZ",
  ];
  // Both apostrophes are expected because each name is taught with either one, and "2" yields no
  // word as it holds no letter.
  expect(taught.at(-1)).toEqual(expect.arrayContaining(common));
  expect(taught.at(-1)).not.toContain("Ar-Gimilz");
});
