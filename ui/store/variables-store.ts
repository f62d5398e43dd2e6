import { dequal } from "dequal";

import type { ByteToken } from "../../common/persistence.ts";
import type { Variable } from "../../common/world-settings.ts";
import { changeOneThing, fetchSingletonWithToken } from "./singleton-reads.ts";
import { saveSettingsFile } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";

export type { Variable, VariableScope, VariableType } from "../../common/world-settings.ts";

interface VariablesData {
  variables: readonly Variable[];
  token: ByteToken | null;
  /** The file holds what this version does not understand, and cannot be changed here. */
  isReadOnly: boolean;
}

interface VariablesActions {
  /**
   * Adds a variable or replaces the one that the edit began with. Answers false when that was changed elsewhere
   * meanwhile, and throws any other refusal.
   */
  save(variable: Variable, opened?: Variable): Promise<boolean>;
}

export const useVariablesStore = createWorldData<VariablesData, VariablesActions>({
  empty: { variables: [], token: null, isReadOnly: false },
  async read() {
    const { items, token, isReadOnly = false } = await fetchSingletonWithToken<Variable[]>("variables");
    return { variables: items, token, isReadOnly };
  },
  actions: ({ get }) => ({
    save: (variable, opened) =>
      changeOneThing({
        family: "variables",
        held: get,
        isAsOpened: () =>
          dequal(
            get().variables.find(({ name }) => name === variable.name),
            opened,
          ),
        save: (expected) =>
          saveSettingsFile("variables", `Save variable ${variable.name}`, (core) =>
            core.variablesSave(variable, expected),
          ),
      }),
  }),
});
