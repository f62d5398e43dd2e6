/** What the page asks of the computer's schema presets. The core opens the file dialogs: no path comes from the page. */
import { readFile, stat } from "node:fs/promises";

import { schemaCalls } from "../../common/bridge/schemas.ts";
import type { PresetProblem } from "../../common/schema-presets.ts";
import { messageOf } from "../../common/unknown-values.ts";
import type { Dialogs } from "../../runtime/index.ts";
import { exportDestinationProblem } from "../entries/export-destination.ts";
import { applyPreset, planPresetApply, savePresetFromWorld } from "../schemas/preset-apply.ts";
import {
  PRESET_EXTENSION,
  PRESET_MAX_BYTES,
  PRESET_MAX_SCHEMAS,
  PresetFileError,
  presetTooLarge,
} from "../schemas/preset-file.ts";
import { PRESET_GONE } from "../schemas/preset-library.ts";
import type { PresetLibrary } from "../schemas/preset-library.ts";
import { testSwitch } from "../base/development-switches.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import { choicesAmong } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Text over either limit is refused as a whole and never cut short, so nobody ends up with half a
 * description.
 */
const MAX_NAME_SENT = 200;
const MAX_DESCRIPTION_SENT = 2000;
/**
 * Dialog filters take an extension without its dot, so the leading one is cut off here; the
 * proposed file name below needs it and uses the constant whole.
 */
const PRESET_FILES = [{ name: "Tavro preset", extensions: [PRESET_EXTENSION.slice(1)] }];
/**
 * Carries no problem sentence, so the page can tell a closed dialog from a failure.
 */
const CANCELLED = { ok: false, cancelled: true } as const;

export interface PresetChannelServices {
  library: PresetLibrary;
  dialogs: Pick<Dialogs, "showOpen" | "showSave">;
}

/**
 * Saving, renaming, deleting, importing and exporting run inside orProblem and answer failures
 * with a sentence. The two apply channels at the end stay outside it: they answer with a status,
 * and a missing world throws.
 */
