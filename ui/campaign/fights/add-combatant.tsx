/*
 * Offers three ways into a fight: a typed name, an entry of the world, or the whole of the absent
 * party. Each one builds prepared combatants and hands them to `onAdd` in an array; the caller
 * decides where they go.
 */
import { Button } from "../../widgets/button.tsx";
import { playerName } from "../audience/audience-choices.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { EntryChooser } from "../entry-chooser.tsx";
import { useCampaign } from "../held-campaign.ts";
import { QuickAdd } from "../quick-add.tsx";
import type { Combatant, PreparedCombatant } from "../store/encounter-record.ts";
import { newCombatant } from "../store/encounters.ts";
import { mintUid } from "../store/uids.ts";
import { combatantFromEntry } from "./combatant-from-entry.ts";
import { useGameSystemConditions } from "./game-system-conditions.ts";

/** By a name, from an entry of the world, or those of the party who are not in the fight yet. */
export function AddCombatant({
  present,
  onAdd,
}: {
  present: readonly Combatant[];
  onAdd: (added: PreparedCombatant[]) => void;
}) {
  const campaign = useCampaign();
  const { rowsByUid } = useCampaignWorld();
  const { mapping } = useGameSystemConditions();
  // Matched by owner, not by name. With two players in the party and a combatant owned by the
  // first, only the second is absent, and the button goes once nobody is.
  const absent = campaign.players.filter(
    ({ inParty, playerUid }) => inParty && !present.some(({ ownerPlayerId }) => ownerPlayerId === playerUid),
  );

  const addParty = () =>
    onAdd(
      absent.map(({ playerUid, primaryEntryUid = "" }) => {
        // A player without a primary entry, or whose entry is no longer found, still joins under
        // the player's name with a new uid.
        const row = rowsByUid.get(primaryEntryUid);
        const own = row
          ? combatantFromEntry(campaign, row, mapping)
          : { id: mintUid(), realName: playerName(campaign, playerUid) };
        // Side and owner come after the spread so that they win over what the entry gave. The
        // owner is what takes the player out of `absent` afterwards.
        return newCombatant({ ...own, side: "party", ownerPlayerId: playerUid });
      }),
    );
  function addEntry(objectUid: string): void {
    const row = rowsByUid.get(objectUid);
    // A cleared chooser sends the empty text, which finds no row and adds nothing.
    if (row) onAdd([combatantFromEntry(campaign, row, mapping)]);
  }
  return (
    <div className="hvk-stack">
      <QuickAdd
        mayGo
        label="New combatant"
        onAdd={(realName) =>
          realName === "" ? "Name the combatant first." : onAdd([newCombatant({ id: mintUid(), realName })])
        }
      />
      <EntryChooser label="Or one from your world" value={null} onChoose={addEntry} />
      {absent.length > 0 && (
        <div>
          <Button icon="users" onClick={addParty}>
            Add the party
          </Button>
        </div>
      )}
    </div>
  );
}
