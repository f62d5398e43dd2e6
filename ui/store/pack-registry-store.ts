import type { PackManifest } from "../../common/packs/manifest.ts";
import type {
  PackAuthorMarker,
  PackAuthorMarkerInput,
  PackEntryRef,
  PackStatus,
  PackSummary,
} from "../../common/studio/registry.ts";
import { bridge } from "../bridge/devadidov.ts";
import { keepingDraftMarks } from "./pack-entries.ts";
import { createWorldData } from "./world-data.ts";

interface MarkerActions {
  write(marker: PackAuthorMarkerInput): Promise<void>;
  deleteMarker(): Promise<void>;
}

/** The marker at the world's root, from the time when a world held one pack. For the owner only. */
export const usePackAuthorStore = createWorldData<{ marker: PackAuthorMarker | null }, MarkerActions>({
  empty: { marker: null },
  emptiedByFailure: true,
  read: async () => ({ marker: await bridge().packAuthorReadMarker() }),
  actions: (tools) => ({
    async write(input) {
      const isSameWorld = tools.markWorld();
      const marker = await bridge().packAuthorWriteMarker(input);
      if (isSameWorld()) tools.set({ marker, status: "ready", error: null });
    },
    async deleteMarker() {
      const isSameWorld = tools.markWorld();
      await bridge().packAuthorDeleteMarker();
      if (isSameWorld()) tools.set({ marker: null, status: "ready", error: null });
    },
  }),
});

interface RegistryActions {
  createPack(
    marker: PackAuthorMarkerInput,
    manifest?: PackManifest,
    status?: PackStatus,
  ): Promise<PackSummary>;
  setStatus(packId: string, status: PackStatus): Promise<void>;
  setMembership(packId: string, entries: readonly PackEntryRef[]): Promise<void>;
  deletePack(packId: string): Promise<void>;
}

/** The packs that are being authored in the open world. For the owner only. A refused change throws and changes nothing. */
export const usePackRegistryStore = createWorldData<{ packs: PackSummary[] }, RegistryActions>({
  empty: { packs: [] },
  emptiedByFailure: true,
  read: async () => ({ packs: await bridge().packRegistryList() }),
  actions: (tools) => {
    async function thenRead<Answer>(change: Promise<Answer>): Promise<Answer> {
      const answer = await change;
      await tools.get().refresh();
      return answer;
    }
    return {
      createPack: (marker, manifest, status) =>
        thenRead(bridge().packRegistryCreate(marker, manifest, status)),
      setStatus: (packId, status) => thenRead(bridge().packRegistrySetStatus(packId, status)),
      setMembership: (packId, entries) => thenRead(bridge().packRegistrySetMembership(packId, entries)),
      async deletePack(packId) {
        await keepingDraftMarks(packId, () => thenRead(bridge().packRegistryDelete(packId)));
        // The root's marker goes with the pack that it names.
        await usePackAuthorStore.getState().refresh();
      },
    };
  },
});

/** After a save that changed the registry in passing. Whoever has never opened the studio asks the core nothing. */
export async function refreshPacksIfRead(): Promise<void> {
  const registry = usePackRegistryStore.getState();
  if (registry.status !== "idle") await registry.refresh();
}

export async function refreshMarkerIfRead(): Promise<void> {
  const marker = usePackAuthorStore.getState();
  if (marker.status !== "idle") await marker.refresh();
}
