/*
 * Compares a preset with the open world, lets the person decide about each type that differs, and
 * then applies it. The dialog first asks the bridge for a plan, which is either ready with a
 * preview or refused with a reason. The preview's token and the choices made go back with the
 * request to apply, and after a success the world and the pick lists are read again before the
 * dialog closes. The dialog owns the plan and the choices; the preview below it only shows them
 * and reports what was picked. Failures of the comparison and of the applying share one error
 * slot, and "Look again" clears it and starts over.
 */
import { useEffect, useState } from "react";

import { inWords } from "../../../common/display-words.ts";
import type {
  PresetApplyChoice,
  PresetApplyPlan,
  PresetApplyPreview,
} from "../../../common/schema-presets.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";

export interface ApplyPresetDialogProps {
  presetId: string;
  onClose: () => void;
}

/** Shows what a preset would add to the open world, and adds it. */
export function ApplyPresetDialog({ presetId, onClose }: ApplyPresetDialogProps) {
  // Null both while the comparison runs and after it has failed; `error` tells the two apart, and
  // the spinner shows only without one.
  const [plan, setPlan] = useState<PresetApplyPlan | null>(null);
  // Holds only the types whose choice the person has touched. A type that is absent counts as
  // "keep".
  const [choices, setChoices] = useState<Readonly<Record<string, PresetApplyChoice>>>({});
  const { isBusy, problem: error, setProblem: setError, attempt } = useAttempt();
  // Counts the comparisons asked for. Raising it is what reruns the effect when `presetId` has
  // stayed the same.
  const [lookCount, setLookCount] = useState(0);

  useEffect(() => {
    // Each run of the effect has its own flag. An answer that arrives after the dialog has closed,
    // or after a newer comparison has begun, finds it false and is dropped, so an old plan can't
    // replace a newer one.
    let isCurrent = true;
    bridge()
      .schemaPresetsPlanApply(presetId)
      .then(
        (answer) => isCurrent && setPlan(answer),
        (failure: unknown) =>
          isCurrent && setError(`The preset could not be compared with this world. ${messageOf(failure)}`),
      );
    return () => {
      isCurrent = false;
    };
  }, [presetId, lookCount, setError]);
  // All three are cleared together: without a plan the Add button is gone, without an error the
  // spinner can show, and choices made for the old comparison don't carry over to types of the new
  // one.
  const lookAgain = () => {
    setPlan(null);
    setError(null);
    setChoices({});
    setLookCount((before) => before + 1);
  };

  // Takes the preview from the button that was pressed, so the token sent belongs to the plan on
  // screen.
  const apply = (preview: PresetApplyPreview) =>
    attempt(async () => {
      const result = await bridge().schemaPresetsApply(presetId, choices, preview.token);
      // A refusal comes as an ordinary answer. Throwing it skips the reload and the closing below
      // and treats it like any other failed attempt.
      if (result.status === "refused") throw new Error(result.detail);
      // The notice goes to the app's notifications, because this dialog is about to close and
      // could not keep it on screen.
      if (result.notice) useNotificationStore.getState().push({ kind: "problem", message: result.notice });
      // A folder of notes may have become the folder of a type.
      await Promise.all([useWorldStore.getState().reload(), useEnumListsStore.getState().refresh()]);
      // Reached only when both reloads have succeeded; if either rejects, the dialog stays open.
      onClose();
    });

  // At most one of `preview` and `refusal` is set. Both are null while there is no plan yet.
  const preview = plan?.status === "ready" ? plan : null;
  const refusal = plan?.status === "refused" ? plan.detail : null;
  const hasWork = preview !== null && addsAnything(preview, choices);
  return (
    <AppDialog
      wide
      title={preview ? `Add “${preview.preset.name}” to this world` : "Add a preset to this world"}
      onClose={isBusy ? undefined : onClose}
      actions={
        <>
          <Button look="quiet" disabled={isBusy} onClick={onClose}>
            {refusal || (preview && !hasWork) ? "Close" : "Not now"}
          </Button>
          {(error ?? refusal) && (
            <Button disabled={isBusy} onClick={lookAgain}>
              Look again
            </Button>
          )}
          {preview && (
            <Button
              look="primary"
              busy={isBusy}
              busyLabel="Adding…"
              disabled={!hasWork}
              onClick={() => void apply(preview)}
              data-testid="apply-preset"
            >
              Add to this world
            </Button>
          )}
        </>
      }
    >
      <div className="hvk-dialog__form">
        {!plan && !error && <Spinner>Comparing…</Spinner>}
        {preview && (
          <PresetPreview
            preview={preview}
            choices={choices}
            disabled={isBusy}
            onChoose={(id, choice) => setChoices((before) => ({ ...before, [id]: choice }))}
          />
        )}
        {(error ?? refusal) && (
          <SeverityNotice severity="danger" live>
            {error ?? refusal}
          </SeverityNotice>
        )}
      </div>
    </AppDialog>
  );
}

