/*
 * The side panel for editing one beat: its title, text, marks, outgoing lines, linked entries,
 * picture and note, with ways to commit it to an entry or delete it. Shown values come from the
 * planner passed in, and changes go back through edit as functions of the current planner, so the
 * panel keeps no copy of the beat. Lines and LinkedEntries hold just the state of their own
 * pickers. Committing opens a dialog, and its result may rewrite links in the beat's text and
 * references.
 */
import { useState } from "react";

import { ImageAssetField } from "../../editing/assets/image-asset-field.tsx";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import type { PlannerNode } from "../../store/rules/graphs/planner-graph.ts";
import { shownEntryName } from "../../store/rules/visible-entries.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { CommitBeatDialog } from "./commit-beat-dialog.tsx";
import { withLinksTo, type LinkRow } from "./commit-beat.ts";
import {
  canConnect,
  changeBeat,
  connectBeats,
  setBeatText,
  type BeatChange,
  type Planner,
} from "./planner-edits.ts";
import { beatTitle, committedEntry, referencedId } from "./planner-stats.ts";
import { PlannerTextField } from "./planner-text-field.tsx";
import type { EditPlanner } from "./use-planner.ts";

export interface BeatInspectorProps {
  planner: Planner;
  beat: PlannerNode;
  /** It was just added, and waits for its title. */
  isNew: boolean;
  /**
   * Takes a function from the present planner to the next one, not a finished planner, so that two
   * edits in a row build on each other. Some calls add a text that names the field and the beat.
   */
  edit: EditPlanner;
  onSelectLine: (id: string) => void;
  onDelete: () => void;
}

export function BeatInspector(props: BeatInspectorProps) {
  const { planner, beat, isNew, edit, onDelete } = props;
  const { id, data } = beat;
  const plannerId = useEditController().id;
  // Texts are kept apart from the graph, by beat id, and a beat without one counts as empty.
  const text = planner.body.texts.get(id) ?? "";
  const committed = useWorldStore(({ entries }) => committedEntry(beat, entries, plannerId));
  const [isCommitting, setCommitting] = useState(false);
  // The text that goes with the edit is made from the changed fields: change({ title }) on a beat
  // "b1" gives "title of b1".
  const change = (fields: BeatChange) =>
    edit((now) => changeBeat(now, id, fields), `${Object.keys(fields).join()} of ${id}`);
  // Runs when the dialog has committed the beat. Both new values are worked out first, from the
  // text and references of this render, and each is then written by its own edit.
  const followPlaceholders = (rows: readonly LinkRow[]) => {
    setCommitting(false);
    const [linkedText, entry_refs] = [withLinksTo(rows, text), withLinksTo(rows, data.entry_refs)];
    if (linkedText !== text) edit((now) => setBeatText(now, id, linkedText));
    // Compared by identity, so the references are written back just when withLinksTo returns a
    // different list.
    if (entry_refs !== data.entry_refs) change({ entry_refs });
  };

  // A mark that is taken off is stored as undefined rather than false, so an unmarked beat has one
  // form. The title takes the focus when the beat is new, ready for typing.
  return (
    <>
      <div className="planner-stack">
        <TextField
          label="Title"
          value={data.title}
          onChange={(title) => change({ title })}
          autoFocus={isNew}
        />
        <PlannerTextField
          label="Text"
          rows={5}
          placeholder="What happens. Type [[ to link an entry."
          entryId={plannerId}
          value={text}
          onChange={(typed) => edit((now) => setBeatText(now, id, typed), `text of ${id}`)}
          data-testid="beat-text"
        />
        <div className="planner-chips">
          <TickBox
            checked={data.needs_work === true}
            onChange={(on) => change({ needs_work: on || undefined })}
          >
            Needs work
          </TickBox>
          <TickBox
            checked={data.collapsed === true}
            onChange={(on) => change({ collapsed: on || undefined })}
          >
            Collapsed
          </TickBox>
        </div>
      </div>
      <Lines {...props} />
      <section className="planner-stack">
        <LinkedEntries references={data.entry_refs ?? []} onChange={(entry_refs) => change({ entry_refs })} />
        <ImageAssetField
          label="Picture"
          optional
          entryId={plannerId}
          value={data.image_asset}
          onChange={(image_asset) => change({ image_asset })}
        />
        <TextAreaField
          label="Note"
          optional
          rows={2}
          value={data.note ?? ""}
          onChange={(note) => change({ note })}
        />
      </section>
      {committed && (
        <p className="hvk-note">
          Committed as <LinkToEntry id={committed.entry.id} />
        </p>
      )}
      <div className="planner-last">
        <Button size="small" icon="file-plus" onClick={() => setCommitting(true)}>
          Commit to an entry…
        </Button>
        <Button size="small" look="danger" icon="trash-2" onClick={onDelete}>
          Delete beat
        </Button>
      </div>
      {isCommitting && (
        <CommitBeatDialog
          beat={beat}
          text={text}
          onCommitted={followPlaceholders}
          onDismiss={() => setCommitting(false)}
        />
      )}
    </>
  );
}

