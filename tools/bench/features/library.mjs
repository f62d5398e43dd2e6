/* How the library of a large world feels: scrolling it, and searching it. */
import { benchWorld, report } from "../kit.mjs";
import { framesWhile, inBarePage, inTavro, measureTyping } from "../window.mjs";

/**
 * Carries the test id and the search field that `measure` looks for, so the floor goes through the
 * very same steps as the library.
 */
const EMPTY_LIST =
  '<input type="search"><div data-testid="home-grid" style="height: 600px; overflow-y: auto">' +
  '<p style="height: 100000px">Tavro</p></div>';

const { root } = await benchWorld();
const floor = await inBarePage(EMPTY_LIST, measure);
const library = await inTavro(root, measure);

for (const [title, part, floorIs] of [
  ["Scrolling 10,000 entries: a frame", "scrolling", "an empty list"],
  ["Searching them: from key to paint", "typing", "a bare field"],
]) {
  report(title, { value: library[part].median, floor: floor[part].median, floorIs });
  const slowest = { value: library[part].slowest5Percent, floor: floor[part].slowest5Percent, floorIs };
  report("  the slowest of twenty", slowest);
}

/**
 * The scrolling comes before the typing, while the search field has not yet been used to narrow
 * the entries.
 */
async function measure(page) {
  const scrolling = await framesWhile(page, () => page.evaluate(scrollForThreeSeconds));
  await page.focus('input[type="search"]');
  return { scrolling, typing: await measureTyping(page, "hesper sallow 12") };
}

/** Runs in the page. Steady and fast: 3000 pixels a second. */
async function scrollForThreeSeconds() {
  let scroller = document.querySelector('[data-testid="home-grid"]');
  // The grid need not be what scrolls: this climbs to the nearest ancestor that does. In the empty
  // list it is the element itself. With no such ancestor the loop runs out of parents and throws.
  while (!/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement;
  const start = await new Promise(requestAnimationFrame);
  for (let now = start; now - start < 3000; now = await new Promise(requestAnimationFrame)) {
    // Goes by the clock, so a page with slow frames still covers the distance, in fewer and larger
    // steps.
    scroller.scrollTop = (now - start) * 3;
  }
  scroller.scrollTop = 0;
}
