// What earning achievements adds to the save of a new entry, beside the same save by somebody signed out.
import { accountStandIn } from "../../../test/services/account.ts";
import { communityStandIn } from "../../../test/services/community.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signIn } from "../../../test/signed-in.ts";
import { startWindowlessCore } from "../../../test/windowless-core.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { report, timeOf } from "../kit.mjs";

const standIns = await startStandIns();
await standIns.use(accountStandIn);
await standIns.use(communityStandIn);
const home = await worldOnDisk({});
const core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });

/**
 * Counts on through both measures, so no id comes twice and each save makes a new entry.
 */
let made = 0;
function saveNewPlace() {
  const id = `place-${made++}`;
  return core.bridge.saveEntry("place", id, { id, type: "place", name: id }, "");
}

/**
 * Must come before the sign-in, since nothing here signs out again.
 */
const floor = await timeOf(saveNewPlace, 30);
await signIn(core.bridge);
const value = await timeOf(saveNewPlace, 30);
report("Saving new entries back to back, signed in", {
  value,
  floor,
  floorIs: "the same signed out",
  target: 2,
});
// The core stops first, while its data folder and the services it talks to still exist.
for (const running of [core, home, standIns]) await running[Symbol.asyncDispose]();
