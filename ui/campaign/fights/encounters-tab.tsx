/*
 * Lists the prepared encounters and edits the chosen one, with its map, loot and progress beside
 * it. The tab keeps only the uid of the choice and looks the encounter up in the campaign on each
 * render, so the panes get fresh data after a change. Edits go the other way through editor, which
 * applies them inside changeCampaign. While a fight runs or its loot is open, the panel of that
 * fight takes the place of the side pane.
 */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { closeLeftPane } from "../campaign-tabs.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { EntryChooser } from "../entry-chooser.tsx";
import { firstPress } from "../first-press.ts";
import { changeCampaign, useCampaign, useSessionInView } from "../held-campaign.ts";
import { QuickAdd } from "../quick-add.tsx";
import { CampaignSection, Cue, LeftPane, SecretNotes } from "../section-card.tsx";
import { mapName } from "../store/battle-maps.ts";
import type { Encounter, LootItem, PreparedCombatant } from "../store/encounter-record.ts";
import {
  addEncounter,
  changeEncounter,
  deleteEncounter,
  detachEncounter,
  editLootItem,
  encounterName,
  encounterOf,
} from "../store/encounters.ts";
import { withOptional } from "../store/lists.ts";
import { mintUid } from "../store/uids.ts";
import { AddCombatant } from "./add-combatant.tsx";
import { EncounterProgressBlock } from "./after-the-fight.tsx";
import { encounterDeletePlan, encounterDeleteSentence } from "./encounter-lines.ts";
import { beginFight, FightPanel, hasFightToShow } from "./fight-panel.tsx";
import { PreparedRow } from "./prepared-combatant.tsx";

/**
 * Only the uid is taken from the encounter given here. The change gets the encounter as the
 * campaign holds it when the change runs, so an edit does not write back fields from an older
 * render.
 */
const editor = (encounter: Encounter) => (change: (current: Encounter) => Encounter) =>
  changeCampaign((campaign) => changeEncounter(campaign, encounter.encounter_uid, change));

export function EncountersTab() {
  const campaign = useCampaign();
  const { encounters = [], runningEncounter } = campaign;
  // The starting value is read once, so a fight that starts later does not move the choice.
  const [chosenUid, choose] = useState(runningEncounter?.encounter_uid);
  // A uid that is no longer found, as after deleting the chosen encounter, falls back to the first
  // in the list. With an empty list this is undefined, and the empty state shows.
  const chosen = encounterOf(campaign, chosenUid) ?? encounters[0];
  // The uid is minted outside the change so that the same one can be chosen right after. The empty
  // name makes Preparation put the focus in the name field.
  function add(): void {
    const uid = mintUid();
    changeCampaign((current) => addEncounter(current, uid, ""));
    choose(uid);
    closeLeftPane();
  }
  // The notes count bodies and not rows: combatants with count 4, no count and count 2 give 7. The
  // keys by encounter uid make both panes start afresh on another choice, so an open row or a
  // delete question does not carry over.
  return (
    <div className="hvk-room">
      <LeftPane label="Encounters">
        <CampaignSection
          title="Encounters"
          actions={
            <Button
              look="quiet"
              size="small"
              icon="plus"
              aria-label="New encounter"
              onClick={firstPress(add)}
            >
              New
            </Button>
          }
        >
          <div className="hvk-stack hvk-stack--tight">
            {encounters.map((encounter) => (
              <Cue
                key={encounter.encounter_uid}
                title={encounterName(encounter)}
                note={
                  encounter.encounter_uid === runningEncounter?.encounter_uid
                    ? "Running now"
                    : counted(
                        encounter.combatants.reduce((sum, { count = 1 }) => sum + count, 0),
                        "combatant",
                      )
                }
                isCurrent={encounter === chosen}
                onChoose={() => choose(encounter.encounter_uid)}
              />
            ))}
          </div>
        </CampaignSection>
      </LeftPane>
      {chosen ? (
        <Preparation key={chosen.encounter_uid} encounter={chosen} />
      ) : (
        <div className="hvk-room__work">
          <EmptyState
            icon="swords"
            title="No encounters yet"
            body="Prepare a fight here, and run it from a Scene or on its own."
            action={{ label: "Prepare an encounter", onClick: add }}
          />
        </div>
      )}
      {hasFightToShow(campaign, null) ? (
        <FightPanel scene={null} />
      ) : (
        chosen && <Surroundings key={`beside ${chosen.encounter_uid}`} encounter={chosen} />
      )}
    </div>
  );
}

