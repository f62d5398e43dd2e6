/*
 * Checks how text becomes styled runs, how runs are wrapped to a width, and how elements are
 * spread over pages. The page tests write a script as text, and `layOut` parses it, paginates it
 * for letter paper and reduces each page to its lines. `numbered` gives blocks with a known number
 * of short lines, which puts the page break at a chosen place.
 */
import { expect, test } from "vitest";

import { centredText } from "./elements.ts";
import { paginateScript } from "./layout.ts";
import { parseScript } from "./read-script.ts";
import { lineText, parseScriptRuns, wrapScriptText } from "./script-lines.ts";
import { awkwardElements, randomNumbers } from "./script-testing.ts";

// Marks inside a word, escaped marks and marks with a space inside them stay text; only the
// escaping backslash goes.
test.each([
  [
    "a **b** ***c*** _d_",
    [
      { text: "a " },
      { text: "b", bold: true },
      { text: " " },
      { text: "c", bold: true, italic: true },
      { text: " " },
      { text: "d", underline: true },
    ],
  ],
  ["_*a*_", [{ text: "a", italic: true, underline: true }]],
  ["\\*a\\* 5 *3", [{ text: "*a* 5 *3" }]],
  [
    "_see_ jane_doe_smith@mail.com, a__b__c",
    [{ text: "see", underline: true }, { text: " jane_doe_smith@mail.com, a__b__c" }],
  ],
  ["** not bold **", [{ text: "** not bold **" }]],
])("emphasis in %s", (line, runs) => expect(parseScriptRuns(line)).toEqual(runs));

// Marks that never close must not make each one search the whole rest of the line, which the
// timeout would show at this length.
test.each(["*", "*a "])("a long line of %j is read at once", { timeout: 5000 }, (part) => {
  expect(parseScriptRuns(part.repeat(50_000))).toEqual([{ text: part.repeat(50_000) }]);
});

// Emphasis marks take no width, and a word longer than the line is cut. 𝔞 counts once though it is
// two code units. Five Japanese characters do not fit in five columns, but three do.
test.each([
  ["ab   c\td", ["ab c", "d"]],
  ["ab **cd**", ["ab cd"]],
  ["a bcdefg h", ["a", "bcdef", "g h"]],
  ["𝔞𝔞 𝔞𝔞\n  \nb", ["𝔞𝔞 𝔞𝔞", "", "b"]],
  ["山田が来る", ["山田が", "来る"]],
])("%j in lines of five", (text, lines) => expect(wrapScriptText(text, 5).map(lineText)).toEqual(lines));

const numbered = (word: string, count: number) =>
  Array.from({ length: count }, (_, index) => `${word} ${index + 1}`).join("\n");
function layOut(text: string) {
  const { pages, breaks } = paginateScript(parseScript(text).elements, "letter");
  return { pages: pages.map(({ lines }) => lines.map((line) => line.text)), breaks };
}

// The break names element 1, the cue, although the page ends within the dialogue, which is element
// 2.
test("a speech that goes over the page says so at both ends", () => {
  const { pages, breaks } = layOut(`${numbered("dark", 48)}\n\nSAM\n${numbered("line", 6)}`);
  expect(pages[0]!.slice(-5)).toEqual(["SAM", "line 1", "line 2", "line 3", "(MORE)"]);
  expect(pages[1]).toEqual(["SAM (CONT'D)", "line 4", "line 5", "line 6"]);
  expect(breaks).toEqual([{ element: 1, page: 2, split: true }]);
});

// The words come to 74 characters, so they wrap. A line without both signs gives null, which
// `join` turns into nothing, and the comparison fails.
test("a centred text of several lines is centred in each", () => {
  const words = `${"tide ".repeat(14)}ends`;
  const { pages } = layOut(`> ${words} <`);
  expect(pages[0]!.map(centredText).join(" ")).toBe(words);
});

// The second value is the number of action lines above, chosen so that only the start of the block
// would fit; all of it moves, hence `split: false`.
test.each([
  ["a scene heading", 51, "INT. HALL\n\nDark.", "INT. HALL"],
  ["a cue with its direction", 49, `SAM\n(low)\n${numbered("line", 4)}`, "SAM"],
  ["one line of an action", 52, numbered("rain", 4), "rain 1"],
])("%s never stands alone at the foot of a page", (_, above, block, first) => {
  const { pages, breaks } = layOut(`${numbered("dark", above)}\n\n${block}`);
  expect(pages[1]![0]).toBe(first);
  expect(breaks).toEqual([{ element: 1, page: 2, split: false }]);
});

test("no page overflows and no word is lost, however tall a block is", () => {
  // The caret on the second cue sets the two speeches side by side, so columns that outgrow a page
  // are tried too.
  const tall = (
    ["scene_heading", "character", "parenthetical", "dialogue", "character", "dialogue"] as const
  ).map((type, index) => ({ type, text: "tide ".repeat(900) + (index === 4 ? "^" : "") }));
  // This is one more than the number of tides, on both sides of the comparison alike.
  const tides = (value: string) => value.split("tide").length;
  for (const elements of [
    tall,
    ...Array.from({ length: 40 }, (_, seed) => awkwardElements(randomNumbers(seed), 150)),
  ]) {
    const { pages } = paginateScript(elements, "a4");
    const printed = pages.flatMap(({ lines }) =>
      lines.flatMap(({ text, dual }) =>
        dual ? [dual.left, dual.right].map((cell) => lineText(cell?.runs ?? [])) : text,
      ),
    );
    expect(Math.max(...pages.map(({ lines }) => lines.length))).toBeLessThanOrEqual(58);
    // A cue that is repeated after a break may add some.
    expect(tides(printed.join(""))).toBeGreaterThanOrEqual(tides(elements.map(({ text }) => text).join(" ")));
  }
});
