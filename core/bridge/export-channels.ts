/** The world on its way out: as a folder of files, or as one text. */
import { basename } from "node:path";

import { bridgeCalls as calls } from "../../common/bridge/calls.ts";
import type { WorldBriefSaveOutcome } from "../../common/documents/export-bundle.ts";
import { hasText, isMapping, isText } from "../../common/unknown-values.ts";
import type { Dialogs } from "../../runtime/index.ts";
import { testSwitch } from "../base/development-switches.ts";
import { diskProblemOf } from "../base/disk-problem.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { supplyPath, wasSupplied } from "../base/supplied-paths.ts";
import { writeExportBundle } from "../documents/bundle/export-bundle.ts";
import { exportDestinationProblem } from "../entries/export-destination.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

/**
 * Registers three calls: choosing a folder, writing the bundle into it, and saving one text under
 * a chosen name. The first two belong together, as the second accepts only a destination that
 * supplyPath has handed out.
 */
export function registerExportChannels(
  registry: BridgeRegistry,
  dialogs: Pick<Dialogs, "showOpen" | "showSave">,
): void {
  registry.handleFrom(calls.chooseExportFolder, async (sender) => {
    // A dismissed dialog gives an empty list, so folder is undefined and becomes null below.
    const [folder] = await dialogs.showOpen(
      { title: "Choose destination for the export bundle", choose: "folder", canCreateFolder: true },
      sender.window,
    );
    return supplyPath(folder || null);
  });

  registry.handle(calls.writeExportBundle, (payload) => {
    // The page sends the destination back as plain data, so it is checked against the supplied
    // paths before the world is even looked up.
    if (!isMapping(payload) || !wasSupplied(payload["destination"]))
      throw new Error("Nothing was exported: choose the folder again.");
    return writeExportBundle(requireWorldRoot(), payload);
  });

  registry.handleFrom(calls.contextBundleSaveAs, async (sender, payload): Promise<WorldBriefSaveOutcome> => {
    const { content, defaultFilename } = isMapping(payload) ? payload : {};
    if (!isText(content)) return { ok: false, reason: "write-failed", message: "There is no text to save." };
    const preset = testSwitch("DEVADIDOV_CONTEXT_BUNDLE_DEFAULT_PATH");
    // Only the last part of the proposed name is kept: notes/brief.md proposes brief.md, and no
    // folder of the page's choosing reaches the dialog.
    const proposedPath = hasText(defaultFilename) ? basename(defaultFilename) : "world-brief.md";
    const filters = [{ name: "Markdown", extensions: ["md"] }];
    // A path set through the development switch takes the place of the dialog, so a run without a
    // person at the screen can finish. It still goes through the destination check below.
    const target = hasText(preset)
      ? preset
      : await dialogs.showSave({ title: "Save World brief", proposedPath, filters }, sender.window);
    if (!target) return { ok: false, reason: "cancelled" };
    const root = activeWorldRoot();
    // The check compares the target with the open world, so with no world open there is nothing to
    // compare and the text is simply saved.
    const refusal = root === null ? null : await exportDestinationProblem(root, target, "file");
    if (refusal !== null) return { ok: false, reason: "destination-refused", message: refusal };
    try {
      // Failures of the write become an answer with a readable reason. An error from the dialog or
      // the destination check lies outside this try and rejects the call.
      await writeFileAtomically(target, content);
      return { ok: true, path: target };
    } catch (error) {
      return { ok: false, reason: "write-failed", message: `${diskProblemOf(error)}.` };
    }
  });
}
