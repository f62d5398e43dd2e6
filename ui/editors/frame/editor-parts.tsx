/*
 * Draws one part of a layout. `EditorPartView` sends the shared names to their sections and any
 * other part to `SectionView`, which pairs the listed places with the schema's fields and gives
 * each to `PlacedField`. Fields without a place go to `RemainingFields`. Schema, coverage and
 * warnings come from context, and values are read from and written to the draft of the edit
 * controller.
 */
import { Suspense, useCallback, useMemo } from "react";

import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { ExtraSchemaFields } from "../../editing/form/extra-schema-fields.tsx";
import type { PatchKey } from "../../editing/form/field-slot.tsx";
import { StrandedFields } from "../../editing/form/form-parts.tsx";
import { SchemaFieldWidget } from "../../editing/form/schema-field-widget.tsx";
import { canShowValue } from "../../entries/field-values.ts";
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { useDraftKey, useEditorSetting, useEditorWarnings } from "./editor-context.ts";
import {
  isPartShown,
  placeId,
  type EditorPart,
  type EditorSection,
  type FieldPlace,
} from "./editor-layout.ts";
import { BodySection, IdentitySection, UniversalFieldsSection } from "./shared-sections.tsx";

export function EditorPartView({ part }: { part: EditorPart }) {
  const { schema, coverage } = useEditorSetting();
  // `managedKeys` gets an array, built once per coverage so that its identity holds between
  // renders.
  const placed = useMemo(() => [...coverage.placed], [coverage]);
  switch (part) {
    case "identity":
      return <IdentitySection />;
    case "body":
      return <BodySection />;
    case "other-fields":
      return <RemainingFields covered={coverage.notOther} />;
    case "statistics":
      // The same component as for `other-fields`, with another set left out. A stat block field
      // without a place is in `notOther` but not in `notStatistics`, so it shows here and not
      // there. In a layout without this part, no field counts as a statistic and it stays under
      // `other-fields`.
      return <RemainingFields covered={coverage.notStatistics} />;
    case "universal":
      return <UniversalFieldsSection />;
    case "stranded":
      return <StrandedFields schema={schema} managedKeys={placed} />;
    default:
      // The cases above use up the shared names, so TypeScript knows that `part` is a section
      // here.
      return <SectionView section={part} />;
  }
}

function SectionView({ section }: { section: EditorSection }) {
  const { title, fields = [], Content, keys } = section;
  const { schema, coverage } = useEditorSetting();
  // The order is the section's, not the schema's. An id that the schema lacks is dropped:
  // `speakers` and `script` in a world that only has `script` give one place.
  const places = fields.flatMap((place) => {
    const field = schema.fields.find(({ id }) => id === placeId(place));
    return field ? [{ field, place }] : [];
  });
  // A tab stays for the sake of a single shown part, so each section has to ask for itself again.
  if (!isPartShown(section, schema, coverage)) return null;
  return (
    <CollapsibleSection title={title} data-field={keys?.join(" ")}>
      {places.length > 0 && (
        <div className="hvk-fields">
          {places.map(({ field, place }) => (
            <PlacedField key={field.id} field={field} place={place} />
          ))}
        </div>
      )}
      {Content && (
        <Suspense>
          <Content />
        </Suspense>
      )}
    </CollapsibleSection>
  );
}

function PlacedField({ field: ofType, place }: { field: SchemaFieldDef; place: FieldPlace }) {
  const { id } = useEditController();
  const { allEntryTypes } = useEditorSetting();
  const { Control, hint, placeholder, isNeeded } =
    typeof place === "string" ? ({} as Exclude<FieldPlace, string>) : place;
  // Marks a copy as required and leaves the schema's own object as it is, since other readers
  // share it.
  const field = useMemo(() => (isNeeded ? { ...ofType, required: true } : ofType), [ofType, isNeeded]);
  const warning = useEditorWarnings().get(field.id);
  const [value, setValue] = useDraftKey(field.id);
  // The editor's own control is used only if `canShowValue` accepts the stored value; otherwise
  // the general widget takes over. The control gets no value or setter and has to reach the draft
  // itself.
  if (Control && canShowValue(field, value)) return <Control field={field} warning={warning} />;
  return (
    <SchemaFieldWidget
      {...{ field, value, warning, hint, placeholder, allEntryTypes }}
      onChange={setValue}
      entryId={id}
    />
  );
}

function RemainingFields({ covered }: { covered: ReadonlySet<string> }) {
  const controller = useEditController();
  // Selects the whole draft, so this part renders again on every change of it, while `PlacedField`
  // follows a single key.
  const draft = useEditState(controller, (state) => state.draft);
  // Passes the value on as it is; the setter of `useDraftKey` instead turns an empty list into
  // undefined.
  const patchKey: PatchKey = useCallback((key, value) => controller.patch(key, value), [controller]);
  const { entry } = useEditorSetting();
  return <ExtraSchemaFields {...{ entry, draft, patchKey, covered }} warnings={useEditorWarnings()} />;
}
