import { create } from "zustand";

import type { PresetExported, PresetImported, SchemaPresetSummary } from "../../common/schema-presets.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { type LoadStatus } from "./world-data.ts";

interface SchemaPresetsState {
  status: LoadStatus;
  presets: readonly SchemaPresetSummary[];
  error: string | null;
  load(): Promise<void>;
  refresh(): Promise<void>;
  saveFromWorld(name: string, description: string, typeIds: readonly string[]): Promise<PresetImported>;
  rename(id: string, name: string, description: string): Promise<PresetImported>;
  /** Answers the problem, or null when the preset is gone. */
  remove(id: string): Promise<string | null>;
  importFile(): Promise<PresetImported>;
  exportFile(id: string): Promise<PresetExported>;
}

export const useSchemaPresetsStore = create<SchemaPresetsState>()((set, get) => {
  async function change<Answer extends PresetImported>(request: Promise<Answer>): Promise<Answer> {
    const answer = await request;
    if (answer.ok) await get().refresh();
    return answer;
  }

  return {
    status: "idle",
    presets: [],
    error: null,
    async load() {
      const { status, refresh } = get();
      if (status !== "loading" && status !== "ready") await refresh();
    },
    async refresh() {
      set({ status: "loading", error: null });
      try {
        set({ presets: await bridge().schemaPresetsList(), status: "ready" });
      } catch (error) {
        set({ status: "error", error: messageOf(error) });
      }
    },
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
});
