import type { SourcePedigreeMeta } from "../../common/studio/research.ts";
import { bridge } from "../bridge/devadidov.ts";
import { createWorldData } from "./world-data.ts";

interface SourceActions {
  /** With a `text`, that is written first: a row never names a file that is not there yet. */
  save(source: SourcePedigreeMeta, text?: string): Promise<void>;
  /** Moves the source to this computer's Bin. */
  remove(id: string): Promise<void>;
}

/** The reference texts of this installation, the same in every world. For the owner only. */
export const useSourceLibraryStore = createWorldData<{ sources: SourcePedigreeMeta[] }, SourceActions>({
  empty: { sources: [] },
  emptiedByFailure: true,
  read: async () => ({ sources: await bridge().sourceLibraryList() }),
  actions: (tools) => ({
    async save(source, text) {
      if (text !== undefined) await bridge().sourceLibraryWriteText(source.file, text);
      tools.set({ sources: await bridge().sourceLibraryUpsert(source) });
    },
    async remove(id) {
      tools.set({ sources: await bridge().sourceLibraryDelete(id) });
    },
  }),
});

export async function refreshSourcesIfRead(): Promise<void> {
  const library = useSourceLibraryStore.getState();
  if (library.status !== "idle") await library.refresh();
}
