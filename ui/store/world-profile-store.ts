/*
 * Holds the open world's type and genre together with the token of the file they were read from. A
 * read fills both, and a save sends the token along as the state it expects to replace, then reads
 * again.
 */
import type { ByteToken } from "../../common/persistence.ts";
import { EMPTY_WORLD_PROFILE, type WorldProfile, type WorldType } from "../../common/world-settings.ts";
import { fetchSingletonWithToken, singletonDraftFor, singletonExpectedToken } from "./singleton-reads.ts";
import { saveSettingsFile } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";

export { EMPTY_WORLD_PROFILE, WORLD_GENRES, WORLD_TYPES } from "../../common/world-settings.ts";
export type { WorldGenre, WorldProfile, WorldType } from "../../common/world-settings.ts";

export function worldTypeLabel(type: WorldType): string {
  return type === "rpg" ? "RPG" : "Storytelling";
}

interface WorldProfileData {
  profile: WorldProfile;
  token: ByteToken | null;
}

interface WorldProfileActions {
  /** Throws the refusal. */
  save(profile: WorldProfile): Promise<void>;
}

export const useWorldProfileStore = createWorldData<WorldProfileData, WorldProfileActions>({
  empty: { profile: EMPTY_WORLD_PROFILE, token: null },
  async read() {
    const { items, token } = await fetchSingletonWithToken<WorldProfile>("world-profile");
    return { profile: items, token };
  },
  actions: ({ get }) => ({
    async save(profile) {
      // Another world may be open once the profile has been read, and this one is not meant for it.
      const { world } = singletonDraftFor("world-profile", null);
      // Until a first read has finished, the token is still the null from `empty`, which comes
      // from no file, so the read goes first.
      if (get().status !== "ready") await get().refresh();
      // `world` stands last so that it replaces the one the second draft took after the wait.
      const draft = { ...singletonDraftFor("world-profile", get().token), world };
      await saveSettingsFile("world-profile", "Save the world's type and genre", (core) =>
        core.worldProfileSet({ ...profile }, singletonExpectedToken("world-profile", draft)),
      );
      // The token held here is from before the write, and the next save needs the one from after
      // it.
      await get().refresh();
    },
  }),
});
