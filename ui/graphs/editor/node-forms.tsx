/*
 * Draws the form for one graph node: the node's type picks the fields, and a change to a field is
 * turned into a whole new data record for onChange. The form keeps no copy of the data, so a field
 * shows a change once the caller passes the changed node back in. Choice nodes hand their options
 * on to a nested list, which builds new arrays and reports them through the same patch. Text typed
 * for a condition is held elsewhere, under a place made from the node's id and, for options, the
 * option's id.
 */
import { useRef } from "react";
import { useNavigate } from "react-router";

import { isMapping, listOrNone, recordsIn } from "../../../common/unknown-values.ts";
import { KeptValue } from "../../editing/form/fields/kept-value.tsx";
import { isBlank, linkedId } from "../../store/rules/stored-shapes.ts";
import { WikiLinkTextField } from "../../editing/rich-text/wiki-link-text-field.tsx";
import { entryRoute } from "../../store/entry-route.ts";
import type { EntryGraphNode } from "../../store/rules/graphs/entry-graph.ts";
import { QUEST_STATES } from "../../store/rules/graphs/graph-words.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { ConditionEditor, useMovedConditions } from "../expressions/condition-editor.tsx";
import { ConsequenceEditor, ConsequenceList } from "../expressions/consequence-editor.tsx";
import { QUEST_STATE_LABELS } from "../expressions/expression-words.ts";
import { EntryIdPicker, WordSelect } from "../expressions/operand-picker.tsx";
import { Fold } from "../simulator/sim-rows.tsx";
import { freeId } from "./free-id.ts";

interface NodeFormProps {
  node: EntryGraphNode;
  /**
   * Gets the whole next data record, not just the keys that changed.
   */
  onChange: (data: EntryGraphNode["data"]) => void;
  /**
   * Shown for a subgraph reference; the other types leave it out.
   */
  cycleWarning: string | undefined;
}

export function NodeForm({ node: { id, type, data }, onChange, cycleWarning }: NodeFormProps) {
  const navigate = useNavigate();
  // Starts from the data of this render, so of two patches made in one handler the second would be
  // built without the first. Keys that depend on each other therefore go into one part, as marker
  // and objective do below.
  const patch = (part: object) => onChange(patchedRecord(data, part));
  // A missing or null value reads as "", so that text inputs get a string.
  const text = (key: string) => asText(data[key] ?? "");
  // Clearing such a field passes undefined instead of "". A single space is truthy and is kept as
  // typed.
  const optionalText = (key: string) => ({
    optional: true,
    value: text(key),
    onChange: (typed: string) => patch({ [key]: typed || undefined }),
  });
  // The value goes on unread: the editors that take these props accept unknown data and decide for
  // themselves what they can show.
  const part = (key: string) => ({
    hasSubjects: true,
    value: data[key],
    onChange: (value: unknown) => patch({ [key]: value }),
  });
  switch (type) {
    case "start":
      return <TextField label="Label" voice={false} {...optionalText("label")} />;
    case "end":
      return (
        <TextField
          label="Outcome"
          hint="Label surfaced in simulation reports + engine exports."
          voice={false}
          {...optionalText("outcome")}
        />
      );
    // The speaker is stored as a wiki link while the picker works with the bare id, so it is
    // unwrapped on the way in and wrapped again on the way out. Line text is not optional:
    // emptied, it is stored as "", not undefined.
    case "dialogue-line":
      return (
        <>
          <LinkPicker
            label="Speaker"
            optional
            value={linkedId(text("speaker")) || null}
            onChange={(entry) => patch({ speaker: entry ? wikiLink(entry.id) : undefined })}
          />
          <WikiLinkTextField
            label="Line text"
            rows={3}
            value={text("text")}
            onChange={(line) => patch({ text: line })}
          />
          <section className="hvk-stack">
            <h3 className="hvk-heading hvk-heading--small">Condition gate (optional)</h3>
            <ConditionEditor place={id} {...part("condition")} />
          </section>
          <section className="hvk-stack">
            <h3 className="hvk-heading hvk-heading--small">On-entry consequence (optional)</h3>
            <ConsequenceEditor {...part("consequence")} />
          </section>
        </>
      );
    case "choice":
      return (
        <>
          <TextField label="Prompt" {...optionalText("prompt")} />
          <ChoiceOptions nodeId={id} {...part("options")} />
        </>
      );
    case "condition":
      return <ConditionEditor place={id} {...part("condition")} />;
    case "consequence":
      return <ConsequenceList {...part("consequences")} />;
    // A marker that is not among the known words is shown as "start", but the data changes only
    // when someone picks one. The objective goes along in the same patch: choosing
    // "complete-objective" with none stored gives "", and any other marker sets it to undefined.
    case "quest-marker":
      return (
        <>
          <WordSelect
            label="Marker"
            words={QUEST_STATES}
            labels={QUEST_STATE_LABELS}
            value={QUEST_STATES.find((word) => word === data["marker"]) ?? "start"}
            onChange={(marker) =>
              patch({ marker, objective: marker === "complete-objective" ? text("objective") : undefined })
            }
          />
          {data["marker"] === "complete-objective" && (
            <TextField
              label="Objective"
              placeholder="objective key"
              voice={false}
              value={text("objective")}
              onChange={(objective) => patch({ objective })}
            />
          )}
        </>
      );
    case "subgraph-reference": {
      // Anything but "dialogue" counts as a quest, a missing type too. Picking another type
      // empties the target in the same patch, since the old id was chosen among entries of the
      // other type.
      const targetType = data["targetEntryType"] === "dialogue" ? "dialogue" : "quest";
      // With no target this is "", which also disables the button, so no route is built without an
      // id.
      const target = linkedId(text("targetEntry"));
      return (
        <>
          <WordSelect
            label="Target type"
            words={["quest", "dialogue"]}
            labels={{ quest: "Quest", dialogue: "Dialogue" }}
            value={targetType}
            onChange={(targetEntryType) => patch({ targetEntryType, targetEntry: "" })}
          />
          <EntryIdPicker
            label="Target entry"
            type={targetType}
            value={target}
            onChange={(targetEntry) => patch({ targetEntry })}
          />
          <Button
            size="small"
            title="Open the referenced entry"
            disabled={!target}
            onClick={() => void navigate(entryRoute(target, targetType))}
          >
            Open referenced graph
          </Button>
          {cycleWarning && <SeverityNotice severity="warn">{cycleWarning}</SeverityNotice>}
        </>
      );
    }
  }
}

