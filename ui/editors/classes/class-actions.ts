/** What can be done to a character's classes: on the page each is saved at once, in the editor it waits for Save. */
import { dequal } from "dequal";
import { useState } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { isMapping, ownValue } from "../../../common/unknown-values.ts";
import type { EntryEditController } from "../../editing/form/edit-controller.ts";
import type { EntryRecord } from "../../store/loaded-entry.ts";
import {
  readClassAssignments,
  type ClassChoiceAnswer,
  type ClassContext,
} from "../../store/rules/classes/class-data.ts";
import { evaluateClasses } from "../../store/rules/classes/class-evaluation.ts";
import {
  answerClassChoice,
  assignClass,
  clearClassChoice,
  editClassValue,
  removeClassAssignment,
  resetClassStats,
  setClassDisplay,
  setClassLevel,
  setEffectiveStatValue,
  setOwnStatValue,
  setTotalLevelShown,
  type AnswerClassChoiceResult,
  type AssignClassResult,
} from "../../store/rules/classes/classes.ts";
import { sameEnumValue } from "../../store/rules/pick-lists.ts";
import { useWorldStore } from "../../store/world-store.ts";

/**
 * A change has to return a new character and leave the given one as it is. Both ways of applying
 * it compare before with after, so an edit in place would look like no change and be lost.
 */
type Change = (character: FrontMatter) => FrontMatter;

export interface StatActions {
  setEffective: (key: string, value: number) => Promise<void>;
  setOwnValue: (key: string, value: unknown) => Promise<void>;
  resetToDefaults: () => Promise<void>;
  heldValue: (listId: string, value: string, action: "add" | "remove") => Promise<void>;
}

/**
 * The same four stat actions serve page and editor; only the way a change is applied differs.
 * Classes are evaluated inside the change, so they rest on the character as it is when the change
 * runs, not when the button was drawn.
 */
function statActions(apply: (change: Change) => Promise<void>, context: ClassContext): StatActions {
  return {
    setEffective: (key, value) =>
      apply((character) => setEffectiveStatValue(character, evaluateClasses(character, context), key, value)),
    setOwnValue: (key, value) => apply((character) => setOwnStatValue(character, key, value)),
    resetToDefaults: () => apply(resetClassStats),
    // Only the classes are passed on for evaluation, without the character's edited values, so
    // earlier edits by hand cannot alter what counts as granted. A list the classes know nothing
    // of grants nothing.
    heldValue: (listId, value, action) =>
      apply((character) => {
        // Also a value that was taken away by hand is one that the classes grant.
        const fromClasses = evaluateClasses({ classes: character["classes"] }, context).heldValues.get(
          listId,
        );
        const isGranted = fromClasses?.some((held) => sameEnumValue(held.value, value)) ?? false;
        return editClassValue(character, listId, value, action, isGranted);
      }),
  };
}

/**
 * Writes to the draft and saves nothing. Only these two keys are carried over, so a change that
 * touched the classes themselves would not arrive here; a key that stayed equal is not patched.
 */
export function draftClassActions(controller: EntryEditController, context: ClassContext): StatActions {
  return statActions((change) => {
    const before = controller.draft;
    const after = change(before);
    for (const key of ["class_stats", "class_values"]) {
      if (!dequal(before[key], after[key])) controller.patch(key, after[key]);
    }
    return Promise.resolve();
  }, context);
}

/**
 * Gathers the reasons of both results, so a new reason does not compile until it has a sentence
 * below.
 */
type Refusal = Extract<AssignClassResult | AnswerClassChoiceResult, { ok: false }>["reason"];

const REFUSALS: Readonly<Record<Refusal, string>> = {
  "class-missing": "That class is no longer in this world.",
  "already-assigned": "This character has that class already.",
  "multiclass-disallowed": "In this world a character has one class at a time.",
  "assignment-missing": "This character no longer has that class.",
  "feature-missing": "The class no longer asks for this choice.",
  "not-a-choice": "The class no longer asks for this choice.",
  "too-many": "That is more than may be chosen here.",
  "not-offered": "One of those is not on offer here.",
};

