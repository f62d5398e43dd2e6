/*
 * Draws the side pane in which a person plays through a graph: the line just said, then the one
 * thing the run waits for, then the inspector and the findings. What it shows is worked out from
 * the run and the simulator's world at each render, and the pane keeps no copy of the run. Presses
 * go to the simulator's methods, and the resulting run comes back in as a prop. A small form below
 * turns typed text into a variable's value before it is handed on.
 */
import { useEffect, useRef, useState, type FormEvent, type ReactNode } from "react";

import { textOrEmpty } from "../../../common/unknown-values.ts";
import type { EntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import type { Variable } from "../../store/variables-store.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { Select } from "../../widgets/select.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { useEntryWords } from "../editor/entry-words.ts";
import { choiceOptions } from "../editor/node-types.ts";
import { EntryIdPicker } from "../expressions/operand-picker.tsx";
import { Fold } from "./sim-rows.tsx";
import { currentNode, variableToAsk, type SimRun } from "./sim-run.ts";
import { parseTypedInput, SUBJECT_SCOPES } from "./sim-state.ts";
import { SimStateInspector } from "./state-inspector.tsx";
import { gateHolds, REFUSALS } from "./step-simulation.ts";
import type { Simulator } from "./use-simulator.ts";

interface SimulatorPaneProps {
  simulator: Simulator;
  run: SimRun;
  host: EntryGraph;
  /**
   * Takes the id of a node in the host graph. Ids can repeat between graphs, so one from a
   * referenced graph must not be passed here.
   */
  onSelect: (nodeId: string) => void;
  /** What is wrong with the graph, whether or not the run meets it. */
  findings: ReactNode;
}

export function SimulatorPane({ simulator, run, host, onSelect, findings }: SimulatorPaneProps) {
  // A new preset or subject restarts the run instead of changing it midway. The subjects are
  // spread before the new one is set, so choosing one keeps the others.
  const { world, setting, presets } = simulator;
  const { nameOf, spoken } = useEntryWords();
  // "last" is the result of the latest step and is absent before the first, which is why the main
  // button reads "Play" and later "Continue".
  const { last, said } = run;
  const node = currentNode(run, world);
  // A missing value is asked for before anything else: while this is set, the question takes the
  // place of the options, the ending and the main button.
  const asked = variableToAsk(run, world);
  // A refused choice leaves the options up, so that another can be picked. A choice node that was
  // only just reached by an "advance" does not count yet: one more step has to ask for the choice
  // first.
  const isChoosing =
    node?.type === "choice" &&
    (last?.kind === "needs-choice" || (last?.kind === "refused" && last.reason.startsWith("choice-")));
  // An option without a condition is open. The comparison with true matters, because gateHolds
  // gives null for a condition it cannot read, and such an option stays closed, just like one that
  // gives false.
  const options = (isChoosing ? choiceOptions(node.data) : []).map((option) => ({
    ...option,
    isOpen: gateHolds(option.condition, run.state, world) === true,
  }));
  // After a refusal Step stays enabled, unless the refusal belongs to a choice, so the same node
  // can be tried again once the graph has been mended.
  const canStep = !asked && !isChoosing && last?.kind !== "terminal";

  // The button that was pressed is often gone with its step; the keyboard goes on from what comes in its place.
  const stage = useRef<HTMLDivElement>(null);
  // Depends on the run alone, so typing in the question form or other renders do not move the
  // focus.
  useEffect(() => {
    const focused = document.activeElement;
    // When a focused element is removed, the browser falls back to the body; a pressed button may
    // also still be there but disabled. In other cases the person has put the focus somewhere on
    // purpose, and it is left alone.
    if (focused !== document.body && !focused?.matches(":disabled")) return;
    // Takes the first enabled control in the stage, so closed options are passed over. If there is
    // none, the focus stays where it is.
    stage.current?.querySelector<HTMLElement>(":is(button, input, select):enabled")?.focus();
  }, [run]);

  // Two keys below matter. The question is keyed by the variable's name, so text typed for one
  // variable does not carry over to the next. Options are keyed by replay length and place, so two
  // choices in a row get new buttons, and options that share an id still have different keys.
  return (
    <aside className="hvk-pane hvk-sim" aria-label="Simulator">
      <div className="hvk-stack">
        <div className="hvk-pane__head">
          <h2 className="hvk-heading hvk-heading--small">Simulator</h2>
          <Button
            look="quiet"
            size="small"
            title="Go on by one node"
            disabled={!canStep}
            onClick={simulator.step}
          >
            Step
          </Button>
          <IconButton small icon="rotate-ccw" label="Restart" onClick={() => simulator.restart()} />
          <IconButton small icon="x" label="Close the simulator" onClick={simulator.close} />
        </div>
        <Select
          aria-label="Preset"
          value={setting.presetId ?? ""}
          options={[
            { value: "", label: "No preset" },
            ...presets.map(({ id, name }) => ({ value: id, label: `Preset: ${name}` })),
          ]}
          onChange={(presetId) => simulator.restart({ presetId })}
        />
        <Fold title="Who and where">
          {Object.values(SUBJECT_SCOPES).map(({ subject }) => (
            <EntryIdPicker
              key={subject}
              label={humanizeLabel(subject)}
              type={subject}
              value={setting.subjects[subject] ?? ""}
              onChange={(id) => simulator.restart({ subjects: { ...setting.subjects, [subject]: id } })}
            />
          ))}
        </Fold>
      </div>
      <div className="hvk-stack" aria-live="polite" ref={stage}>
        {said && (
          <div>
            {textOrEmpty(said.data["speaker"]) && (
              <p className="hvk-eyebrow" data-entry-type="character">
                {nameOf(textOrEmpty(said.data["speaker"]))}
              </p>
            )}
            <p className="hvk-sim__said">“{spoken(textOrEmpty(said.data["text"]))}”</p>
          </div>
        )}
        {run.isCircling && (
          <SeverityNotice severity="warn">
            The run went through many nodes without a line or a choice. The graph may lead round in a circle.
          </SeverityNotice>
        )}
        {last?.kind === "refused" && <SeverityNotice severity="warn">{REFUSALS[last.reason]}</SeverityNotice>}
        {asked ? (
          <ValueQuestion
            key={asked.name}
            variable={asked}
            onAnswer={(value) => simulator.answer(asked, value)}
          />
        ) : isChoosing ? (
          <div className="hvk-sim__options">
            <p className="hvk-field__label">{spoken(textOrEmpty(node.data["prompt"]))}</p>
            {options.map(({ id, label, isOpen }, place) => (
              <Button
                key={`${run.replay.length} ${place}`}
                className="hvk-sim__option"
                disabled={!isOpen}
                title={isOpen ? undefined : "Its condition does not hold."}
                onClick={() => simulator.play(id)}
              >
                {spoken(label) || id}
              </Button>
            ))}
            {!options.some(({ isOpen }) => isOpen) && (
              <SeverityNotice severity="warn">
                No option can be chosen, so the run cannot go on.
              </SeverityNotice>
            )}
          </div>
        ) : last?.kind === "terminal" ? (
          <>
            <SeverityNotice severity="ok">
              {last.outcome ? `The run has ended: ${last.outcome}` : "The run has ended."}
            </SeverityNotice>
            <Button onClick={() => simulator.restart()}>Play again</Button>
          </>
        ) : (
          <Button look="primary" onClick={() => simulator.play()}>
            {last ? "Continue" : "Play"}
          </Button>
        )}
      </div>
      <SimStateInspector
        run={run}
        variables={world.variables}
        host={host}
        hostId={simulator.hostId}
        onSelect={onSelect}
      />
      {findings}
    </aside>
  );
}

/**
 * The values are text because the answer passes through parseTypedInput like anything typed.
 */
const YES_OR_NO = [
  { value: "true", label: "Yes" },
  { value: "false", label: "No" },
];

/**
 * Calls onAnswer only with an answer that could be parsed, or with undefined when the person
 * leaves the field empty.
 */
function ValueQuestion({ variable, onAnswer }: { variable: Variable; onAnswer: (value: unknown) => void }) {
  // Held as text for every variable type and converted only on submit, so half-typed input such as
  // "-" raises no error.
  const [text, setText] = useState("");
  const [error, setError] = useState<string>();
  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and reload the page, and the run would
    // be lost.
    event.preventDefault();
    const typed = parseTypedInput(variable, text);
    // For an integer, " -5 " is passed on as the number -5, "2.5" shows "Enter a whole number."
    // and keeps the form open, and an empty field counts as unset.
    if (typed.kind === "invalid") setError(typed.message);
    else onAnswer(typed.kind === "value" ? typed.value : undefined);
  }
  const words = {
    label: `What is ${variable.name}?`,
    hint: "It has no value yet. Leave this empty to go on without one.",
    error,
  };
  // Decides between a list and a text field. A boolean gets Yes and No, an enum gets its own
  // values, and an enum without values falls back to typing, as other types do.
  const options = variable.type === "boolean" ? YES_OR_NO : variable.type === "enum" && variable.values;
  return (
    <form className="hvk-stack" onSubmit={submit}>
      {options ? (
        <SelectField {...words} options={options} value={text} onChange={(chosen) => setText(chosen ?? "")} />
      ) : (
        <TextField {...words} voice={false} value={text} onChange={setText} />
      )}
      <Button type="submit">Use this</Button>
    </form>
  );
}
