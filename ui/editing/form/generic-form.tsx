/*
 * Builds the editing form of an entry from its schema. The form creates one edit controller for
 * the entry and hands it to the frame, the rail and the picture drop; the parts inside the frame
 * fetch it themselves, read the draft through it and send changes back as patches by front matter
 * key. The schema's fields are split into those above the text and those below it, followed by
 * fields common to all types and by stranded ones. Keys that the surrounding screen manages are
 * left out of the schema's fields and passed on to the search for stranded ones.
 */
import { useCallback, useMemo, type ReactNode } from "react";

import type { Schema } from "../../../common/schemas.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { SPOILER_LEVELS } from "../../store/rules/spoilers.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { EntryPictureDrop } from "../assets/entry-picture-drop.tsx";
import { WikiLinkTextField } from "../rich-text/wiki-link-text-field.tsx";
import { EditorRail } from "./editor-rail.tsx";
import { EntryEditorFrame } from "./entry-editor-frame.tsx";
import { EntryHeroPicture } from "./entry-hero-picture.tsx";
import { useInheritedStats } from "./extra-schema-fields.tsx";
import { fieldHint } from "./field-hint.tsx";
import { splitAtText } from "./field-layout.ts";
import { SchemaFieldSections } from "./field-sections.tsx";
import type { PatchKey } from "./field-slot.tsx";
import { BodyField, DraftText, WorldField, FormHead, StrandedFields, TextListField } from "./form-parts.tsx";
import { SchemaFacts } from "./schema-facts.tsx";
import {
  useEditController,
  useEditState,
  useEntryEditController,
  useIsReadOnly,
} from "./use-edit-controller.ts";
import { useFieldWarnings } from "./use-field-warnings.ts";

export interface GenericEntryFormProps {
  entry: LoadedEntry;
  schema: Schema;
  /** The row Read, lock … at the top of the rail. */
  showActions?: boolean | undefined;
  /** Front matter keys that the screen around the form edits itself. */
  managedKeys?: readonly string[] | undefined;
  /** Stands in the place of the body's editor, for a text that is written elsewhere. */
  text?: ReactNode;
}

/**
 * One constant list, so that the default is the same array on every render. A literal [] as the
 * default would be a new one each time, and the memos in SchemaFields and StrandedFields that
 * depend on managedKeys would be worked out again on every render.
 */
const noKeys: readonly string[] = [];

/** Edits an entry of any type by what the world's schema says about it. */
export function GenericEntryForm(props: GenericEntryFormProps) {
  const { entry, schema, showActions = true, managedKeys = noKeys, text } = props;
  // This component stands outside the frame it renders, so it uses the controller directly.
  // FormHead, SchemaFields and the others call useEditController without arguments and therefore
  // have to stay inside EntryEditorFrame, which is given this one.
  const controller = useEntryEditController(entry, { externallyManagedKeys: managedKeys });
  // In a read-only entry the form neither offers to add a main picture nor mounts the drop area
  // for pictures.
  const isReadOnly = useIsReadOnly(controller);
  return (
    <EntryEditorFrame
      controller={controller}
      schema={schema}
      testIdPrefix="generic-entry"
      rail={<EditorRail controller={controller} schema={schema} showActions={showActions} />}
    >
      <EntryHeroPicture entry={entry} offerAdd={!isReadOnly} />
      <FormHead schema={schema} />
      <div className="hvk-fields">
        <TextListField label="Aliases" fieldKey="aliases" placeholder="alternative name" optional />
        <TextListField label="Tags" fieldKey="tags" placeholder="tag" optional />
      </div>
      <SchemaFields schema={schema} managedKeys={managedKeys}>
        {text ?? (
          <BodyField label="Body" rows={12} hint={fieldHint("Long-form content. Links resolve to chips.")} />
        )}
      </SchemaFields>
      <UniversalFields />
      <StrandedFields schema={schema} managedKeys={managedKeys} />
      {!isReadOnly && <EntryPictureDrop entry={entry} form={controller} />}
    </EntryEditorFrame>
  );
}

interface SchemaPartProps {
  schema: Schema;
  managedKeys: readonly string[];
}

/** The fields of the entry type around the text of the entry. */
function SchemaFields({ schema, managedKeys, children }: SchemaPartProps & { children: ReactNode }) {
  // The text of the entry comes in as children, so the order facts, text, other fields is settled
  // here whatever stands in for the body. The hook useInheritedStats is called within the returned
  // markup, so no early return may be put before it.
  const controller = useEditController();
  const draft = useEditState(controller, (state) => state.draft);
  const warnings = useFieldWarnings(controller, schema);
  const schemas = useSchemasStore((state) => state.schemas);
  const types = useMemo(() => schemas.map(({ id }) => id), [schemas]);
  // Managed fields are dropped before the split, so neither half can show them: with fields a, b
  // and c and b managed, only a and c are divided up. The stat grids go into the split and,
  // unfiltered, to the sections below.
  const { facts, others } = useMemo(
    () =>
      splitAtText(
        schema.fields.filter(({ id }) => !managedKeys.includes(id)),
        schema.stat_grids,
      ),
    [schema, managedKeys],
  );
  // Keeps its identity while the controller stays the same, so fields that receive it do not see a
  // new function after every keystroke.
  const patchKey: PatchKey = useCallback((key, value) => controller.patch(key, value), [controller]);
  // What both groups of fields need alike; they differ in which fields they get and in what is
  // added beside this.
  const shared = { draft, patchKey, entryId: controller.id, warnings, allEntryTypes: types };
  return (
    <>
      <SchemaFacts {...shared} type={schema.id} title={schema.name} fields={facts} />
      {children}
      <SchemaFieldSections
        {...shared}
        fields={others}
        statGrids={schema.stat_grids}
        restTitle={`More about this ${schema.name.toLowerCase()}`}
        inherited={useInheritedStats(controller.type, draft)}
      />
    </>
  );
}

/** What every entry can say about itself, whatever its type. */
function UniversalFields() {
  // A missing or empty spoiler level is shown as "public" without being stored. Picking "public"
  // does write that word into the draft, because DraftText drops a key only for empty text. World
  // and designer notes lose their key when they are emptied.
  const { id } = useEditController();
  return (
    <CollapsibleSection title="Universal fields">
      <div className="hvk-fields">
        <DraftText label="Spoiler level" fieldKey="spoiler_level">
          {(level, setLevel) => (
            <SelectField
              label="Spoiler level"
              fieldKey="spoiler_level"
              value={level || "public"}
              options={SPOILER_LEVELS}
              allowEmpty={false}
              onChange={(chosen) => setLevel(chosen ?? "public")}
            />
          )}
        </DraftText>
        <WorldField />
        <DraftText label="Designer notes" fieldKey="designer_notes">
          {(notes, setNotes) => (
            <WikiLinkTextField
              label="Designer notes"
              fieldKey="designer_notes"
              optional
              rows={3}
              hint={fieldHint("Author-facing notes. Not part of the canonical lore.")}
              value={notes}
              onChange={setNotes}
              entryId={id}
            />
          )}
        </DraftText>
      </div>
    </CollapsibleSection>
  );
}
