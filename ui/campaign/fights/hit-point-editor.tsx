/*
 * A small form for a combatant's maximum and temporary hit points. What is typed stays as text in
 * one draft, beside the error, and is read as numbers only on saving. The parent gets both numbers
 * together through onSave, or hears of nothing but the cancelling.
 */
import { type FormEvent, useState } from "react";

import type { HitPoints } from "../../../common/campaign/shared-payload.ts";
import { Button } from "../../widgets/button.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import type { Combatant } from "../store/encounter-record.ts";
import { numericText, wholeNumberOf } from "../store/hit-points.ts";

interface Props {
  combatant: Combatant;
  onSave: (fields: Pick<HitPoints, "max" | "temp">) => void;
  onCancel: () => void;
}

export function HitPointFieldsEditor({ combatant: { shownName, hp }, onSave, onCancel }: Props) {
  // Read from the combatant on the first render only, so a later change to it does not overwrite
  // what is being typed. Without hit points the maximum starts blank and the temporary ones at 0.
  const [draft, setDraft] = useState({ max: String(hp?.max ?? ""), temp: String(hp?.temp ?? 0), error: "" });
  function save(event: FormEvent): void {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const [max, temp] = [wholeNumberOf(draft.max), wholeNumberOf(draft.temp || "0")];
    if (max === null || max < 0) setDraft({ ...draft, error: "Max HP is a whole number, 0 or more." });
    else if (temp === null || temp < 0)
      setDraft({ ...draft, error: "Temporary HP is a whole number, 0 or more." });
    else onSave({ max, temp });
  }
  // Called as a function and not used as a component: a component defined in here would be a new
  // one on each render, and its input would lose the focus at each key. Typing in either field
  // also clears the error.
  const field = (key: "max" | "temp", label: string) => (
    <label className="hvk-field">
      <span className="hvk-field__label">{label}</span>
      <TextInput
        inputMode="numeric"
        aria-label={`${label} for ${shownName}`}
        autoFocus={key === "max"}
        value={draft[key]}
        onChange={(text) => setDraft({ ...draft, [key]: numericText(text), error: "" })}
        onKeyDown={(event) => {
          if (event.key !== "Escape") return;
          // Escape ends here, or a handler further out, such as that of a panel around the form,
          // could act on it as well.
          event.stopPropagation();
          onCancel();
        }}
      />
    </label>
  );
  const note = hp
    ? "Damage takes temporary HP first. A lower maximum lowers the current HP with it."
    : "They start at their maximum.";
  return (
    <form className="hvk-stack" onSubmit={save}>
      <span className="hvk-eyebrow">{shownName} · max and temporary HP</span>
      <div className="campaign-numbers">
        {field("max", "Max HP")}
        {field("temp", "Temporary HP")}
      </div>
      {draft.error ? (
        <p className="campaign-problem" role="alert">
          {draft.error}
        </p>
      ) : (
        <p className="hvk-note">{note}</p>
      )}
      <div className="hvk-actions">
        <Button look="quiet" size="small" onClick={onCancel}>
          Cancel
        </Button>
        <Button size="small" type="submit">
          Save
        </Button>
      </div>
    </form>
  );
}
