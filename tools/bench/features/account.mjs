/* A start with a session that must be renewed by a service that says nothing, beside a start without any account. */
import { launchTavro } from "../../../test/launch-tavro.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signInWindow } from "../../../test/signed-in.ts";
import { benchWorld, median, report } from "../kit.mjs";
import { CARD, dataFolderFor, inTavro } from "../window.mjs";

const { root } = await benchWorld(500);
const standIns = await startStandIns();
const service = await standIns.use(accountStandIn);
const silent = { dataFolder: dataFolderFor(root), env: standIns.env };
// The test keyring takes its time to load, and is no part of what is compared.
const { NODE_OPTIONS, TAVRO_TEST_KEYRING } = standIns.env;
const without = { dataFolder: dataFolderFor(root), env: { NODE_OPTIONS, TAVRO_TEST_KEYRING } };

standIns.accounts.tokenSeconds = -1;
service.server.fault({ kind: "stall", on: "refresh_token" });
await inTavro(root, (page) => signInWindow(page), silent);
await inTavro(root, () => {}, without);

async function timeToCards(options) {
  const started = performance.now();
  const tavro = await launchTavro(options);
  await tavro.page.waitForSelector(CARD);
  const time = performance.now() - started;
  await tavro.kill();
  return time;
}

const times = { silent: [], without: [] };
for (let run = 0; run < 7; run++) {
  times.silent.push(await timeToCards(silent));
  times.without.push(await timeToCards(without));
}
await standIns[Symbol.asyncDispose]();

report("Start to the first cards, signed in, the service silent", {
  value: median(times.silent),
  floor: median(times.without),
  floorIs: "a start without an account",
  target: 1.1,
});
