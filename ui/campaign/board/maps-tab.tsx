/** The campaign's battle maps: their list, the open one's board, and the pane beside it. */
import { inWords } from "../../../common/display-words.ts";
import { alertDialog, confirmDialog, promptDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { sceneTitle } from "../scenes/deck-view.ts";
import { CampaignSection, Cue, LeftPane } from "../section-card.tsx";
import { mapName, type BattleMap } from "../store/battle-maps.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { encounterName } from "../store/encounters.ts";
import { removeFrom } from "../store/lists.ts";
import { BoardCanvas } from "./board-canvas.tsx";
import { changeMap, newBattleMap, updateMap, type MapChanges } from "./map-edits.ts";
import { mapListRows, STATUS_LABELS } from "./map-lists.ts";
import { MapPanel } from "./map-panel.tsx";
import { useOpenMap, useOpenMapUid } from "./open-map.ts";
import { useBoard } from "./use-board.ts";

/**
 * Lets the game master make, choose, name and delete maps, and sets up the board for the open one.
 * The maps themselves live in the held campaign, while a separate store keeps just the uid of the
 * open map. A choice in the list sets that uid, and the fields and the board follow from it.
 * Changes to a map are made in the campaign, from which the list and the board are drawn again.
 */
export const STATUS_CHOICES = (["draft", "ready"] as const).map((value) => ({
  value,
  label: STATUS_LABELS[value],
}));

async function createMap(): Promise<void> {
  const name = await promptDialog({
    title: "New map",
    label: "Name",
    placeholder: "Sundry Gate",
    okLabel: "Make the map",
    cancelLabel: "Not now",
  });
  // Only null, from a cancelled dialog, stops here. A blank answer still makes a map, with an
  // empty name.
  if (name === null) return;
  const map = newBattleMap(name.trim());
  // The map joins the campaign before its uid is set as the open one, so that the uid already has
  // a map to lead to.
  changeCampaign((campaign) => ({ ...campaign, maps: [...campaign.maps, map] }));
  useOpenMapUid.setState({ mapUid: map.map_uid });
}

async function deleteMap(campaign: Campaign, map: BattleMap): Promise<void> {
  // Gathers everything that still points to this map, already worded for the notice. A Scene that
  // holds the map twice is named once, because some asks only whether there is such an item. A
  // campaign without encounters counts as having none.
  const users = [
    ...campaign.sceneDeck.scenes
      .filter(({ items }) => items.some((item) => item.kind === "map" && item.mapRef === map.map_uid))
      .map((scene) => `the Scene “${sceneTitle(scene)}”`),
    ...(campaign.encounters ?? [])
      .filter(({ map_uid }) => map_uid === map.map_uid)
      .map((one) => `the encounter “${encounterName(one)}”`),
  ];
  if (users.length > 0) {
    // Returning here keeps Scenes and encounters from being left with a reference to a map that is
    // gone. The question about deleting is never reached.
    return alertDialog(`It is used by ${inWords(users)}. Take it out there to delete it.`, {
      title: `“${mapName(map)}” was not deleted`,
      okLabel: "Close",
    });
  }
  const message =
    "Its tokens, markers, walls and fog go, and this cannot be undone. Its picture stays in your world.";
  if (
    await confirmDialog(message, {
      title: `Delete “${mapName(map)}”?`,
      okLabel: "Delete map",
      cancelLabel: "Keep",
      danger: true,
    })
  ) {
    // Removes by uid from the campaign as it is after the answer, so the list drawn before the
    // dialog does not overwrite anything newer.
    changeCampaign((now) => ({
      ...now,
      maps: removeFrom(now.maps, ({ map_uid }) => map_uid === map.map_uid),
    }));
  }
}

export function MapsTab() {
  const campaign = useCampaign();
  const map = useOpenMap();
  // The exclamation mark holds because the fields that call this are drawn only while a map is
  // open. The changes are laid over the stored map and not over the drawn one, so setting a name
  // leaves the status as it stands there.
  const edit = (changes: MapChanges) =>
    changeCampaign((now) => changeMap(now, map!.map_uid, (open) => updateMap(open, changes)));
  // The key on the room ties it to one map: opening another builds the board anew instead of
  // carrying its local state across.
  return (
    <div className="hvk-room">
      <LeftPane label="Maps">
        <CampaignSection
          title="Battle maps"
          actions={
            <Button look="quiet" size="small" icon="plus" onClick={() => void createMap()}>
              New map
            </Button>
          }
        >
          <div className="hvk-stack hvk-stack--tight board-maps">
            {mapListRows(campaign.maps).map(({ mapUid, label, tag, summary }) => (
              <Cue
                key={mapUid}
                title={tag ? `${label} (${tag})` : label}
                note={summary}
                isCurrent={mapUid === map?.map_uid}
                onChoose={() => useOpenMapUid.setState({ mapUid })}
              />
            ))}
          </div>
        </CampaignSection>
        {map && (
          <>
            <CampaignSection title="This map">
              <TextField label="Map name" value={map.name} onChange={(name) => edit({ name })} />
              <Segments
                label="Status"
                options={STATUS_CHOICES}
                value={map.status}
                onChange={(status) => edit({ status })}
              />
            </CampaignSection>
            <Button
              look="danger"
              icon="trash-2"
              className="hvk-button--flush hvk-pane__last"
              onClick={() => void deleteMap(campaign, map)}
            >
              Delete this map…
            </Button>
          </>
        )}
      </LeftPane>
      {map ? (
        <MapRoom key={map.map_uid} map={map} />
      ) : (
        <section className="hvk-room__work">
          <EmptyState
            icon="map"
            title="No battle maps yet"
            body="A battle map is a picture under a grid, with tokens, walls and fog that you lift as the party explores."
            action={{ label: "Make a map", onClick: () => void createMap() }}
          />
        </section>
      )}
    </div>
  );
}

/**
 * A component of its own because the hook needs a map, and hooks may not be called only sometimes,
 * while the tab can be without one. Canvas and pane share the one board made here, so both work
 * with the same selection.
 */
function MapRoom({ map }: { map: BattleMap }) {
  const board = useBoard(map);
  return (
    <>
      <section className="hvk-room__work hvk-play" aria-label="Board">
        <BoardCanvas board={board} />
      </section>
      <MapPanel board={board} />
    </>
  );
}
