/*
 * Shows which game systems a pack offers, how visible each field group is for each of them, and
 * the values of one chosen entry for editing in place. Ticks and visibility buttons run as one
 * piece of work at a time through useWork, which disables them while busy. Value cells do not use
 * it: each keeps its own draft and saves through a queue shared by all cells. The chosen entry
 * also decides the type whose fields are counted, added to or removed, so the table and dialogs
 * follow it.
 */
import { type ReactNode, useMemo, useState } from "react";

import { counted } from "../../../../common/display-words.ts";
import { groupVisibility } from "../../../../common/packs/game-systems.ts";
import { STORYTELLING_PROFILE } from "../../../../common/packs/vocabulary.ts";
import type { SchemaFieldDef } from "../../../../common/schemas.ts";
import type { PackSummary } from "../../../../common/studio/registry.ts";
import { isMapping, isText, listOrNone, messageOf } from "../../../../common/unknown-values.ts";
import { pluralNameOf } from "../../../editing/data-table/table-fields.ts";
import { isValueField } from "../../../entries/field-values.ts";
import { confirmLeaveScreen } from "../../../services/close-guard.ts";
import { fileIdOf, type LoadedEntry } from "../../../store/loaded-entry.ts";
import { isEmptyValue } from "../../../store/rules/stored-values.ts";
import { schemaOf, useSchemasStore } from "../../../store/schemas-store.ts";
import { useWorldStore } from "../../../store/world-store.ts";
import { Button } from "../../../widgets/button.tsx";
import { IconButton } from "../../../widgets/icon-button.tsx";
import { humanizeLabel } from "../../../widgets/labels.ts";
import { ProgressBar } from "../../../widgets/progress-bar.tsx";
import { SelectField } from "../../../widgets/select-field.tsx";
import { Table, type TableColumn } from "../../../widgets/table.tsx";
import { TextField } from "../../../widgets/text-field.tsx";
import { TickBox } from "../../../widgets/tick.tsx";
import { applyFieldEdits, editKeyIn, type StatisticsProfile, valueAtKey } from "../../shared/field-groups.ts";
import { changeManifest, entryNow, saveMember } from "../../shared/pack-saves.ts";
import {
  contentOf,
  haveSameContent,
  memberKeyOf,
  membersIn,
  nameOfRow,
  typeNameOf,
} from "../../shared/studio-entries.ts";
import { StudioSection } from "../../shared/studio-parts.tsx";
import { cellTextOf, readCellText } from "../../shared/typed-values.ts";
import { usePackProfiles } from "../../shared/use-pack-profiles.ts";
import { useSaveOnLeave } from "../../shared/use-save-on-leave.ts";
import { useWork, WorkNotice } from "../../shared/use-work.tsx";
import { AddFieldDialog, LastRemoval, RemoveFieldDialog } from "./field-dialogs.tsx";
import { planFieldRemoval, toggleGameSystem, withNextVisibility } from "./system-actions.ts";

/**
 * Keyed by the values groupVisibility returns; withNextVisibility moves a group from one to the
 * next.
 */
const VISIBILITY_WORDS = { on: "Shown", optional: "Optional", off: "Not offered" };

/**
 * The share, from 0 to 1, of this group's fields that hold a value, taken over all given entries
 * together and not averaged by entry. Two entries with three fields each make 6 values; 3 filled
 * give 0.5.
 */
function filledShare(group: StatisticsProfile, entries: readonly LoadedEntry[]): number {
  const values = entries.flatMap((row) => {
    const entry = contentOf(row);
    // A type without fields in this group adds no values, so it does not lower the share.
    return (group.fields.get(row.type) ?? []).map(
      (field) => !isEmptyValue(valueAtKey(entry, editKeyIn(group, field))),
    );
  });
  // With no values at all the divisor becomes 1 and the share 0; 0 / 0 would put NaN in the bar
  // and the percentage.
  return values.filter(Boolean).length / (values.length || 1);
}

