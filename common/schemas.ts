/**
 * A world's entry types and the game system it was built for, as the core and the screens both see them.
 * The strict reader and the writer of schema files live in `core/formats/entry-types/schema-format.ts`.
 */

/** The one rule for field group ids, stat grid ids and data-table column ids. */
export const FIELD_GROUP_ID_RE = /^[a-z][a-z0-9_]{0,47}$/;

export const REFERENCE_MODES = ["any", "types", "entries"] as const;
export type ReferenceMode = (typeof REFERENCE_MODES)[number];

export const RELATIONSHIP_CATEGORIES = ["political", "organisational", "personal", "ideological"] as const;
export type RelationshipCategory = (typeof RELATIONSHIP_CATEGORIES)[number];

export const CLASSES_DISPLAYS = ["all", "unlocked", "current", "none"] as const;
export type ClassesDisplay = (typeof CLASSES_DISPLAYS)[number];

export const DERIVED_RULES = ["ability_modifier"] as const;
export type DerivedRule = (typeof DERIVED_RULES)[number];

export const TABLE_ROW_MODES = ["fixed", "dynamic"] as const;
export type TableRowMode = (typeof TABLE_ROW_MODES)[number];

/** Field types that cannot be a data-table column and cannot stand in a stat grid. */
export const UNGRIDDABLE_FIELD_TYPES: readonly SchemaFieldType[] = [
  "data_table",
  "classes",
  "relationship_list",
];

/** Ids a data-table column may not have: the row's own key and names every object already answers to. */
export const RESERVED_COLUMN_IDS: readonly string[] = [
  "row_id",
  "constructor",
  "prototype",
  "toString",
  "hasOwnProperty",
];

interface FieldBase<T extends string> {
  /** The key under which an entry stores the field's value. */
  id: string;
  name: string;
  type: T;
  required?: boolean;
  hint?: string;
  short_label?: string;
  /** The group `stat_block` marks the type's statistic fields. */
  group?: string;
}

export interface TextField extends FieldBase<"text"> {
  max_length?: number;
  placeholder?: string;
}

export interface LongTextField extends FieldBase<"long_text"> {
  placeholder?: string;
  allow_markdown?: boolean;
}

export interface NumberField extends FieldBase<"number"> {
  integer_only?: boolean;
  min?: number;
  max?: number;
  derived?: DerivedRule;
  prefix?: string;
  suffix?: string;
  decimal_places?: number;
}

export interface DateField extends FieldBase<"date"> {
  /** Absent: the world's calendar. False: a standard date input. */
  calendar_aware?: boolean;
}

/**
 * Which entries a link may point at. `any`: all. `types`: those of `target_types`, or of `target_type` when
 * that list is absent. `entries`: only `allowed_entries`. No mode: `target_type` alone limits the picker.
 */
export interface ReferenceRules {
  target_type?: string;
  source_mode?: ReferenceMode;
  target_types?: string[];
  allowed_entries?: string[];
}

/** The types whose entries a link may point at; undefined when it may be any entry, or only a few chosen ones. */
export function linkedTypes(rules: ReferenceRules): readonly string[] | undefined {
  const { source_mode, target_type, target_types } = rules;
  if (source_mode === "any" || source_mode === "entries") return undefined;
  if (source_mode === "types" && target_types) return target_types;
  return target_type?.trim() ? [target_type] : undefined;
}

export interface LinkField extends FieldBase<"link">, ReferenceRules {}

export interface LinkListField extends FieldBase<"link_list">, ReferenceRules {
  min_items?: number;
  max_items?: number;
}

export type AnyLinkField = LinkField | LinkListField;
export const isLinkField = (field: SchemaFieldDef): field is AnyLinkField =>
  field.type === "link" || field.type === "link_list";

export interface TagsField extends FieldBase<"tags"> {
  suggested_tags?: string[];
}

export interface BooleanField extends FieldBase<"boolean"> {
  default?: boolean;
}

export interface ChoiceField extends FieldBase<"choice"> {
  options: string[];
  default?: string;
  multiple?: boolean;
  min_items?: number;
  max_items?: number;
}

export interface RelationshipListField extends FieldBase<"relationship_list"> {
  target_type?: string;
  relationship_type?: string;
  allowed_categories?: RelationshipCategory[];
  max_items?: number;
}

