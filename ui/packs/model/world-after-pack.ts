import { refreshWorldData } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** Reads again all that a pack can bring or take away. The entries come first, and with them their types. */
export async function reloadWorldAfterPack(): Promise<void> {
  await useWorldStore.getState().reload();
  await refreshWorldData();
}
