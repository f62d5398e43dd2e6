/*
 * Lets the reader answer one choice of a class with tick boxes and hands the result to the actions
 * it was given. Options are narrowed in steps: what the class offers, what the reader may see,
 * then what search and filters match. The ticks are kept apart from that, so an option that is
 * filtered away stays chosen. Nothing is stored before the dialog's button is pressed.
 */
import { useMemo, useState } from "react";

import { entryIdOf, isValueChoice, typeOffered } from "../../store/rules/classes/class-data.ts";
import { choiceFeatureLabel } from "../../store/rules/classes/classes.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { FilterButton } from "../../widgets/filter-button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import type { ClassActions } from "./class-actions.ts";
import { choiceOptions, optionFacets, type ChoiceOption, type SheetChoice } from "./class-sheet.ts";
import { useClassContext, useIsEntryShown } from "./use-class-context.ts";

export interface ChoiceDialogProps {
  choice: SheetChoice;
  actions: ClassActions;
  onClose: () => void;
}

/** From this many options on, the list can be searched and filtered. */
const LONG_LIST = 9;
/**
 * Limits only what is drawn, after filtering: of 250 matches 200 appear, and the note speaks of 50
 * more.
 */
const MOST_SHOWN = 200;

/** Answers one choice of a class, or changes the answer. */
export function ChoiceDialog({ choice, actions, onClose }: ChoiceDialogProps) {
  const { assignmentId, feature, answer } = choice;
  const context = useClassContext();
  const entries = useWorldStore((world) => world.entries);
  const isShown = useIsEntryShown(typeOffered(feature));
  const isOfValues = isValueChoice(feature);
  const offered = useMemo(() => choiceOptions(feature, context, entries), [feature, context, entries]);
  // Plain values are not entries, so only entries are tested for being shown. The answer below is
  // checked against what is offered instead, which keeps a chosen entry that is hidden from this
  // reader.
  const options = useMemo(
    () => offered.filter(({ value }) => isOfValues || isShown(value)),
    [offered, isOfValues, isShown],
  );
  // What is no longer on offer could be neither unticked nor saved.
  const [chosen, setChosen] = useState<readonly string[]>(() =>
    (answer?.values ?? answer?.entries?.map(entryIdOf) ?? []).filter((one) =>
      offered.some(({ value }) => value === one),
    ),
  );
  const { shown, filters } = useOptionFilters(options);

  const tick = (value: string, isTicked: boolean) => {
    if (!isTicked) return setChosen(chosen.filter((one) => one !== value));
    // With a count of one, a new tick replaces the old one, so the boxes never need to be
    // disabled. With a count of two, the others are disabled once two are ticked, until one is
    // unticked.
    setChosen(feature.count === 1 ? [value] : [...chosen, value]);
  };
  // Also true from the start when nothing of the old answer is on offer any more; the dialog then
  // opens ready to take it back.
  const isTakenBack = chosen.length === 0 && answer !== null;
  // Values and entries are stored under different keys, and the kind of choice decides which one
  // is written.
  const save = () =>
    isTakenBack
      ? actions.clearAnswer(assignmentId, feature.id)
      : actions.answer(
          assignmentId,
          feature.id,
          isOfValues ? { values: [...chosen] } : { entries: [...chosen] },
        );
  // Fewer than the full count can be saved too, as one of two. The dialog closes only once saving
  // has succeeded; a refusal skips the closing and reaches the form dialog.
  return (
    <FormDialog
      title={choiceFeatureLabel(feature, context.enumLists)}
      text={`${choice.className}, level ${choice.levelNumber}`}
      actLabel={isTakenBack ? "Take the choice back" : "Choose"}
      busyLabel="Saving…"
      failure="Nothing was saved."
      canAct={chosen.length > 0 || isTakenBack}
      onAct={() => save().then(onClose)}
      onDismiss={onClose}
      testId="class-choice"
    >
      {options.length >= LONG_LIST && filters}
      <div className="class-options" role="group" aria-label="Options">
        {shown.slice(0, MOST_SHOWN).map(({ value, name }) => (
          <TickBox
            key={value}
            checked={chosen.includes(value)}
            disabled={feature.count > 1 && chosen.length >= feature.count && !chosen.includes(value)}
            onChange={(isTicked) => tick(value, isTicked)}
          >
            {name}
          </TickBox>
        ))}
        {shown.length > MOST_SHOWN && (
          <p className="hvk-note">{`and ${shown.length - MOST_SHOWN} more; search to find them`}</p>
        )}
        {shown.length === 0 && (
          <p className="hvk-note">
            {options.length === 0 ? "The class offers nothing to choose from yet." : "No option matches."}
          </p>
        )}
      </div>
      <p className="hvk-note" role="status">{`${chosen.length} of ${feature.count} chosen`}</p>
    </FormDialog>
  );
}

/**
 * Kind, tag and text must all match, and one that is not set lets everything through. The buttons
 * come from all options, not from those still shown, so they do not vanish while filtering.
 */
function useOptionFilters(options: readonly ChoiceOption[]) {
  const [text, setText] = useState("");
  const [kind, setKind] = useState<string | null>(null);
  const [tag, setTag] = useState<string | null>(null);
  const facets = useMemo(() => optionFacets(options), [options]);
  const wanted = foldForSearch(text.trim());
  const shown = options.filter(
    (one) =>
      (kind === null || one.kind === kind) &&
      (tag === null || one.tags?.includes(tag)) &&
      (wanted === "" || foldForSearch(one.name).includes(wanted)),
  );
  // Pressing the active button again clears its filter, so at most one kind and one tag are
  // active.
  const buttons = (values: readonly string[], active: string | null, set: (value: string | null) => void) =>
    values.map((value) => (
      <FilterButton
        key={value}
        active={value === active}
        onClick={() => set(value === active ? null : value)}
      >
        {value}
      </FilterButton>
    ));
  const filters = (
    <>
      <SearchInput label="Find an option" placeholder="Find an option" value={text} onChange={setText} />
      {facets.kinds.length + facets.tags.length > 0 && (
        <div className="editors-chips">
          {buttons(facets.kinds, kind, setKind)}
          {buttons(facets.tags, tag, setTag)}
        </div>
      )}
    </>
  );
  return { shown, filters };
}
