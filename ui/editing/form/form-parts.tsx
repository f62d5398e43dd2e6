/** The parts that the form of any entry has, whether its type has an editor of its own or not. */
import { useMemo, useState, type ReactNode } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { itemsOf, ownValue } from "../../../common/unknown-values.ts";
import { EntryTypeLabel } from "../../widgets/entry-type-label.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { WikiLinkTextField, type WikiLinkTextFieldProps } from "../rich-text/wiki-link-text-field.tsx";
import { textOf } from "../../store/rules/stored-shapes.ts";
import { fieldHint } from "./field-hint.tsx";
import { StoredText } from "./fields/kept-value.tsx";
import { TagsField } from "./fields/tags-field.tsx";
import { StrandedFieldsSection } from "./stranded-fields-section.tsx";
import { strandedFieldsOf, type StrandedField } from "./stranded-fields.ts";
import { TitleInput } from "./title-input.tsx";
import { useEditController, useEditState } from "./use-edit-controller.ts";

/**
 * The title goes from the draft to TitleInput and back through controller.patch under the key
 * "name". A name for which textOf gives nothing shows as an empty input, with the entry's id as
 * its placeholder, so the stored value stays as it is until somebody types. The badge appears for
 * custom types alone and carries the schema's description as its title.
 */
export function FormHead({ schema }: { schema: Schema }) {
  const controller = useEditController();
  const name = useEditState(controller, (state) => state.draft.name);
  return (
    <header className="editing-head" data-field="name">
      <div className="editing-head__type">
        <EntryTypeLabel type={schema.id} label={schema.name} />
        {schema.custom && (
          <SeverityNotice severity="warn" variant="badge" glyph="" title={schema.description}>
            custom
          </SeverityNotice>
        )}
      </div>
      <TitleInput
        value={textOf(name) ?? ""}
        placeholder={controller.id}
        onChange={(text) => controller.patch("name", text)}
      />
    </header>
  );
}

/**
 * Hands the stored value to TagsField without checking its shape, and puts the list that comes
 * back under the same key as a whole. Unlike DraftText, it does not turn an empty result into
 * undefined; whatever the control reports is what gets patched.
 */
export function TextListField({
  label,
  fieldKey,
  placeholder,
  optional,
}: {
  label: string;
  fieldKey: string;
  placeholder: string;
  optional?: boolean;
}) {
  const controller = useEditController();
  const stored = useEditState(controller, (state) => state.draft[fieldKey]);
  return (
    <TagsField
      label={label}
      fieldKey={fieldKey}
      placeholder={placeholder}
      optional={optional}
      value={stored}
      onChange={(items) => controller.patch(fieldKey, items)}
    />
  );
}

/** A text that any entry may have, for the control that shows it. An empty one removes its key. */
export function DraftText({
  label,
  fieldKey,
  children,
}: {
  label: string;
  fieldKey: string;
  /**
   * Gets the text that StoredText hands on, not the raw value from the draft. Its second argument
   * accepts undefined as well as text.
   */
  children: (text: string, onChange: (text: string | undefined) => void) => ReactNode;
}) {
  const controller = useEditController();
  const stored = useEditState(controller, (state) => state.draft[fieldKey]);
  // With ?? in place of || an emptied control would leave "" in the draft. As it is, typing "a"
  // and deleting it again ends in a patch with undefined, while the text "0" is kept because it is
  // not empty.
  const change = (text: string | undefined) => controller.patch(fieldKey, text || undefined);
  return (
    <StoredText label={label} value={stored} onClear={() => change(undefined)}>
      {(text) => children(text, change)}
    </StoredText>
  );
}

export function WorldField() {
  return (
    <DraftText label="World" fieldKey="world">
      {(world, setWorld) => (
        <TextField
          label="World"
          fieldKey="world"
          optional
          placeholder="my-world"
          hint={fieldHint(
            "Optional. The world this entry belongs to. Packs set this automatically; leave blank otherwise.",
          )}
          value={world}
          onChange={setWorld}
        />
      )}
    </DraftText>
  );
}

/**
 * The body lives beside the front matter: its text is read from state.body and written with
 * setBody, but pictures brought in through the text field go to the draft under "images". One
 * control therefore changes two parts of the entry.
 */
export function BodyField(words: Pick<WikiLinkTextFieldProps, "label" | "rows" | "hint" | "placeholder">) {
  const controller = useEditController();
  const body = useEditState(controller, (state) => state.body);
  // Stays the same object for as long as the controller does. Since the draft is not among the
  // dependencies, nothing in here may hold on to a value from one render; it has to be read
  // through the controller.
  const pictures = useMemo(
    () => ({
      // As they are now: several pictures can come before the form is drawn again.
      get images() {
        return itemsOf(controller.draft["images"]);
      },
      // Removing the last picture removes the key too, so no empty list stays behind in the front
      // matter.
      onChange: (next: readonly unknown[]) =>
        controller.patch("images", next.length === 0 ? undefined : next),
    }),
    [controller],
  );
  return (
    <div className="editing-body" data-field="body">
      <WikiLinkTextField
        {...words}
        value={body}
        onChange={(text) => controller.setBody(text)}
        entryId={controller.id}
        pictures={pictures}
        data-testid="generic-entry-body"
      />
    </div>
  );
}

/**
 * Clearing a field takes its key out of the draft and puts the old value aside here, from where
 * Undo patches it back. The draft decides what is listed: once a key has a value again, its row
 * leaves the cleared ones by itself.
 */
export function StrandedFields({ schema, managedKeys }: { schema: Schema; managedKeys: readonly string[] }) {
  const controller = useEditController();
  const draft = useEditState(controller, (state) => state.draft);
  // The cleared values exist in this component's state only, so Undo is no longer possible after
  // it is unmounted.
  const [cleared, setCleared] = useState<readonly (StrandedField & { value: unknown })[]>([]);
  const stranded = useMemo(
    () => strandedFieldsOf(draft, schema.fields, managedKeys),
    [draft, schema, managedKeys],
  );
  // A field that came back in another way, as by Cancel, is not cleared any more.
  const stillCleared = cleared.filter(({ key }) => ownValue(draft, key) === undefined);
  return (
    <StrandedFieldsSection
      stranded={stranded}
      cleared={stillCleared}
      onClear={(field) => {
        // Starts from stillCleared so that a field that was cleared, restored and cleared again is
        // listed once, with its newest value. The value comes from this render's draft, which
        // still has it.
        setCleared([...stillCleared, { ...field, value: ownValue(draft, field.key) }]);
        controller.patch(field.key, undefined);
      }}
      onUndo={({ key }) => controller.patch(key, cleared.findLast((field) => field.key === key)?.value)}
    />
  );
}
