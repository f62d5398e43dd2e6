/*
 * Edits, lists and drafts briefs, each an instruction for one entry with up to two library
 * sources. BriefDialog turns its form into a brief with a settled id, BriefTable hands the chosen
 * row back to its caller, and DraftButton starts a run after asking about entries the world has
 * already. useUnwritten narrows a list of briefs to those still to be drafted, so its result suits
 * the button. Saving and removing go through callbacks, so the caller owns the list.
 */
import { useState } from "react";

import { counted, inWords } from "../../../../common/display-words.ts";
import type { BriefInput } from "../../../../common/studio/drafting.ts";
import { entryFactsKey, type PackSummary } from "../../../../common/studio/registry.ts";
import type { SourcePedigreeMeta } from "../../../../common/studio/research.ts";
import { hasText, isFilledText } from "../../../../common/unknown-values.ts";
import { nameKey } from "../../../ai/extraction/name-keys.ts";
import { choiceDialog } from "../../../services/dialogs.tsx";
import { matchPlannedEntry } from "../../../store/pack-run.ts";
import { useSchemasStore } from "../../../store/schemas-store.ts";
import { useSourceLibraryStore } from "../../../store/source-library-store.ts";
import { useLoaded } from "../../../store/world-data.ts";
import { useWorldStore } from "../../../store/world-store.ts";
import { Button } from "../../../widgets/button.tsx";
import { FormDialog } from "../../../widgets/form-dialog.tsx";
import { IconButton } from "../../../widgets/icon-button.tsx";
import { SelectField } from "../../../widgets/select-field.tsx";
import { TextAreaField } from "../../../widgets/text-area-field.tsx";
import { TextField } from "../../../widgets/text-field.tsx";
import { ANOTHER_RUN, isRunning, startBriefsRun, useDraftRun } from "../../draft-run/draft-run-store.ts";
import type { DraftBrief } from "../../drafting/entry-pipeline.ts";
import { isWritten, worldEntries } from "../../shared/pack-saves.ts";
import {
  keysInUse,
  memberKeyOf,
  membersIn,
  nameOfRow,
  plannedIdMaker,
  typeNameOf,
  typesOfPack,
} from "../../shared/studio-entries.ts";
import { PortionedTable, typeChoices } from "../../shared/studio-parts.tsx";

/**
 * Pairs useLoaded with the selection, so that the dialog and the table read the library in the
 * same way.
 */
export function useLibrarySources(): readonly SourcePedigreeMeta[] {
  useLoaded(useSourceLibraryStore);
  return useSourceLibraryStore((state) => state.sources);
}

/**
 * Unset ids are dropped first, so a brief with neither source gives an empty string and falls
 * through to "General knowledge". An id that the library lacks still gets a phrase of its own: a
 * lone "tide-lays" that was deleted reads "A source that is gone", not as if the brief had no
 * source.
 */
export const sourceTitles = (
  library: readonly SourcePedigreeMeta[],
  { source_a_id, source_b_id }: Omit<DraftBrief, "brief">,
): string =>
  [source_a_id, source_b_id]
    .filter(isFilledText)
    .map((id) => library.find((source) => source.id === id)?.title ?? "A source that is gone")
    .join(", ") || "General knowledge";

interface BriefDialogProps {
  pack: PackSummary;
  /** Null for a new one. */
  brief: BriefInput | null;
  /**
   * Only their types and ids are read, to keep a new id apart from planned ones. The brief being
   * edited may be among them, because an id that is already set is kept.
   */
  others: readonly BriefInput[];
  /**
   * The dialog closes only once this resolves. A rejection skips onClose, so the typed form stays
   * on screen.
   */
  onSave: (brief: BriefInput) => Promise<void>;
  onClose: () => void;
}

