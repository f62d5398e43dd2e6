import type { Schema, SchemaFieldDef } from "../common/schemas.ts";
import { BUNDLED_SCHEMAS, MIGRATION_MARKER_FILENAME } from "../core/formats/entry-types/built-in-schemas.ts";
import { parseSchemaYaml, serialiseSchemaYaml } from "../core/formats/entry-types/schema-format.ts";

/** The built-in entry types as an owner has left them who added a field to each, and their files in the world. */
export function schemasWithField(added: SchemaFieldDef): {
  schemas: Schema[];
  files: Record<string, string>;
} {
  const schemas = BUNDLED_SCHEMAS.map(({ yaml }) => parseSchemaYaml(yaml)).map((schema) => ({
    ...schema,
    fields: [...schema.fields, added],
  }));
  const files = schemas.map((schema) => [`_schemas/${schema.id}.yaml`, serialiseSchemaYaml(schema)] as const);
  return { schemas, files: { ...Object.fromEntries(files), [`_schemas/${MIGRATION_MARKER_FILENAME}`]: "" } };
}
