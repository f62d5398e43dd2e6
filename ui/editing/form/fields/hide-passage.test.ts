/*
 * Checks that hiding a selected passage of Markdown puts it in a quoted `[spoiler:hidden]` block,
 * and that showing it again gives back the same text. The cases let a selection cut lines, another
 * hidden passage or a comment. Some compare the exact text; others send the result through the
 * strippers for spoilers and comments and look for words that should have gone.
 */
import { expect, test } from "vitest";

import { hideSelected } from "../../../../common/kept-passages.ts";
import { withoutComments } from "../../../../common/markdown-comments.ts";
import { stripSpoilerBlocks } from "../../../store/rules/spoilers.ts";
import { showPassageAt } from "./hide-passage.ts";

/** The selection stands between two bars. */
function hide(marked: string): string | undefined {
  // Needs exactly two bars. "One |two| three." gives a `before` of 4 characters and a `selected`
  // of 3, so the selection runs from 4 to 7 in the text without bars.
  const [before, selected, after] = marked.split("|") as [string, string, string];
  const end = before.length + selected.length;
  return hideSelected(before + selected + after, { start: before.length, end })?.text;
}

test.each([
  ["a line", "One.\n|Two.|\nThree.", "One.\n> [spoiler:hidden] Two.\n\nThree."],
  ["words in a line", "One |two| three.", "One\n\n> [spoiler:hidden] two\n\nthree."],
  ["paragraphs", "|One.\n\nTwo.|", "> [spoiler:hidden] One.\n>\n> Two."],
  ["a line with its break", "|One.\n|\nTwo.", "> [spoiler:hidden] One.\n\nTwo."],
  [
    "all of a hidden passage that it begins in",
    "|One.\n\n> [spoiler:hidden] Two.| Three.\n\nFour.",
    "> [spoiler:hidden] One.\n>\n> > [spoiler:hidden] Two. Three.\n\nFour.",
  ],
  [
    "all of a comment that it cuts",
    "One. <!-- Two.\n|Three. --> Four.| Five.",
    "One.\n\n> [spoiler:hidden] <!-- Two.\n> Three. --> Four.\n\nFive.",
  ],
  ["nothing but spaces", "One |  |two", undefined],
])("hides %s", (_what, marked, hidden) => {
  expect(hide(marked)).toBe(hidden);
});

test("players see nothing of several hidden paragraphs, and all else", () => {
  const text = hide("Before.\n\n|The king is dead.\n\nHis brother knows.|\n\nAfter.")!;
  expect(stripSpoilerBlocks(text, "revealed").replace(/\n+/g, " ")).toBe("Before. After.");
});

test.each(["One |two <!-- the heir| lives --> three.", "One <!-- the heir |lives --> two| three."])(
  "a comment of which one end is in %j stays one",
  (marked) => {
    const text = hide(marked)!;
    // If the block took in only one end of the comment, stripping the block would leave the other
    // end alone, and its words would show as prose.
    expect(withoutComments(stripSpoilerBlocks(text, "public"))).not.toMatch(/heir|lives/);
    expect(withoutComments(text)).not.toMatch(/heir|lives/);
  },
);

test("a passage that is shown again reads as before", () => {
  const text = "Before.\n\nThe king is dead.\n\nHis brother knows.\n\nAfter.";
  const hidden = hideSelected(text, { start: text.indexOf("The"), end: text.indexOf("\n\nAfter") })!;
  // The result of hiding also carries the start and end of the new passage, so it serves as the
  // selection here.
  expect(showPassageAt(hidden.text, hidden)?.text).toBe(text);
});