export function registerPresetChannels(registry: BridgeRegistry, services: PresetChannelServices): void {
  const { library, dialogs } = services;
  const calls = schemaCalls;

  registry.handle(calls.schemaPresetsList, () => library.listPresets());

  registry.handle(calls.schemaPresetsSaveFromWorld, async (sentName, sentDescription, sentTypeIds) => {
    const name = presetText(sentName, MAX_NAME_SENT);
    const description = presetText(sentDescription, MAX_DESCRIPTION_SENT);
    const typeIds = presetTypeIds(sentTypeIds);
    if (name === null || description === null || typeIds === null) {
      return problem("Give the preset a name and choose its entry types.");
    }
    // The world is asked for inside the wrapper, so having none open becomes a sentence for the
    // page and not a rejected call.
    return orProblem(async () => {
      const root = requireWorldRoot();
      const preset = await savePresetFromWorld(library, root, { name, description, typeIds });
      return { ok: true, preset };
    });
  });

  registry.handle(calls.schemaPresetsRename, async (id, sentName, sentDescription) => {
    const name = presetText(sentName, MAX_NAME_SENT);
    const description = presetText(sentDescription, MAX_DESCRIPTION_SENT);
    if (typeof id !== "string" || name === null || description === null) {
      return problem("Give the preset a name.");
    }
    return orProblem(async () => ({ ok: true, preset: await library.renamePreset(id, name, description) }));
  });

  registry.handle(calls.schemaPresetsDelete, async (id) => {
    if (typeof id !== "string") return problem(PRESET_GONE);
    return orProblem(async () => {
      await library.deletePreset(id);
      return { ok: true };
    });
  });

  registry.handleFrom(calls.schemaPresetsImport, async (sender) =>
    orProblem(async () => {
      // The switch, when set, takes the place of the dialog. Otherwise the first chosen path
      // counts, and a closed dialog leaves undefined, which is answered as cancelled.
      const chosen =
        testSwitch("HALVEK_PRESET_IMPORT_PATH") ||
        (
          await dialogs.showOpen(
            { title: "Import a preset", choose: "file", filters: PRESET_FILES },
            sender.window,
          )
        )[0];
      if (!chosen) return CANCELLED;
      const file = await stat(chosen);
      if (!file.isFile()) return problem("That is not a file.");
      // Checked before the file is read, so an oversized one is never loaded into memory. A file
      // of exactly PRESET_MAX_BYTES passes. The error is thrown because orProblem turns it into
      // the answer.
      if (file.size > PRESET_MAX_BYTES) throw presetTooLarge();
      return { ok: true, preset: await library.importPreset(await readFile(chosen, "utf8")) };
    }),
  );

  registry.handleFrom(calls.schemaPresetsExport, async (sender, id) => {
    if (typeof id !== "string") return problem(PRESET_GONE);
    return orProblem(async () => {
      // Made first, so that nobody chooses a place for a preset that is gone.
      const text = await library.exportPreset(id);
      if (text === null) return problem(PRESET_GONE);
      const destination =
        testSwitch("HALVEK_PRESET_EXPORT_PATH") ||
        (await dialogs.showSave(
          { title: "Export a preset", proposedPath: `${id}${PRESET_EXTENSION}`, filters: PRESET_FILES },
          sender.window,
        ));
      if (!destination) return CANCELLED;
      // Exporting needs no open world, as the preset comes from the library. With one open, the
      // destination must pass the check that keeps exports out of it; with none there is nothing
      // to compare against.
      const root = activeWorldRoot();
      const refusal = root === null ? null : await exportDestinationProblem(root, destination, "file");
      if (refusal !== null) return problem(refusal);
      // Comes after every refusal, so a destination that is turned down is not touched, not even a
      // file already there.
      await writeFileAtomically(destination, text);
      return { ok: true, path: destination };
    });
  });

  registry.handle(calls.schemaPresetsPlanApply, (id) => {
    const root = requireWorldRoot();
    // Refused in the form of a plan and not as a PresetProblem, since the page reads a status from
    // this call.
    if (typeof id !== "string") {
      const detail = `${PRESET_GONE} Nothing was changed.`;
      return { status: "refused", reason: "unknown-preset", detail };
    }
    return planPresetApply(library, root, id);
  });

  registry.handle(calls.schemaPresetsApply, (id, choices, token) => {
    const root = requireWorldRoot();
    // A missing token is refused along with a missing id, so nothing is applied without the token
    // of an earlier preview. Both cases share the reason unknown-preset, and the detail tells the
    // person what is needed.
    if (typeof id !== "string" || typeof token !== "string") {
      const detail = "A preset and its preview are required. Nothing was changed.";
      return { status: "refused", reason: "unknown-preset", detail };
    }
    // Per-type choices are limited to keep and merge before they reach the apply step.
    return applyPreset(library, root, id, choicesAmong(choices, ["keep", "merge"]), token);
  });
}

/**
 * Checks type and length only and returns the text unchanged. Empty text passes, which is how a
 * preset can have no description, so callers must compare with null and not test for truthiness.
 */
function presetText(value: unknown, maximum: number): string | null {
  return typeof value === "string" && value.length <= maximum ? value : null;
}

/**
 * One id that is not text spoils the whole list, as does one id too many. An empty list passes
 * here.
 */
function presetTypeIds(value: unknown): string[] | null {
  const isUsable =
    Array.isArray(value) && value.length <= PRESET_MAX_SCHEMAS && value.every((id) => typeof id === "string");
  return isUsable ? value : null;
}

/**
 * Turns a failure into an answer the page can show. The sentence of a PresetFileError is shown as
 * it is; any other error is put in brackets, as in "Tavro could not do that (no doverodiz folder
 * is configured)."
 */
async function orProblem<Answer>(work: () => Promise<Answer>): Promise<Answer | PresetProblem> {
  try {
    // The await is needed: returning the bare promise would let a rejection pass by the catch
    // below.
    return await work();
  } catch (error) {
    if (error instanceof PresetFileError) return problem(error.sentence);
    return problem(`Tavro could not do that (${messageOf(error)}).`);
  }
}

function problem(sentence: string): PresetProblem {
  return { ok: false, problem: sentence };
}