interface ChoiceOptionsProps {
  /**
   * Becomes part of each condition's place, because option ids are made free within one node only.
   */
  nodeId: string;
  value: unknown;
  onChange: (options: unknown[]) => void;
}

/**
 * Places count within the stored array, entries that are not mappings included. These are shown as
 * kept values, so changing one option leaves the others where they were.
 */
function ChoiceOptions({ nodeId, value, onChange }: ChoiceOptionsProps) {
  const list = useRef<HTMLElement>(null);
  const moveConditions = useMovedConditions();
  // Something that is neither blank nor a list stays until it is cleared by hand, since adding an
  // option to it would overwrite it.
  if (!isBlank(value) && !Array.isArray(value)) {
    return <KeptValue label="Options" value={value} onClear={() => onChange([])} />;
  }
  const options = listOrNone(value);
  // Worked out anew with each render from the ids in use, so the id of a removed option can come
  // up again.
  const newId = freeId(
    "opt",
    recordsIn(options).map(({ id }) => id),
  );
  // With two options present the new one is labelled "Option 3".
  const add = () => {
    onChange([...options, { id: newId, label: `Option ${options.length + 1}` }]);
    // React draws the option first. Its own words take the place of the suggested ones.
    setTimeout(() => {
      // The new option is the last in the list, so its label is the last match. Inputs of
      // conditions and consequences lie outside .graph-option and are not counted. If the form is
      // gone by then, list.current is null and nothing is selected.
      const labels = list.current?.querySelectorAll<HTMLInputElement>(".graph-option input");
      labels?.item(labels.length - 1).select();
    });
  };
  return (
    <section ref={list} className="hvk-stack graph-branch">
      {options.map((option, place) => {
        const name = `Option ${place + 1}`;
        const remove = () => onChange(options.toSpliced(place, 1));
        if (!isMapping(option)) return <KeptValue key={place} label={name} value={option} onClear={remove} />;
        // Takes the key first and the value later, so that set("label") can be passed straight on
        // as a handler. Only the option at this place is replaced.
        const set = (key: string) => (part: unknown) =>
          onChange(options.with(place, patchedRecord(option, { [key]: part })));
        const { condition, consequence } = option;
        // Goes by the option's id and not by its place, so typed text stays with its option when
        // an earlier one is removed.
        const conditionPlace = `${nodeId} ${asText(option["id"])}`;
        // The key holds both place and id. When "a" is removed from "a", "b", the key "0 b" is
        // new, so "b" does not take over the fold or other state of "a".
        return (
          <div key={`${place} ${asText(option["id"])}`} className="hvk-stack">
            <div className="graph-option">
              <TextField label={name} value={asText(option["label"] ?? "")} onChange={set("label")} />
              <IconButton
                icon="x"
                label={`Remove option ${place + 1}`}
                onClick={() => {
                  // The next option that is added gets the same id.
                  moveConditions((one) => (one === conditionPlace ? null : one));
                  // This only reports the shorter list. Typed text is not part of it, which is why
                  // it is dropped separately above.
                  remove();
                }}
              />
            </div>
            <Fold title="Condition and consequence" opensAtFirst={Boolean(condition ?? consequence)}>
              <div className="hvk-stack">
                <ConditionEditor
                  place={conditionPlace}
                  hasSubjects
                  value={condition}
                  onChange={set("condition")}
                />
                <ConsequenceEditor hasSubjects value={consequence} onChange={set("consequence")} />
              </div>
            </Fold>
          </div>
        );
      })}
      <Button size="small" onClick={add}>
        + Add option
      </Button>
    </section>
  );
}
