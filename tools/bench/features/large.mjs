/*
 * What people wait for in a world of 50,000 entries, beside the same in one of 500. Each row gives the time that passed, and
 * below it the processor time, which a busy machine changes least: of the page's own thread, and for the opening of core and
 * page. No screen is to take more than twice as much of that, plus a second, and no task more than 200 ms, for the window
 * hears no key meanwhile. The targets of an opening and of an answer's first word are for the time itself, on a quiet machine.
 * `TAVRO_BENCH_ROWS="family|export" npm run bench -- large` measures only the rows whose titles match.
 */
import { join } from "node:path";
import { loadAllEntries } from "../../../core/formats/entry-file-format.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import { brokerStandIn } from "../../../test/services/broker.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signInWindow } from "../../../test/signed-in.ts";
import { report, timeOnce } from "../kit.mjs";
import { worldOfShare } from "../large-world.mjs";
import { coreProcessOf, processorTimeOf, watchTavro } from "../undriven.mjs";
import { CARD, dataFolderFor, inTavro } from "../window.mjs";

const LONGEST_TASK_MS = 200;
const FRAME_MS = 16;
const TYPED = "and nobody counts them twice ";
/** On the screen that a large world shows while it is read. */
const FIRST_CARD = '[data-testid="first-cards"] a';
const ANSWER = "It is said that **nobody** counted the tides there twice, and that [[person-1]] did.\n\n";

const wanted = new RegExp(process.env.TAVRO_BENCH_ROWS ?? "", "i");
/** In this order: the first save comes right after the opening. `before` is not measured. */
const ROWS = [
  {
    title: "First save after opening",
    async before(page) {
      await goTo(page, "/entries/person-1");
      const edit = page.getByTestId("entry-mode-edit");
      await edit.or(page.getByTestId("entry-mode-read")).waitFor();
      if (await edit.isVisible()) await edit.click();
      await page.getByLabel("Name", { exact: true }).first().fill(`Somebody ${Date.now()}`);
    },
    async act(page) {
      await page.keyboard.press("Control+s");
      await page.getByRole("status").filter({ hasText: "Saved" }).last().waitFor();
    },
  },
  screen("Assets", "/assets"),
  { title: "  a step of scrolling", act: scrollDown },
  screen("Export", "/export"),
  screen("Connections", "/connections"),
  screen("Faction tree", "/faction-tree"),
  screen("Family tree", "/family-tree"),
  screen("A faction of 500 offices", "/entries/the-offices"),
  screen("A map of 2,000 marks", "/entries/the-marks"),
  screen("The list of documents", "/documents"),
  screen("A document of 300,000 words", "/documents/the-book"),
  keyIn("A key in 200,000 words", "the-novel"),
  keyIn("A key in 150 pages of a screenplay", "the-script"),
  {
    title: "A misspelt name in Jump to",
    async before(page) {
      await goTo(page, "/calendar");
      await page.keyboard.press("Control+k");
    },
    async act(page) {
      await page.keyboard.type("hespr salow", { delay: 60 });
      await goTo(page);
      await page.keyboard.press("Escape");
    },
  },
  {
    title: "An answer of 2,000 tokens",
    async before(page, { broker, name }) {
      broker.pieceDelayMs = 8;
      broker.script("assistant", JSON.stringify({ answer: ANSWER.repeat(100) }));
      await goTo(page, "/halvek");
      await page.getByTestId("halvek-input").pressSequentially(`Who is ${name}?`, { delay: 150 });
    },
    async act(page) {
      await page.keyboard.press("Enter");
      const untilFirstWord = await timeOnce(() =>
        page.getByTestId("halvek-streaming-answer").waitFor({ timeout: 60_000 }),
      );
      await page.getByTestId("halvek-message-assistant").waitFor({ timeout: 300_000 });
      return { untilFirstWord };
    },
  },
].filter(({ title }) => wanted.test(title));

const small = await measureWorld(0.01);
const large = await measureWorld(1);

const floorIs = "a hundredth of it";
const ratios = [];
const tellWork = (title, value, floor) => {
  ratios.push([title.trim(), value / floor]);
  const target = Number((2 + 1000 / floor).toPrecision(2));
  report("  its processor time", { value, floor, floorIs, target });
};
for (const [title, part, target] of [
  ["Opening: until the first cards", "firstCards", 1.2],
  ["Opening: until the library", "library", 2],
]) {
  const { waited, work } = large.opening[part];
  report(title, { value: waited, floor: large.reading, floorIs: "the core's own reading of it", target });
  tellWork(title, work, small.opening[part].work);
}
for (const { title, isKey } of ROWS) {
  const [here, there] = [large.rows.get(title), small.rows.get(title)];
  if (!here || !there) continue;
  if (isKey) {
    report(title, { value: here.work / TYPED.length, floor: FRAME_MS, floorIs: "a frame", target: 1 });
  } else {
    report(title, { value: here.waited, floor: there.waited, floorIs });
    tellWork(title, here.work, there.work);
  }
  if (here.untilFirstWord) {
    const floor = there.untilFirstWord;
    // A fifth of a second later.
    const target = Number((1 + 200 / floor).toPrecision(2));
    report("  until its first word", { value: here.untilFirstWord, floor, floorIs, target });
  }
  const longest = large.rows.get(title)?.longest;
  if (longest > LONGEST_TASK_MS) {
    report("  its longest task", {
      value: longest,
      floor: LONGEST_TASK_MS,
      floorIs: "what nobody minds",
      target: 1,
    });
  }
}
const [slowest] = ratios.toSorted(([, one], [, other]) => other - one);
if (slowest) console.log(`  Slowest beside a small world: ${slowest[0]}, ${slowest[1].toFixed(1)} times`);

