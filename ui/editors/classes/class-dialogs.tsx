/** Every change of class says what it will do before it is made. */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import {
  classIdOf,
  readClassAssignments,
  readClassDefinition,
  type ClassContext,
  type ClassFeature,
  type ClassStatDef,
} from "../../store/rules/classes/class-data.ts";
import {
  classNameOf,
  type ClassEvaluation,
  type EvaluatedAssignment,
  type EvaluatedFeature,
} from "../../store/rules/classes/class-evaluation.ts";
import {
  previewClassAddition,
  previewClassLevelChange,
  previewClassRemoval,
  type ClassRemovalPreview,
} from "../../store/rules/classes/class-previews.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { ChoiceDialog } from "./choice-dialog.tsx";
import type { ClassActions } from "./class-actions.ts";
import { featureSummary } from "./class-edits.ts";
import type { ClassDialog } from "./class-panel.tsx";
import { differenceLines, findChoiceByFeature } from "./class-sheet.ts";
import { useClassContext, useIsEntryShown } from "./use-class-context.ts";

export interface ClassDialogsProps {
  dialog: ClassDialog;
  character: FrontMatter;
  sheet: ClassEvaluation;
  actions: ClassActions;
  onClose: () => void;
}

/**
 * Picks the dialog for the request. The request holds only ids, which are looked up in the current
 * sheet at each render, so a dialog whose assignment or choice has gone from the sheet shows
 * nothing instead of stale data.
 */
export function ClassDialogs({ dialog, ...shared }: ClassDialogsProps) {
  // Adding and replacing share one dialog; `replaced` tells which of the two it is.
  if (dialog.kind === "add") return <AddClassDialog {...shared} replaced={undefined} />;
  const { assignments } = shared.sheet;
  if (dialog.kind === "choice") {
    const choice = findChoiceByFeature(assignments, dialog.assignmentId, dialog.featureId);
    return choice && <ChoiceDialog choice={choice} actions={shared.actions} onClose={shared.onClose} />;
  }
  // Adding needs no assignment and a choice finds its own, so this lookup comes after both. The
  // kinds below all change an assignment that the character already has.
  const held = assignments.find(({ assignment }) => assignment.id === dialog.assignmentId);
  if (!held) return null;
  if (dialog.kind === "replace") return <AddClassDialog {...shared} replaced={held} />;
  if (dialog.kind === "remove") return <RemoveClassDialog {...shared} held={held} />;
  return <LevelDialog {...shared} held={held} first={dialog.level} />;
}

type Shared = Omit<ClassDialogsProps, "dialog">;
/**
 * Spread into the two form dialogs. The remove dialog is built without a form and takes only the
 * failure text from here.
 */
const SAVING = { busyLabel: "Saving…", failure: "Nothing was saved." };

