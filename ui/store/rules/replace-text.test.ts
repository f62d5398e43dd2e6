/*
 * Checks which text a replacement reaches, which it leaves, and that unchanged values come back as
 * the same object.
 */
import { expect, test } from "vitest";
import { replaceTextDeep } from "./replace-text.ts";

test("replaces whole words everywhere and leaves links and untouched values alone", () => {
  const untouched = { note: "Elfin elves", day: new Date(0), none: null };
  const value = { title: "Elf of Elf", links: ["[[Elf]]", "[[Elf|The Elf]]"], untouched };
  // "$&" would insert the match if it were given to replace() as a string; the callback's result
  // is taken literally.
  const replaced = replaceTextDeep(value, "Elf", "Fae $&");
  expect(replaced).toEqual({
    count: 3,
    value: { title: "Fae $& of Fae $&", links: ["[[Elf]]", "[[Elf|The Fae $&]]"], untouched },
  });
  // Identity matters here: an equal copy would fail.
  expect(replaced.value.untouched).toBe(untouched);
  expect(replaceTextDeep(value, "Orc", "x").value).toBe(value);
});

test("a phrase may hold any sign", () => {
  expect(replaceTextDeep("Was it (him)? Élan.", "(him)?", "her?").value).toBe("Was it her? Élan.");
  // The É counts as a letter, so "lan" inside "Élan" is no whole word. Without a closing bracket,
  // "[[" starts no link and its text is replaced.
  expect(replaceTextDeep("Élan lan [[lan, not closed", "lan", "x").value).toBe("Élan x [[x, not closed");
});
