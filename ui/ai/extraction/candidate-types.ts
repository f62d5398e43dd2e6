/** The entry types as the model is offered them: only with the fields that an import can fill. */
import type { CandidateType } from "../../../common/ai/proposals/extraction.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { isValueField } from "../../entries/field-values.ts";

/** The values of a pick list; none for a list that the world lacks. */
export type PickListResolver = (source: string | undefined) => readonly string[];

export function sortSchemas(schemas: readonly Schema[]): Schema[] {
  return schemas.toSorted(
    (one, other) => one.sort_order - other.sort_order || one.name.localeCompare(other.name),
  );
}

export function candidateTypesFromSchemas(
  schemas: readonly Schema[],
  pickList: PickListResolver,
): CandidateType[] {
  return sortSchemas(schemas).map(({ id, name, description, fields }) => ({
    id,
    name,
    ...(hasText(description) && { description }),
    fields: fields.filter(isValueField).map((field) => {
      const options = optionsOf(field, pickList);
      return { id: field.id, name: field.name, type: field.type, ...(options.length > 0 && { options }) };
    }),
  }));
}

/** The only values that a field takes; none when it takes any. */
export function optionsOf(field: SchemaFieldDef, pickList: PickListResolver): readonly string[] {
  if (field.type === "choice") return field.options;
  const isClosedList = (field.type === "enum" || field.type === "enum_list") && field.allow_other !== true;
  return isClosedList ? pickList(field.source) : [];
}