/**
 * Works on the prepared encounter and not on the running fight, so it stays open for editing while
 * that fight goes on.
 */
function Preparation({ encounter }: { encounter: Encounter }) {
  const campaign = useCampaign();
  // One id for the whole list, so opening a row closes the one open before.
  const [openId, setOpenId] = useState<string | null>(null);
  const [isDeleting, setDeleting] = useState(false);
  const { encounter_uid: uid, combatants } = encounter;
  const edit = editor(encounter);
  // The change gets the current list, so adding, replacing and removing build on one another
  // instead of on the list drawn last.
  const setCombatants = (change: (list: readonly PreparedCombatant[]) => readonly PreparedCombatant[]) =>
    edit((current) => ({ ...current, combatants: change(current.combatants) }));
  // An encounter without a map, or with a uid that matches none, has no tokens to offer.
  const tokens = campaign.maps.find(({ map_uid }) => map_uid === encounter.map_uid)?.tokens ?? [];
  // The start button is absent while any fight runs, and disabled without combatants. Rows are
  // replaced by id, so a changed combatant must keep its id or the change is dropped.
  return (
    <div className="hvk-room__work campaign-work">
      <div className="campaign-row">
        <TextInput
          className="hvk-input--title"
          aria-label="Name of the encounter"
          placeholder="Untitled encounter"
          autoFocus={encounter.name === ""}
          value={encounter.name}
          onChange={(name) => edit((current) => ({ ...current, name }))}
        />
        {!campaign.runningEncounter && (
          <Button icon="swords" disabled={combatants.length === 0} onClick={() => beginFight(uid)}>
            Start the fight
          </Button>
        )}
        <IconButton icon="trash-2" label="Delete this encounter…" onClick={() => setDeleting(true)} />
      </div>
      {isDeleting && <EncounterDeletePanel encounterUid={uid} onClose={() => setDeleting(false)} />}
      <CampaignSection title="Combatants">
        {campaign.runningEncounter?.encounter_uid === uid && (
          <p className="hvk-note">
            This fight is running. What you change here counts the next time it starts.
          </p>
        )}
        <ol className="hvk-stack hvk-stack--tight">
          {combatants.map((combatant) => (
            <PreparedRow
              key={combatant.id}
              combatant={combatant}
              tokens={tokens}
              isOpen={openId === combatant.id}
              onToggle={() => setOpenId(openId === combatant.id ? null : combatant.id)}
              onChange={(changed) =>
                setCombatants((list) => list.map((one) => (one.id === changed.id ? changed : one)))
              }
              onRemove={() => setCombatants((list) => list.filter(({ id }) => id !== combatant.id))}
            />
          ))}
        </ol>
        <AddCombatant
          present={combatants}
          onAdd={(added) => {
            setCombatants((list) => [...list, ...added]);
            // A single newcomer opens for editing at once; several together close whatever row was
            // open.
            setOpenId(added.length === 1 ? added[0]!.id : null);
          }}
        />
      </CampaignSection>
      <SecretNotes
        about="this encounter"
        value={encounter.notes}
        onChange={(notes) => edit((current) => ({ ...current, notes }))}
      />
    </div>
  );
}

/**
 * The plan is worked out again on each render. Once no Scene holds the encounter any more, the
 * same open panel turns into the delete question, so detaching and deleting take two separate
 * presses.
 */
