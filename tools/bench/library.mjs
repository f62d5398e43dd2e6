/*
 * How the library of a large world feels: `measureLibrary(page)` drives a page that shows it, and
 * `writeLargeWorld(folder, count)` makes such a world. Times are in milliseconds.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";

/** How the 10,000 entries of the measured world are spread over its folders. */
const FOLDERS = {
  characters: 34,
  places: 26,
  events: 14,
  factions: 8,
  artifacts: 8,
  species: 4,
  cultures: 3,
  quests: 3,
};

const FIRST = [
  "Hesper",
  "Iven",
  "Maud",
  "Old",
  "Upper",
  "Saint",
  "Ninefold",
  "Grey",
  "Tarn",
  "Low",
  "Widow",
  "Ösk",
];
const SECOND = [
  "Sallow",
  "Marl",
  "Anning",
  "Merrowhythe",
  "Chalk",
  "Ebb",
  "Sundry",
  "Lantern",
  "Holm",
  "Wader",
  "Gate",
];
const TEXT =
  "Keeper of the Ninth Bell, who was **eleven** the morning the sea went out. See [[places-1|the harbour]].\n\n" +
  "For three years no tide came in. The flats were ploughed, fenced, sold, and then drowned in an afternoon.\n\n";

/** Writes the entry files of a world. The same count gives the same world. */
export async function writeLargeWorld(folder, count = 10_000) {
  const share = Object.values(FOLDERS).reduce((sum, part) => sum + part, 0);
  for (const [name, part] of Object.entries(FOLDERS)) {
    await mkdir(join(folder, name), { recursive: true });
    const files = Array.from({ length: Math.ceil((count * part) / share) }, (_, index) => index);
    for (let start = 0; start < files.length; start += 200) {
      await Promise.all(
        files.slice(start, start + 200).map((index) => {
          const id = `${name}-${index}`;
          return writeFile(join(folder, name, `${id}.md`), entryText(id, index));
        }),
      );
    }
  }
}

function entryText(id, index) {
  const name = `${FIRST[index % FIRST.length]} ${SECOND[(index * 7) % SECOND.length]} ${index}`;
  const updated = new Date(Date.UTC(2025, 0, 1) + ((index * 7919) % 10_000) * 3_600_000).toISOString();
  const tags = `[region/${index % 40}, ${index % 3 ? "lore" : "draft"}]`;
  return `---\nid: ${id}\nname: ${name}\ntags: ${tags}\nupdated: "${updated}"\n---\n${TEXT.repeat(1 + (index % 6))}`;
}

/**
 * Scrolls from the top through the library and then types into its search box, with the page as a person has it.
 * Answers the times between painted frames while scrolling, and from each key to the next painted frame.
 */
export async function measureLibrary(page) {
  await page.waitForSelector('[data-testid="home-grid"]');
  const entries = Number(await page.getAttribute('[data-testid="home-grid"]', "data-total"));
  const scrolling = await measureScrolling(page);
  const typing = await measureTyping(page, "hesper sallow 12");
  return {
    entries,
    scrolling: summary(scrolling.frames),
    blankFrames: scrolling.blank,
    typing: summary(typing),
  };
}

/** Steady and fast: 3000 pixels a second, for three seconds. */
function measureScrolling(page) {
  return page.evaluate(async () => {
    const grid = document.querySelector('[data-testid="home-grid"]');
    let scroller = grid;
    while (!/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement;
    scroller.scrollTop = 0;
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    await nextFrame();
    const frames = [];
    let blank = 0;
    const start = await nextFrame();
    for (let last = start; last - start < 3000;) {
      scroller.scrollTop = (last - start) * 3;
      const now = await nextFrame();
      frames.push(now - last);
      last = now;
      // What was painted in the middle of the frame: a card, or the empty space of rows that are not drawn yet.
      const { left, top, width, height } = scroller.getBoundingClientRect();
      const seen = document.elementFromPoint(left + width / 2, top + height * 0.75);
      if (
        seen === grid &&
        !document.elementFromPoint(left + width / 4, top + height * 0.7)?.closest("[data-key]")
      ) {
        blank += 1;
      }
    }
    scroller.scrollTop = 0;
    return { frames, blank };
  });
}

async function measureTyping(page, text) {
  await page.evaluate(() => {
    const delays = [];
    const onKey = (event) => {
      // A task that follows a frame's callbacks runs when that frame has been painted.
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => delays.push(performance.now() - event.timeStamp);
        port2.postMessage(null);
      });
    };
    const search = document.querySelector('input[type="search"]');
    search.addEventListener("keydown", onKey);
    window.endTypingMeasure = () => {
      search.removeEventListener("keydown", onKey);
      return delays;
    };
  });
  await page.focus('input[type="search"]');
  // As quick as people type at their quickest, so that the work for one letter meets the next one.
  await page.keyboard.type(text, { delay: 60 });
  for (let count = 0; count < text.length; count += 1) await page.keyboard.press("Backspace", { delay: 30 });
  await page.waitForTimeout(200);
  return page.evaluate(() => window.endTypingMeasure());
}

function summary(times) {
  const sorted = times.toSorted((one, other) => one - other);
  const at = (share) =>
    Math.round(sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] * 10) / 10;
  return { count: times.length, median: at(0.5), slowest5Percent: at(0.95), slowest: at(1) };
}
