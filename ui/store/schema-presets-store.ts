/*
 * Keeps the list of schema presets that the screens show and asks the core for every change to it.
 * Nothing is patched in locally: after a change that the core accepts, the list is read again and
 * the core's answer goes on to the caller. An export alters no preset, so it passes straight
 * through.
 */
import type { PresetExported, PresetImported, SchemaPresetSummary } from "../../common/schema-presets.ts";
import { bridge } from "../bridge/devadidov.ts";
import { createWorldData } from "./world-data.ts";

interface SchemaPresetsActions {
  saveFromWorld(name: string, description: string, typeIds: readonly string[]): Promise<PresetImported>;
  rename(id: string, name: string, description: string): Promise<PresetImported>;
  /** Answers the problem, or null when the preset is gone. */
  remove(id: string): Promise<string | null>;
  importFile(): Promise<PresetImported>;
  exportFile(id: string): Promise<PresetExported>;
}

/** They are this computer's, the same in every world. */
export const useSchemaPresetsStore = createWorldData<
  { presets: readonly SchemaPresetSummary[] },
  SchemaPresetsActions
>({
  empty: { presets: [] },
  keptOverWorldChange: true,
  read: async () => ({ presets: await bridge().schemaPresetsList() }),
  actions({ get }) {
    // A refusal arrives as an answer that is not ok, and the held list is then left as it is. The
    // new read is awaited before the answer is returned, so a caller does not go on while it is
    // still running.
    async function change<Answer extends PresetImported>(request: Promise<Answer>): Promise<Answer> {
      const answer = await request;
      if (answer.ok) await get().refresh();
      return answer;
    }
    return {
      saveFromWorld: (name, description, typeIds) =>
        change(bridge().schemaPresetsSaveFromWorld(name, description, typeIds)),
      rename: (id, name, description) => change(bridge().schemaPresetsRename(id, name, description)),
      async remove(id) {
        const answer = await bridge().schemaPresetsDelete(id);
        // A preset that could not be removed is often gone already.
        await get().refresh();
        return answer.ok ? null : answer.problem;
      },
      importFile: () => change(bridge().schemaPresetsImport()),
      exportFile: (id) => bridge().schemaPresetsExport(id),
    };
  },
});