/** Where the story goes from here. It is also how lines are drawn and reached without a mouse. */
function Lines({ planner: { graph }, beat, edit, onSelectLine }: BeatInspectorProps) {
  // This may name a beat that can no longer be chosen, so the code below uses target, which is
  // checked again on each render.
  const [wanted, setWanted] = useState<string>();
  // Holds all beats in graph order, including this one; the filter below decides which of them are
  // offered.
  const titles = new Map(graph.nodes.map((other) => [other.id, beatTitle(other)]));
  const lines = graph.edges.filter(({ source }) => source === beat.id);
  // canConnect is given just the lines that leave this beat, so lines between other beats have no
  // influence on what is offered here.
  const options = [...titles]
    .filter(([id]) => canConnect({ ...graph, edges: lines }, beat.id, id))
    .map(([value, label]) => ({ value, label }));
  // Becomes undefined once the wanted beat is no longer an option. The select is then empty again
  // and the button disabled, without any reset of the state.
  const target = options.find(({ value }) => value === wanted)?.value;
  // With no line to show and no beat to connect to, the whole section is left out.
  if (lines.length + options.length === 0) return null;
  // The buttons below the picker pass on the id of the line, not of the beat it leads to, so that
  // the line itself gets selected.
  return (
    <section className="planner-stack planner-stack--close" aria-label="Lines from this beat">
      {options.length > 0 && (
        <div className="planner-connect">
          <SelectField
            label="Leads to"
            emptyLabel="Choose a beat"
            value={target}
            options={options}
            onChange={setWanted}
          />
          <Button
            disabled={!target}
            onClick={() => target && edit((now) => connectBeats(now, beat.id, target))}
          >
            Connect
          </Button>
        </div>
      )}
      {lines.map((line) => (
        <Button
          key={line.id}
          size="small"
          look="quiet"
          icon="arrow-right"
          className="planner-line"
          onClick={() => onSelectLine(line.id)}
        >
          <span className="hvk-clip">
            {titles.get(line.target)}
            {line.label && <i> {line.label}</i>}
          </span>
        </Button>
      ))}
    </section>
  );
}

function LinkedEntries(props: { references: readonly string[]; onChange: (references: string[]) => void }) {
  const { references, onChange } = props;
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  // Has the same order and length as references, so an index into one is valid for the other. The
  // tags depend on this when they remove a link.
  const ids = references.map(referencedId);
  // Counts the links made since mounting. At 0 the picker does not take the focus, so opening the
  // panel leaves it where it was.
  const [linksMade, setLinksMade] = useState(0);
  // Tags are removed by place and not by id: taking the last from links to a, b and a leaves a and
  // b. toSpliced returns a new list, so the stored one is not changed. Where shownEntryName gives
  // no name, the tag shows the id.
  return (
    <div className="planner-stack planner-stack--close">
      <LinkPicker
        // Empty again for the next one, and the keyboard stays in it.
        key={linksMade}
        autoFocus={linksMade > 0}
        label="Linked entries"
        optional
        value={null}
        excludedIds={ids}
        onChange={(entry) => {
          if (!entry) return;
          setLinksMade(linksMade + 1);
          onChange([...references, wikiLink(entry.id)]);
        }}
      />
      {ids.length > 0 && (
        <div className="planner-chips">
          {ids.map((id, index) => (
            <Tag key={index} onRemove={() => onChange(references.toSpliced(index, 1))}>
              {shownEntryName(entries, id, threshold) ?? id}
            </Tag>
          ))}
        </div>
      )}
    </div>
  );
}