export function GameSystemsTab({ pack }: { pack: PackSummary }) {
  const packId = pack.pack_id;
  const { templates, names, systems, groups } = usePackProfiles(pack);
  const schemas = useSchemasStore((state) => state.schemas);
  const entries = useWorldStore((world) => world.entries);
  // Assets are dropped and the rest sorted by name, which also sets the order of the "Values of"
  // list and the entry shown first.
  const members = useMemo(
    () =>
      membersIn(entries, pack.entry_ids)
        .filter(({ type }) => type !== "asset")
        .toSorted((one, other) => nameOfRow(one).localeCompare(nameOfRow(other))),
    [entries, pack.entry_ids],
  );
  const work = useWork();
  const [chosenKey, setChosenKey] = useState<string>();
  // One state for both dialogs, so they cannot be open together; the key "add" or "remove" tells
  // which it is. Only the field is kept for a removal: the plan is made during render, so its
  // counts follow the entries as they are now.
  const [dialog, setDialog] = useState<{ add: StatisticsProfile } | { remove: SchemaFieldDef } | null>(null);
  // Falls back to the first member when nothing is chosen yet or the chosen entry has left the
  // pack. It is undefined for a pack without members, and then the value section and dialogs are
  // not rendered.
  const row = members.find((one) => memberKeyOf(one) === chosenKey) ?? members[0];
  const type = row && schemaOf(schemas, row.type);
  // The entries behind the "Filled" column: those of the chosen entry's type, not the whole pack.
  const ofType = members.filter((one) => one.type === type?.id);
  // For the ticks and visibility buttons; a failure is reported with the assurance that nothing
  // was changed.
  const changeWith = (action: () => Promise<string | void>) =>
    work.start(action, (reason) => `${reason} Nothing was changed.`);
  // One column for each system the pack offers, with storytelling last. The "profile-" prefix
  // keeps a system's id from clashing with the fixed columns "name", "count" and "filled".
  const profileColumns = [...systems, STORYTELLING_PROFILE].map(
    (profile): TableColumn<StatisticsProfile> => ({
      key: `profile-${profile}`,
      head: names.get(profile) ?? humanizeLabel(profile),
      // A locked group reads "Shown" whatever the manifest says, and its button is disabled. For
      // the others the label comes from the pack prop, while the click computes the next step from
      // the manifest that changeManifest hands over.
      cell: ({ key, locked }) => (
        <Button
          size="small"
          icon={locked ? "lock" : undefined}
          disabled={locked || work.isBusy}
          title={locked ? "Universal fields are always shown" : "Shown → Optional → Not offered"}
          onClick={() =>
            changeWith(() => changeManifest(packId, (manifest) => withNextVisibility(manifest, key, profile)))
          }
        >
          {VISIBILITY_WORDS[locked ? "on" : groupVisibility(pack.manifest?.field_visibility, key, profile)]}
        </Button>
      ),
    }),
  );
  function fillCell(group: StatisticsProfile): ReactNode {
    const share = filledShare(group, ofType);
    // Without a chosen type there is nothing to count, so the words are fixed and the share beside
    // them is 0.
    const on = type ? counted(ofType.length, type.name, pluralNameOf(type)).toLowerCase() : "0 entries";
    return (
      <>
        <ProgressBar label={`${group.name}, filled`} value={share} />
        <p className="hvk-note">
          {Math.round(share * 100)}% of fields on {on}
        </p>
      </>
    );
  }
  return (
    <>
      <StudioSection
        title="Game systems"
        about="Each entry keeps the statistics of every system that the pack offers."
      >
        <div className="studio-ticks">
          {[...new Set([...templates.map(({ id }) => id), ...systems])].map((id) => (
            <TickBox
              key={id}
              checked={systems.includes(id)}
              disabled={work.isBusy}
              onChange={() => changeWith(() => toggleGameSystem(packId, id, names.get(id) ?? id))}
            >
              {names.get(id) ?? humanizeLabel(id)}
            </TickBox>
          ))}
        </div>
      </StudioSection>
      <StudioSection
        title="What customers see"
        about="The game system of a customer’s world picks the column."
      >
        <Table
          label="Field groups"
          rows={groups}
          rowKey={({ key }) => key}
          columns={[
            {
              key: "name",
              head: "Group",
              cell: ({ name, about }) => (
                <>
                  {name}
                  <p className="hvk-note">{about}</p>
                </>
              ),
            },
            {
              key: "count",
              head: "Fields",
              number: true,
              // Counts for the chosen entry's type, so choosing an entry of another type can
              // change this column. A group with no fields for the type shows 0.
              cell: ({ fields }) => fields.get(type?.id ?? "")?.length ?? 0,
            },
            { key: "filled", head: "Filled", cell: fillCell },
            ...profileColumns,
          ]}
        />
      </StudioSection>
      <WorkNotice work={work} />
      <LastRemoval packId={packId} work={work} />
      {row && type && (
        <>
          <div className="hvk-fields">
            <SelectField
              label="Values of"
              allowEmpty={false}
              value={memberKeyOf(row)}
              // A value that cannot be saved would go with its box.
              onChange={(key) => void confirmLeaveScreen().then((mayLeave) => mayLeave && setChosenKey(key))}
              options={members.map((one) => ({
                value: memberKeyOf(one),
                label: `${nameOfRow(one)} (${typeNameOf(schemas, one.type)})`,
              }))}
            />
          </div>
          {groups.map((group) => (
            <StudioSection
              key={group.key}
              title={group.name}
              actions={
                group.own && (
                  <Button size="small" icon="plus" onClick={() => setDialog({ add: group })}>
                    Add a field…
                  </Button>
                )
              }
            >
              <div className="hvk-fields">
                {group.fields.get(type.id)?.map((field) => (
                  <div key={memberKeyOf(row) + field.id} className="studio-field">
                    <ValueCell packId={packId} row={row} field={field} editKey={editKeyIn(group, field)} />
                    {group.own && (
                      <IconButton
                        small
                        icon="trash-2"
                        label={`Remove the field ${field.name}`}
                        disabled={work.isBusy}
                        onClick={() => setDialog({ remove: field })}
                      />
                    )}
                  </div>
                )) ?? <p className="hvk-note">No fields for this entry type.</p>}
              </div>
            </StudioSection>
          ))}
          {dialog && "add" in dialog && (
            <AddFieldDialog type={type} group={dialog.add} work={work} onClose={() => setDialog(null)} />
          )}
          {dialog && "remove" in dialog && (
            <RemoveFieldDialog
              packId={packId}
              removal={planFieldRemoval(type, dialog.remove, pack.entry_ids, entries)}
              work={work}
              onClose={() => setDialog(null)}
            />
          )}
        </>
      )}
    </>
  );
}

