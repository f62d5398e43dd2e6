/* A language of 10,000 words: listing it, choosing the words for a passage, and how its browser feels. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

import { invalidateVocabularyIndexCache } from "../../../core/formats/vocabulary-index-cache.ts";
import { listVocabulary } from "../../../core/languages/word-index.ts";
import { selectVocabulary } from "../../../core/languages/word-selection.ts";
import { benchWorld, readPlainly, report, timeOf } from "../kit.mjs";
import { framesWhile, inBarePage, inTavro, measureTyping, timeToScreen } from "../window.mjs";

const SYLLABLES = "ka ve tha ru li mo sen dra gul esh".split(" ");
const MEANINGS = "stone wall tide bell eel warden salt lantern rope heron sluice".split(" ");
/**
 * Has the same search field and the same `.vocabulary > .hvk-scroll` as the browser, because
 * `measure` runs unchanged on both. The tall paragraph leaves more than enough to scroll.
 */
const EMPTY_LIST =
  '<input type="search"><div class="vocabulary"><div class="hvk-scroll" style="height: 600px; overflow-y: auto">' +
  '<p style="height: 100000px">Tavro</p></div></div>';

const { root } = await benchWorld(50);
const folder = join(root, "languages/wall/vocabulary");
mkdirSync(folder, { recursive: true });
writeFileSync(
  join(root, "languages/wall.md"),
  "---\nname: Wallspeech\nwriting_system:\n  default_display: both\n---\n",
);
for (let number = 0; number < 10_000; number++) {
  // One syllable for each of four digits: 12 becomes 0012 and then "kakavetha". No syllable is the
  // beginning of another, so the 10,000 words, which are also the file names, are all different.
  const word = String(number)
    .padStart(4, "0")
    .replace(/\d/g, (digit) => SYLLABLES[digit]);
  // The number keeps the meanings apart, as the eleven nouns repeat: word 12 means "wall 12".
  const meaning = `${MEANINGS[number % MEANINGS.length]} ${number}`;
  writeFileSync(
    join(folder, `${word}.md`),
    `---\nid: ${word}\nlanguage: "[[wall]]"\nheadword: ${word}\nmeanings:\n  - english: ${meaning}\npart_of_speech: noun\nadded_by: user\n---\n`,
  );
}

/**
 * The one floor for all rows that are spread from it: reading the vocabulary folder alone, without
 * the rest of the world.
 */
const plainRead = { floor: await timeOf(() => readPlainly(folder), 3), floorIs: "a plain read" };
const list = () => listVocabulary(root, "wall");
/**
 * Empties the cache before each run, as otherwise only the first of the three would build the
 * index.
 */
const listAnew = () => (invalidateVocabularyIndexCache(), list());
report("Listing 10,000 words", { value: await timeOf(listAnew, 3), ...plainRead });
// Has to follow the row above, which leaves the index filled.
report("  again, unchanged", { value: await timeOf(list, 3), ...plainRead });
const words = await list();
const passage = {
  passage: "The warden rang the bell as the tide came over the wall.",
  direction: "to-language",
};
report("Choosing the words for a passage", {
  value: await timeOf(() => selectVocabulary(words, passage), 3),
  ...plainRead,
});

const floor = await inBarePage(EMPTY_LIST, measure);
/**
 * The opening is timed first, until the first word stands in the list, and the same page then goes
 * on to `measure`.
 */
const browser = await inTavro(root, async (page) => {
  const value = await timeToScreen(page, "#/vocabulary/wall", '[data-testid="word-list"] li');
  report("Opening the browser", { value, ...plainRead });
  return measure(page);
});
for (const [title, part, floorIs] of [
  ["Scrolling the words: a frame", "scrolling", "an empty list"],
  ["Searching them: from key to paint", "typing", "a bare field"],
]) {
  report(title, { value: browser[part].median, floor: floor[part].median, floorIs });
  report("  the slowest of twenty", {
    value: browser[part].slowest5Percent,
    floor: floor[part].slowest5Percent,
    floorIs,
  });
}

/**
 * Scrolls before it types, so that the search has not yet narrowed the list being scrolled.
 */
async function measure(page) {
  const scrolling = await framesWhile(page, () => page.evaluate(scrollForThreeSeconds));
  await page.focus('input[type="search"]');
  return { scrolling, typing: await measureTyping(page, "lantern kave 12") };
}

/** Runs in the page. */
async function scrollForThreeSeconds() {
  // Sent to the page as source text, so it can use nothing from this module.
  const scroller = document.querySelector(".vocabulary > .hvk-scroll");
  const start = await new Promise(requestAnimationFrame);
  // The position follows the time that has passed, not the number of frames: 1.5 seconds in, it is
  // at 4,500 pixels. A slow page takes bigger jumps but covers the same distance.
  for (let now = start; now - start < 3000; now = await new Promise(requestAnimationFrame)) {
    scroller.scrollTop = (now - start) * 3;
  }
  // Back at the top, so that the typing is measured from the same place in both pages.
  scroller.scrollTop = 0;
}
