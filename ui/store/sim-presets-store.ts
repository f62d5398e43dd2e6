import { dequal } from "dequal";

import type { WorldSaves } from "../../common/bridge/devadidov.ts";
import type { ByteToken } from "../../common/persistence.ts";
import type { SimPreset } from "../../common/world-settings.ts";
import { changeOneThing, fetchSingletonWithToken } from "./singleton-reads.ts";
import { saveSettingsFile } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";

interface SimPresetsData {
  presets: readonly SimPreset[];
  token: ByteToken | null;
  /** The file holds what this version does not understand, and cannot be changed here. */
  isReadOnly: boolean;
}

interface SimPresetsActions {
  /**
   * `opened` is the preset that the edit began with; a new one has an empty id. Answers false when it was changed
   * elsewhere meanwhile, and throws any other refusal, as does `remove`.
   */
  save(preset: SimPreset, opened?: SimPreset): Promise<boolean>;
  remove(opened: SimPreset): Promise<boolean>;
}

export const useSimPresetsStore = createWorldData<SimPresetsData, SimPresetsActions>({
  empty: { presets: [], token: null, isReadOnly: false },
  async read() {
    const { items, token, isReadOnly = false } = await fetchSingletonWithToken<SimPreset[]>("sim-presets");
    return { presets: items, token, isReadOnly };
  },
  actions({ get }) {
    const change = (
      id: string,
      opened: SimPreset | undefined,
      message: string,
      save: (core: WorldSaves, expected: ByteToken) => Promise<unknown>,
    ): Promise<boolean> =>
      changeOneThing({
        family: "sim-presets",
        held: get,
        isAsOpened: () =>
          id === "" ||
          dequal(
            get().presets.find((one) => one.id === id),
            opened,
          ),
        save: (expected) => saveSettingsFile("sim-presets", message, (core) => save(core, expected)),
      });
    return {
      save: (preset, opened) =>
        change(preset.id, opened, `Save simulation preset ${preset.name}`, (core, expected) =>
          core.simPresetsSave(preset, expected),
        ),
      remove: (opened) =>
        change(opened.id, opened, `Delete simulation preset ${opened.name}`, (core, expected) =>
          core.simPresetsDelete(opened.id, expected),
        ),
    };
  },
});