/** Cells are left one after the other faster than an entry is saved, and each save must build on the last. */
let lastCellSave: Promise<unknown> = Promise.resolve();

/**
 * Edits one field of one entry as a line of text. The parent's key joins entry and field, so
 * choosing another entry mounts new cells and no draft carries over to it.
 */
function ValueCell({
  packId,
  row,
  field,
  editKey,
}: {
  packId: string;
  row: LoadedEntry;
  field: SchemaFieldDef;
  editKey: string;
}) {
  // The draft. Null means the user has changed nothing since the last save, and the box shows the
  // stored value; an empty string is a real draft that clears the box.
  const [text, setText] = useState<string | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const stored = valueAtKey(contentOf(row), editKey);
  // Any one of these makes the cell read-only: a kind of field that is not a plain value, a stored
  // record, or a list with at least one record in it.
  const isStructured = !isValueField(field) || isMapping(stored) || listOrNone(stored).some(isMapping);
  // Resolves to null on success and to a sentence for the user otherwise. A failed saveMember is
  // turned into text rather than thrown, so the queue stays resolved and the next cell's save can
  // still run.
  async function save(typed: string): Promise<string | null> {
    const read = readCellText(field, typed);
    if ("problem" in read) return read.problem;
    // Read when this save's turn comes, not taken from the row prop. A save queued earlier may
    // have changed another field of the same entry, and building on the older row would write that
    // field back.
    const now = entryNow(row.type, fileIdOf(row));
    if (!now) return "This entry is no longer in the world. Nothing was saved.";
    try {
      // Skips the write when the value is already stored. Pressing Enter and then leaving the box
      // can commit the same draft twice, and the second turn then finds nothing to do.
      if (!haveSameContent(valueAtKey(contentOf(now), editKey), read.value))
        await saveMember(packId, now, applyFieldEdits(contentOf(now), [[editKey, read.value]]), "human");
    } catch (error) {
      return `${messageOf(error)} Your change is still here; save again.`;
    }
    // Clears the draft only if it is still the text that was saved. If "12" was sent and the box
    // now reads "123", the longer text stays as an unsaved draft.
    setText((latest) => (latest === typed ? null : latest));
    return null;
  }
  // True means nothing is left unsaved, either because there was no draft or because it was
  // stored; false means the problem is shown and the draft remains.
  async function commit(): Promise<boolean> {
    if (text === null) return true;
    // Waits for the save before it, from whichever cell. Leaving cell A and then B starts B's save
    // after A's has settled, so B reads an entry that holds A's value.
    const saving = lastCellSave.then(() => save(text));
    // Set before the await below, so a commit that comes meanwhile lines up behind this one and
    // not beside it.
    lastCellSave = saving;
    const failed = await saving;
    setProblem(failed);
    return failed === null;
  }
  // Must stay above the return for read-only cells, since React needs the same hooks on every
  // render and a stored value can become structured later.
  useSaveOnLeave(text !== null, commit);
  // A line would flatten a list of records or a text with paragraphs.
  if (isStructured || (isText(stored) && stored.includes("\n"))) {
    // Tells only whether there is a value, without showing it. There is no commit here, so this
    // box cannot overwrite what it hides.
    return (
      <TextField
        label={field.name}
        readOnly
        value={isEmptyValue(stored) ? "" : "Filled in"}
        hint="Edit this on the entry’s page."
        onChange={() => {}}
      />
    );
  }
  return (
    <TextField
      label={field.name}
      value={text ?? cellTextOf(stored)}
      error={problem}
      onChange={setText}
      onBlur={() => void commit()}
      onKeyDown={({ key }) => key === "Enter" && void commit()}
    />
  );
}
