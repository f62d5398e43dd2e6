import type { ByteToken } from "../../common/persistence.ts";
import type { SimPreset } from "../../common/world-settings.ts";
import { bridge } from "../bridge/devadidov.ts";
import { fetchSingletonWithToken, singletonDraftFor, singletonExpectedToken } from "./singleton-reads.ts";
import { createWorldData } from "./world-data.ts";

interface SimPresetsData {
  presets: readonly SimPreset[];
  token: ByteToken | null;
}

interface SimPresetsActions {
  /** Throws the refusal, as does `remove`. */
  save(preset: SimPreset): Promise<void>;
  remove(id: string): Promise<void>;
}

export const useSimPresetsStore = createWorldData<SimPresetsData, SimPresetsActions>({
  empty: { presets: [], token: null },
  async read() {
    const { items, token } = await fetchSingletonWithToken<SimPreset[]>("sim-presets");
    return { presets: items, token };
  },
  actions({ get }) {
    const expectedToken = (): ByteToken =>
      singletonExpectedToken("sim-presets", singletonDraftFor("sim-presets", get().token));
    return {
      async save(preset) {
        await bridge().simPresetsSave(preset, expectedToken());
        await get().refresh();
      },
      async remove(id) {
        await bridge().simPresetsDelete(id, expectedToken());
        await get().refresh();
      },
    };
  },
});
