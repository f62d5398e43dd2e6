/*
 * Shows a combatant of a fight that is still being prepared, as a row that opens into an editor.
 * Neither part keeps a copy: each edit builds a whole new combatant and hands it to onChange, and
 * the row is drawn again from what the parent passes back. The parent also decides which row is
 * open. Fields left out of the record have their defaults filled in here, such as a count of 1.
 */
import { SIDE_LABELS, SIDES, type Side } from "../../../common/campaign/table-words.ts";
import { Button } from "../../widgets/button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { playerName } from "../audience/audience-choices.ts";
import { useCampaign } from "../held-campaign.ts";
import { Seen } from "../section-card.tsx";
import type { MapPiece } from "../store/battle-maps.ts";
import { withCondition } from "../store/conditions.ts";
import { MOST_OF_ONE_COMBATANT, type PreparedCombatant } from "../store/encounter-record.ts";
import { newCombatant } from "../store/encounters.ts";
import { withOptional } from "../store/lists.ts";
import { AddCondition, ConditionTags } from "./conditions-field.tsx";
import { NumericField } from "./numeric-cell.tsx";

interface Props {
  combatant: PreparedCombatant;
  /**
   * When this is empty the choice of a token is not offered, and a tokenId the combatant already
   * has stays as it is.
   */
  tokens: readonly MapPiece[];
  isOpen: boolean;
  onToggle: () => void;
  /**
   * Gets the whole combatant, with the change already in it.
   */
  onChange: (combatant: PreparedCombatant) => void;
  onRemove: () => void;
}

/**
 * The summary stays visible while the editor is open, except for the condition tags: the editor
 * shows its own, which can be removed. Whatever the row does not use itself goes on to the editor
 * unchanged.
 */
export function PreparedRow({ isOpen, onToggle, ...editor }: Props) {
  const {
    realName,
    shownName,
    side,
    hp,
    ac,
    count = 1,
    hiddenAtStart,
    startingConditions = [],
  } = editor.combatant;
  return (
    <li className="hvk-fighter" data-side={side} data-seen={hiddenAtStart ? "gm" : "players"}>
      <div className="hvk-fighter__name">
        <button type="button" className="hvk-clip" aria-expanded={isOpen} onClick={onToggle}>
          {count > 1 && `${count} × `}
          {realName.trim() || "Unnamed combatant"}
        </button>
        {hiddenAtStart && <Seen by="gm">Hidden</Seen>}
        {shownName !== realName && <Seen by="players">as “{shownName}”</Seen>}
        {!isOpen && <ConditionTags conditions={startingConditions} />}
      </div>
      <span className="hvk-note">
        {[SIDE_LABELS[side], hp && `${hp.max} HP`, ac !== undefined && `AC ${ac}`]
          .filter(Boolean)
          .join(" · ")}
      </span>
      {isOpen && <Editor {...editor} />}
    </li>
  );
}

/**
 * Writes most fields through set. The name is the exception, because it may change two fields at
 * once: two calls of set would both start from the same combatant, and the second would undo the
 * first. The shown name follows the real one as long as they are equal. Goblin, shown as Goblin,
 * becomes Goblin chief in both; Goblin, shown as Stranger, stays Stranger to the players.
 */
function Editor({ combatant, tokens, onChange, onRemove }: Omit<Props, "isOpen" | "onToggle">) {
  const campaign = useCampaign();
  const { realName, shownName, side, startingConditions = [] } = combatant;
  // Changes one field, with undefined for a field that is to have no value. The type of the value
  // follows from the key, so a side cannot be written into the count, for instance.
  const set = <Key extends keyof PreparedCombatant>(key: Key, value: PreparedCombatant[Key] | undefined) =>
    onChange(newCombatant(withOptional(combatant, key, value)));
  // The choices hold the player's uid and only show the name, so two players of the same name
  // remain two choices.
  const players = campaign.players.map(({ playerUid }) => ({
    value: playerUid,
    label: playerName(campaign, playerUid),
  }));
  // In the number fields an emptied cell takes the default of its handler. A count of 1 or less is
  // stored as undefined, which reads as 1 again, and a larger one is cut to MOST_OF_ONE_COMBATANT.
  // A maximum of 30 becomes 30 current, 30 maximum and 0 temporary hit points, so setting it also
  // restores the current ones; 0, less or nothing removes the hit points. AC and initiative bonus
  // go through as typed, and emptying them clears them. The health switch is disabled for the
  // party's side.
  return (
    <div className="hvk-fighter__edit">
      <div className="campaign-row campaign-row--fields">
        <TextField
          label="Your name for it"
          value={realName}
          onChange={(name) =>
            onChange({ ...combatant, realName: name, shownName: shownName === realName ? name : shownName })
          }
        />
        <TextField label="Name players see" value={shownName} onChange={(name) => set("shownName", name)} />
        <SelectField
          label="Side"
          value={side}
          allowEmpty={false}
          onChange={(next) => set("side", next as Side)}
          options={SIDES.map((value) => ({ value, label: SIDE_LABELS[value] }))}
        />
      </div>
      <div className="campaign-numbers">
        <NumericField
          label="How many"
          value={combatant.count ?? 1}
          onCommit={(count = 1) =>
            set("count", count > 1 ? Math.min(count, MOST_OF_ONE_COMBATANT) : undefined)
          }
        />
        <NumericField
          label="Max HP"
          value={combatant.hp?.max}
          onCommit={(max = 0) => set("hp", max > 0 ? { current: max, max, temp: 0 } : undefined)}
        />
        <NumericField label="AC" value={combatant.ac} onCommit={(ac) => set("ac", ac)} />
        <NumericField
          label="Initiative bonus"
          value={combatant.initiativeBonus}
          onCommit={(bonus) => set("initiativeBonus", bonus)}
        />
      </div>
      <div className="campaign-row campaign-row--fields">
        <SelectField
          label="Played by"
          value={combatant.ownerPlayerId ?? ""}
          allowEmpty
          emptyLabel="You"
          options={players}
          onChange={(uid) => set("ownerPlayerId", uid || undefined)}
        />
        {tokens.length > 0 && (
          <SelectField
            label="Its token"
            value={combatant.tokenId ?? ""}
            allowEmpty
            emptyLabel="No token"
            options={tokens.map(({ id, name }) => ({ value: id, label: name.trim() || "Unnamed token" }))}
            onChange={(id) => set("tokenId", id || undefined)}
          />
        )}
      </div>
      <div className="campaign-row">
        <ConditionTags
          conditions={startingConditions}
          onRemove={(id) =>
            set(
              "startingConditions",
              startingConditions.filter((one) => one.id !== id),
            )
          }
        />
        <div className="campaign-grow">
          <AddCondition
            name={realName}
            onAdd={(condition) => set("startingConditions", withCondition(startingConditions, condition))}
          />
        </div>
      </div>
      <div className="campaign-row">
        <Switch checked={combatant.hiddenAtStart} onChange={(isHidden) => set("hiddenAtStart", isHidden)}>
          Hidden at the start
        </Switch>
        <Switch
          checked={combatant.healthBar === "shown"}
          disabled={side === "party"}
          onChange={(isShown) => set("healthBar", isShown ? "shown" : "hidden")}
        >
          Players see its health
        </Switch>
        <Button look="danger" size="small" className="hvk-end" onClick={onRemove}>
          Remove
        </Button>
      </div>
    </div>
  );
}
