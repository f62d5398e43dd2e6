/** Suggestions for a pack's fields, from the request to the accepted value. */
import { create } from "zustand";

import type { PackSummary } from "../../../common/studio/registry.ts";
import type { WritingProposal, WritingState } from "../../../common/studio/writing.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { markOpenWorld } from "../../store/open-world.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { bookAnswer, type PaidAnswer } from "../shared/ai-spend.ts";
import { applyFieldEdits, IDENTITY_KEYS } from "../shared/field-groups.ts";
import {
  ENTRY_LEFT_PACK,
  entryNow,
  isWritten,
  markAsDraft,
  saveMember,
  warnOfFacts,
} from "../shared/pack-saves.ts";
import { failureOf } from "../shared/use-work.tsx";
import { contentOf, fieldValueOf, haveSameContent, memberKeyOf } from "../shared/studio-entries.ts";
import {
  regenerateField,
  type RegenerationProgress,
  type RegenerationTarget,
  runFieldRegeneration,
} from "./field-regeneration.ts";
import { composeFieldInstruction, detailBudget, groundingRules, sourcesInUse } from "./grounding.ts";
import { createAuthorBrokerDispatcher, type PipelineRunContext } from "./run-context.ts";

/**
 * The object itself identifies the run in the store, so it must be the same object from start to
 * end. While it runs, onWriting receives the pack's new writing state after each booked cost and
 * each recorded proposal.
 */
export interface SuggestionRun {
  pack: PackSummary;
  context: PipelineRunContext;
  writing: WritingState;
  targets: readonly RegenerationTarget[];
  ask?: string;
  stopped: () => boolean;
  onProgress: (progress: RegenerationProgress) => void;
  onWriting?: (writing: WritingState) => void;
}

/** The runs that wait for an answer, on whatever page they were begun. */
const useSuggesting = create<{ runs: readonly SuggestionRun[] }>()(() => ({ runs: [] }));
// Clears the display only. A run that is still going notices the other world through its own mark
// in suggestInTurn.
resetWithWorld(() => useSuggesting.setState({ runs: [] }));

/**
 * The selector gives a boolean, so a component renders again when the answer flips and not for
 * each run that is added or removed.
 */
export const useIsSuggesting = (packId: string): boolean =>
  useSuggesting(({ runs }) => runs.some(({ pack }) => pack.pack_id === packId));

/**
 * The run is listed before the first await and taken off in finally, so a run that throws does not
 * leave its pack marked as busy.
 */
export async function suggestFields(run: SuggestionRun): ReturnType<typeof suggestInTurn> {
  useSuggesting.setState(({ runs }) => ({ runs: [...runs, run] }));
  try {
    return await suggestInTurn(run);
  } finally {
    // Compares by identity, so of two runs for one pack each removes only itself. After a change
    // of world the list is already empty and this changes nothing.
    useSuggesting.setState(({ runs }) => ({ runs: runs.filter((one) => one !== run) }));
  }
}

