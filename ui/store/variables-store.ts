import type { ByteToken } from "../../common/persistence.ts";
import type { Variable } from "../../common/world-settings.ts";
import { bridge } from "../bridge/devadidov.ts";
import { fetchSingletonWithToken, singletonDraftFor, singletonExpectedToken } from "./singleton-reads.ts";
import { createWorldData } from "./world-data.ts";

export type { Variable, VariableScope, VariableType } from "../../common/world-settings.ts";

interface VariablesData {
  variables: readonly Variable[];
  token: ByteToken | null;
}

interface VariablesActions {
  /** Adds a variable or replaces the one of that name; throws the refusal. */
  save(variable: Variable): Promise<void>;
}

export const useVariablesStore = createWorldData<VariablesData, VariablesActions>({
  empty: { variables: [], token: null },
  async read() {
    const { items, token } = await fetchSingletonWithToken<Variable[]>("variables");
    return { variables: items, token };
  },
  actions: ({ get }) => ({
    async save(variable) {
      const draft = singletonDraftFor("variables", get().token);
      await bridge().variablesSave(variable, singletonExpectedToken("variables", draft));
      await get().refresh();
    },
  }),
});
