import { create } from "zustand";

import { bridge } from "../bridge/devadidov.ts";
import { messageOf, type LoadStatus } from "./world-data.ts";

/** A named set of entry types that this computer keeps for use in any world. */
export interface SchemaPresetSummary {
  id: string;
  name: string;
  description: string;
  /** The game system of the world it was saved from. */
  game_system: string | null;
  /** The day it was saved; empty when unknown. */
  created: string;
  types: { id: string; name: string }[];
  /** How many pick lists come with it. */
  enumLists: number;
}

export type PresetAnswer =
  | { ok: true; preset: SchemaPresetSummary }
  | { ok: false; problem: string }
  | { ok: false; cancelled: true };

export type PresetExportAnswer =
  | { ok: true; path: string }
  | { ok: false; problem: string }
  | { ok: false; cancelled: true };

interface SchemaPresetsState {
  status: LoadStatus;
  presets: readonly SchemaPresetSummary[];
  error: string | null;
  load(): Promise<void>;
  refresh(): Promise<void>;
  saveFromWorld(name: string, description: string, typeIds: readonly string[]): Promise<PresetAnswer>;
  rename(id: string, name: string, description: string): Promise<PresetAnswer>;
  /** Answers the problem, or null when the preset is gone. */
  remove(id: string): Promise<string | null>;
  importFile(): Promise<PresetAnswer>;
  exportFile(id: string): Promise<PresetExportAnswer>;
}

export const useSchemaPresetsStore = create<SchemaPresetsState>()((set, get) => {
  async function change(request: Promise<unknown>): Promise<PresetAnswer> {
    const answer = (await request) as PresetAnswer;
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
        const presets = (await bridge().schemaPresetsList()) as SchemaPresetSummary[];
        set({ presets, status: "ready" });
      } catch (error) {
        set({ status: "error", error: messageOf(error) });
      }
    },
    saveFromWorld: (name, description, typeIds) =>
      change(bridge().schemaPresetsSaveFromWorld(name, description, typeIds)),
    rename: (id, name, description) => change(bridge().schemaPresetsRename(id, name, description)),
    async remove(id) {
      const answer = (await bridge().schemaPresetsDelete(id)) as
        | { ok: true }
        | { ok: false; problem: string };
      // A preset that could not be removed is often gone already.
      await get().refresh();
      return answer.ok ? null : answer.problem;
    },
    importFile: () => change(bridge().schemaPresetsImport()),
    exportFile: async (id) => (await bridge().schemaPresetsExport(id)) as PresetExportAnswer,
  };
});
