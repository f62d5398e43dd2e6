/*
 * Shows one combatant of the running fight as a row, and opens an editor under it for hit points,
 * conditions, visibility and turn. The row gets its data and its open state from the tracker and
 * keeps neither. Changes find the combatant by id inside step, which applies them to the fight
 * held in the campaign, and the new data comes back with the next render. Half-typed text,
 * refusals and the opened sub-editor live in FighterEdit and go when the row closes.
 */
import { type FormEvent, useEffect, useRef, useState } from "react";

import { promptDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu, type MenuLine } from "../../widgets/menu.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { changeCampaign } from "../held-campaign.ts";
import { Seen } from "../section-card.tsx";
import type { RunningCombatant, RunningEncounter } from "../store/encounter-record.ts";
import { healthOf } from "../store/hit-points.ts";
import { patched, withOptional } from "../store/lists.ts";
import {
  actNow,
  addCondition,
  changeCombatant,
  changeFight,
  changeHitPoints,
  delayTurn,
  removeCondition,
  removeFromFight,
  setDefeated,
  setHitPointFields,
} from "../store/running-fight.ts";
import { AddCondition, ConditionTags } from "./conditions-field.tsx";
import { CombatantBar } from "./fight-strip.tsx";
import { HitPointFieldsEditor } from "./hit-point-editor.tsx";
import { NumericCell } from "./numeric-cell.tsx";

/**
 * The way in for changes to the running fight, here and in the tracker. The change must return a
 * fight, and returns the one it got when nothing is to happen.
 */
export const step = (change: (fight: RunningEncounter) => RunningEncounter): void =>
  changeCampaign((campaign) => changeFight(campaign, change));

interface RowProps {
  combatant: RunningCombatant;
  standing: "acting" | "waiting" | "delayed";
  isOpen: boolean;
  onToggle: () => void;
}

export function FighterRow({ combatant, standing, isOpen, onToggle }: RowProps) {
  const { id, realName, shownName, side, hp, ac, revealed, defeated, conditions } = combatant;
  const row = useRef<HTMLLIElement>(null);
  const name = useRef<HTMLButtonElement>(null);
  // Runs when the standing changes, so the list follows the turn but does not jump on other edits.
  // With “nearest” a row already in view does not scroll.
  useEffect(() => {
    if (standing === "acting") row.current?.scrollIntoView({ block: "nearest" });
  }, [standing]);
  // The field that had the focus goes away with the editor, so the focus returns to the name
  // button, which stays.
  function close(): void {
    onToggle();
    name.current?.focus();
  }
  // Current 12, temp 3 and max 20 read “12+3 / 20”, and temp 0 drops the plus part. Without hit
  // points the span stays empty.
  const hitPoints = (
    <span className="hvk-hp">
      {hp && (
        <>
          <b>{hp.current}</b>
          {hp.temp > 0 && `+${hp.temp}`} / {hp.max}
        </>
      )}
    </span>
  );
  // On defeat the tag takes the place of the hit points, which move to the lower line. That line
  // is left out only for a defeated combatant outside the party whose row is closed and who has no
  // conditions. Conditions can be removed here only while the row is open.
  return (
    <li
      ref={row}
      className="hvk-fighter"
      data-side={side}
      data-seen={revealed ? "players" : "gm"}
      data-turn={standing === "acting"}
      data-defeated={defeated}
    >
      <div className="hvk-fighter__name">
        <NumericCell
          className="hvk-initiative"
          label={`Initiative for ${realName}`}
          value={combatant.initiative}
          onCommit={(initiative) =>
            step((fight) => changeCombatant(fight, id, (one) => withOptional(one, "initiative", initiative)))
          }
        />
        <button ref={name} type="button" className="hvk-clip" aria-expanded={isOpen} onClick={onToggle}>
          {realName}
        </button>
        {standing === "acting" && <span className="hvk-turn">Turn</span>}
      </div>
      {defeated ? <span className="hvk-tag">Defeated</span> : hitPoints}
      {/* Whoever is down may still be dying, or be healed. A fallen foe needs no more than its name. */}
      {(!defeated || side === "party" || isOpen || conditions.length > 0) && (
        <div className="hvk-fighter__state">
          {defeated ? hitPoints : <CombatantBar side={side} health={healthOf(hp)} defeated={false} />}
          {!revealed && <Seen by="gm">Hidden</Seen>}
          {revealed && shownName !== realName && <Seen by="players">as “{shownName}”</Seen>}
          <ConditionTags
            conditions={conditions}
            onRemove={
              isOpen ? (conditionId) => step((fight) => removeCondition(fight, id, conditionId)) : undefined
            }
          />
          {standing === "delayed" && (
            <Button size="small" onClick={() => step((fight) => actNow(fight, id))}>
              Act now
            </Button>
          )}
          {ac !== undefined && <span className="hvk-note hvk-end">AC {ac}</span>}
        </div>
      )}
      {isOpen && <FighterEdit combatant={combatant} canDelay={standing !== "delayed"} onClose={close} />}
    </li>
  );
}

