/** What the console's community pages share. */
import { type ReactNode, useEffect, useState } from "react";

import type { OwnerOperationRequest } from "../../../common/owner/operations.ts";
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { ANNOUNCEMENT_STATES, suggestedShortName } from "../model/community-forms.ts";
import type { Overview } from "../model/community-rows.ts";
import { useOwnerCommunityStore } from "../model/community-store.ts";
import { OwnerFailureNotice } from "../owner-failure-notice.tsx";

/**
 * Starts the load on mount and calls children only with an overview that exists, so the pages need
 * no null checks of their own.
 */
export function WithOverview({ children }: { children: (overview: Overview) => ReactNode }) {
  const { overview, overviewFailure, loadOverview } = useOwnerCommunityStore();
  // The void drops the promise, because React takes whatever an effect returns for its cleanup
  // function.
  useEffect(() => void loadOverview(), [loadOverview]);
  // A failure does not hide an overview that is already held: the notice then stands above the old
  // content. With a failure and no overview the notice stands alone, and the spinner shows only
  // while there is neither.
  return (
    <>
      {overviewFailure && <OwnerFailureNotice failure={overviewFailure} onRetry={loadOverview} />}
      {overview ? children(overview) : !overviewFailure && <Spinner>Reading the community…</Spinner>}
    </>
  );
}

export interface Editing<Draft> {
  draft: Draft;
  /**
   * Merges the named fields over the draft and leaves the others. The merge is shallow, so a
   * change to a nested list or object must pass the whole new value.
   */
  edit: (change: Partial<Draft>) => void;
}

interface EditorDialogProps<Draft> {
  title: string;
  initial: Draft;
  /** May throw a sentence; nothing is sent then. */
  toRequest: (draft: Draft) => OwnerOperationRequest;
  /**
   * Called again at each render with the current draft, so the button's words follow what is
   * chosen. Without it the button says "Save".
   */
  actLabel?: (draft: Draft) => string;
  onClose: () => void;
  children: (editing: Editing<Draft>) => ReactNode;
}

export function EditorDialog<Draft extends object>({
  title,
  initial,
  toRequest,
  actLabel,
  onClose,
  children,
}: EditorDialogProps<Draft>) {
  // The initial value counts only at mount. A parent that passes another one while the dialog is
  // open changes nothing in the draft.
  const [draft, setDraft] = useState(initial);
  const save = useOwnerCommunityStore((state) => state.save);

  // toRequest runs before save is called, so a sentence thrown there stops the request. onClose is
  // chained to the save's promise: a rejected save leaves the dialog open with the typed values
  // still in it.
  return (
    <FormDialog
      wide
      title={title}
      actLabel={actLabel?.(draft) ?? "Save"}
      busyLabel="Saving…"
      onAct={() => save(toRequest(draft)).then(onClose)}
      onDismiss={onClose}
      testId="owner-editor"
    >
      <div className="hvk-fields">
        {children({ draft, edit: (change) => setDraft((before) => ({ ...before, ...change })) })}
      </div>
    </FormDialog>
  );
}

export const saveOrPublish = ({ state }: { state: string }) =>
  state === "published" ? "Save and publish" : "Save";

interface HeadFieldsProps {
  draft: { isNew: boolean; title: string; state: string };
  edit: (change: { title: string } | { state: string }) => void;
  /**
   * Passed apart from the draft because the field has another name in each kind of row:
   * announcementUid, pollUid or issueUid.
   */
  shortName: string;
  onShortName: (typed: string) => void;
}

/** The three fields that announcements, polls and known issues all have. */
export function HeadFields({
  draft: { isNew, title, state },
  edit,
  shortName,
  onShortName,
}: HeadFieldsProps) {
  // The suggestion made from the title is only a placeholder. The draft's short name stays as it
  // was typed, and the callers hand it to shortNameToSend when they build the request.
  return (
    <>
      <TextField label="Title" wide autoFocus value={title} onChange={(typed) => edit({ title: typed })} />
      <TextField
        label="Short name"
        voice={false}
        readOnly={!isNew}
        placeholder={suggestedShortName(title)}
        hint={isNew ? "Follows the title. It cannot change later." : undefined}
        value={shortName}
        onChange={onShortName}
      />
      <Choice
        label="State"
        options={ANNOUNCEMENT_STATES}
        value={state}
        onChange={(chosen) => edit({ state: chosen })}
      />
    </>
  );
}

interface ChoiceProps<Value extends string> {
  label: string;
  options: readonly { value: Value; label: string }[];
  value: Value;
  onChange: (value: Value) => void;
  disabled?: boolean;
}

/**
 * The cast holds because the empty choice is switched off and the options carry nothing but Value.
 */
export function Choice<Value extends string>({ onChange, ...field }: ChoiceProps<Value>) {
  return <SelectField {...field} allowEmpty={false} onChange={(chosen) => onChange(chosen as Value)} />;
}

/**
 * Object.entries widens the keys to string, hence the cast back. The choices keep the order in
 * which the labels are written: { active: "Active", retired: "Retired" } gives active first, then
 * retired.
 */
export function choicesOf<Value extends string>(
  labels: Record<Value, string>,
): { value: Value; label: string }[] {
  return Object.entries<string>(labels).map(([value, label]) => ({ value: value as Value, label }));
}

/**
 * A state without a label in ANNOUNCEMENT_STATES is shown as its raw word.
 */
export function StateChip({ state }: { state: string }) {
  return (
    <Chip tone={state === "published" ? "ok" : "neutral"}>
      {ANNOUNCEMENT_STATES.find(({ value }) => value === state)?.label ?? state}
    </Chip>
  );
}

/** A row's name, which opens it. */
export function OpenButton({ children, onClick }: { children: string; onClick: () => void }) {
  return (
    <Button look="link" className="owner-open" onClick={onClick}>
      {children}
    </Button>
  );
}

interface WholeNumberFieldProps {
  label: string;
  least: number;
  most: number;
  value: number;
  onChange: (value: number) => void;
}

/** An emptied field holds a number below its bounds, so that the service says which are allowed. */
export function WholeNumberField({ label, least, most, value, onChange }: WholeNumberFieldProps) {
  // With least 1 an emptied field holds 0, and with least 0 it holds -1. That number is turned
  // back into an empty text for display, so the owner does not see it.
  const emptied = least - 1;
  return (
    <NumberField
      label={label}
      field={{ min: least, max: most, integer_only: true }}
      value={value === emptied ? "" : String(value)}
      onChange={(typed) => onChange(typed ?? emptied)}
    />
  );
}