export type ImageAssetField = FieldBase<"image_asset">;

export interface EnumField extends FieldBase<"enum"> {
  /** The world pick list `_enums/<source>.yaml`; absent until one is chosen. */
  source?: string;
  allow_other?: boolean;
}

export interface EnumListField extends FieldBase<"enum_list"> {
  source?: string;
  min_items?: number;
  max_items?: number;
  allow_other?: boolean;
}

export interface DataTableField extends FieldBase<"data_table"> {
  columns: SchemaFieldDef[];
  row_mode: TableRowMode;
  fixed_rows?: number;
  min_rows?: number;
  max_rows?: number;
}

export interface ClassesField extends FieldBase<"classes"> {
  allow_multiclass?: boolean;
  offer_total_level?: boolean;
  default_display?: ClassesDisplay;
}

export type SchemaFieldDef =
  | TextField
  | LongTextField
  | NumberField
  | DateField
  | LinkField
  | LinkListField
  | TagsField
  | BooleanField
  | ChoiceField
  | RelationshipListField
  | ImageAssetField
  | EnumField
  | EnumListField
  | DataTableField
  | ClassesField;

/** A new kind of field begins above. Whoever must know of it does not compile until it has a row there. */
export type SchemaFieldType = SchemaFieldDef["type"];
export type FieldOfType<T extends SchemaFieldType> = Extract<SchemaFieldDef, { type: T }>;
type OwnKey<T extends SchemaFieldType> = Exclude<keyof FieldOfType<T>, keyof FieldBase<T>>;

/** What the value of a field type's own key must be. `required-options` and `columns` cannot be left out. */
export type FieldKeyRule =
  | "string"
  | "number"
  | "boolean"
  | "strings"
  | "count"
  | "decimals"
  | "derived-rule"
  | "reference-mode"
  | "categories"
  | "display"
  | "required-options"
  | "columns"
  | "row-mode"
  | "row-count";

const REFERENCE_KEYS = {
  target_type: "string",
  source_mode: "reference-mode",
  target_types: "strings",
  allowed_entries: "strings",
} as const;

/** Each field type's own keys, in the order in which its file has them. */
export const FIELD_KEYS: {
  readonly [T in SchemaFieldType]: { readonly [Key in OwnKey<T>]: FieldKeyRule };
} = {
  text: { max_length: "number", placeholder: "string" },
  long_text: { placeholder: "string", allow_markdown: "boolean" },
  number: {
    integer_only: "boolean",
    min: "number",
    max: "number",
    derived: "derived-rule",
    prefix: "string",
    suffix: "string",
    decimal_places: "decimals",
  },
  date: { calendar_aware: "boolean" },
  link: REFERENCE_KEYS,
  link_list: { ...REFERENCE_KEYS, min_items: "count", max_items: "count" },
  tags: { suggested_tags: "strings" },
  boolean: { default: "boolean" },
  choice: {
    options: "required-options",
    default: "string",
    multiple: "boolean",
    min_items: "count",
    max_items: "count",
  },
  relationship_list: {
    target_type: "string",
    relationship_type: "string",
    allowed_categories: "categories",
    max_items: "number",
  },
  image_asset: {},
  enum: { source: "string", allow_other: "boolean" },
  enum_list: { source: "string", min_items: "count", max_items: "count", allow_other: "boolean" },
  classes: { allow_multiclass: "boolean", offer_total_level: "boolean", default_display: "display" },
  data_table: {
    columns: "columns",
    row_mode: "row-mode",
    fixed_rows: "row-count",
    min_rows: "row-count",
    max_rows: "row-count",
  },
};

export const SCHEMA_FIELD_TYPES = Object.keys(FIELD_KEYS) as SchemaFieldType[];

type ConfigurableType = { [T in SchemaFieldType]: OwnKey<T> extends never ? never : T }[SchemaFieldType];

/** Whether the field has anything of its own that could be set. */
export const isConfigurable = (field: SchemaFieldDef): field is FieldOfType<ConfigurableType> =>
  Object.keys(FIELD_KEYS[field.type]).length > 0;

/** A titled grid of attribute fields shown together. */
export interface SchemaStatGrid {
  id: string;
  title: string;
  field_ids: string[];
}

