import type { PackQuestionsRecord } from "../../common/packs/installed.ts";
import { bridge } from "../bridge/devadidov.ts";
import { createWorldData } from "./world-data.ts";

/** The open world's packs that bring World Builder questions, or whose download is not there to say. */
export const useInstalledPacksStore = createWorldData<{ packs: PackQuestionsRecord[] }, object>({
  empty: { packs: [] },
  read: async () => ({ packs: await bridge().worldBuilderPackQuestions() }),
  actions: () => ({}),
});
