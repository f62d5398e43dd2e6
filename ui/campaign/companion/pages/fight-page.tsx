/*
 * Draws the running fight for a player: whose turn it is, their own hit points, and everyone in
 * order. `encounterView` turns the shared encounter into ready texts and rows, so the components
 * here decide only on layout. `FightRow` is exported and takes children, so another page can show
 * the same rows with controls added.
 */
import type { ReactNode } from "react";

import { healthBarOf } from "../../../../common/campaign/table-words.ts";
import { EmptyState } from "../../../widgets/empty-state.tsx";
import { HealthMeter } from "../../fights/health-meter.tsx";
import { useCompanionView } from "../table/table-context.ts";
import { encounterView, type FightRowView } from "./encounter-view.ts";

export function FightPage() {
  const { encounter, encounterUpcoming } = useCompanionView();
  // Without an encounter there are no rows to work out, so both waiting messages return before
  // `encounterView` is called.
  if (!encounter)
    return encounterUpcoming ? (
      <EmptyState
        icon="swords"
        title="A fight is about to begin."
        body="The order appears here when it starts."
      />
    ) : (
      <EmptyState
        icon="swords"
        title="No fight right now"
        body="When one starts, the order of turns appears here."
      />
    );
  // `yourTurn` is null unless one of the player's own is acting, so it serves both as the text and
  // as the switch for heading and styling. If nobody is acting either, the heading is the round
  // and the line below it stays empty.
  const { round, yourTurn, acting, ownHp, rows } = encounterView(encounter);
  return (
    <>
      <div
        className={yourTurn ? "hvk-call" : "companion-round"}
        role="status"
        data-testid="player-fight-round"
      >
        <h2 className="hvk-title">{yourTurn ? "Your turn" : round}</h2>
        <p>{yourTurn ?? acting}</p>
      </div>
      {ownHp && (
        <section className="hvk-stack companion-own" data-side="party" data-testid="player-own-hp">
          <h2 className="hvk-eyebrow">{ownHp.name}</h2>
          <div className="companion-row">
            <p className="hvk-hp hvk-hp--large">
              <b>{ownHp.current}</b> {ownHp.ofMax}
            </p>
            <Chips chips={ownHp.chips} />
          </div>
          <HealthMeter bar={healthBarOf("party", ownHp.fraction)} />
        </section>
      )}
      <ol className="hvk-stack hvk-stack--tight">
        {rows.map((row) => (
          <FightRow key={row.key} row={row} />
        ))}
      </ol>
      <p className="hvk-note">Your GM keeps the order and the hit points.</p>
    </>
  );
}

/**
 * Keyed by position, because two conditions could carry the same label. The tags hold no state, so
 * nothing is mixed up when the list shifts.
 */
function Chips({ chips }: { chips: readonly string[] }) {
  return chips.map((chip, index) => (
    <span key={index} className="hvk-tag" data-testid="player-fight-chip">
      {chip}
    </span>
  ));
}

/** The children are a Co-DM's controls. */
export function FightRow({ row, children }: { row: FightRowView; children?: ReactNode }) {
  const { name, side, mine, onTurn, defeated, bar, chips } = row;
  // A combatant without a side is marked "neutral" for the styling. The state block is left out
  // entirely when there is neither a bar nor a chip, which is the case for anyone defeated, as
  // `fightRows` empties both.
  return (
    <li
      className="hvk-fighter"
      data-testid="player-fight-row"
      data-side={side ?? "neutral"}
      data-turn={onTurn}
      data-mine={mine}
      data-defeated={defeated}
    >
      <span className="hvk-fighter__name">
        <span className="hvk-clip" data-testid="player-fight-name">
          {mine ? `${name} · you` : name}
        </span>
      </span>
      <span className="companion-row">
        {onTurn && <span className="hvk-turn">{mine ? "Your turn" : "Turn"}</span>}
        {defeated && <span className="hvk-tag">Defeated</span>}
      </span>
      {(bar || chips.length > 0) && (
        <div className="hvk-fighter__state">
          {bar && <HealthMeter bar={bar} />}
          <Chips chips={chips} />
        </div>
      )}
      {children}
    </li>
  );
}
