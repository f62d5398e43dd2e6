import type { FrontMatter } from "../../../common/entries.ts";
import type { Schema } from "../../../common/schemas.ts";

/** What a new entry of the type holds before anybody has written in it. */
export function defaultFieldsOf(schema: Pick<Schema, "fields"> | undefined): FrontMatter {
  const fields = (schema?.fields ?? []).flatMap((field): [string, unknown][] => {
    if (field.type === "boolean" && field.default !== undefined) return [[field.id, field.default]];
    if (field.type !== "choice" || field.default === undefined || !field.options.includes(field.default))
      return [];
    return [[field.id, field.multiple ? [field.default] : field.default]];
  });
  return Object.fromEntries(fields);
}