function AddClassDialog({
  character,
  actions,
  onClose,
  replaced,
}: Shared & { replaced: EvaluatedAssignment | undefined }) {
  const context = useClassContext();
  const isShown = useIsEntryShown("class");
  const [classId, setClassId] = useState<string>();
  // A replacement starts at the level of the class it replaces, a new class at 1. Undefined stands
  // for an emptied number field.
  const [wanted, setLevel] = useState<number | undefined>(replaced?.level ?? 1);
  // What goes with the old class, worked out on the character as it is now. It does not depend on
  // the class picked, so it stays the same while the user tries several.
  const removal = replaced && previewClassRemoval(character, context, replaced.assignment.id);
  // Includes the class being replaced, so a class cannot be replaced by itself.
  const held = new Set(readClassAssignments(character).map(classIdOf));
  // Leaves out classes already held and those that may not be shown, then sorts by the label the
  // user reads and not by id.
  const options = [...context.classes]
    .filter(([id]) => !held.has(id) && isShown(id))
    .map(([id, entry]) => ({ value: id, label: classNameOf(entry, id) }))
    .toSorted((one, other) => one.label.localeCompare(other.label));
  // Null until a class is chosen. The preview may be worked out for a level that is not valid yet;
  // `isLevel` below keeps the gains from showing and the button from acting in that case.
  const preview = classId === undefined ? null : previewClassAddition(character, context, classId, wanted);
  // Before a class is chosen both lists are empty. `levels.length` is then 0, which the level
  // field and `isLevelOf` take as no upper limit.
  const { stats = [], levels = [] } = preview ? readClassDefinition(preview.cls) : {};
  const isLevel = isLevelOf(wanted, levels.length);
  const labels = (defs: readonly ClassStatDef[]) => defs.map(({ label }) => label);
  return (
    <FormDialog
      {...SAVING}
      title={replaced ? `Replace ${replaced.className}` : "Add a class"}
      actLabel={replaced ? "Replace class" : "Add class"}
      canAct={preview !== null && isLevel}
      onAct={async () => {
        // `canAct` already demands a class and a valid level. The check is repeated because the
        // compiler cannot know that here, and both actions need defined values.
        if (classId === undefined || wanted === undefined) return;
        // The dialog closes only after the save has finished. If the action rejects, `onClose` is
        // not reached and what was chosen stays on screen.
        await (replaced
          ? actions.replace(replaced.assignment.id, classId, wanted)
          : actions.assign(classId, wanted));
        onClose();
      }}
      onDismiss={onClose}
      testId="add-class"
    >
      <div className="hvk-fields">
        <SelectField
          label="Class"
          value={classId}
          options={options}
          emptyLabel="Choose"
          onChange={setClassId}
        />
        <LevelField value={wanted} most={levels.length} onChange={setLevel} />
      </div>
      {options.length === 0 && (
        <p className="hvk-note">
          {context.classes.size === 0
            ? "This world has no classes yet. "
            : "There is no other class to take. "}
          <Button
            look="link"
            onClick={() => {
              // Closes this dialog first, so that it is not left open over the new entry being
              // started.
              onClose();
              useUiStore.getState().startNewEntry({ type: "class" });
            }}
          >
            Make a class…
          </Button>
        </p>
      )}
      {preview && isLevel && (
        <Changes
          groups={[
            ["New stats", labels(preview.newStats)],
            ["Shared stats", labels(preview.sharedStats)],
            ["Gains", preview.features.flatMap(({ features }) => summaries(features, context, stats))],
          ]}
        />
      )}
      {preview && removal && <Changes groups={lossesOf(removal, context, isShown, stats)} />}
    </FormDialog>
  );
}

function LevelDialog({
  character,
  sheet,
  actions,
  onClose,
  held,
  first,
}: Shared & { held: EvaluatedAssignment; first: number }) {
  const context = useClassContext();
  const isShown = useIsEntryShown("class");
  // Starts at the level the request asked for, not at the one held, so the changes can be shown as
  // soon as the dialog opens.
  const [wanted, setLevel] = useState<number | undefined>(first);
  const { id } = held.assignment;
  // Null for an empty, fractional or out-of-range level. The changes are then hidden and the
  // button cannot act.
  const preview = isLevelOf(wanted, held.levels.length)
    ? previewClassLevelChange(character, context, id, wanted)
    : null;
  const isUp = preview?.direction === "up";
  // Stats of the whole sheet, not just of this class, since a feature may affect a stat that
  // another class defines. The recalculated values are cut down to these keys as well.
  const defs = sheet.stats.map(({ def }) => def);
  const named = (items: readonly EvaluatedFeature[]) =>
    summaries(
      items.map(({ feature }) => feature),
      context,
      defs,
    );
  // `canAct` compares `after` with the character by identity: a preview that hands back the same
  // object counts as no change. The fallback to `held.level` in `onAct` only satisfies the
  // compiler, since a preview exists only for a defined level.
  return (
    <FormDialog
      {...SAVING}
      title={`${held.className}, level ${held.level}`}
      actLabel={
        preview && preview.direction !== "same"
          ? `Go ${preview.direction} to level ${preview.to}`
          : "Set the level"
      }
      canAct={preview !== null && preview.after !== character}
      onAct={() => actions.setLevel(id, wanted ?? held.level).then(onClose)}
      onDismiss={onClose}
      testId="class-level"
    >
      <LevelField value={wanted} most={held.levels.length} onChange={setLevel} />
      {preview && (
        <Changes
          groups={[
            [isUp ? "Gains" : "Loses", named(preview.grants)],
            [isUp ? "To choose" : "Choices undone", named(preview.choices)],
            ["Classes that go", classNames(preview.removedAssignments, isShown)],
            [
              "Stats",
              differenceLines(preview.recalculated.filter(({ key }) => defs.some((def) => def.key === key))),
            ],
          ]}
        />
      )}
    </FormDialog>
  );
}

/**
 * Asks before removing and lists what goes. It has no form, so it tracks the busy state and the
 * failure itself through `useAttempt`, and the focus mark sits on "Keep" rather than on the button
 * that removes.
 */