/**
 * The keys are the reasons that changeHitPoints gives, so a new reason there needs its sentence
 * here.
 */
const HIT_POINT_REFUSALS = {
  "unknown-combatant": "They have left the fight.",
  unreadable: "Type -7 for damage, +4 for healing, or 12 for a new total.",
  "no-hp": "They have no hit points yet. Type a total first.",
};

function FighterEdit({
  combatant,
  canDelay,
  onClose,
}: {
  combatant: RunningCombatant;
  canDelay: boolean;
  onClose: () => void;
}) {
  const { id, realName, shownName, revealed, defeated, side, healthBar } = combatant;
  const [typed, setTyped] = useState("");
  const [problem, setProblem] = useState<string | null>(null);
  // One value serves both sub-editors, so opening one closes the other.
  const [more, setMore] = useState<"condition" | "fields" | null>(null);
  // The patch lands on the combatant as the fight holds it when the change runs, so fields it does
  // not name keep their latest values.
  const patch = (change: Partial<RunningCombatant>) =>
    step((fight) => changeCombatant(fight, id, (one) => patched(one, change)));

  // The text goes to changeHitPoints unread. A refusal returns the same fight and leaves the text
  // for correcting; a success empties the field for the next number.
  function applyTyped(event: FormEvent): void {
    event.preventDefault();
    step((fight) => {
      const answer = changeHitPoints(fight, id, typed);
      setProblem(answer.ok ? null : HIT_POINT_REFUSALS[answer.reason]);
      if (answer.ok) setTyped("");
      return answer.ok ? answer.encounter : fight;
    });
  }
  async function rename(): Promise<void> {
    const name = await promptDialog({
      title: `What the players call ${realName}`,
      label: "Name players see",
      initialText: shownName,
      okLabel: "Use this name",
      cancelLabel: "Not now",
    });
    // Cancelling, or an answer of blanks, keeps the old name.
    if (name?.trim()) patch({ shownName: name.trim() });
  }
  // The switches turn over the state drawn now. A healthBar other than “shown” becomes “shown”,
  // the party's bars cannot be switched, and someone already delayed cannot delay again.
  const lines: MenuLine[] = [
    { label: "Max and temporary HP…", onSelect: () => setMore("fields") },
    {
      label: revealed ? "Hide from the players" : "Reveal to the players",
      onSelect: () => patch({ revealed: !revealed }),
    },
    { label: "Name players see…", onSelect: () => void rename() },
    {
      label: "Show their health bar",
      checked: healthBar === "shown",
      disabled: side === "party",
      onSelect: () => patch({ healthBar: healthBar === "shown" ? "hidden" : "shown" }),
    },
    { label: "Delay their turn", disabled: !canDelay, onSelect: () => step((fight) => delayTurn(fight, id)) },
    {
      label: defeated ? "Back on their feet" : "Mark defeated",
      onSelect: () => step((fight) => setDefeated(fight, id, !defeated)),
    },
    { kind: "rule" },
    {
      label: "Remove from the fight",
      danger: true,
      onSelect: () => step((fight) => removeFromFight(fight, id)),
    },
  ];
  return (
    <div className="hvk-fighter__edit">
      <form className="campaign-line" onSubmit={applyTyped}>
        <TextInput
          aria-label={`Change hit points for ${realName}`}
          placeholder="-7, +4 or 12"
          autoFocus
          value={typed}
          onChange={setTyped}
          onKeyDown={(event) => {
            if (event.key !== "Escape") return;
            // Keeps the key from also reaching handlers further up, so Escape closes this row
            // alone.
            event.stopPropagation();
            onClose();
          }}
        />
        <Button
          aria-expanded={more === "condition"}
          onClick={() => setMore(more === "condition" ? null : "condition")}
        >
          + Condition
        </Button>
        <Menu
          align="end"
          trigger={<IconButton icon="ellipsis" label={`More for ${realName}`} style={{ flex: "none" }} />}
          lines={lines}
        />
      </form>
      {problem && (
        <p className="campaign-problem" role="alert">
          {problem}
        </p>
      )}
      {more === "condition" && (
        <AddCondition
          name={realName}
          autoFocus
          onAdd={(condition) => step((fight) => addCondition(fight, id, condition))}
        />
      )}
      {more === "fields" && (
        <HitPointFieldsEditor
          combatant={combatant}
          onCancel={() => setMore(null)}
          onSave={(fields) => {
            // Saving sends the fields and then closes the editor; cancelling closes it without a
            // step.
            step((fight) => setHitPointFields(fight, id, fields));
            setMore(null);
          }}
        />
      )}
    </div>
  );
}
