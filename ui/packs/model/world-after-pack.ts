import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { useEventTypesStore } from "../../store/event-types-store.ts";
import { useInstalledPacksStore } from "../../store/installed-packs-store.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { useRelationshipTypesStore } from "../../store/relationship-types-store.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** Reads again all that a pack can bring or take away. The entries come first, and with them their types. */
export async function reloadWorldAfterPack(): Promise<void> {
  await useWorldStore.getState().reload();
  useInstalledPacksStore.getState().resetForWorld();
  const stores = [
    useRelationshipEdgesStore,
    useRelationshipTypesStore,
    useEventTypesStore,
    useEnumListsStore,
    useCalendarsStore,
    useAssetManifestStore,
  ];
  await Promise.all(stores.map((store) => store.getState().refresh()));
}
