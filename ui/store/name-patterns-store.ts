import { dequal } from "dequal";

import type { ByteToken } from "../../common/persistence.ts";
import type { NamePatterns, NamePatternStep } from "../../common/world-settings.ts";
import { ownValue } from "../../common/unknown-values.ts";
import { newestInWorld } from "../services/newest-question.ts";
import { changeOneThing, fetchSingletonWithToken } from "./singleton-reads.ts";
import { saveSettingsFile } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";

interface NamePatternsData {
  patterns: NamePatterns;
  token: ByteToken | null;
}

interface NamePatternsActions {
  /**
   * Remembers how names of the culture are built; no steps forget it. `shown` is what was remembered on screen. Answers
   * false when another structure was remembered elsewhere meanwhile, and throws any other refusal.
   */
  remember(
    culture: string,
    steps: readonly NamePatternStep[],
    shown?: readonly NamePatternStep[],
  ): Promise<boolean>;
}

async function readPatterns(): Promise<NamePatternsData> {
  const { items, token } = await fetchSingletonWithToken<NamePatterns>("name-patterns");
  return { patterns: items, token };
}

export const useNamePatternsStore = createWorldData<NamePatternsData, NamePatternsActions>({
  empty: { patterns: {}, token: null },
  read: readPatterns,
  actions({ get, set }) {
    const ask = newestInWorld();
    /** Stays "ready": the steps on screen must outlive it. */
    async function refresh(): Promise<void> {
      const isWanted = ask();
      const read = await readPatterns();
      if (isWanted()) set(read);
    }
    return {
      remember: (culture, steps, shown) =>
        changeOneThing({
          family: "name-patterns",
          held: () => ({ token: get().token, refresh }),
          isAsOpened: () => dequal(ownValue(get().patterns, culture), shown),
          save: (expected) =>
            saveSettingsFile("name-patterns", `Save how names of ${culture} are built`, (core) =>
              core.namePatternsSet(culture, steps, expected),
            ),
        }),
    };
  },
});
