/* A sync of a large world in which nothing has changed: the real core, over https, against the account's stand-in. */
import { createHash } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

import { SETTINGS_FILE } from "../../../core/base/data-folder.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { startWindowlessCore } from "../../../test/windowless-core.ts";
import { benchWorld, report, scratchFolder, timeOf } from "../kit.mjs";

const { root } = await benchWorld(10_000);
const dataFolder = scratchFolder("data");
writeFileSync(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: root }));
const standIns = await startStandIns();
await standIns.use(accountStandIn);
const core = await startWindowlessCore({ dataFolder, env: standIns.env });
try {
  await core.bridge.accountSignIn(PEOPLE.ada.email, PEOPLE.ada.password);
  await core.bridge.worldIdentityAdopt();
  // Not timed: it deals with what is new to the account, so that the timed runs find no changes.
  await sync();
  report("Syncing 10,000 entries with nothing changed", {
    value: await timeOf(sync),
    floor: await timeOf(readAndHash),
    floorIs: "reading and hashing them",
    target: 2,
  });
} finally {
  // The core goes first, while the services it talks to are still there. Both steps also run when
  // a sync has failed.
  await core.kill();
  await standIns[Symbol.asyncDispose]();
}

async function sync() {
  // A failed sync throws here instead of passing for a quick one.
  const result = await core.bridge.personalSyncRun();
  if (!result.ok) throw new Error(result.message);
}

function readAndHash() {
  for (const item of readdirSync(root, { recursive: true, withFileTypes: true })) {
    // The recursive listing also names folders, which cannot be read as files.
    if (item.isFile())
      createHash("sha256")
        .update(readFileSync(join(item.parentPath, item.name)))
        .digest("hex");
  }
}