/**
 * Throwing inside a change ends it before anything is written, and the sentence becomes the
 * error's message.
 */
function accepted(result: AssignClassResult | AnswerClassChoiceResult): FrontMatter {
  if (!result.ok) throw new Error(REFUSALS[result.reason]);
  return result.character;
}

/** A class that goes takes along what was entered for its stats; where the next one has them too, it stays. */
function withOwnStatsOf(before: FrontMatter, after: FrontMatter, context: ClassContext): FrontMatter {
  const own = before["class_stats"];
  // Goes through the stats of the new classes, not the old entries. With 14 entered for "str" and
  // 30 for "mana", a new class that has only "str" gets the 14, and the 30 is not copied.
  return evaluateClasses(after, context).stats.reduce((character, { key }) => {
    const entered = isMapping(own) ? ownValue(own, key) : undefined;
    return entered === undefined ? character : setOwnStatValue(character, key, entered);
  }, after);
}

export type ClassActions = ReturnType<typeof useClassActions>;

/** Each action throws its refusal as a sentence, and saves nothing then. */
export function useClassActions(characterId: string, context: ClassContext, allowMulticlass: boolean) {
  // Passed as an initializer, so one queue lasts as long as the component; a new one at each
  // drawing would not wait for earlier saves.
  const [queue] = useState(createKeyedQueue);
  // One after the other, each on what the one before has left: leaving a stat and pressing a button come at once.
  function apply(change: Change): Promise<void> {
    // The path is taken when the action is called, the world only when its turn comes. If another
    // world has been opened meanwhile, the two differ and the action fails instead of writing to a
    // character with the same id there.
    const { path } = useWorldStore.getState();
    return queue.run(characterId, async () => {
      const world = useWorldStore.getState();
      const row = world.path === path ? world.getEntryById(characterId, "character") : undefined;
      if (!row) throw new Error("The character is no longer in the open world.");
      const entry = change(row.entry) as EntryRecord;
      // A change without effect writes nothing. Waiting here holds the queue until the save is
      // done, so the next action reads its result.
      if (!dequal(entry, row.entry)) await world.updateEntry({ ...row, entry });
    });
  }
  return {
    ...statActions(apply, context),
    assign: (classId: string, level: number) =>
      apply((character) => accepted(assignClass(character, context, classId, level, { allowMulticlass }))),
    setLevel: (assignmentId: string, level: number) =>
      apply((character) => setClassLevel(character, context, assignmentId, level)),
    answer: (assignmentId: string, featureId: string, answer: ClassChoiceAnswer) =>
      apply((character) => accepted(answerClassChoice(character, context, assignmentId, featureId, answer))),
    // This goes without the check for a refusal, as do level and removal: they return the
    // character itself, not a result that may say no.
    clearAnswer: (assignmentId: string, featureId: string) =>
      apply((character) => clearClassChoice(character, context, assignmentId, featureId)),
    remove: (assignmentId: string) =>
      apply((character) => removeClassAssignment(character, context, assignmentId)),
    // All steps form one change and so one save. If the new class is refused, the error comes
    // before saving, and the character keeps the old class.
    replace: (assignmentId: string, classId: string, level: number) =>
      apply((character) => {
        // Has to be read before the removal, since the assignment that carries it is gone
        // afterwards.
        const display = readClassAssignments(character).find(({ id }) => id === assignmentId)?.display;
        const without = removeClassAssignment(character, context, assignmentId);
        const replaced = accepted(assignClass(without, context, classId, level, { display }));
        // Compares with the character from before the removal, because the entered stats may
        // already be missing from the later ones.
        return withOwnStatsOf(character, replaced, context);
      }),
    setDisplay: (assignmentId: string, display: string) =>
      apply((character) => setClassDisplay(character, assignmentId, display)),
    setShowTotal: (isShown: boolean) => apply((character) => setTotalLevelShown(character, isShown)),
  };
}
