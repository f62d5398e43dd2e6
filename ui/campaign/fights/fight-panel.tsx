/** The pane of a fight: before it starts, while it runs, and while its loot and awards are handed out. */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { changeCampaign, momentNow, useCampaign } from "../held-campaign.ts";
import { useLiveSession } from "../hosted/use-closing.ts";
import { CampaignSection } from "../section-card.tsx";
import type { Campaign } from "../store/campaign-record.ts";
import type { PreparedCombatant, RunningCombatant, RunningEncounter } from "../store/encounter-record.ts";
import { encounterName, encounterOf, endFight, startFight } from "../store/encounters.ts";
import {
  addToFight,
  combatantsOf,
  nextTurn,
  previousTurn,
  sortByInitiative,
  undoLastChange,
} from "../store/running-fight.ts";
import type { CampaignScene } from "../store/scene-deck.ts";
import { AddCombatant } from "./add-combatant.tsx";
import { AfterTheFight } from "./after-the-fight.tsx";
import { encounterUndoLine } from "./encounter-lines.ts";
import { FighterRow, step } from "./fighter-row.tsx";

/**
 * Tells whether FightPanel would draw anything for this scene. It tests the same three things, so
 * a new branch there needs its match here. With null as the scene, as the encounters tab asks,
 * only a running fight or open loot counts.
 */
export function hasFightToShow(campaign: Campaign, scene: CampaignScene | null): boolean {
  return Boolean(
    campaign.runningEncounter ?? campaign.lootOpen ?? encounterOf(campaign, scene?.encounterUid),
  );
}

/**
 * Shared by the encounters tab and the pane of a Scene. The moment is read when the change runs,
 * not when the button is drawn.
 */
export const beginFight = (encounterUid: string): void =>
  changeCampaign((campaign) => startFight(campaign, encounterUid, momentNow()));

/**
 * The order of the checks decides: a running fight hides open loot, and both hide the Scene's own
 * prepared fight, even when they belong to another encounter.
 */
export function FightPanel({ scene }: { scene: CampaignScene | null }) {
  const campaign = useCampaign();
  const { runningEncounter, lootOpen } = campaign;
  const upcoming = encounterOf(campaign, scene?.encounterUid);
  if (runningEncounter) return <Tracker fight={runningEncounter} />;
  if (lootOpen) return <AfterTheFight lootOpen={lootOpen} />;
  if (!upcoming) return null;
  // A combatant without a count is one body, so counts of 3 and none read as 4.
  return (
    <aside className="hvk-pane hvk-tracker" aria-label="Fight">
      <CampaignSection eyebrow="This Scene’s fight" title={encounterName(upcoming)}>
        <p className="hvk-note">
          {counted(
            upcoming.combatants.reduce((sum, { count = 1 }) => sum + count, 0),
            "combatant",
          )}
        </p>
        <Button icon="swords" onClick={() => beginFight(upcoming.encounter_uid)}>
          Start the fight
        </Button>
      </CampaignSection>
    </aside>
  );
}

/**
 * Declining changes nothing. The moment is read after the answer, so the end is dated by the
 * confirming and not by the opening of the dialog.
 */
async function askToEnd(): Promise<void> {
  const words = { title: "End the fight?", okLabel: "End the fight", cancelLabel: "Fight on" };
  if (
    await confirmDialog(
      "The turn order, hit points and conditions of this fight go. Its loot and awards come next.",
      words,
    )
  ) {
    changeCampaign((campaign) => endFight(campaign, momentNow()));
  }
}

/**
 * Draws the running fight and sends its changes through step. Its own state is only which row is
 * open.
 */
function Tracker({ fight }: { fight: RunningEncounter }) {
  const [openId, setOpenId] = useState<string | null>(null);
  // The notes come from the prepared encounter and not from the fight, so edits made in its tab
  // show here. Blank notes, or an encounter that is not found, leave out the fold.
  const notes = encounterOf(useCampaign(), fight.encounter_uid)?.notes.trim();
  const lastChange = encounterUndoLine(fight);
  // A live table has the fight a moment later, before the newcomer could be given another name or hidden.
  const isLive = useLiveSession() !== null;
  // A missing side is not “party” either, so such a newcomer joins a live table hidden too.
  const joining = (one: PreparedCombatant) =>
    isLive && one.side !== "party" ? { ...one, hiddenAtStart: true } : one;
  // When turnIndex points at nobody this is undefined; then no row is marked as acting and the
  // spoken line stays empty.
  const acting = fight.order[fight.turnIndex];
  // Standing is found by object identity, so combatantsOf has to hand on the very objects held in
  // order and delayed. Copies would all read as waiting.
  const row = (combatant: RunningCombatant) => (
    <FighterRow
      key={combatant.id}
      combatant={combatant}
      standing={combatant === acting ? "acting" : fight.delayed.includes(combatant) ? "delayed" : "waiting"}
      isOpen={openId === combatant.id}
      onToggle={() => setOpenId(openId === combatant.id ? null : combatant.id)}
    />
  );
  // Several newcomers are folded into the fight one after another within a single step, so they
  // land in one change of the campaign. The sort button relies on sortByInitiative returning the
  // same object when the order is already right; a fresh copy would keep the button in view.
  return (
    <aside className="hvk-pane hvk-tracker" aria-label="Fight">
      <div className="hvk-stack">
        <div className="hvk-pane__head">
          <h2 className="hvk-heading">Round {fight.round}</h2>
          <Popover
            label="Add a combatant"
            align="end"
            trigger={
              <Button look="quiet" size="small" icon="plus">
                Combatant
              </Button>
            }
          >
            <AddCombatant
              present={combatantsOf(fight)}
              onAdd={(added) =>
                step((now) => added.map(joining).reduce((joined, one) => addToFight(joined, one), now))
              }
            />
            {isLive && (
              <p className="hvk-note">
                Whoever is not of the party joins hidden. Reveal them when the table should read their name.
              </p>
            )}
          </Popover>
          <Button look="quiet" size="small" onClick={() => void askToEnd()}>
            End fight…
          </Button>
        </div>
        <div className="campaign-line">
          <Button onClick={() => step(previousTurn)}>← Previous</Button>
          <Button look="primary" style={{ flex: "1 0 auto" }} onClick={() => step(nextTurn)}>
            Next turn →
          </Button>
        </div>
        <p className="hvk-hidden" aria-live="polite">
          {acting && `Round ${fight.round}, ${acting.realName}’s turn.`}
        </p>
      </div>
      <ol className="hvk-stack hvk-stack--tight campaign-order">{combatantsOf(fight).map(row)}</ol>
      {/* Rows never move by themselves: the next initiative is being typed into one of them. */}
      {sortByInitiative(fight) !== fight && (
        <Button icon="arrow-down-up" onClick={() => step(sortByInitiative)}>
          Sort by initiative
        </Button>
      )}
      {notes && (
        <details className="hvk-fold">
          <summary>Your notes on this fight</summary>
          <p className="campaign-told">{notes}</p>
        </details>
      )}
      <div className="campaign-row" aria-live="polite">
        {lastChange && <span className="campaign-grow">{lastChange}</span>}
        {lastChange && (
          <Button size="small" icon="undo-2" onClick={() => step(undoLastChange)}>
            Undo
          </Button>
        )}
      </div>
    </aside>
  );
}
