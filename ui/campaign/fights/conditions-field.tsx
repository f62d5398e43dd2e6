/*
 * Shows the conditions of a combatant as tags and takes new ones by typing, with the known names
 * offered as suggestions. Typed text goes through typedCondition, and the result goes to the
 * caller. Neither component stores conditions: the caller holds the list and hands it back for the
 * tags.
 */
import { useId } from "react";

import { Tag } from "../../widgets/tag.tsx";
import { QuickAdd } from "../quick-add.tsx";
import { typedCondition } from "../store/conditions.ts";
import type { StoredCondition } from "../store/encounter-record.ts";
import { storedConditionLabel } from "./encounter-lines.ts";
import { useConditionNames } from "./game-system-conditions.ts";

export function ConditionTags({
  conditions,
  onRemove,
}: {
  conditions: readonly StoredCondition[];
  /**
   * Left out, the tags get no handler to remove them.
   */
  onRemove?: ((id: string) => void) | undefined;
}) {
  return conditions.map((condition) => (
    <Tag
      key={condition.id}
      onRemove={onRemove && (() => onRemove(condition.id))}
      removeLabel={`Remove ${condition.id}`}
    >
      {storedConditionLabel(condition)}
    </Tag>
  ));
}

export function AddCondition({
  name,
  autoFocus = false,
  onAdd,
}: {
  name: string;
  autoFocus?: boolean;
  onAdd: (condition: StoredCondition) => void;
}) {
  const names = useConditionNames();
  const list = useId();
  // A returned sentence tells QuickAdd that the text was refused. A readable condition goes to
  // onAdd, which returns nothing, so there is no complaint.
  function add(typed: string): string | void {
    const condition = typedCondition(names, typed);
    return condition ? onAdd(condition) : "Type a short name, and a number after it if it has one.";
  }
  return (
    <div>
      <QuickAdd
        mayGo
        label={`Condition for ${name}`}
        placeholder="Prone, or Slowed 2"
        list={list}
        autoFocus={autoFocus}
        onAdd={add}
      />
      <datalist id={list}>
        {names.map((known) => (
          <option key={known} value={known} />
        ))}
      </datalist>
    </div>
  );
}
