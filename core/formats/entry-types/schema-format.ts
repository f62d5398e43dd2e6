// The text of one entry type: its strict reader, its writer and the error that says where a text is wrong.
// Whatever must decide whether a text is an entry type runs `parseSchemaYaml`; nothing else defines the shape.
//
// The reader drops keys it does not know, so that files of newer versions load. The schema store puts such
// content back from the disk when it saves; neither function here knows of earlier files.

import {
  CLASSES_DISPLAYS,
  DERIVED_RULES,
  FIELD_GROUP_ID_RE,
  FIELD_KEYS,
  REFERENCE_MODES,
  RELATIONSHIP_CATEGORIES,
  RESERVED_COLUMN_IDS,
  SCHEMA_FIELD_TYPES,
  TABLE_ROW_MODES,
  UNGRIDDABLE_FIELD_TYPES,
} from "../../../common/schemas.ts";
import type {
  FieldKeyRule,
  Schema,
  SchemaFieldDef,
  SchemaFieldType,
  SchemaStatGrid,
} from "../../../common/schemas.ts";
import { isMapping, messageOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";

/**
 * The first character may not be a hyphen and must exist, so `map-2` passes while `-map`, `Map`
 * and the empty string are refused.
 */
const SCHEMA_ID_RE = /^[a-z0-9][a-z0-9-]*$/;
/**
 * Inclusive: 8 is accepted and 9 refused. The message in the `decimals` case spells the number
 * out, so both have to change together.
 */
const MAX_DECIMAL_PLACES = 8;

/** How every file of the type system is written. */
export const SCHEMA_DUMP_OPTIONS = { lineWidth: 120, noRefs: true } as const;

export type YamlMapping = Record<string, unknown>;

/** A place in a schema text that cannot be accepted; the entry-type editor points at `path`. */
export class SchemaShapeError extends Error {
  override readonly name = "SchemaShapeError";
  /** Null while the id is not yet known. */
  readonly schemaId: string | null;
  /**
   * Keys joined by dots with list positions counted from zero, such as `fields[0].columns[1].id`,
   * or `<root>` when the text as a whole gave no mapping.
   */
  readonly path: string;

  constructor(schemaId: string | null, path: string, message: string) {
    // Only null becomes `?`. An empty id is kept and gives `schema []`, which tells an empty id
    // from one that is missing.
    super(`schema [${schemaId ?? "?"}] at ${path}: ${message}`);
    this.schemaId = schemaId;
    this.path = path;
  }
}

/** Where the order of reading, which decides the error shown for a text with several faults, differs. */
const READING_ORDER: Partial<Record<SchemaFieldType, readonly string[]>> = {
  number: ["integer_only", "min", "max", "prefix", "suffix", "decimal_places", "derived"],
  enum_list: ["source", "max_items", "min_items", "allow_other"],
};

/** Throws `SchemaShapeError` at the first problem; never answers a partial record. */
export function parseSchemaYaml(text: string): Schema {
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch (error) {
    // A syntax fault is turned into the same error class as a fault of shape, so callers have one
    // class to handle.
    throw new SchemaShapeError(null, "<root>", `YAML parse error: ${messageOf(error)}`);
  }
  if (!isMapping(document)) {
    const message = "the entry type file is not laid out the way Tavro reads it";
    throw new SchemaShapeError(null, "<root>", message);
  }
  // The id is read first, by a reader that has none, because later errors are to name it. Trimming
  // comes before the pattern check in `read`, so `" monster "` becomes `monster` and passes.
  const id = new ValueReader(null).requiredString(document["id"], "id").trim();
  return new SchemaReader(id).read(document);
}

/** For whoever goes on without the type: whether the text was damaged or written by a newer version does not matter there. */
export function parseIfSchema(text: string): Schema | null {
  try {
    return parseSchemaYaml(text);
  } catch {
    return null;
  }
}

/** Reads single values. A value of null counts as absent everywhere. */
class ValueReader {
  /**
   * Used only in the text and data of errors; it has no influence on what is accepted.
   */
  readonly #schemaId: string | null;

  constructor(schemaId: string | null) {
    this.#schemaId = schemaId;
  }

  /**
   * The return type `never` lets the compiler narrow types after a bare call: past `if (sortOrder
   * === undefined) this.fail(...)` the value is known to be a number. The method must therefore
   * throw on every path.
   */
  fail(path: string, message: string): never {
    throw new SchemaShapeError(this.#schemaId, path, message);
  }

  /**
   * Absence is answered with undefined and left to the caller, who may demand a value, put in a
   * default or drop the key. An empty string is a value and is returned as such.
   */
  string(value: unknown, path: string): string | undefined {
    if (value === undefined || value === null) return undefined;
    return typeof value === "string" ? value : this.fail(path, "must be a string");
  }

  requiredString(value: unknown, path: string): string {
    // Null and a missing key get the same message as a wrong type. The `??` lets an empty string
    // through, so whoever needs visible text has to check that separately.
    return this.string(value, path) ?? this.fail(path, "must be a string");
  }

  number(value: unknown, path: string): number | undefined {
    if (value === undefined || value === null) return undefined;
    // YAML can write infinity and not-a-number, for example `.inf`, and both have the type
    // `number`; the finiteness test keeps them out.
    return typeof value === "number" && Number.isFinite(value)
      ? value
      : this.fail(path, "must be a finite number");
  }

  boolean(value: unknown, path: string): boolean | undefined {
    if (value === undefined || value === null) return undefined;
    return typeof value === "boolean" ? value : this.fail(path, "must be a boolean");
  }

  strings(value: unknown, path: string): string[] | undefined {
    if (value === undefined || value === null) return undefined;
    if (!Array.isArray(value)) return this.fail(path, "must be a list of strings");
    // A null list counts as absent, but a null item is a fault, because items are required. `[a,
    // 1]` fails at position `[1]`, and an empty list comes back empty.
    return value.map((item: unknown, index) => this.requiredString(item, `${path}[${index}]`));
  }

  count(value: unknown, path: string): number | undefined {
    const count = this.number(value, path);
    // The number check has run already, so a text or `.inf` gets the general message, while `-1`
    // and `2.5` get this one.
    if (count !== undefined && !isCount(count)) this.fail(path, "count must be a non-negative integer");
    return count;
  }

  /**
   * The refusal is a function because its message may quote the offending value. An absent value
   * is not checked against the list and comes back as undefined.
   */
  oneOf(
    value: unknown,
    path: string,
    allowed: readonly string[],
    refusal: (value: string) => string,
  ): string | undefined {
    const text = this.string(value, path);
    if (text !== undefined && !allowed.includes(text)) this.fail(path, refusal(text));
    return text;
  }
}

/**
 * Reads a whole document from top to bottom and stops at the first fault, so the order of
 * statements decides which error a user sees. Fields come first as a complete list, since the
 * grids refer to them by id. Paths are handed down as strings and grow at each level.
 */
class SchemaReader extends ValueReader {
  readonly #id: string;

  constructor(id: string) {
    super(id);
    this.#id = id;
  }

  read(document: YamlMapping): Schema {
    // Checked here rather than where the id is read, so that the error can already show the
    // refused id.
    if (!SCHEMA_ID_RE.test(this.#id)) {
      this.fail("id", "id must be lowercase alphanumerics + hyphens, starting with a letter or digit");
    }
    const name = this.requiredString(document["name"], "name");
    const folder = this.requiredString(document["folder"], "folder");
    const sortOrder = this.number(document["sort_order"], "sort_order");
    // `number` lets an absent value pass, but a type has to have a sort order, so absence is
    // refused here. Zero is a valid order.
    if (sortOrder === undefined) this.fail("sort_order", "must be a number");

    if (!Array.isArray(document["fields"])) this.fail("fields", "must be a list");
    const fields = document["fields"].map((field: unknown, index) => this.#field(field, `fields[${index}]`));
    const fieldsById = new Map<string, SchemaFieldDef>();
    // Runs after all fields were read, so a missing name in `fields[1]` is reported before a
    // double id. Ids are compared exactly, and the error points at the list, not at one of the two
    // fields.
    for (const field of fields) {
      if (fieldsById.has(field.id)) this.fail("fields", `duplicate field id "${field.id}"`);
      fieldsById.set(field.id, field);
    }

    // Needs the finished map, because a grid may only name fields that exist and whose type suits
    // a grid.
    const statGrids = this.#statGrids(document["stat_grids"], fieldsById);
    const pluralName = this.string(document["plural_name"], "plural_name");
    const icon = this.string(document["icon"], "icon");
    const description = this.string(document["description"], "description");
    const custom = this.boolean(document["custom"], "custom") ?? false;
    // Taken over with whatever type it has; only null is treated as absent. A number such as 12345
    // therefore stays a number.
    const objectUid = document["object_uid"] ?? undefined;
    const supportsRelationships = this.boolean(document["supports_relationships"], "supports_relationships");

    // Spreading `false` adds nothing, so absent keys are missing from the record instead of being
    // present as undefined. `custom` is the exception among the optional keys: it is set to
    // `false` if absent.
    return {
      id: this.#id,
      ...(objectUid !== undefined && { object_uid: objectUid }),
      name,
      ...(pluralName !== undefined && { plural_name: pluralName }),
      folder,
      ...(icon !== undefined && { icon }),
      sort_order: sortOrder,
      ...(description !== undefined && { description }),
      custom,
      ...(supportsRelationships !== undefined && { supports_relationships: supportsRelationships }),
      fields,
      ...(statGrids !== undefined && { stat_grids: statGrids }),
    };
  }

  #field(source: unknown, path: string): SchemaFieldDef {
    const field = this.#fieldBody(source, path);
    // The cast holds because `#fieldBody` has thrown if the source is no mapping.
    const raw = source as YamlMapping;
    // The label and the group are read after the keys of the type, so a fault in those keys is
    // reported first.
    field["short_label"] = this.string(raw["short_label"], `${path}.short_label`);
    const group = this.string(raw["group"], `${path}.group`);
    if (group !== undefined && !FIELD_GROUP_ID_RE.test(group)) {
      const message = `"${group}" is not a field group id (lowercase letters, digits, underscores)`;
      this.fail(`${path}.group`, message);
    }
    field["group"] = group;
    return inWrittenOrder(field);
  }

  /** What a field and a data-table column have in common. */
  #fieldBody(source: unknown, path: string): YamlMapping {
    if (!isMapping(source)) this.fail(path, "must be a mapping");
    const id = this.requiredString(source["id"], `${path}.id`);
    const name = this.requiredString(source["name"], `${path}.name`);
    const type = this.requiredString(source["type"], `${path}.type`);
    // Has to come before the lookup in `FIELD_KEYS`, which has rules only for known types.
    if (!isFieldType(type)) {
      this.fail(`${path}.type`, `unknown field type "${type}". Valid: ${SCHEMA_FIELD_TYPES.join(", ")}`);
    }
    // Absent keys are stored as undefined for now, which lets the later checks read them plainly.
    // `inWrittenOrder` removes them before the field leaves the reader.
    const field: YamlMapping = { id, name, type };
    field["required"] = this.boolean(source["required"], `${path}.required`);
    field["hint"] = this.string(source["hint"], `${path}.hint`);

    const rules: Readonly<Record<string, FieldKeyRule>> = FIELD_KEYS[type];
    // Only keys with a rule for this type are looked at; `options` on a text field is dropped
    // without a check. Where `READING_ORDER` has a list, that list replaces the keys of
    // `FIELD_KEYS`, so a new key for `number` or `enum_list` must be added there as well or it is
    // never read.
    for (const key of READING_ORDER[type] ?? Object.keys(rules)) {
      field[key] = this.#ownKey(rules[key]!, source[key], path, key);
    }
    // Waits until the loop is done, because the checks compare several keys with each other.
    if (type === "data_table") this.#checkRowCounts(field, path);
    return field;
  }

  #ownKey(rule: FieldKeyRule, value: unknown, fieldPath: string, key: string): unknown {
    const path = `${fieldPath}.${key}`;
    switch (rule) {
      case "string":
        return this.string(value, path);
      case "number":
      // Row counts are only read as numbers here. Whether they are whole and not negative is
      // decided in `#checkRowCounts`, once all keys of the table have been read.
      case "row-count":
        return this.number(value, path);
      case "boolean":
        return this.boolean(value, path);
      case "strings":
        return this.strings(value, path);
      case "count":
        return this.count(value, path);
      case "decimals": {
        const places = this.count(value, path);
        // `count` has refused `-1` and `2.5` before this line, so only whole numbers such as 9 can
        // fail here.
        if (places !== undefined && places > MAX_DECIMAL_PLACES) this.fail(path, "must be 0 through 8");
        return places;
      }
      case "derived-rule":
        return this.oneOf(
          value,
          path,
          DERIVED_RULES,
          (rule) => `unknown derived rule "${rule}". Valid: ${DERIVED_RULES.join(", ")}`,
        );
      case "reference-mode":
        return this.oneOf(value, path, REFERENCE_MODES, () => "must be any, types or entries");
      case "display":
        return this.oneOf(
          value,
          path,
          CLASSES_DISPLAYS,
          (display) => `unknown display "${display}". Valid: ${CLASSES_DISPLAYS.join(", ")}`,
        );
      case "row-mode":
        // The default makes `row_mode` present in every table that was read, and so in the text
        // written from it.
        return this.oneOf(value, path, TABLE_ROW_MODES, () => "must be fixed or dynamic") ?? "dynamic";
      case "categories":
        return this.#categories(value, path);
      case "required-options": {
        const options = this.strings(value, path);
        // An absent list and an empty one fail alike; the optional chaining turns both into a
        // falsy length.
        if (!options?.length) this.fail(path, "choice fields must have at least one option");
        return options;
      }
      case "columns":
        // Gets the path of the table, not of the key, because `#columns` adds `.columns` itself
        // and reports some faults at the table.
        return this.#columns(value, fieldPath);
      default:
        // If a new kind of rule is added without a case, `rule` is no longer `never` here and the
        // compiler refuses the line.
        return rule satisfies never;
    }
  }

  #categories(value: unknown, path: string): string[] | undefined {
    if (value === undefined || value === null) return undefined;
    if (!Array.isArray(value)) this.fail(path, "must be a list of category strings");
    return value.map((item: unknown, index) => {
      const itemPath = `${path}[${index}]`;
      const category = this.requiredString(item, itemPath);
      // The cast widens the list, because `includes` on a list of literals would not accept an
      // arbitrary string.
      if (!(RELATIONSHIP_CATEGORIES as readonly string[]).includes(category)) {
        this.fail(itemPath, `unknown category "${category}". Valid: ${RELATIONSHIP_CATEGORIES.join(", ")}`);
      }
      return category;
    });
  }

  #columns(value: unknown, tablePath: string): SchemaFieldDef[] {
    if (!Array.isArray(value) || value.length === 0) {
      this.fail(`${tablePath}.columns`, "a Data Table requires at least one typed column");
    }
    // Starting from the reserved ids makes them fail like doubles: a column called `row_id` is
    // refused although no other column has that id. The set is new for each table, so two tables
    // may both have a column `a`.
    const takenIds = new Set(RESERVED_COLUMN_IDS);
    return value.map((source: unknown, index) => {
      const path = `${tablePath}.columns[${index}]`;
      // A fault inside a column is shown at the table: the editor has no place of its own for it.
      const column = this.#fieldBody(source, tablePath);
      const { id, name, type } = column as { id: string; name: string; type: SchemaFieldType };
      // The column has been read completely by now, so a fault in its own keys is reported before
      // its unsuitable type.
      if (UNGRIDDABLE_FIELD_TYPES.includes(type)) this.fail(path, "unsupported nested column type");
      if (!FIELD_GROUP_ID_RE.test(id) || takenIds.has(id)) {
        this.fail(`${path}.id`, "invalid or duplicate column identifier");
      }
      takenIds.add(id);
      if (name.trim() === "") this.fail(`${path}.name`, "column label must not be empty");
      // Of the two keys that `#field` adds, a column takes only this one. A `group` on a column is
      // not read and so is missing from the record.
      const shortLabel = (source as YamlMapping)["short_label"];
      column["short_label"] = this.string(shortLabel, `${path}.short_label`);
      return inWrittenOrder(column);
    });
  }

  #checkRowCounts(table: YamlMapping, path: string): void {
    const { row_mode, fixed_rows, min_rows, max_rows } = table as Record<string, number | undefined> & {
      row_mode: unknown;
    };
    // Each count is checked by itself before the counts are compared, in the order fixed, minimum,
    // maximum. The cast above holds since each value was read as a number or is undefined.
    for (const [key, count] of Object.entries({ fixed_rows, min_rows, max_rows })) {
      if (count !== undefined && !isCount(count)) {
        this.fail(`${path}.${key}`, "row count must be a non-negative integer");
      }
    }
    // Refuses a missing count and zero alike. A dynamic table may still carry `fixed_rows`; it is
    // neither required nor removed.
    if (row_mode === "fixed" && !fixed_rows) {
      this.fail(`${path}.fixed_rows`, "fixed tables need at least one row");
    }
    // Equal limits are allowed: 3 and 3 pass, 3 and 2 do not. With only one limit there is nothing
    // to compare.
    if (min_rows !== undefined && max_rows !== undefined && min_rows > max_rows) {
      this.fail(path, "minimum rows exceeds maximum rows");
    }
  }

  #statGrids(value: unknown, fields: ReadonlyMap<string, SchemaFieldDef>): SchemaStatGrid[] | undefined {
    if (value === undefined || value === null) return undefined;
    if (!Array.isArray(value)) this.fail("stat_grids", "must be a list");
    const gridIds = new Set<string>();
    // Shared by all grids, so a field can stand in one grid only, and only once. For `[f, f]` the
    // first `f` is added and the second is refused.
    const griddedFields = new Set<string>();
    return value.map((source: unknown, index) => {
      const path = `stat_grids[${index}]`;
      if (!isMapping(source)) this.fail(path, "must be a mapping");
      const id = this.requiredString(source["id"], `${path}.id`);
      const title = this.requiredString(source["title"], `${path}.title`);
      const fieldIds = this.strings(source["field_ids"], `${path}.field_ids`);
      if (!FIELD_GROUP_ID_RE.test(id) || gridIds.has(id)) {
        this.fail(`${path}.id`, "must be a unique lowercase identifier");
      }
      gridIds.add(id);
      // `strings` answers undefined for a missing list, which is refused here together with an
      // empty one. After this line `fieldIds` is known to be a list.
      if (title.trim() === "" || !fieldIds?.length) {
        this.fail(path, "a grid needs a title and at least one attribute");
      }
      for (const fieldId of fieldIds) {
        const field = fields.get(fieldId);
        // An unknown field, an unsuitable type and a repeated use share one message, which quotes
        // the id.
        if (!field || UNGRIDDABLE_FIELD_TYPES.includes(field.type) || griddedFields.has(fieldId)) {
          const message = `invalid, duplicate or unsupported grid attribute "${fieldId}"`;
          this.fail(`${path}.field_ids`, message);
        }
        griddedFields.add(fieldId);
      }
      return { id, title, field_ids: fieldIds };
    });
  }
}