function EncounterDeletePanel({ encounterUid, onClose }: { encounterUid: string; onClose: () => void }) {
  const plan = encounterDeletePlan(useCampaign(), encounterUid);
  // The panel draws nothing once the encounter is gone.
  if (!plan) return null;
  return (
    <div className="campaign-box" role="alert">
      <p>{encounterDeleteSentence(plan)}</p>
      <div className="hvk-actions">
        <Button size="small" autoFocus onClick={onClose}>
          {plan.kind === "running" ? "Close" : "Keep it"}
        </Button>
        {plan.kind === "in-scenes" && (
          <Button
            key="detach"
            size="small"
            onClick={() => changeCampaign((campaign) => detachEncounter(campaign, encounterUid))}
          >
            {plan.titles.length > 1 ? "Detach from the Scenes" : "Detach from the Scene"}
          </Button>
        )}
        {plan.kind === "free" && (
          <Button
            look="danger"
            size="small"
            onClick={() => changeCampaign((campaign) => deleteEncounter(campaign, encounterUid))}
          >
            Delete encounter
          </Button>
        )}
      </div>
    </div>
  );
}

/**
 * Edits the map and the loot list of the prepared encounter, and hands its uid to the progress
 * block, which is told the session in view.
 */
function Surroundings({ encounter }: { encounter: Encounter }) {
  const { maps } = useCampaign();
  const { objectNames } = useCampaignWorld();
  // The hook's null becomes undefined, the form in which a missing session is passed on.
  const sessionUid = useSessionInView() ?? undefined;
  const edit = editor(encounter);
  const { loot = [], map_uid: mapUid = "" } = encounter;
  // New loot gets a fresh id and the quantity “1”, a text because its field takes free typing. The
  // item brings a name, and an entryRef when it was picked from the world. A picked entry without
  // a known name gets an empty one, to be typed in its line.
  const addLoot = (item: Pick<LootItem, "name" | "entryRef">) =>
    edit((current) => ({
      ...current,
      loot: [...(current.loot ?? []), { id: mintUid(), quantity: "1", ...item }],
    }));
  // A stored map uid that matches no map shows as the empty choice. That choice reads “Choose a
  // map…” when nothing is stored and “No map” otherwise, and picking it passes undefined on
  // instead of an empty uid.
  return (
    <aside className="hvk-pane" aria-label="Map, loot and awards">
      <section className="hvk-stack">
        <SelectField
          label="Map for this fight"
          value={maps.some(({ map_uid }) => map_uid === mapUid) ? mapUid : ""}
          allowEmpty
          emptyLabel={mapUid === "" ? "Choose a map…" : "No map"}
          options={maps.map((map) => ({ value: map.map_uid, label: mapName(map) }))}
          onChange={(uid) => edit((current) => withOptional(current, "map_uid", uid || undefined))}
        />
      </section>
      <CampaignSection title="Loot">
        {loot.map(({ id, name, quantity }) => (
          <div key={id} className="campaign-line">
            <TextInput
              style={{ flex: "0 1 3.5rem" }}
              aria-label={`Quantity of ${name}`}
              value={quantity}
              onChange={(text) => edit((current) => editLootItem(current, id, { quantity: text }))}
            />
            <TextInput
              aria-label="Loot item"
              value={name}
              onChange={(text) => edit((current) => editLootItem(current, id, { name: text }))}
            />
            <IconButton
              icon="x"
              small
              style={{ flex: "none" }}
              label={`Remove ${name}`}
              onClick={() => edit((current) => ({ ...current, loot: loot.filter((item) => item.id !== id) }))}
            />
          </div>
        ))}
        <QuickAdd
          mayGo
          label="New loot"
          onAdd={(name) => (name === "" ? "Name the loot first." : addLoot({ name }))}
        />
        <EntryChooser
          label="Or an item from your world"
          value={null}
          onChoose={(entryRef) => entryRef && addLoot({ entryRef, name: objectNames.get(entryRef) ?? "" })}
        />
      </CampaignSection>
      <EncounterProgressBlock encounterUid={encounter.encounter_uid} sessionUid={sessionUid} />
    </aside>
  );
}
