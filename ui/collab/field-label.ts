import { BODY_FIELD, fieldKeyOf } from "../../common/collab/change-review.ts";
import type { Schema } from "../../common/schemas.ts";
import { FIELD_SPOILERS_KEY } from "../store/rules/spoilers.ts";
import { humanizeLabel } from "../widgets/labels.ts";

/** Fields of every type whose key says little. */
const LABELS = new Map([
  [BODY_FIELD, "Text"],
  ["id", "File name"],
  ["entry_type", "Entry type"],
  ["object_uid", "Identity"],
  ["updated", "Last saved"],
  [FIELD_SPOILERS_KEY, "Hidden from players"],
]);

/** The same word for the owner who decides on a field and for the collaborator who hears of it. */
export function fieldLabel(field: string, schema: Schema | undefined): string {
  const key = fieldKeyOf(field);
  return LABELS.get(field) || schema?.fields.find(({ id }) => id === key)?.name || humanizeLabel(key);
}