/** What one entry is to be written from. */
export function BriefDialog({ pack, brief, others, onSave, onClose }: BriefDialogProps) {
  const types = typesOfPack(
    pack,
    useSchemasStore((state) => state.schemas),
  );
  const sources = useLibrarySources().map(({ id, title }) => ({ value: id, label: title }));
  // The brief is read on the first render only, so a caller has to mount the dialog anew to edit
  // another one. A new brief starts with the pack's first type, or "" if it has none, and with an
  // empty entry_id, which tells save to make one.
  const [form, setForm] = useState<DraftBrief>(
    brief ?? { entry_id: "", entry_type: types[0]?.id ?? "", name: "", brief: "" },
  );
  // Merges into the form of the current render, so one event should make one call that carries all
  // its changes.
  const change = (part: Partial<DraftBrief>) => setForm({ ...form, ...part });
  async function save(): Promise<void> {
    // The source ids are taken out of the rest so that an unset one can be left off the saved
    // brief altogether. Spreading undefined or "" below adds no key.
    const { source_a_id, source_b_id, ...rest } = form;
    // Planned briefs count as well as the world's entries: an entry not yet drafted is missing
    // from the world, and its id could otherwise be given out twice.
    const taken = [
      ...keysInUse(worldEntries()),
      ...others.map(({ entry_type, entry_id }) => `${entry_type}/${entry_id}`),
    ];
    // The id is made from the name once, at the first save. Later changes of name or type keep it,
    // so the save still refers to the same brief and does not add a second.
    const entry_id = form.entry_id || plannedIdMaker(taken)(form.name);
    await onSave({
      ...rest,
      entry_id,
      name: form.name.trim(),
      ...(source_a_id && { source_a_id }),
      ...(source_b_id && { source_b_id }),
    });
    onClose();
  }
  return (
    <FormDialog
      title={brief ? `Brief for ${brief.name}` : "Plan an entry"}
      actLabel="Save"
      busyLabel="Saving…"
      canAct={hasText(form.name) && hasText(form.brief)}
      onAct={save}
      onDismiss={onClose}
      testId="cs-brief"
    >
      <TextField label="Name" autoFocus value={form.name} onChange={(name) => change({ name })} />
      <SelectField
        label="Entry type"
        allowEmpty={false}
        value={form.entry_type}
        options={typeChoices(types)}
        onChange={(entry_type = "") => change({ entry_type })}
      />
      <TextAreaField
        label="Brief"
        rows={4}
        value={form.brief}
        onChange={(text) => change({ brief: text })}
        hint="What the entry should tell, and what it should leave out."
      />
      <SelectField
        label="Draft from"
        allowEmpty
        emptyLabel="General knowledge"
        value={form.source_a_id}
        options={sources}
        onChange={(source_a_id) => change({ source_a_id })}
      />
      <SelectField
        label="Check against"
        allowEmpty
        emptyLabel="No second source"
        value={form.source_b_id}
        options={sources}
        onChange={(source_b_id) => change({ source_b_id })}
      />
    </FormDialog>
  );
}

/**
 * Generic so that onEdit and onRemove give back the caller's own row type, with any fields it has
 * beyond BriefInput.
 */
export function BriefTable<Brief extends BriefInput>(props: {
  label: string;
  briefs: readonly Brief[];
  disabled: boolean;
  onEdit: (brief: Brief) => void;
  onRemove: (brief: Brief) => void;
}) {
  // Both hooks run before the early return for an empty list, because React needs the same hooks
  // in the same order on each render.
  const schemas = useSchemasStore((state) => state.schemas);
  const library = useLibrarySources();
  if (props.briefs.length === 0) return <p className="hvk-note">None yet.</p>;
  return (
    <PortionedTable
      label={props.label}
      rows={props.briefs}
      rowKey={({ entry_type, entry_id }) => `${entry_type}/${entry_id}`}
      columns={[
        { key: "name", head: "Name", cell: ({ name }) => name },
        { key: "type", head: "Type", cell: ({ entry_type }) => typeNameOf(schemas, entry_type) },
        {
          key: "brief",
          head: "Brief",
          width: "40%",
          cell: ({ brief }) => <span className="studio-excerpt">{brief}</span>,
        },
        { key: "sources", head: "Sources", cell: (brief) => sourceTitles(library, brief) },
        {
          key: "actions",
          head: "",
          number: true,
          cell: (brief) => (
            <span className="studio-buttons">
              <IconButton
                small
                icon="pencil"
                label={`Edit ${brief.name}`}
                disabled={props.disabled}
                onClick={() => props.onEdit(brief)}
              />
              <IconButton
                small
                icon="trash-2"
                label={`Remove ${brief.name}`}
                disabled={props.disabled}
                onClick={() => props.onRemove(brief)}
              />
            </span>
          ),
        },
      ]}
    />
  );
}