function isCount(value: number): boolean {
  // Whole numbers that a double cannot hold exactly are refused too, not only fractions and
  // negative values.
  return Number.isSafeInteger(value) && value >= 0;
}

/**
 * Takes an unknown value because the writer also asks about records that nobody has checked.
 */
function isFieldType(type: unknown): type is SchemaFieldType {
  return (SCHEMA_FIELD_TYPES as readonly unknown[]).includes(type);
}

/** The writer's key order suits the record too, and drops the keys that the reader found absent. */
function inWrittenOrder(field: YamlMapping): SchemaFieldDef {
  return canonicaliseField(field as unknown as SchemaFieldDef) as unknown as SchemaFieldDef;
}

/** The canonical text. Does not check the record: who saves one reads the text back. */
export function serialiseSchemaYaml(schema: Schema): string {
  return yamlCompat.dump(schemaToMapping(schema), SCHEMA_DUMP_OPTIONS);
}

/** The record as its file holds it: keys in canonical order, nothing absent, nothing unknown. */
export function schemaToMapping(schema: Schema): YamlMapping {
  // `custom` gets its default before the keys are picked, so it is written even for a record
  // without it. `fields` and `stat_grids` are added afterwards and thus stand last in the file.
  const mapping = presentKeys({ ...schema, custom: schema.custom ?? false }, [
    "id",
    "object_uid",
    "name",
    "plural_name",
    "folder",
    "icon",
    "sort_order",
    "description",
    "custom",
    "supports_relationships",
  ]);
  // Written even if the record has no list: the key then holds null, and reading the text back
  // fails at `fields`.
  mapping["fields"] = mapIfList(schema.fields, canonicaliseField);
  if (schema.stat_grids?.length) {
    mapping["stat_grids"] = mapIfList(schema.stat_grids, (grid) =>
      presentKeys(grid, ["id", "title", "field_ids"]),
    );
  }
  return mapping;
}

