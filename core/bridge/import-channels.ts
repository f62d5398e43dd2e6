/** Choosing and reading another tool's export. Only what the person chose in a dialog of this run can be read. */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { documentCalls as calls } from "../../common/bridge/documents.ts";
import {
  MIGRATION_TOOL_LABELS,
  MIGRATION_TOOLS,
  type MigrationReadAnswer,
  type MigrationTool,
} from "../../common/documents/migration.ts";
import { hasText, isOneOf, isText } from "../../common/unknown-values.ts";
import type { Dialogs, MessageSender } from "../../runtime/index.ts";
import { testSwitch } from "../base/development-switches.ts";
import { supplyPath, wasSupplied } from "../base/supplied-paths.ts";
import { readMigrationSource, releaseSource } from "../documents/import/migration-source.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Used only when a file is chosen; the folder dialog takes no filter.
 */
const FILTERS: Record<MigrationTool, { name: string; extensions: string[] }> = {
  obsidian: { name: "Zip file", extensions: ["zip"] },
  notion: { name: "Notion export (.zip)", extensions: ["zip"] },
  "world-anvil": { name: "World Anvil export", extensions: ["zip", "json"] },
};

export function registerMigrationSourceIpc(
  registry: BridgeRegistry,
  dialogs: Pick<Dialogs, "showOpen">,
): void {
  // With the development switch set, no dialog opens: the first name in sorted order that starts
  // with the tool's name is taken, so `notion-a.zip` wins over `notion-b.zip`. Sorting makes the
  // choice the same on each run.
  async function choose(
    sender: MessageSender,
    tool: MigrationTool,
    mode: unknown,
  ): Promise<string | undefined> {
    const preset = testSwitch("HALVEK_MIGRATION_SOURCE_DIR");
    if (hasText(preset)) {
      const name = (await readdir(preset)).toSorted().find((one) => one.startsWith(tool));
      return name && join(preset, name);
    }
    const label = MIGRATION_TOOL_LABELS[tool];
    // Only the first path counts, and an empty list leaves `path` undefined, which the caller
    // treats as nothing chosen.
    const [path] = await dialogs.showOpen(
      mode === "folder"
        ? { title: `Choose your ${label} folder`, choose: "folder" }
        : { title: `Choose your ${label} export`, choose: "file", filters: [FILTERS[tool]] },
      sender.window,
    );
    return path;
  }

  registry.handleFrom(calls.migrationChooseSource, async (sender, tool, mode) => {
    if (!isOneOf(MIGRATION_TOOLS, tool)) return null;
    // A dialog that fails, or a preset folder that can't be read, gives the page null, just like a
    // cancelled choice.
    const path = await choose(sender, tool, mode).catch(() => undefined);
    return path ? supplyPath(path) : null;
  });

  // The page sends the path back, so it is checked again here. An unknown tool and a path that was
  // not supplied get the same answer, and neither reaches the disk.
  registry.handle(calls.migrationReadSource, async (tool, path): Promise<MigrationReadAnswer> =>
    isOneOf(MIGRATION_TOOLS, tool) && wasSupplied(path)
      ? readMigrationSource(tool, path)
      : { ok: false, reason: "not-found", message: "Choose the folder or file again." },
  );

  // A token that is no text is ignored without an error, so the page may release without having
  // read anything.
  registry.handle(calls.migrationReleaseSource, async (token) => {
    if (isText(token)) await releaseSource(token);
  });
}
