import type { ByteToken } from "../../common/persistence.ts";
import type { NamePatterns, NamePatternStep } from "../../common/world-settings.ts";
import { bridge } from "../bridge/devadidov.ts";
import { fetchSingletonWithToken, singletonDraftFor, singletonExpectedToken } from "./singleton-reads.ts";
import { createWorldData } from "./world-data.ts";

interface NamePatternsActions {
  /** Remembers how names of the culture are built; no steps forget it. Throws the refusal. */
  remember(culture: string, steps: readonly NamePatternStep[]): Promise<void>;
}

export const useNamePatternsStore = createWorldData<
  { patterns: NamePatterns; token: ByteToken | null },
  NamePatternsActions
>({
  empty: { patterns: {}, token: null },
  async read() {
    const { items, token } = await fetchSingletonWithToken<NamePatterns>("name-patterns");
    return { patterns: items, token };
  },
  actions: ({ get }) => ({
    async remember(culture, steps) {
      const draft = singletonDraftFor("name-patterns", get().token);
      await bridge().namePatternsSet(culture, steps, singletonExpectedToken("name-patterns", draft));
      await get().refresh();
    },
  }),
});
