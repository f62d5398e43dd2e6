// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { PageText } from "./page-text.ts";

/** What is found in the page, as the page has it. */
async function found(html: string, words: string): Promise<string[]> {
  // No element's style sheet is in play, so what is hidden or inline is told by the attributes and
  // inline styles of the given HTML.
  document.body.innerHTML = html;
  const text = await PageText.read(document.body);
  // The same words go to both calls, because rangeAt takes its end from their folded length. The
  // string of the range has the page's own characters, so a wrong way back from the folded letters
  // shows here.
  return text.find(words).map((place) => text.rangeAt(place, words).toString());
}

// Expected texts are the page's, not the search's: a br adds a space to the letters but no text
// node, so "low water" is found and reads "lowwater".
test.each([
  ["letter case and accents", "<p>Café, CAFE\u0301s</p>", "cafe", ["Café", "CAFE\u0301"]],
  ["curly quotation marks", "<p>“Don’t”</p>", `"don't"`, ["“Don’t”"]],
  ["what follows an accent that stands apart", "<p>e\u0301te\u0301 one</p>", "ONE", ["one"]],
  [
    "a word that is half bold",
    '<p>The <b style="display: inline">tide</b>mark</p>',
    "tidemark",
    ["tidemark"],
  ],
  ["across a line break", "<p>low<br>water</p>", "low water", ["lowwater"]],
  ["not across paragraphs or buttons", "<div>a<p>b</p>c<button>d</button></div><p>e</p>", "ab", []],
  [
    "only what is seen",
    `<p style="display: none">sea</p><p aria-hidden="true">sea</p><div inert>sea</div><select><option>sea</select>
     <details><summary>Sea</summary>sea</details><p style="visibility: hidden">sea<b style="visibility: visible">SEA</b></p>`,
    "sea",
    ["Sea", "SEA"],
  ],
  ["nothing for no words", "<p>sea</p>", "", []],
])("finds %s", async (_, html, words, expected) => {
  expect(await found(html, words)).toEqual(expected);
});

test("a place of the page is known among the finds, also between the texts", async () => {
  // The letters are "\0a sea\0sea", with finds at 3 and 7. Offset 3 in the first text takes in the
  // accent, which folds away: 1 + 2 gives 3. The empty paragraph has no text, so its place is
  // where the next one begins, 7.
  document.body.innerHTML = "<p>a\u0301 sea</p><p></p><p>sea</p>";
  const [first, empty, last] = document.querySelectorAll("p");
  const text = await PageText.read(document.body);
  const [one, two] = text.find("sea");
  expect(text.placeOf(first!.firstChild!, 3)).toBe(one);
  expect(text.placeOf(empty!, 0)).toBe(two);
  expect(text.placeOf(last!.firstChild!, 0)).toBe(two);
});