async function suggestInTurn(run: SuggestionRun): Promise<RegenerationProgress & { isCostLost: boolean }> {
  const { pack, context, writing } = run;
  // Taken before anything is awaited. Booking, recording and the stop check all compare against
  // this moment.
  const isSameWorld = markOpenWorld();
  const sources = sourcesInUse(writing.sources);
  const instruction = composeFieldInstruction(run.ask ?? "", writing.brief, groundingRules(sources));
  const maxTokens = detailBudget(writing.brief.detail);
  // Once true it stays true: one cost that could not be booked is enough to warn about the whole
  // run.
  let isCostLost = false;
  // Does not throw when booking fails, so an answer that was paid for is still used. A changed
  // world counts as a lost cost too, since the total would go to a pack of the wrong world.
  async function book(answer: PaidAnswer): Promise<void> {
    const total = isSameWorld() ? await bookAnswer(answer, pack.pack_id).catch(() => null) : null;
    if (total) run.onWriting?.(total);
    else isCostLost = true;
  }
  const progress = await runFieldRegeneration(run.targets, {
    async regenerate({ entryType, entryId, field }) {
      // Looked up when the turn of each target comes, so the model sees what was saved meanwhile,
      // and an entry that is gone costs no call.
      const row = entryNow(entryType, entryId);
      if (!row) return { ok: false, message: ENTRY_LEFT_PACK };
      const dispatch = createAuthorBrokerDispatcher(entryId);
      const result = await regenerateField(contentOf(row), field, {
        instruction,
        dispatch,
        context,
        maxTokens,
      });
      // Booked whether or not the result is ok, because an answer that is of no use may still have
      // cost something.
      if (result.spent) await book(result.spent);
      return result;
    },
    async record(proposal) {
      // The answer can arrive after another world was opened, and the proposal must not be written
      // there.
      if (!isSameWorld()) throw new Error("Another world was opened.");
      const state = await bridge().writingAddProposals([proposal], pack.pack_id);
      run.onWriting?.(state);
    },
    // A change of world ends the run just as the person's own stop does.
    stopped: () => run.stopped() || !isSameWorld(),
    onProgress: run.onProgress,
    sourceIds: sources.map(({ id }) => id),
  });
  return { ...progress, isCostLost };
}

/** Without a value, the field is cleared. */
export type FieldValue = { value: unknown };

const proposedBy = ({ proposed }: WritingProposal): FieldValue => ({ value: proposed });

/** Gives the field back what it held before the value was accepted. Throws when either is no longer there. */
export async function takeBackProposal(
  packId: string,
  proposal: WritingProposal,
  accepted = proposedBy(proposal),
): Promise<void> {
  const { entry_type: type, entry_id: id, field, before } = proposal;
  const row = entryNow(type, id);
  // Compares with what was really accepted. If "New" was proposed and the person saved "Newer",
  // the caller must pass "Newer", or the check fails against the default.
  const isThere = row && haveSameContent(fieldValueOf(contentOf(row), field), accepted.value);
  // Identity keys, and proposals that hold no earlier value, are turned away with the same
  // sentence.
  if (!isThere || IDENTITY_KEYS.has(field) || before === undefined)
    throw new Error("This was changed since you accepted it, so it stays as it is.");
  // An earlier value of "" means that the field was empty, so it is cleared rather than given an
  // empty text.
  const value = before === "" ? undefined : before;
  await saveMember(packId, row, applyFieldEdits(contentOf(row), [[field, value]]), "human");
}

/**
 * Saves the proposed value, or what the person made of it, unless the field was changed since it was asked for. Answers why
 * not, or null.
 */
export async function acceptFieldProposal(
  packId: string,
  proposal: WritingProposal,
  { value } = proposedBy(proposal),
): Promise<string | null> {
  const { entry_type: type, entry_id: id, field } = proposal;
  const row = entryNow(type, id);
  if (!row) return `${id} is no longer in this world. Nothing was changed.`;
  // The writing file lies in the world, where anybody may have edited it.
  if (IDENTITY_KEYS.has(field)) return `"${field}" says who the entry is, so it is never regenerated.`;
  const entry = contentOf(row);
  // The proposal was written for the value held in before. If that was "A" and the field now says
  // "B", accepting would wipe out "B" unseen, so the answer is a refusal.
  if (!haveSameContent(fieldValueOf(entry, field), proposal.before)) {
    return `"${field}" was changed while the AI was working. Your edit is kept; regenerate again if you still want a new version.`;
  }
  try {
    // Saved as the AI's work even when the person reworded it. Taking it back is saved as "human".
    await saveMember(packId, row, applyFieldEdits(entry, [[field, value]]), "ai");
  } catch (error) {
    // A failed save is answered as a sentence like the other refusals, so callers have one kind of
    // answer to handle.
    return failureOf(error, `${messageOf(error)} Nothing was changed.`).text;
  }
  // The row read before the save decides: an entry not yet written becomes a draft. The value is
  // already stored by now, so a failure here only warns.
  if (!isWritten(row)) await markAsDraft(packId, memberKeyOf(row)).catch(warnOfFacts);
  return null;
}
