/*
 * Draws the fight as the players get it: round, order, turn and health. SceneFightStrip projects
 * the running fight for the party and takes its rows from that projection alone, handing side,
 * health and defeat to CombatantBar. The game master's own rows use the same bar, with health
 * worked out from the combatant's hit points. Without a running fight the strip says only that one
 * is about to begin, or is absent.
 */
import { PARTY } from "../../../common/campaign/audiences.ts";
import { healthBarOf, type Side } from "../../../common/campaign/table-words.ts";
import { fightIsUpcoming } from "../audience/audience-payload.ts";
import { projectEncounter } from "../audience/fight-projection.ts";
import { useCampaign } from "../held-campaign.ts";
import { Seen } from "../section-card.tsx";
import type { CampaignScene } from "../store/scene-deck.ts";
import { useConditionNames } from "./game-system-conditions.ts";
import { HealthMeter } from "./health-meter.tsx";

export function CombatantBar({
  side,
  health,
  defeated,
}: {
  side: Side;
  health?: number | null;
  defeated: boolean;
}) {
  // Defeat comes first and hides the health. The test is for a number and not for truth, so a
  // health of 0 still draws a meter, while null and undefined read “No bar”.
  if (defeated || typeof health !== "number")
    return <span className="hvk-note">{defeated ? "Defeated" : "No bar"}</span>;
  return <HealthMeter bar={healthBarOf(side, health)} />;
}

/** Drawn from the party's own projection, so it cannot show more than they get. */
export function SceneFightStrip({ scene }: { scene: CampaignScene | null }) {
  const campaign = useCampaign();
  const names = useConditionNames();
  const view = campaign.runningEncounter && projectEncounter(campaign.runningEncounter, PARTY, names);
  // A running fight shows whatever the scene is; the scene counts only when none runs.
  if (!view && !fightIsUpcoming(campaign, scene)) return null;
  return (
    <section className="hvk-strip" data-seen="players" aria-label="The fight as the players see it">
      <Seen by="players">The fight as the players see it</Seen>
      {view ? (
        <ol>
          <li>
            <span className="hvk-hp">
              <b>{view.round}</b>
            </span>
            <span className="hvk-note">round</span>
          </li>
          {view.order.map((combatant, index) => (
            <li
              key={combatant.handle}
              data-side={combatant.side}
              data-turn={index === view.current}
              data-defeated={combatant.defeated}
            >
              <span className="hvk-fighter__name">
                <span className="hvk-clip">{combatant.shownName}</span>
                {index === view.current && <span className="hvk-turn">Turn</span>}
              </span>
              <CombatantBar {...combatant} />
            </li>
          ))}
        </ol>
      ) : (
        <p>“A fight is about to begin.”</p>
      )}
    </section>
  );
}
