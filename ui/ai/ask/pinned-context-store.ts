import type { PinnedContextFile } from "../../../common/review-findings.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { currentDraftWorld } from "../../store/edit-drafts.ts";
import { commitSavedFiles } from "../../store/world-commits.ts";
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
    async function change(request: Promise<PinnedContextFile>): Promise<void> {
      const isSameWorld = markWorld();
      const world = currentDraftWorld();
      const file = await request;
      commitSavedFiles(["_world/halvek-pinned-context.yaml"], "Save what Ask always reads", { world });
      if (isSameWorld()) set(idsOf(file));
    }
    return {
      pin: (entryId) => change(bridge().halvekContextPinEntry(entryId)),
      unpin: (entryId) => change(bridge().halvekContextUnpinEntry(entryId)),
    };
  },
});
