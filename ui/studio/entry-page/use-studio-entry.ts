/** One entry being written in the studio: its unsaved edits, and the AI's suggestions for it. */
import { useEffect, useRef, useState } from "react";

import { inWords } from "../../../common/display-words.ts";
import { factFor, type WritingStatus } from "../../../common/studio/entry-facts.ts";
import { entryFactsKey, type PackEntryRef, type PackSummary } from "../../../common/studio/registry.ts";
import type { RunCost, WritingProposal, WritingProposalStatus } from "../../../common/studio/writing.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { draftOf, keptChanges, onTopOf } from "../../editing/form/entry-edit.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import {
  discardKeptDraft,
  keepDraft,
  loadKeptDraft,
  recoveryDraftKey,
  useEditorRecoveryStore,
} from "../../store/kept-drafts.ts";
import { isRowOf, type LoadedEntry } from "../../store/loaded-entry.ts";
import { keepReplaced } from "../../store/replaced-texts.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { targetOf } from "../drafting/field-regeneration.ts";
import { buildPipelineRunContext } from "../drafting/run-context.ts";
import {
  acceptFieldProposal,
  type FieldValue,
  suggestFields,
  takeBackProposal,
} from "../drafting/suggestions.ts";
import { useFillRunStep } from "../pack-page/fill/fill-runs.tsx";
import { applyFieldEdits, type EntryFieldRow, valueAtKey } from "../shared/field-groups.ts";
import { withWrittenEntries } from "../shared/pack-progress.tsx";
import { entryNow, isWritten, saveMember, tryFactsChange } from "../shared/pack-saves.ts";
import { contentOf, haveSameContent } from "../shared/studio-entries.ts";
import { readFieldText, type TypedValue, valueAsText } from "../shared/typed-values.ts";
import { usePackAnswer } from "../shared/use-answer.ts";
import { useSaveOnLeave } from "../shared/use-save-on-leave.ts";
import { failure, useWork } from "../shared/use-work.tsx";

/** What was typed into a box, or what a control gave. */
export type Given = { text: string } | { value: unknown };
/** With what the field held before. */
export type Edit = { field: EntryFieldRow; before: unknown; of: LoadedEntry | undefined } & Given;

/** Whether the row is that of the entry that was edited, and not of another one that has its file name now. */
const areOf = (edits: ReadonlyMap<string, Edit>, row: LoadedEntry): boolean =>
  [...edits.values()].every(({ of }) => isRowOf(of?.entry, row));

/**
 * Text is interpreted by the kind of its field and may come back as a problem instead of a value.
 * What a control gave is already a value and passes through.
 */
export const readEdit = (edit: Edit): TypedValue =>
  "text" in edit ? readFieldText(edit.field, edit.text, edit.before) : edit;

/**
 * Holds the state of one open entry and the actions on it. Suggesting, accepting, taking back and
 * marking first call settle, so they work on a saved entry and stop when the edits cannot be
 * saved. Rejecting a pending proposal leaves the edits alone.
 */
