/*
 * Lets a person put together the steps of a name, make names from them and store the steps as a
 * culture's structure. Until the first edit the steps follow the props: the remembered structure,
 * or else one draw per kind of name. An edit copies them into `own`, together with the structure
 * that was remembered at that moment, and saving passes that basis to the store so that a
 * structure stored meanwhile is not replaced unnoticed. Typed words that are not saved yet are
 * also handed to `useKeptForm`, which shares the save path with the button.
 */
import { useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import type { NamePatternStep } from "../../../common/world-settings.ts";
import { MAX_NAME_PATTERN_STEPS } from "../../../common/world-settings.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { useKeptForm } from "../../store/kept-form.ts";
import { useNamePatternsStore } from "../../store/name-patterns-store.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { CopyButton } from "./copy-button.tsx";
import { buildRandomName, nameStepProblem, type CultureNameList, type RandomName } from "./random-name.ts";

type NamePatternSteps = readonly NamePatternStep[];

export interface RandomNameBuilderProps {
  /** Of the character whose name it is, in order. The first is the one whose structure is remembered. */
  sources: readonly CultureNameList[];
  /**
   * The id keys the stored structure and selects the sources for `firstSteps`; the name appears
   * only in wording.
   */
  culture: { id: string; name: string };
  /** How names of the culture are built already. */
  remembered: NamePatternSteps | undefined;
  /** Takes a name over; without it names can only be copied. */
  onUse?: ((name: string) => void) | undefined;
}

/** Makes names out of steps: words that stay, and draws from the cultures' lists. */
export function RandomNameBuilder({ sources, culture, remembered, onUse }: RandomNameBuilderProps) {
  /** What the person has put together, and what it may replace; until then the steps follow the culture. */
  const [own, setOwn] = useState<{ steps: NamePatternSteps; basis: NamePatternSteps | undefined } | null>(
    null,
  );
  // `??` lets an emptied list stand: after the last step is removed, `own.steps` is `[]` and the
  // remembered steps do not come back.
  const steps = own?.steps ?? remembered ?? firstSteps(sources, culture.id);
  const [result, setResult] = useState<RandomName | null>(null);
  const change = (next: NamePatternSteps) => {
    // The basis is taken at the first edit and carried through later ones. The test is on `own`,
    // not on `own.basis`, because an undefined basis has a meaning: nothing was remembered when
    // editing began.
    setOwn({ steps: next, basis: own ? own.basis : remembered });
    // The shown name or problems came from the steps before this change.
    setResult(null);
  };
  /** Whether it was saved. */
  const remember = async (): Promise<boolean> => {
    const title = "Remember the structure";
    // Only text steps can stop a save. A list step whose pick list is empty or gone is stored as
    // it is, since names may be added to the culture later; `buildRandomName` still refuses it.
    const unfinished = steps.flatMap((step) =>
      step.kind === "text" ? (nameStepProblem(step, sources) ?? []) : [],
    );
    if (unfinished[0]) {
      await alertDialog(`Nothing was saved: ${unfinished[0]}`, { title });
      return false;
    }
    // Stands as the reason when the store answers that it did not save; a thrown error takes its
    // place below.
    let problem: unknown = `another structure was remembered for ${culture.name} meanwhile. Choose it once more to replace that one.`;
    try {
      // Without edits, the steps on screen are saved against the structure that the props show.
      const basis = own ? own.basis : remembered;
      const isSaved = await useNamePatternsStore.getState().remember(culture.id, steps, basis);
      const { patterns } = useNamePatternsStore.getState();
      // Read from the store after the wait, because `remembered` in this closure is from before
      // it. After a refusal the basis becomes the structure stored meanwhile, so a second press
      // can replace it. Only the basis changes, which keeps edits made during the save, and a form
      // discarded meanwhile stays null.
      setOwn((now) => now && { ...now, basis: ownValue(patterns, culture.id) });
      if (isSaved) return true;
    } catch (error) {
      problem = error;
    }
    await alertDialog(withReason("Nothing was saved:", problem), { title });
    return false;
  };
  // No remembered structure counts as an empty one, so with no steps and nothing stored there is
  // nothing to forget and the button is off. The comparison depends on property order;
  // `firstSteps` and the menu both write list steps as kind, culture, label.
  const isRemembered = JSON.stringify(steps) === JSON.stringify(remembered ?? []);
  // Steps without words are put together again with a few presses.
  const hasTyped = own?.steps.some((step) => step.kind === "text" && step.text.trim() !== "") ?? false;
  // The whole of `own` is kept, basis included, so bringing it back restores the steps along with
  // the structure they may replace.
  useKeptForm({
    address: `/random-names?steps&type=culture&for=${encodeURIComponent(culture.id)}`,
    unsaved: hasTyped && !isRemembered ? own : null,
    bringBack: setOwn,
    canSave: true,
    save: remember,
    // With `own` null, the steps follow the culture again.
    discard: () => setOwn(null),
  });
  // Steps have no id and are keyed by their place. `Step` holds no state of its own, so moving or
  // removing one just passes other props to the same places.
  return (
    <div className="random-roller">
      <ol className="random-steps" aria-label="Steps of the name">
        {steps.map((step, place) => (
          <Step
            key={place}
            step={step}
            problem={nameStepProblem(step, sources)}
            sources={sources}
            onChange={(next) => change(steps.with(place, next))}
            onRemove={() => change(steps.toSpliced(place, 1))}
            onMoveBack={
              place > 0 ? () => change(steps.with(place, steps[place - 1]!).with(place - 1, step)) : undefined
            }
          />
        ))}
        <li>
          <Menu
            trigger={
              <IconButton icon="plus" label="Add a step" disabled={steps.length >= MAX_NAME_PATTERN_STEPS} />
            }
            lines={[
              ...sources.map(({ culture: id, cultureName, label }) => ({
                label,
                shortcut: cultureName,
                // Culture and label together are how `random-name.ts` finds the source again, so a
                // renamed kind of name leaves this step with a problem.
                onSelect: () => change([...steps, { kind: "list", culture: id, label }]),
              })),
              { kind: "rule" },
              {
                label: "Words that stay",
                icon: "type",
                // Starts out empty and therefore with a problem: neither making a name nor saving
                // works until words are typed or the step is removed.
                onSelect: () => change([...steps, { kind: "text", text: "" }]),
              },
            ]}
          />
        </li>
      </ol>
      <div className="hvk-actions">
        <Button
          look="primary"
          icon="dices"
          onClick={() => setResult(buildRandomName(steps, sources))}
          data-testid="random-name-make"
        >
          Make a name
        </Button>
        <Button disabled={isRemembered} onClick={() => void remember()} data-testid="random-name-remember">
          {steps.length === 0 ? "Forget the structure" : `Remember this for ${culture.name}`}
        </Button>
      </div>
      {result?.ok === true && (
        <p className="random-name" aria-live="polite">
          <span data-testid="random-name">{result.name}</span>
          <CopyButton text={result.name} />
          {onUse && (
            <Button size="small" onClick={() => onUse(result.name)}>
              Use this name
            </Button>
          )}
        </p>
      )}
      {result?.ok === false && (
        <SeverityNotice severity="info" live>
          {result.problems.map((problem) => (
            <p key={problem}>{problem}</p>
          ))}
        </SeverityNotice>
      )}
    </div>
  );
}

/** One draw from each kind of name that the culture has. */
function firstSteps(sources: readonly CultureNameList[], culture: string): NamePatternStep[] {
  // Other cultures of the character are left out: with sources A/First, A/Family and B/First,
  // culture A gives two steps. They can be added through the menu.
  return sources
    .filter((source) => source.culture === culture)
    .map(({ label }) => ({ kind: "list", culture, label }));
}

function Step(props: {
  step: NamePatternStep;
  problem: string | null;
  sources: readonly CultureNameList[];
  onChange: (step: NamePatternStep) => void;
  onRemove: () => void;
  /**
   * Swaps the step with its left neighbour: A B C, moved at place 2, becomes A C B. Undefined for
   * the first step, which then has no arrow.
   */
  onMoveBack: (() => void) | undefined;
}) {
  const { step, problem, sources, onChange, onRemove, onMoveBack } = props;
  const label = step.kind === "list" ? step.label : step.text || "words that stay";
  // Matched by culture alone, because only the culture's name is needed, for the tooltip when
  // there is no problem to show.
  const source = step.kind === "list" ? sources.find(({ culture }) => culture === step.culture) : undefined;
  return (
    <li
      className="random-step"
      data-tone={problem ? "warn" : undefined}
      title={problem ?? source?.cultureName}
    >
      {step.kind === "text" ? (
        <TextInput
          aria-label="Words that stay"
          placeholder="of the"
          maxLength={200}
          value={step.text}
          onChange={(text) => onChange({ kind: "text", text })}
        />
      ) : (
        <span>{step.label}</span>
      )}
      {onMoveBack && (
        <IconButton small icon="arrow-left" label={`Move “${label}” to the left`} onClick={onMoveBack} />
      )}
      <IconButton small icon="x" label={`Remove “${label}”`} onClick={onRemove} />
    </li>
  );
}
