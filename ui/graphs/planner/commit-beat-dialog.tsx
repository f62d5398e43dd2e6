/*
 * Asks how a beat is to become an entry, and has commitBeat write it. The form starts from the
 * beat's title and from the links in it that have no entry yet, one row for each. On commit the
 * fields go to commitBeat together with a few functions that read the stores. A refusal comes back
 * as messages for the fields, while success hands the rows to the caller.
 */
import { useState } from "react";

import { slugify } from "../../../common/new-ids.ts";
import { isFreeEntryId } from "../../store/entry-index.ts";
import type { PlannerNode } from "../../store/rules/graphs/planner-graph.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { commitBeat, idForBeat, type CommitRefusal, type LinkRow } from "./commit-beat.ts";
import { beatLinks, distinctLinks } from "./planner-stats.ts";
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";

export interface CommitBeatDialogProps {
  beat: PlannerNode;
  text: string;
  /**
   * Gets each row as it stands in the form, unticked ones and untrimmed file names included;
   * withLinksTo filters and trims them itself.
   */
  onCommitted: (rows: readonly LinkRow[]) => void;
  onDismiss: () => void;
}

export function CommitBeatDialog({ beat, text, onCommitted, onDismiss }: CommitBeatDialogProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  // Read from the draft, so a level that was changed but not saved yet counts too.
  const spoilerLevel = useEditState(useEditController(), ({ draft }) => draft["spoiler_level"]);
  const types = schemas
    .filter(({ id }) => id !== "asset")
    .map(({ id, name }) => ({ value: id, label: name }));
  // The wanted type if there is a schema for it, else the first on offer, else the wanted word
  // itself. Without an "event" schema, a list that starts with "place" gives "place".
  const typeOr = (wanted: string) => schemaOf(schemas, wanted)?.id ?? types[0]?.value ?? wanted;
  const [name, setName] = useState(beat.data.title.trim());
  /** Follows the name until it is typed. */
  const [typedId, setId] = useState<string | null>(null);
  const [type, setType] = useState(typeOr("event"));
  // Built once, when the dialog mounts. A later change of `text` does not rebuild the rows, which
  // would undo what was typed in them.
  const [rows, setRows] = useState(() => linkRowsOf(beat, text, typeOr("character")));
  const [refusal, setRefusal] = useState<CommitRefusal | null>(null);
  /** As they were: after a half-failed commit the file name stays. */
  const [entries] = useState(() => useWorldStore.getState().entries);
  // Only null follows the name. A field that was emptied holds "", which stays and is refused as a
  // missing id. While it follows, another type can give another file name too.
  const id = typedId ?? idForBeat(name, type, entries);
  // Copies the list and the one row, as React state must not be changed in place. The index is the
  // row's place in the list drawn below.
  const changeRow = (index: number, change: Partial<LinkRow>) =>
    setRows(rows.with(index, { ...rows[index]!, ...change }));

  // An error thrown on the way reaches neither setRefusal nor onCommitted; it rejects the promise
  // that FormDialog gets from `onAct`.
  async function commit(): Promise<void> {
    setRefusal(null);
    // Noted before the first await. createEntry compares it each time, so that the remaining
    // entries do not land in a world opened meanwhile.
    const { path } = useWorldStore.getState();
    const refused = await commitBeat(
      { name, id, type, rows, body: text && `${text}\n` },
      {
        // Asks the store anew, not the `entries` kept above: commitBeat checks again before each
        // placeholder, when others have already been written.
        isFree: (ofType, wanted) => isFreeEntryId(useWorldStore.getState().entries, ofType, wanted),
        typeName: (ofType) => (schemaOf(schemas, ofType)?.name ?? ofType).toLowerCase(),
        createEntry(ofType, fields, body) {
          const world = useWorldStore.getState();
          if (world.path !== path) throw new Error("Another world was opened, so the rest was not made.");
          // What a hidden plan holds stays hidden when it becomes an entry.
          const secrecy = typeof spoilerLevel === "string" && { spoiler_level: spoilerLevel };
          return world.createEntry(ofType, { ...fields, ...secrecy }, body);
        },
      },
    );
    if (refused) setRefusal(refused);
    else onCommitted(rows);
  }

  return (
    <FormDialog
      wide
      title="Commit this beat"
      text="It becomes an entry of your world, with the beat’s text. The beat stays in the planner."
      actLabel="Make the entry"
      busyLabel="Making it…"
      onAct={commit}
      onDismiss={onDismiss}
      testId="commit-beat"
    >
      <TextField label="Name" value={name} onChange={setName} error={refusal?.name} data-autofocus />
      <div className="hvk-fields">
        <SelectField
          label="Type"
          value={type}
          options={types}
          allowEmpty={false}
          onChange={(chosen) => setType(chosen ?? type)}
        />
        <TextField label="File name" value={id} onChange={setId} error={refusal?.id} voice={false} />
      </div>
      {rows.length > 0 && (
        <div>
          <h3 className="hvk-heading hvk-heading--small">Links without an entry</h3>
          <p className="hvk-note">Each ticked one gets a placeholder, marked for follow-up.</p>
        </div>
      )}
      {rows.map((row, index) => (
        <div key={row.linkId} className="planner-link-row" role="group" aria-label={row.name}>
          <TickBox checked={row.create} onChange={(create) => changeRow(index, { create })}>
            {row.name}
          </TickBox>
          {row.create && (
            <div className="hvk-fields">
              <SelectField
                label="Type"
                value={row.type}
                options={types}
                allowEmpty={false}
                onChange={(chosen) => changeRow(index, { type: chosen ?? row.type })}
              />
              <TextField
                label="File name"
                value={row.id}
                onChange={(typed) => changeRow(index, { id: typed })}
                error={refusal?.rows?.get(row.linkId)}
                voice={false}
              />
            </div>
          )}
        </div>
      ))}
    </FormDialog>
  );
}

/**
 * Each link without an entry starts as a ticked row. distinctLinks gives an id once, which makes
 * `linkId` fit to be the key of a row and of its refusal. The file name is the slug of the link,
 * and where the two differ commitBeat rewrites the links in the new entry's text.
 */
function linkRowsOf(beat: PlannerNode, text: string, type: string): LinkRow[] {
  const { spoilerThreshold } = useSettingsStore.getState().view;
  // With the threshold, a link to an entry that was hidden when it was removed counts as existing,
  // so no row gives its name away.
  return distinctLinks(beatLinks(beat, text), useWorldStore.getState().entries, spoilerThreshold)
    .filter(({ exists }) => !exists)
    .map(({ id, label }) => ({ linkId: id, name: label, create: true, type, id: slugify(id) }));
}