export function useStudioEntry(pack: PackSummary, { type, id }: PackEntryRef) {
  const packId = pack.pack_id;
  const key = entryFactsKey({ type, id });
  const row = useWorldStore(() => entryNow(type, id));
  const writing = usePackAnswer("writingRead", packId, useFillRunStep());
  const facts = usePackAnswer("entryFactsRead", packId);
  const work = useWork();
  // By field key. The map is replaced at each change and not altered in place, so renders and
  // effects notice it, and settle can compare its own map with a later one.
  const [edits, setEdits] = useState<ReadonlyMap<string, Edit>>(new Map());
  // In the order of asking, with the field now being written at the front.
  const [waitingFields, setWaitingFields] = useState<readonly string[]>([]);
  const [cost, setCost] = useState<RunCost | null>(null);
  // A ref and not state: the running request must see a stop that is pressed after it began, and
  // its closure would hold the old state.
  const isStopped = useRef(false);
  /** By proposal: what the person made of it before they accepted it. */
  const acceptedAs = useRef(new Map<string, FieldValue>());
  const world = useWorldStore(({ path }) => path);
  // Uses the id in the entry itself where there is a row, and the id from the route otherwise.
  const draftKey = recoveryDraftKey(world ?? "", type, row?.entry.id ?? id);
  useKeptEdits(draftKey, row, edits);

  function edit(field: EntryFieldRow, given: Given): void {
    const stored = row && valueAtKey(contentOf(row), field.key);
    // Works from the latest map, so several calls in a row, as restore makes, do not lose each
    // other's changes. Before stays as it was at the first change: a field that held "A" and was
    // typed to "AB" and then "ABC" keeps "A". It is looked up with has, because undefined is a
    // valid earlier value.
    setEdits((all) =>
      new Map(all).set(field.key, {
        field,
        before: all.has(field.key) ? all.get(field.key)?.before : stored,
        of: all.get(field.key)?.of ?? row,
        ...given,
      }),
    );
  }

  /** Brings back what was kept when Tavro last ended, each change into the box of its field. */
  async function restore(fields: readonly EntryFieldRow[], loadedAs: LoadedEntry): Promise<void> {
    const kept = await loadKeptDraft(draftKey);
    const changes = kept && keptChanges(kept, loadedAs);
    if (!changes || !row) return;
    const { body } = changes;
    // The kept changes are laid on the row as it is now, not on the one they were made from. A
    // draft without a change to the body takes the row's body.
    const restored = contentOf({ ...row, entry: draftOf(onTopOf(changes, row)), body: body ?? row.body });
    for (const field of fields) {
      const value = valueAtKey(restored, field.key);
      // Only fields that differ become edits. Otherwise each box would count as changed and be
      // saved again.
      if (haveSameContent(value, valueAtKey(contentOf(row), field.key))) continue;
      edit(field, field.kind === "widget" ? { value } : { text: valueAsText(value) });
    }
  }

  // The kept draft goes too, or the discarded edits would be offered again later.
  const discard = () => {
    setEdits(new Map());
    void discardKeptDraft(draftKey);
  };

  /** Throws a sentence when the edits cannot be saved; they are then still there. */
  async function settle(): Promise<void> {
    if (edits.size === 0) return;
    // Looked up afresh, because the row of this render may be older than what the world holds by
    // now.
    const now = entryNow(type, id);
    // An entry of the same name may have taken the place of the edited one, and must not receive
    // its edits.
    if (!now || !areOf(edits, now))
      throw new Error("This entry is no longer in the world. Nothing was saved.");
    // All edits are read before anything is saved, so one unreadable box keeps the whole set from
    // being stored in part.
    const values = [...edits].map(([field, one]) => {
      const read = readEdit(one);
      if ("problem" in read) throw new Error(`${read.problem} Nothing was saved.`);
      return [field, read.value] as const;
    });
    // Finds fields that someone else changed since typing began. With "A" as before, "B" in the
    // world and "C" typed, the field is listed and the person is asked. If the world still holds
    // "A", nothing is asked.
    const changed = [...edits.values()].filter(
      ({ field, before }) => !haveSameContent(valueAtKey(contentOf(now), field.key), before),
    );
    const question = {
      title: "Replace the other change?",
      okLabel: "Replace it",
      cancelLabel: "Not now",
      danger: true,
    };
    const names = inWords(changed.map(({ field }) => field.name));
    if (
      changed.length > 0 &&
      !(await confirmDialog(`${names} changed elsewhere while you were typing.`, question))
    )
      throw new Error("Nothing was saved.");
    // Has to come before the save, which overwrites the other text.
    if (changed.length > 0) await keepReplaced([now], "you replaced another change");
    await saveMember(packId, now, applyFieldEdits(contentOf(now), values), "human");
    const saved = entryNow(type, id) ?? now;
    // What was typed during the save stays, and now builds on what was saved.
    setEdits((all) => {
      // Each change makes a new edit object, so one that is not the object this save began with
      // was typed meanwhile. It gets the saved value as its before; otherwise the next settle
      // would take this save for somebody else's change.
      const later = [...all].filter(([field, one]) => edits.get(field) !== one);
      return new Map(
        later.map(([field, one]) => [field, { ...one, before: valueAtKey(contentOf(saved), field) }]),
      );
    });
    // Raises the status to "written" only from "empty" or "draft", so a status that the person set
    // beyond those is kept.
    if (isWritten(saved))
      await tryFactsChange(packId, {
        kind: "set",
        keys: [key],
        writing: "written",
        onlyIf: ["empty", "draft"],
      });
    facts.reload();
  }

  // Leaving waits for the save. A failure becomes a notice and the answer false, and the edits are
  // still there.
  useSaveOnLeave(
    edits.size > 0,
    () =>
      settle().then(
        () => true,
        (error: unknown) => {
          work.setNote(failure(messageOf(error)));
          return false;
        },
      ),
    discard,
  );

  const suggest = (fields: readonly EntryFieldRow[], ask: string) =>
    work.start(async () => {
      if (!row) return undefined;
      // Saved first, so the model reads what the person sees, and the edits do not later make the
      // field differ from the one the proposal was written for.
      await settle();
      const context = await buildPipelineRunContext(pack);
      // The writing state is read from the bridge at this point, so the run uses the current brief
      // and sources and not a copy the page may have held for a while.
      const run = {
        pack,
        context,
        ask,
        writing: await bridge().writingRead(packId),
        targets: fields.map((field) => targetOf(row, field)),
      };
      const keys = fields.map((field) => field.key);
      // Cleared for each run, or an earlier Stop would end this one before it began.
      isStopped.current = false;
      setWaitingFields(keys);
      // Finished and failed fields both leave the queue from the front: of three keys, one done
      // and one failed leaves the third. This relies on targets and keys having the same order.
      // The finally empties the queue even when the run throws.
      const { problems, spent, isCostLost } = await suggestFields({
        ...run,
        stopped: () => isStopped.current,
        onProgress: ({ done, failed }) => setWaitingFields(keys.slice(done + failed)),
        onWriting: writing.take,
      }).finally(() => setWaitingFields([]));
      // A run without a call leaves the cost of the last one on show.
      if (spent.calls > 0) setCost(spent);
      const lines = isCostLost
        ? [...problems, "The suggestion’s cost could not be added to the pack’s total."]
        : problems;
      return lines.length > 0 ? failure(lines.join(" ")) : undefined;
    });

  /** Throws a sentence when it cannot be accepted. */
  async function accept(proposal: WritingProposal, edited?: FieldValue): Promise<void> {
    // An unsaved edit to the same field is stored here, and acceptFieldProposal then sees the
    // difference and refuses, so what the person typed wins over the suggestion.
    await settle();
    const refusal = await acceptFieldProposal(packId, proposal, edited);
    // Thrown so that both callers stop: decide reports it through work, and the edit dialog stays
    // open.
    if (refusal !== null) throw new Error(refusal);
    // Remembered for a later undo, which must compare the field with this value and not with the
    // proposed one.
    if (edited) acceptedAs.current.set(proposal.id, edited);
    facts.reload();
    // Comes last, so a refused or failed save leaves the proposal pending.
    writing.take(await bridge().writingSetStatus(proposal.id, "accepted", packId));
  }

  const decide = (proposal: WritingProposal, status: WritingProposalStatus) =>
    work.start(async () => {
      if (status === "accepted") return accept(proposal);
      // Moving away from "accepted" first restores the old value. If that throws, the status stays
      // "accepted" and still agrees with the entry.
      if (proposal.status === "accepted") {
        await settle();
        await takeBackProposal(packId, proposal, acceptedAs.current.get(proposal.id));
      }
      writing.take(await bridge().writingSetStatus(proposal.id, status, packId));
    });

  const mark = (status: WritingStatus) =>
    work.start(async () => {
      // Saving can itself set the status to "written". The chosen status is sent afterwards, so it
      // is the one that stands.
      await settle();
      facts.take(await bridge().entryFactsUpdate({ kind: "set", keys: [key], writing: status }, packId));
    });

  // The status stays unset until the facts are read, and the page shows no status control until
  // then. It is worked out from the facts together with the current row. The proposals are those
  // of this entry alone, since the writing state covers the whole pack.
  return {
    row,
    writing,
    facts,
    work,
    edits,
    waitingFields,
    cost,
    edit,
    suggest,
    accept,
    decide,
    mark,
    status: facts.value && factFor(withWrittenEntries(facts.value, row ? [row] : []), key).writing,
    proposals: writing.value?.proposals.filter((one) => one.entry_type === type && one.entry_id === id) ?? [],
    save: () => work.start(settle),
    discard,
    draftKey,
    /** Whoever wrote on would write over the kept changes that are being offered. */
    isDeciding: useEditorRecoveryStore(({ waiting }) => waiting.has(draftKey)),
    restore,
    // Only raises the flag. It takes effect when the run next asks whether it was stopped.
    stop: () => (isStopped.current = true),
  };
}

