import { reasonOfSettingsRefusal } from "../../common/one-file.ts";
import type { EventTypeConfig } from "../../common/world-settings.ts";
import { bridge } from "../bridge/devadidov.ts";
import { optionIn } from "../widgets/labels.ts";
import { saveSettingsFile } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";

interface EventTypesData {
  types: readonly EventTypeConfig[];
  /** Good for one save of the whole list. */
  token: string | null;
  /** Why the last save was refused. */
  refusal: string | null;
  /** Why the world's own list could not be read: these are the built-in types, and no save goes through. */
  problem: string | null;
}

interface EventTypesActions {
  /** Saves the whole list over the version the token stands for; null when the core refused and said why. */
  save(types: readonly EventTypeConfig[], token: string): Promise<string | null>;
}

/** The id of the event type that a text names. */
export const eventTypeNamed = (
  types: readonly Pick<EventTypeConfig, "id" | "name">[],
  text: string,
): string | undefined => types.find(({ id, name }) => optionIn([id, name], text) !== undefined)?.id;

export const useEventTypesStore = createWorldData<EventTypesData, EventTypesActions>({
  empty: { types: [], token: null, refusal: null, problem: null },
  async read() {
    const { types, token, problem = null } = await bridge().readEventTypes();
    return { types, token, refusal: null, problem };
  },
  actions: ({ get, set, markWorld }) => ({
    async save(types, token) {
      const isSameWorld = markWorld();
      const answer = await saveSettingsFile("event-types", "Save event types", (core) =>
        core.writeEventTypes({ types, token }),
      );
      if (!isSameWorld()) return answer.ok ? answer.token : null;
      if (answer.ok) {
        set({ types, token: answer.token, refusal: null });
        return answer.token;
      }
      await get().refresh();
      if (isSameWorld()) set({ refusal: reasonOfSettingsRefusal(answer.reason) });
      return null;
    },
  }),
});