/** One entry type of a world. */
export interface Schema {
  id: string;
  /** The schema's identity as a world object, kept exactly as the file holds it, well-formed or not. */
  object_uid?: unknown;
  name: string;
  plural_name?: string;
  /** The world folder that holds the type's entry files. */
  folder: string;
  icon?: string;
  sort_order: number;
  description?: string;
  /** Shows the type as the user's own; it does not decide whether a type is built in. */
  custom: boolean;
  supports_relationships?: boolean;
  fields: SchemaFieldDef[];
  stat_grids?: SchemaStatGrid[];
}

/** Which field of which entry type holds what a combat encounter needs. */
export interface EncounterMapping {
  type: string;
  hp_max: string;
  ac: string;
  initiative_bonus: string;
}

export interface NamedType {
  id: string;
  name: string;
}

/** What template pickers, pack labels and a world's game-system state carry of a template. */
export interface TemplateSummary {
  id: string;
  name: string;
  version: number;
  /** "none" means: no outside licence and no attribution. */
  licence: string;
  replaces_bundled: string[];
  adds: string[];
  added_types: NamedType[];
  replaced_types: NamedType[];
  has_attribution: boolean;
  description?: string;
  encounter?: EncounterMapping;
  condition_list?: string;
  /** The experience points at which each level begins, level 1 first. */
  xp_levels?: number[];
  attribution_line?: string;
  /** Only ever false: a template that is not offered for new choices. */
  available?: false;
}

/** A world's recorded choice of game system. */
export interface GameSystemConfig {
  template: string;
  template_version: number;
  /** The day the template was applied or switched to, YYYY-MM-DD. */
  applied: string;
}

export interface GameSystemState {
  source: "configured" | "default-implicit" | "invalid";
  /** What the file records, whenever it parsed, even when its template does not load. */
  config: GameSystemConfig | null;
  /** Null when the source is invalid. */
  template: TemplateSummary | null;
  /** Present only when the source is invalid. */
  problem?: string;
}

/** A person's own version of an entry type, kept on this computer outside every world. */
export interface PersonalDefaultRecord {
  /** Stored and handed back; every personal default is used, whatever it says. */
  default_for_new_packs: boolean;
  /** Never with an `object_uid`: a world gives it an identity of its own. */
  schema: Schema;
}

export interface TemplateApplied {
  status: "applied";
  template: string;
  template_version: number;
  schemasWritten: string[];
  enumsWritten: string[];
  attributionWritten: boolean;
}

export type TemplateApplyRefusalReason =
  | "unknown-template"
  | "invalid-template"
  /** The world already holds something the apply would write. */
  | "not-fresh"
  | "lineage-active";

/** How giving a fresh world a game system ended. A refusal wrote nothing. */
export type TemplateApplyResult =
  | TemplateApplied
  | { status: "refused"; reason: TemplateApplyRefusalReason; detail: string };

/** What a folder is that a person chose for a world. */
export type NewWorldFolderState =
  /** Already a world. */
  | { state: "doverodiz" }
  /** Such as its `characters`: what is written there would become an entry of this world. */
  | { state: "part-of-world"; world: string }
  | {
      state: "new";
      folderName: string;
      /** Holds nothing but hidden entries. */
      empty: boolean;
      /** One of the computer’s own folders, or one that holds worlds: a new one gets a folder inside it. */
      ownFolderRequired?: true;
    }
  | { state: "unreadable"; detail: string };

export type CreateWorldRefusalReason =
  | "invalid-name"
  | "preset-refused"
  | "unreadable"
  | "not-new"
  | "target-exists"
  | "template-refused";

export type CreateWorldOutcome =
  | { status: "refused"; reason: CreateWorldRefusalReason; detail: string }
  | {
      status: "created";
      path: string;
      apply: TemplateApplied;
      /** Only when a preset was chosen; a problem leaves the world created on the template alone. */
      preset?: { name: string; problem: string | null };
    };

/** The group of the fields that make up a type's stat block. */
export const STAT_BLOCK_GROUP = "stat_block";

/**
 * The field of the picture that stands for an entry. A type that somebody made may have none, and shows the first picture
 * of the entry's gallery.
 */
export const pictureFieldOf = (schema: Schema | undefined): string | undefined =>
  schema ? schema.fields.find(({ type }) => type === "image_asset")?.id : "hero_image";