/** Kept as the entry's own page keeps them, so that either page offers them back after a crash. */
function useKeptEdits(
  draftKey: string,
  row: LoadedEntry | undefined,
  edits: ReadonlyMap<string, Edit>,
): void {
  // Tells edits that were cleared from edits that never were. Without it, the first render, which
  // has none, would discard the draft left from last time before it could be offered.
  const isKept = useRef(false);
  useEffect(() => {
    // The edits belong to another entry than this row, so the draft is neither written nor
    // discarded.
    if (row && !areOf(edits, row)) return;
    if (edits.size > 0 && row) {
      // An edit that cannot be read yet is left out, and the others are still kept.
      const values = [...edits].flatMap(([field, one]) => {
        const read = readEdit(one);
        return "problem" in read ? [] : [[field, read.value] as const];
      });
      const { frontmatter, body } = applyFieldEdits(contentOf(row), values);
      // The entry as it was under the edits is kept beside them, so a later restore can tell what
      // was changed.
      const base = { entry: row.entry, body: row.body };
      keepDraft(draftKey, { loadedAs: row.byteHash, base, entry: frontmatter, body });
    } else if (isKept.current) void discardKeptDraft(draftKey);
    // Set after the check above, so that check still sees whether the previous pass had edits.
    isKept.current = edits.size > 0;
  }, [draftKey, row, edits]);
}

/**
 * Taken from the hook's return value, so components that receive the entry follow its shape
 * without a second declaration.
 */
export type StudioEntry = ReturnType<typeof useStudioEntry>;