function screen(title, address) {
  return { title, before: (page) => goTo(page, "/calendar"), act: (page) => goTo(page, address) };
}

/** In the middle of the document, as quick as people type at their quickest. */
function keyIn(title, id) {
  return {
    title,
    isKey: true,
    async before(page) {
      await goTo(page, `/documents/${id}`);
      await page.locator(".ProseMirror").evaluate(({ editor }) => {
        const middle = editor.state.doc.content.size >> 1;
        editor.chain().setTextSelection(middle).focus().scrollIntoView().run();
      });
      // The first keys learn the names of the world.
      await page.keyboard.type(TYPED, { delay: 60 });
      await goTo(page);
    },
    act: (page) => page.keyboard.type(TYPED, { delay: 60 }),
    /** Unsaved work would keep the window there. */
    async after(page) {
      await page.keyboard.press("Control+s");
      await page.getByTestId("desk-status").filter({ hasText: "Saved" }).waitFor();
    },
  };
}

async function measureWorld(share) {
  const { root, entries } = await worldOfShare(share);
  const { name } = entries.find(({ type }) => type === "character");
  const dataFolder = dataFolderFor(root);
  const open = () =>
    watchTavro({ dataFolder }, async (page, startedAt) => {
      // Asked beforehand: until the browser has answered, the page would have worked on.
      const pages = (await page.processes()).filter(({ type }) => type === "renderer");
      const ids = [await coreProcessOf(page), ...pages.map(({ id }) => id)];
      const spent = () => ({
        waited: Date.now() - startedAt,
        work: ids.reduce((sum, id) => sum + processorTimeOf(id), 0),
      });
      await page.until(`document.querySelector('${CARD}, ${FIRST_CARD}') !== null`);
      const firstCards = spent();
      await page.until(`document.querySelector('${CARD}') !== null`);
      return { firstCards, library: spent() };
    });
  // The first start gives the browser its profile, and the world its identities.
  await open();
  const opening = await open();
  const reading = await timeOnce(() => loadAllEntries(root));

  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  const rows = new Map();
  const measureRows = async (page, { browser }) => {
    await signInWindow(page);
    await page.waitForSelector(CARD, { timeout: 120_000 });
    for (const { title, before, act, after } of ROWS) {
      try {
        await before?.(page, { broker, name });
        rows.set(title, await tasksWhile(browser, () => act(page)));
        await after?.(page);
      } catch (error) {
        console.error(`  ${title.trim()} could not be measured: ${error.message}`);
        process.exitCode = 1;
      }
    }
  };
  await inTavro(root, measureRows, { dataFolder, env: standIns.env });
  return { opening, reading, rows };
}

/**
 * In milliseconds: how long it `waited`, and the processor time of the page's own thread, which is all `work`, and its
 * `longest` task. Beside them stands what `act` answers.
 */
async function tasksWhile(browser, act) {
  await browser.startTracing(undefined, { categories: ["disabled-by-default-devtools.timeline"] });
  let trace;
  let measured;
  const began = performance.now();
  let waited;
  try {
    measured = await act();
    waited = performance.now() - began;
  } finally {
    trace = await browser.stopTracing();
  }
  const { traceEvents } = JSON.parse(trace);
  const isPage = ({ name, args }) => name === "thread_name" && args.name === "CrRendererMain";
  const pages = new Set(traceEvents.filter(isPage).map(({ pid, tid }) => `${pid} ${tid}`));
  const threads = new Map();
  for (const { name, pid, tid, tdur = 0 } of traceEvents) {
    // A worker may work longer, and holds nobody up.
    if (name !== "RunTask" || !pages.has(`${pid} ${tid}`)) continue;
    const { work, longest } = threads.get(`${pid} ${tid}`) ?? { work: 0, longest: 0 };
    threads.set(`${pid} ${tid}`, { work: work + tdur / 1000, longest: Math.max(longest, tdur / 1000) });
  }
  const [busiest] = [...threads.values()].toSorted((one, other) => other.work - one.work);
  return { waited, ...busiest, ...measured };
}

/**
 * Until nothing is loading, and the page has had nothing to do for a while: what React still draws in steps changes
 * nothing that can be seen, but leaves no idle moment. Without an address, the screen stays.
 */
function goTo(page, route) {
  return page.evaluate(async (address = location.hash.slice(1)) => {
    let idleMoments = 0;
    const watch = new MutationObserver(() => (idleMoments = 0));
    watch.observe(document.body, { childList: true, subtree: true });
    location.hash = address;
    for (const end = Date.now() + 60_000; idleMoments < 25 && Date.now() < end; idleMoments++) {
      await new Promise(requestIdleCallback);
      if (document.querySelector(".hvk-skeleton, .hvk-spinner")) idleMoments = 0;
    }
    watch.disconnect();
  }, route);
}

async function scrollDown(page) {
  await page.mouse.move(700, 500);
  await page.mouse.wheel(0, 2000);
  await goTo(page);
}
