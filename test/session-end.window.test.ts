/*
 * Ends Tavro the way a closing desktop session does, with a signal to all its processes at once,
 * and starts it again on the same data folder. The first start types into a document without
 * saving and waits until the text has been kept. After the signals it must exit with 0 and leave
 * no process behind, and the second start must offer the changes. Processes are found through
 * `/proc`, hence the limit to Linux.
 */
import { readdir, readFile } from "node:fs/promises";

import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

async function processesOf(dataFolder: string): Promise<number[]> {
  // Names in `/proc` that are not numbers become NaN, which fails the comparison. The test's own
  // process is left out so that it cannot signal itself.
  const ids = (await readdir("/proc")).map(Number).filter((id) => id > 0 && id !== process.pid);
  // A process may end between the listing and the reading; it then counts as one that does not
  // match.
  const lines = await Promise.all(ids.map((id) => readFile(`/proc/${id}/cmdline`, "utf8").catch(() => "")));
  return ids.filter((_, index) => lines[index]?.includes(dataFolder));
}

test.runIf(process.platform === "linux")(
  "when the session ends all processes at once, none stays, and the next start offers what was typed",
  async () => {
    await using home = await worldOnDisk({ "documents/sea.md": "---\nid: sea\nname: Sea\n---\nFirst." });
    const { dataFolder } = home;
    await using tavro = await launchTavro({ dataFolder });
    await tavro.page.getByRole("link", { name: /^Documents/ }).click();
    await tavro.page.getByRole("link", { name: "Sea", exact: true }).click();
    await tavro.page.locator("[contenteditable=true]").getByText("First.").click();
    await tavro.page.keyboard.type("Not saved yet.");
    // Typing is kept a second later.
    await tavro.page.waitForTimeout(2000);

    // The list is made once, before the first signal, so helpers that vanish along with their
    // parent are still on it.
    for (const id of await processesOf(dataFolder)) {
      try {
        process.kill(id, "SIGTERM");
      } catch {
        // Its browser has taken it along already.
      }
    }
    expect(await tavro.ended).toBe(0);
    // The last of the browser's helpers takes its time on a busy machine.
    await expect.poll(() => processesOf(dataFolder), { timeout: 20_000 }).toEqual([]);

    await using next = await launchTavro({ dataFolder });
    await next.page.getByText("Tavro kept changes you had not saved").waitFor();
  },
);