function RemoveClassDialog({ character, actions, onClose, held }: Shared & { held: EvaluatedAssignment }) {
  const context = useClassContext();
  const isShown = useIsEntryShown("class");
  const { isBusy, problem, attempt } = useAttempt();
  const preview = previewClassRemoval(character, context, held.assignment.id);
  if (!preview) return null;
  // `onClose` hangs on the finished removal, so after a failure the dialog stays open and shows
  // the problem.
  const remove = () => attempt(() => actions.remove(held.assignment.id).then(onClose), SAVING.failure);
  return (
    <AppDialog
      title={`Remove ${held.className}?`}
      onClose={onClose}
      actions={
        <>
          <Button look="quiet" data-autofocus onClick={onClose}>
            Keep
          </Button>
          <Button look="danger-primary" busy={isBusy} busyLabel="Saving…" onClick={() => void remove()}>
            Remove class
          </Button>
        </>
      }
    >
      <DialogText>{`The character loses its ${counted(held.level, "level")} and what they gave.`}</DialogText>
      <div className="hvk-dialog__form">
        <Changes
          groups={[...lossesOf(preview, context, isShown), ["Stats", differenceLines(preview.recalculated)]]}
        />
        {problem && <SeverityNotice severity="danger">{problem}</SeverityNotice>}
      </div>
    </AppDialog>
  );
}

/** A class without levels of its own can be had at any. */
function isLevelOf(level: number | undefined, most: number): level is number {
  // Of a class with 2 levels, 2 passes and 3 does not; with `most` at 0, 3 passes too. An
  // undefined level, 0 and 2.5 fail in either case. As a type guard it also rules out undefined
  // for the callers.
  return level !== undefined && Number.isInteger(level) && level >= 1 && (most === 0 || level <= most);
}

function LevelField(props: {
  value: number | undefined;
  /**
   * How many levels the class has. 0 leaves `max` out of the field, in step with `isLevelOf`.
   */
  most: number;
  onChange: (level: number | undefined) => void;
}) {
  const { value, most, onChange } = props;
  return (
    <NumberField
      label="Level"
      field={{ min: 1, integer_only: true, ...(most > 0 && { max: most }) }}
      value={value === undefined ? "" : String(value)}
      onChange={onChange}
    />
  );
}

/**
 * A heading with its lines. Callers may pass groups without lines, as `Changes` drops them.
 */
type ChangeGroup = readonly [title: string, lines: readonly string[]];

const summaries = (
  features: readonly ClassFeature[],
  context: ClassContext,
  stats: readonly ClassStatDef[],
) => features.map((feature) => featureSummary(feature, context.enumLists, stats));

/**
 * A removal can take other classes along, and some of these may be hidden from the user. They are
 * still counted in the list, but without their names.
 */
const classNames = (assignments: readonly EvaluatedAssignment[], isShown: (id: string) => boolean) =>
  assignments.map(({ classId, className }) => (isShown(classId) ? className : "Hidden entry"));

/**
 * The groups that a removal and a replacement have in common. A removal passes no `nextStats`, so
 * each stat in `uniqueStats` is listed as going.
 */
function lossesOf(
  preview: ClassRemovalPreview,
  context: ClassContext,
  isShown: (id: string) => boolean,
  /** Of the class that comes in its place. */
  nextStats: readonly ClassStatDef[] = [],
): ChangeGroup[] {
  // A stat stays if the next class defines the same key. If the old class alone gave `mana` and
  // `rage` and the new one has `mana`, only the label of `rage` is listed.
  const isKept = (key: string) => nextStats.some((stat) => stat.key === key);
  // The choices are summed up without stats because `featureSummary` reads those only for a
  // feature that affects a stat. In the stats group, returning an empty array from `flatMap` drops
  // the stats that are kept.
  return [
    [
      "Choices undone",
      summaries(
        preview.choicesMade.map(({ feature }) => feature),
        context,
        [],
      ),
    ],
    ["Classes that go", classNames(preview.removedAssignments, isShown)],
    ["Stats that go", preview.uniqueStats.flatMap(({ key, def }) => (isKept(key) ? [] : def.label))],
    ["Values that go", preview.lostValues.flatMap(({ values }) => values)],
  ];
}

/**
 * Shows the groups that have lines. When none has any, the result is false, which React renders as
 * nothing, so no empty box is left behind.
 */
function Changes({ groups }: { groups: readonly ChangeGroup[] }) {
  const facts = groups
    .filter(([, lines]) => lines.length > 0)
    .map(
      ([title, lines]) => [title, lines.map((line, position) => <div key={position}>{line}</div>)] as const,
    );
  return facts.length > 0 && <Facts facts={facts} />;
}
