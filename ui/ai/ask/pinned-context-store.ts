/*
 * Keeps the ids of the entries pinned in the open world, read from and changed through the core. A
 * change does not edit the list locally: it replaces it with the file that the core returns.
 */
import type { WorldSaves } from "../../../common/bridge/devadidov.ts";
import type { PinnedContextFile } from "../../../common/review-findings.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { saveInWorld } from "../../store/world-commits.ts";
import { createWorldData } from "../../store/world-data.ts";

interface PinnedContext {
  pinnedIds: readonly string[];
}

/** Both throw what the core refused. */
interface PinnedContextActions {
  pin: (entryId: string) => Promise<void>;
  unpin: (entryId: string) => Promise<void>;
}

const idsOf = ({ entries }: PinnedContextFile): PinnedContext => ({
  pinnedIds: entries.map(({ entry_id }) => entry_id),
});

/** The entries of the open world that go with every question. */
export const usePinnedContextStore = createWorldData<PinnedContext, PinnedContextActions>({
  empty: { pinnedIds: [] },
  read: async () => idsOf(await bridge().halvekContextList()),
  actions({ set, markWorld }) {
    async function change(request: (core: WorldSaves) => Promise<PinnedContextFile>): Promise<void> {
      // Taken before the wait, because another world may be opened while the save runs. The result
      // is then dropped, or the pins of one world would show up in the other.
      const isSameWorld = markWorld();
      const path = "_world/halvek-pinned-context.yaml";
      const file = await saveInWorld([path], "Save what Ask always reads", request);
      if (isSameWorld()) set(idsOf(file));
    }
    return {
      pin: (entryId) => change((core) => core.halvekContextPinEntry(entryId)),
      unpin: (entryId) => change((core) => core.halvekContextUnpinEntry(entryId)),
    };
  },
});