/**
 * Decides whether the Add button can be pressed. With nothing new and two differing types left
 * untouched, `choices` is empty and the answer is false; choosing "merge" for one of them makes it
 * true. Blocked types and pick lists that are kept don't count, as nothing is added for them.
 */
function addsAnything(
  { added, different, enums }: PresetApplyPreview,
  choices: Readonly<Record<string, PresetApplyChoice>>,
): boolean {
  return added.length > 0 || enums.added.length > 0 || different.some(({ id }) => choices[id] === "merge");
}

/**
 * Keeps no state of its own: a pick goes up through `onChoose` and comes back in `choices`, so
 * what is shown is also what will be sent.
 */
function PresetPreview(props: {
  preview: PresetApplyPreview;
  choices: Readonly<Record<string, PresetApplyChoice>>;
  disabled: boolean;
  onChoose: (id: string, choice: PresetApplyChoice) => void;
}) {
  const { preview, choices, disabled, onChoose } = props;
  const { added, same, different, blocked, enums, otherGameSystem, backup } = preview;
  const names = (types: readonly { name: string }[]) => inWords(types.map(({ name }) => name));
  // Differs from `addsAnything` in that choices play no part. A type that differs still has
  // something to offer while it is set to "keep", so the sentence about having everything must not
  // appear, although the Add button is disabled.
  const isIdle = added.length === 0 && different.length === 0 && enums.added.length === 0;
  return (
    <>
      {isIdle && <p className="hvk-text">This world already has everything this preset would add.</p>}
      {added.length > 0 && <p className="hvk-text">New entry types: {names(added)}.</p>}
      {enums.added.length > 0 && <p className="hvk-text">New pick lists: {inWords(enums.added)}.</p>}
      {different.map((type) => {
        // The same default that `addsAnything` relies on: no entry in `choices` means that the
        // type is kept.
        const choice = choices[type.id] ?? "keep";
        return (
          <section key={type.id} className="entry-types__difference">
            <h3 className="hvk-heading hvk-heading--small">{type.name}</h3>
            <RadioList<PresetApplyChoice>
              label={type.name}
              value={choice}
              onChange={(next) => onChoose(type.id, next)}
              options={[
                { value: "keep", label: "Keep mine", disabled },
                { value: "merge", label: "Add missing fields", disabled },
              ]}
            />
            <p className="hvk-note">{differenceSentence(type, choice)}</p>
          </section>
        );
      })}
      {blocked.map(({ id, name, reason }) => (
        <SeverityNotice key={id} severity="warn">
          {name} is left out. {reason}
        </SeverityNotice>
      ))}
      {same.length > 0 && !isIdle && <p className="hvk-note">Already here: {names(same)}.</p>}
      {enums.kept.length > 0 && (
        <p className="hvk-note">Pick lists that stay as they are: {inWords(enums.kept)}.</p>
      )}
      {otherGameSystem && <OtherTemplateNote templateId={otherGameSystem.preset} />}
      {backup === "git" && !isIdle && (
        <p className="hvk-note">A backup point in this world's history comes first.</p>
      )}
    </>
  );
}

/**
 * Looks up the template's display name by its id. The sentence reads properly from the start and
 * gains the name only if the lookup finds one; an unknown id and a failed request both leave it
 * out.
 */
function OtherTemplateNote({ templateId }: { templateId: string }) {
  const [name, setName] = useState<string | null>(null);
  useEffect(() => {
    // Keeps a late answer for an earlier `templateId` from naming the wrong template.
    let isCurrent = true;
    bridge()
      .gameSystemListTemplates()
      .then(
        (templates) => isCurrent && setName(templates.find(({ id }) => id === templateId)?.name ?? null),
        // The note says enough without the name.
        () => undefined,
      );
    return () => {
      isCurrent = false;
    };
  }, [templateId]);
  return (
    <p className="hvk-note">
      The preset was made in a world with another template{name !== null && `, ${name}`}. This world keeps its
      own.
    </p>
  );
}

/**
 * Builds the note from up to three sentences, and the middle one follows the choice. For a type
 * "Ship" with the missing fields "crew" and "flag", nothing in `keptYours` and the choice "keep",
 * it gives: "The preset has 2 fields this world's Ship does not: crew, flag. Keep mine leaves it
 * exactly as it is."
 */
function differenceSentence(
  { name, missingFields, keptYours }: PresetApplyPreview["different"][number],
  choice: PresetApplyChoice,
): string {
  const fields = missingFields.length === 1 ? "field" : "fields";
  const missing = `The preset has ${missingFields.length} ${fields} this world's ${name} does not: ${missingFields.join(", ")}.`;
  // This part and the next begin with a space, because the parts are joined without a separator.
  const then =
    choice === "merge"
      ? " They are added at the end; every field you have stays as it is."
      : " Keep mine leaves it exactly as it is.";
  const both =
    keptYours.length > 0
      ? ` Both have ${keptYours.join(", ")}, set up differently: yours stays either way.`
      : "";
  return missing + then + both;
}
