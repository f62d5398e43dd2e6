/** Questions made from an entry type's fields, so that a type of the owner's own can be developed too. */
import { isLinkField, type Schema, type SchemaFieldDef } from "../../../common/schemas.ts";
import { hasText } from "../../../common/unknown-values.ts";
import {
  libraryOf,
  type AnswerSpec,
  type QuestionLibrary,
  type WorldBuilderQuestion,
} from "../../../common/world-builder/question.ts";
import { isValueField, valueKindOf } from "../../entries/field-values.ts";

const FOUNDATION_FIELDS = 4;
function answerSpecForField(field: SchemaFieldDef): AnswerSpec | undefined {
  const type = isValueField(field) ? valueKindOf(field).question : undefined;
  if (!type) return undefined;
  if (field.type === "choice") {
    const options = field.options.filter(hasText);
    return options.length > 0 ? { type, options } : undefined;
  }
  if (isLinkField(field)) {
    const types = field.target_types?.length ? field.target_types : [field.target_type].filter(hasText);
    return types.length > 0 ? { type, entry_types: types } : undefined;
  }
  return { type };
}

export function fieldQuestionText({ id, name, type }: Pick<SchemaFieldDef, "id" | "name" | "type">): string {
  const words = name.trim().toLowerCase();
  if (id === "description") return "Describe {subject}.";
  if (type === "boolean")
    return words.includes(" ") ? `${name.trim()}: is that true of {subject}?` : `Is {subject} ${words}?`;
  // "Breed", "creed" and "speed" end like "founded" and are no deed of the past.
  if ((type === "date" && /^[^ ]*ed$/.test(words)) || (type === "text" && /^[a-z]*[^e]ed$/.test(words)))
    return `When was {subject} ${words}?`;
  if (type === "date") return `When is {subject}'s ${words}?`;
  // "Status", "class" and "basis" end like plurals and are none.
  const isPlural = type === "link_list" || type === "tags" || /[^sui]s$/.test(words);
  return `What ${isPlural ? "are" : "is"} {subject}'s ${words}?`;
}

export function fieldQuestionsForSchema({
  id: type,
  fields,
}: Pick<Schema, "id" | "fields">): WorldBuilderQuestion[] {
  const made = new Map<string, WorldBuilderQuestion>();
  const keyPart = (id: string) => id.toLowerCase().replaceAll("_", "-");
  for (const field of fields) {
    const answer = answerSpecForField(field);
    const id = `foundations.field.${keyPart(type)}.${keyPart(field.id)}`;
    if (!answer || made.has(id)) continue;
    made.set(id, {
      id,
      text: fieldQuestionText(field),
      category: "foundations",
      depth: made.size < FOUNDATION_FIELDS ? "foundation" : "development",
      hint: field.hint?.trim() || undefined,
      answer,
      applies: { subjects: [type] },
      when: [],
      follow_ups: [],
      effects: { field: field.id },
      library: "core",
    });
  }
  return [...made.values()];
}

/** Files, drawings and manuscripts are not things of the world that one could be asked about. */
export const isDevelopable = (type: string): boolean =>
  !["asset", "map", "document", "narrative-planner"].includes(type);

/** Only for the types that no built-in question is about: one written by hand is the better question. */
export function withFieldQuestions(library: QuestionLibrary, schemas: readonly Schema[]): QuestionLibrary {
  const covered = new Set(
    library.questions.flatMap((one) => (one.library === "core" && one.applies.subjects) || []),
  );
  const made = schemas
    .filter(({ id }) => isDevelopable(id) && !covered.has(id))
    .flatMap(fieldQuestionsForSchema)
    .filter(({ id }) => !library.byId.has(id));
  return libraryOf([...made, ...library.questions], library.versions);
}
