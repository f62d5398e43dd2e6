/** A map's own files, and its picture on the way out of the world. */
import { mkdir } from "node:fs/promises";
import { dirname, resolve } from "node:path";

import { bridgeCalls as calls } from "../../common/bridge/calls.ts";
import { isText } from "../../common/unknown-values.ts";
import type { Dialogs } from "../../runtime/index.ts";
import { testSwitch } from "../base/development-switches.ts";
import { diskProblemOf } from "../base/disk-problem.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { exportDestinationProblem } from "../entries/export-destination.ts";
import { writeMapDrawing, writeMapRender } from "../maps/map-files.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

/**
 * 209,715,200 bytes; a picture of exactly this size still passes, since only a larger one is
 * refused.
 */
const LARGEST_EXPORT = 200 * 1024 * 1024;

export function registerMapChannels(registry: BridgeRegistry, dialogs: Pick<Dialogs, "showSave">): void {
  // The world is looked up at each call, so a write goes to the one open then, not to the one open
  // at registration.
  registry.handle(calls.writeMapDrawing, (path, text) => writeMapDrawing(requireWorldRoot(), path, text));
  registry.handle(calls.writeMapRender, (path, bytes) => writeMapRender(requireWorldRoot(), path, bytes));

  registry.handleFrom(calls.exportMapPicture, async (sender, name, bytes) => {
    const refused = (reason: string) => ({ saved: false, reason }) as const;
    if (!isText(name) || !(bytes instanceof Uint8Array) || bytes.length === 0)
      return refused("bad arguments");
    if (bytes.length > LARGEST_EXPORT) return refused("picture too large");
    // Separators in the name become dashes, so that it cannot steer the dialog into another
    // folder: a/b.png is proposed as a-b.png, and an empty name as map.png.
    const question = {
      title: "Export map picture",
      proposedPath: name.replace(/[\\/]/g, "-") || "map.png",
      filters: [{ name: "PNG picture", extensions: ["png"] }],
    };
    const chosen =
      testSwitch("DEVADIDOV_MAP_EXPORT_DEFAULT_PATH") || (await dialogs.showSave(question, sender.window));
    // No reason is given here, which sets a dismissed dialog apart from a refusal.
    if (!chosen) return { saved: false } as const;
    const path = resolve(chosen);
    const root = activeWorldRoot();
    // Runs before mkdir, so a refused destination leaves no new folders behind. With no world open
    // there is nothing to stay outside of, and the check is left out.
    const problem = root === null ? null : await exportDestinationProblem(root, path, "file");
    if (problem !== null) return refused(problem);
    try {
      await mkdir(dirname(path), { recursive: true });
      await writeFileAtomically(path, bytes);
      return { saved: true, path } as const;
    } catch (error) {
      return refused(`${diskProblemOf(error)}.`);
    }
  });
}
