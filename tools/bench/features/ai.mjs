/* What a person waits for when they ask a large world a question, and how the answer draws. */
import { loadAllEntries } from "../../../core/formats/entry-file-format.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import { brokerStandIn } from "../../../test/services/broker.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signInWindow } from "../../../test/signed-in.ts";
import { benchWorld, median, report, timeOnce } from "../kit.mjs";
import { CARD, framesWhile, inTavro } from "../window.mjs";

/**
 * The world is made before the window opens, and its entries are kept here because the questions
 * and the long answer are built from their names and ids.
 */
const { root, entries } = await benchWorld(10_000);
/**
 * The first two characters in the world's order. Both must exist, since the second question reads
 * a name from each.
 */
const [one, other] = entries.filter(({ type }) => type === "character");
const QUESTIONS = [
  ["one fact", `Who is ${one.name}?`],
  [
    "two names (ends in a warning)",
    `What could have gone wrong between ${one.name} and ${other.name} after the flood?`,
  ],
  ["no name at all", "anything about salted herring?"],
];
/**
 * Sixty paragraphs, each with a link to a real entry and a bold word, so drawing the answer
 * includes its markup and not plain text alone.
 */
const LONG_ANSWER = JSON.stringify({
  answer: entries
    .slice(0, 60)
    .map(({ id, name }) => `It is said of [[${id}|${name}]] that **nobody** counted the tides there twice.`)
    .join("\n\n"),
});

const standIns = await startStandIns();
await standIns.use(accountStandIn);
const broker = await standIns.use(brokerStandIn);
await inTavro(root, measure, { env: standIns.env });
await standIns[Symbol.asyncDispose]();

async function measure(page) {
  await signInWindow(page);
  await page.waitForSelector(CARD, { timeout: 120_000 });
  await page.evaluate(() => void (location.hash = "#/halvek"));

  for (const [what, question] of QUESTIONS) {
    const [times, floors] = [[], []];
    // In turns, so that a busy machine slows both alike.
    for (let run = 0; run < 5; run += 1) {
      // The floor reads the world from disk in this process, not in the window.
      floors.push(await timeOnce(() => loadAllEntries(root)));
      times.push(await untilTheRequestLeaves(page, question));
    }
    const figures = {
      value: median(times),
      floor: median(floors),
      floorIs: "loading the world",
      target: 1.5,
    };
    report(`From Enter: ${what}`, figures);
  }

  // Taken before any long answer is scripted, on the same page and for the same three seconds, so
  // the two sets of frames differ by the answer alone.
  const still = await framesWhile(page, () => page.waitForTimeout(3000));
  // Set only after the questions have been timed, so it plays no part in their figures.
  broker.pieceDelayMs = 8;
  broker.script("assistant", LONG_ANSWER);
  await enter(page, QUESTIONS[0][1]);
  // Frames are counted once the answer has begun to show, which keeps the wait for its first words
  // out of them.
  await page.waitForSelector('[data-testid="halvek-streaming-answer"]', { timeout: 60_000 });
  const growing = await framesWhile(page, () => page.waitForTimeout(3000));
  const floorIs = "the same screen at rest";
  report("A streamed answer: a frame", { value: growing.median, floor: still.median, floorIs });
  report("  the slowest of twenty", {
    value: growing.slowest5Percent,
    floor: still.slowest5Percent,
    floorIs,
  });
}

/** Answers the moment of the key. */
async function enter(page, question) {
  await page.waitForSelector('[data-testid="halvek-input"]');
  await page.evaluate(() => document.querySelector('[data-testid="halvek-new-conversation"]').click());
  await page.fill('[data-testid="halvek-input"]', question);
  // Read after the question is filled in and just before the key, so that neither opening a
  // conversation nor filling the field counts.
  const pressed = performance.now();
  await page.keyboard.press("Enter");
  return pressed;
}

/** A question that matches too much sends nothing; then it is the wait for the warning. */
async function untilTheRequestLeaves(page, question) {
  let left;
  const note = (request) => (left = request.url === "/ai" ? performance.now() : left);
  // Listening starts before the key is pressed, or a quick request could be missed.
  broker.server.http.on("request", note);
  const pressed = await enter(page, question);
  await page.waitForFunction(() => document.querySelector('[data-testid="halvek-message-assistant"]'), null, {
    timeout: 60_000,
  });
  broker.server.http.off("request", note);
  // With the key at 1,000 ms and the request at 1,400 the answer is 400. With no request, the time
  // is read here, once the assistant's message stands on the page.
  return (left ?? performance.now()) - pressed;
}
