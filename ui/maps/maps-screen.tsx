/*
 * Lists the maps that may be shown as cards sorted by name, and creates new ones through a naming
 * dialog. The rows come from the store, and each card works out its own picture and pin count.
 * Creating a map writes the entry first, then switches to edit mode and goes to its page.
 */
import { useMemo, useState } from "react";
import { useNavigate } from "react-router";

import { counted } from "../../common/display-words.ts";
import { NewEntryDialog, type NamedEntry } from "../entries/new-entry-dialog.tsx";
import { useDrawnMap } from "../entries/use-drawn-map.ts";
import { useEntryModeStore } from "../store/editing-stores.ts";
import { entryRoute } from "../store/entry-route.ts";
import { rowKey } from "../store/loaded-entry.ts";
import type { ShownEntry } from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold, useShownEntries } from "../store/use-visible-entries.ts";
import { useEntry, useWorldStore } from "../store/world-store.ts";
import { Button } from "../widgets/button.tsx";
import { EmptyState } from "../widgets/empty-state.tsx";
import { Icon } from "../widgets/icon.tsx";
import { Page } from "../widgets/page.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";
import { backingPictureOf, pictureAddress } from "./files/world-pictures.ts";
import { useShownPins } from "./pins/shown-pins.ts";

export function MapsScreen() {
  const navigate = useNavigate();
  const rows = useShownEntries("map");
  // The sorting makes a new array, since the rows belong to the store hook and must not be
  // reordered in place.
  const maps = useMemo(() => rows.toSorted((a, b) => a.entry.name.localeCompare(b.entry.name)), [rows]);
  const [isNaming, setNaming] = useState(false);

  // The id is checked at the moment of confirming, against the store as it is then and including
  // maps that are hidden from the list. When this or the creation throws, the lines after it do
  // not run: the dialog stays open and the page does not change.
  async function create({ id, name }: NamedEntry): Promise<void> {
    const { getEntryById, createEntry } = useWorldStore.getState();
    if (getEntryById(id, "map")) throw new Error("Another map has this file name.");
    await createEntry("map", { id, name, entry_type: "map", spoiler_level: "public" }, "");
    setNaming(false);
    // The mode is set before leaving, so the new page opens for editing straight away.
    useEntryModeStore.getState().setMode("edit");
    void navigate(entryRoute(id, "map"), { state: { create: true } });
  }

  return (
    <Page>
      <RouteHero
        eyebrow="Library · Maps"
        title="Maps"
        subtitle={`Browse every map in this world.${maps.length > 0 ? " Click a card to open the map." : ""}`}
        actions={
          <Button look={maps.length === 0 ? "plain" : "primary"} onClick={() => setNaming(true)}>
            + New Map
          </Button>
        }
      />
      {maps.length === 0 ? (
        <EmptyState
          icon="map"
          title="This world has no maps yet."
          body="Draw a region, pin your places, and every pin links to its entry."
          action={{ label: "New map", onClick: () => setNaming(true) }}
        />
      ) : (
        <div className="map-cards">
          {maps.map((row) => (
            <MapCard key={rowKey(row)} row={row} />
          ))}
        </div>
      )}
      {isNaming && <NewEntryDialog type="map" onDismiss={() => setNaming(false)} onConfirm={create} />}
    </Page>
  );
}

/**
 * The card reads its pins from the shown row, but the backing picture from the whole entry,
 * falling back to the row when the store has none.
 */
function MapCard({ row }: { row: ShownEntry }) {
  const { entry } = row;
  const { length: pinCount } = useShownPins(entry["pins"]).pins;
  // Addresses that failed to load in this card, so that they are not tried again.
  const [missing, setMissing] = useState<readonly string[]>([]);
  const map = useEntry(entry.id, "map")?.entry ?? entry;
  const threshold = useSpoilerThreshold();
  const backing = backingPictureOf(map, threshold);
  // The drawn map comes first, then the backing picture, and the first address that exists and has
  // not failed is used. If the drawing fails to load, the error handler adds it to the missing
  // ones and the next render tries the backing picture; if that fails too, the icon is left.
  const picture = [useDrawnMap(row), pictureAddress(backing?.path, threshold)].find(
    (address) => address && !missing.includes(address),
  );
  return (
    <a className="map-card" href={`#${entryRoute(entry.id, "map")}`} data-entry-type="map">
      {picture ? (
        <img src={picture} alt="" loading="lazy" onError={() => setMissing([...missing, picture])} />
      ) : (
        <span className="map-card__blank">
          <Icon name="map" size={32} />
        </span>
      )}
      <span className="map-card__name hvk-clip">{entry.name || entry.id}</span>
      <span className="hvk-note">{pinCount === 0 ? "No pins" : counted(pinCount, "pin")}</span>
    </a>
  );
}
