// Whether a world's copy of a delivered file is one that the application shipped earlier. Such a copy was
// never edited, so it may be brought up to date and still counts as built in.

import type { EnumList } from "../../../common/one-file.ts";
import type { Schema } from "../../../common/schemas.ts";
import { parseEnumListYaml } from "../pick-list-format.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { BUNDLED_SCHEMAS, withArtifactWording } from "./built-in-schemas.ts";
import { parseSchemaYaml, schemaToMapping } from "./schema-format.ts";
import type { TemplateSchemaSet } from "./system-templates.ts";

/** Names one delivered file. Only the tests below read it. */
export type ShippedFileAddress = string & { readonly shippedFile: unique symbol };

/** The earlier texts of delivered files, whole, by address. A file whose shipped text changes gains its old one here. */
export type ShippedTexts = ReadonlyMap<ShippedFileAddress, readonly string[]>;

const EARLIER_PURPOSE =
  "Rerovi Diza content engine populates this during pack generation; the local art generator reads it as the prompt slot.";

const EARLIER_SHIPPED_TEXTS: ShippedTexts = new Map(
  BUNDLED_SCHEMAS.map(({ id, filename, yaml }) => {
    const withHint = withEarlierHint(id, yaml);
    const texts = [withArtifactWording(yaml), withHint, withArtifactWording(withHint)];
    return [bundledSchemaAddress(filename), texts.filter((text) => text !== yaml)];
  }),
);

/** With the hint that the field "Description" had while it still spoke to developers. */
function withEarlierHint(id: string, yaml: string): string {
  const hints: Readonly<Record<string, string>> = {
    character: `Prose description of the character. ${EARLIER_PURPOSE}`,
    species: `Prose description of the species. ${EARLIER_PURPOSE}`,
    place: `Prose description of the place. ${EARLIER_PURPOSE}`,
    artifact: `Prose description of the artefact. ${EARLIER_PURPOSE}`,
    class:
      "Prose description of the class. The Rerovi Diza content engine populates this during pack generation.",
  };
  const hint = ownValue(hints, id);
  return hint ? yaml.replace(/(?<=\n {2}- id: description\n.*\n.*\n {4}hint: ).*/, hint) : yaml;
}

export function bundledSchemaAddress(filename: string): ShippedFileAddress {
  return `built-in:${filename}` as ShippedFileAddress;
}

/** `file` is a "/"-separated path in the template's folder. */
export function templateFileAddress(templateId: string, file: string): ShippedFileAddress {
  return `template:${templateId}/${file}` as ShippedFileAddress;
}

/** Where the text of one type of a set comes from: the template's own file, or the built-in one. */
export function shippedSchemaAddress(set: TemplateSchemaSet, schemaId: string): ShippedFileAddress {
  const filename = `${schemaId}.yaml`;
  return set.templateProvidedIds.has(schemaId)
    ? templateFileAddress(set.templateId, `_schemas/${filename}`)
    : bundledSchemaAddress(filename);
}

/** Equal for two entry types exactly when all but their identity is equal. */
export function canonicalSchemaText(schema: Schema): string {
  const { object_uid: _, ...content } = schema;
  return JSON.stringify(schemaToMapping(content));
}

/** Equal for two pick lists exactly when all but their identity and dates is equal. */
export function canonicalEnumText(list: EnumList): string {
  const { id, name, description, source, values } = list;
  const plainValues = values.map((item) => ({ id: item.id, value: item.value, weight: item.weight }));
  return JSON.stringify({ id, name, description, source, values: plainValues });
}

export function isShippedSchemaVersion(
  address: ShippedFileAddress,
  schema: Schema,
  shipped: ShippedTexts = EARLIER_SHIPPED_TEXTS,
): boolean {
  const canonical = canonicalSchemaText(schema);
  const texts = shipped.get(address) ?? [];
  return texts.some((text) => canonicalSchemaText(parseSchemaYaml(text)) === canonical);
}

export function isShippedEnumVersion(
  address: ShippedFileAddress,
  list: EnumList,
  shipped: ShippedTexts = EARLIER_SHIPPED_TEXTS,
): boolean {
  const canonical = canonicalEnumText(list);
  return (shipped.get(address) ?? []).some((text) => {
    const earlier = parseEnumListYaml(text);
    return earlier !== null && canonicalEnumText(earlier) === canonical;
  });
}

export function holdsShippedNotice(
  attribution: string,
  address: ShippedFileAddress,
  shipped: ShippedTexts = EARLIER_SHIPPED_TEXTS,
): boolean {
  return (shipped.get(address) ?? []).some((notice) => attribution.includes(notice.trim()));
}