/**
 * Starts a run for the given briefs, with a question first when some of them match entries that
 * are in the world but not in this pack.
 */
export function DraftButton({
  pack,
  briefs,
  label,
}: {
  pack: PackSummary;
  briefs: readonly DraftBrief[];
  /**
   * Also makes the button small. Without it the button shows how many briefs it would draft.
   */
  label?: string;
}) {
  const hasRun = useDraftRun(isRunning);
  // What joins a pack goes to the Marketplace, so an entry of the world never joins unasked.
  async function start(): Promise<void> {
    // Members and matches go through the same entryFactsKey, so the two can be compared as plain
    // set keys.
    const members = new Set(pack.entry_ids.map(entryFactsKey));
    // The world is read at the click, not at the last render. A brief with no match is new and a
    // match inside the pack is already a member, so neither needs the owner's consent.
    const joining = briefs.filter((brief) => {
      const match = matchPlannedEntry(brief, worldEntries());
      return match !== null && !members.has(entryFactsKey(match));
    });
    // With nothing to ask about, the whole list goes to the run, including briefs whose match is
    // already a member.
    if (joining.length === 0) return startBriefsRun(pack, briefs);
    const choice = await choiceDialog(
      `Your world has ${inWords(joining.map(({ name }) => name))} already. Such an entry is not drafted again.`,
      {
        title: "Add your own entries to the pack?",
        choices: [
          { id: "cancel", label: "Not now" },
          { id: "add", label: "Add them as they are" },
          { id: "skip", label: "Leave them out", primary: true },
        ],
        cancelId: "cancel",
      },
    );
    // Of five briefs with two joining, "add" passes all five, "skip" passes the other three, and
    // "cancel" starts nothing.
    if (choice !== "cancel")
      await startBriefsRun(
        pack,
        briefs.filter((brief) => choice === "add" || !joining.includes(brief)),
      );
  }
  return (
    <Button
      icon="sparkles"
      size={label ? "small" : "standard"}
      disabled={hasRun || briefs.length === 0}
      title={hasRun ? ANOTHER_RUN : undefined}
      onClick={() => void start()}
    >
      {label ?? `Draft ${counted(briefs.length, "entry", "entries")}`}
    </Button>
  );
}

/** The briefs whose entries the pack does not have in writing yet. */
export function useUnwritten<Brief extends BriefInput>(pack: PackSummary, briefs: readonly Brief[]): Brief[] {
  // Subscribes to the world's entries, so the result shrinks as soon as a drafted entry is
  // written.
  const written = membersIn(
    useWorldStore((world) => world.entries),
    pack.entry_ids,
  ).filter(isWritten);
  // Each written entry gives two keys, one by id and one by normalised name, both led by the type.
  // A character and a place that share a name therefore stay apart.
  const keys = new Set(
    written.flatMap((row) => [memberKeyOf(row), `${row.type}/${nameKey(nameOfRow(row))}`]),
  );
  // Either key is enough to count as written. If a brief planned as "salt-mother" was written
  // under another id but with the same type and name, the id key misses, the name key hits, and
  // the brief drops out.
  return briefs.filter(
    ({ entry_type: type, entry_id: id, name }) =>
      !keys.has(`${type}/${id}`) && !keys.has(`${type}/${nameKey(name)}`),
  );
}