/** One field with only the keys its type allows, in written order. No value is changed or checked. */
export function canonicaliseField(field: SchemaFieldDef): YamlMapping {
  const shared = ["id", "name", "type", "required", "hint", "short_label", "group"];
  // A field of unknown type keeps the shared keys only, its type included, so that the reader can
  // name it. The optional chaining allows for a null item, which becomes an empty mapping.
  const own = isFieldType(field?.type) ? Object.keys(FIELD_KEYS[field.type]) : [];
  const mapping = presentKeys(field, [...shared, ...own]);
  // Columns go through the same function, which drops their unknown keys too. If `columns` was
  // picked above, assigning it again keeps its place ahead of `row_mode`, since a key keeps the
  // position of its first insertion.
  if (field?.type === "data_table") mapping["columns"] = mapIfList(field.columns, canonicaliseField);
  return mapping;
}

function presentKeys(record: object, keys: readonly string[]): YamlMapping {
  const present: YamlMapping = {};
  // The loop follows the list, not the record, so the list sets the order in the file and leaves
  // out anything it does not name. `false`, 0 and the empty string count as present.
  for (const key of keys) {
    const value = (record as YamlMapping | null)?.[key];
    if (value !== undefined && value !== null) present[key] = value;
  }
  return present;
}

/** Records reach the writer unchecked from a screen: what is no list is written as it is, for the reader to refuse. */
function mapIfList<T>(list: readonly T[], transform: (item: T) => unknown): unknown {
  return Array.isArray(list) ? list.map((item: T) => transform(item)) : (list ?? null);
}
