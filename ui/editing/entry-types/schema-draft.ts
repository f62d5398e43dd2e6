/** An entry type as a person is shaping it. Every change here gives a new draft; nothing is written before a save. */
import {
  UNGRIDDABLE_FIELD_TYPES,
  type Schema,
  type SchemaFieldDef,
  type SchemaFieldType,
  type SchemaStatGrid,
} from "../../../common/schemas.ts";
import { KNOWN_KEYS } from "../form/stranded-fields.ts";
import { freeId } from "./free-id.ts";

interface FieldMarks {
  /** Stands for the field on the screen, whatever its id becomes. */
  _uid: string;
  /** Added since the type was last saved. Entries store values under a field's id, so only a new one may change it. */
  isNew?: true;
  /** The id still follows the name. */
  _idAuto?: true;
  /** What was set for it as another kind, for the way back. */
  _settings?: Partial<Record<SchemaFieldType, FieldPatch>>;
}
export type DraftField = SchemaFieldDef & FieldMarks;

export interface SchemaDraft {
  readonly id: string;
  readonly name: string;
  readonly plural_name: string;
  readonly folder: string;
  readonly icon: string;
  readonly description: string;
  readonly sort_order: number;
  readonly custom: boolean;
  readonly supports_relationships: boolean;
  readonly fields: readonly DraftField[];
  readonly stat_grids: readonly SchemaStatGrid[];
}

/** Keys to set; an undefined value removes the key. */
export type FieldPatch = Readonly<Record<string, unknown>>;

/** The key under which characters keep their classes; no other would be read. */
const CLASSES_KEY = "classes";

/** Also another than those of a draft from before the last start. */
const mintUid = (): string => crypto.randomUUID();

export function toDraft(schema: Schema): SchemaDraft {
  return {
    id: schema.id,
    name: schema.name,
    plural_name: schema.plural_name ?? "",
    folder: schema.folder,
    icon: schema.icon ?? "",
    description: schema.description ?? "",
    sort_order: schema.sort_order,
    custom: schema.custom,
    supports_relationships: schema.supports_relationships ?? false,
    fields: schema.fields.map((field) => ({ ...field, _uid: mintUid() })),
    stat_grids: schema.stat_grids ?? [],
  };
}

export function toSchema(draft: SchemaDraft): Schema {
  const { id, name, folder, sort_order, custom, fields, stat_grids } = draft;
  const texts = Object.fromEntries(
    (["plural_name", "icon", "description"] as const).flatMap((key) => {
      const text = draft[key].trim();
      return text === "" ? [] : [[key, text]];
    }),
  );
  return {
    id,
    name,
    folder,
    sort_order,
    custom,
    fields: fields.map(withoutMarks),
    ...(stat_grids.length > 0 && { stat_grids: [...stat_grids] }),
    ...texts,
    ...((custom || draft.supports_relationships) && { supports_relationships: draft.supports_relationships }),
  };
}

export function withoutMarks({
  _uid,
  isNew: _isNew,
  _idAuto,
  _settings,
  ...field
}: DraftField): SchemaFieldDef {
  return field as SchemaFieldDef;
}

export function newFieldDef(id: string, name: string, type: SchemaFieldType): DraftField {
  const field = { id, name, type, isNew: true, _uid: mintUid() };
  if (type === "choice") return { ...field, options: ["Option 1"] } as DraftField;
  if (type === "data_table") {
    const columns = [{ id: "column_1", name: "Column 1", type: "text" }];
    return { ...field, row_mode: "dynamic", columns } as DraftField;
  }
  return field as DraftField;
}

/** The new field stands last, without a name. Answers its `_uid` too. */
export function withNewField(draft: SchemaDraft, type: SchemaFieldType): { draft: SchemaDraft; uid: string } {
  const field =
    type === "classes"
      ? newFieldDef(CLASSES_KEY, "Classes", type)
      : { ...newFieldDef(fieldIdFor(draft, "", "new_field"), "", type), _idAuto: true as const };
  return { draft: { ...draft, fields: [...draft.fields, field] }, uid: field._uid };
}

export function withFieldPatch(draft: SchemaDraft, uid: string, patch: FieldPatch): SchemaDraft {
  const before = draft.fields.find((field) => field._uid === uid);
  if (!before) return draft;
  const changed = Object.entries({ ...before, ...patch }).filter(([, value]) => value !== undefined);
  let field = Object.fromEntries(changed) as unknown as DraftField;
  if ("id" in patch) delete field._idAuto;
  else if (field.isNew && field._idAuto && "name" in patch) {
    field = { ...field, id: fieldIdFor(draft, field.name.trim(), "new_field", uid) };
  }
  return {
    ...draft,
    fields: draft.fields.map((one) => (one === before ? field : one)),
    stat_grids:
      field.id === before.id ? draft.stat_grids : withIdInGrids(draft.stat_grids, before.id, field.id),
  };
}

/** Only for new fields, and between kinds that store the same values: entries may already hold some. */
export function withFieldType(draft: SchemaDraft, uid: string, type: SchemaFieldType): SchemaDraft {
  const before = draft.fields.find((field) => field._uid === uid);
  if (!before || before.type === type) return draft;
  const { required, hint, isNew, _idAuto } = before;
  // An ability score brought its group along.
  const group = "derived" in before && before.derived ? undefined : before.group;
  const _settings = { ...before._settings, [before.type]: settingsOf(before) };
  const fresh = { ...newFieldDef(before.id, before.name, type), ..._settings[type] };
  const placeholder = PLAIN_TEXTS.includes(type) &&
    "placeholder" in before && { placeholder: before.placeholder };
  const kept = { required, hint, group, ...placeholder, isNew, _idAuto, _settings };
  const field = Object.fromEntries(
    Object.entries({ ...fresh, ...kept, _uid: uid }).filter(([, value]) => value !== undefined),
  );
  return {
    ...draft,
    fields: draft.fields.map((one) => (one === before ? (field as unknown as DraftField) : one)),
    stat_grids: UNGRIDDABLE_FIELD_TYPES.includes(type)
      ? withoutIdInGrids(draft.stat_grids, before.id)
      : draft.stat_grids,
  };
}

/** What is set for the kind of field alone. */
function settingsOf(field: DraftField): FieldPatch {
  const {
    id: _id,
    name: _name,
    type: _type,
    required: _required,
    hint: _hint,
    ...others
  } = withoutMarks(field);
  const { group: _group, derived: _derived, ...settings } = others as FieldPatch;
  return settings;
}

/** The kinds that a field may become. */
export function typesFor(field: DraftField): readonly SchemaFieldType[] | "any" {
  if (field.isNew && field.type !== "classes") return "any";
  return PLAIN_TEXTS.includes(field.type) ? PLAIN_TEXTS : [field.type];
}
const PLAIN_TEXTS: readonly SchemaFieldType[] = ["text", "long_text"];

export function withoutField(draft: SchemaDraft, uid: string): SchemaDraft {
  const gone = draft.fields.find((field) => field._uid === uid);
  if (!gone) return draft;
  return {
    ...draft,
    fields: draft.fields.filter((field) => field !== gone),
    stat_grids: withoutIdInGrids(draft.stat_grids, gone.id),
  };
}

/** Moves a field among the others, by places. */
export function withFieldMoved(draft: SchemaDraft, uid: string, by: number): SchemaDraft {
  const from = draft.fields.findIndex((field) => field._uid === uid);
  const to = Math.min(Math.max(from + by, 0), draft.fields.length - 1);
  if (from < 0 || to === from) return draft;
  return { ...draft, fields: draft.fields.toSpliced(from, 1).toSpliced(to, 0, draft.fields[from]!) };
}

export function withNewGrid(draft: SchemaDraft): { draft: SchemaDraft; gridId: string } {
  const id = freeId("stat_grid", "stat_grid", new Set(draft.stat_grids.map((grid) => grid.id)));
  const grid = { id, title: "New Stat Grid", field_ids: [] };
  return { draft: { ...draft, stat_grids: [...draft.stat_grids, grid] }, gridId: id };
}

export function withGrid(
  draft: SchemaDraft,
  gridId: string,
  change: (grid: SchemaStatGrid) => SchemaStatGrid | null,
): SchemaDraft {
  const stat_grids = draft.stat_grids.flatMap((grid) => (grid.id === gridId ? (change(grid) ?? []) : grid));
  return { ...draft, stat_grids };
}

/** Answers the field to name next: one that is still without a name, or else a new number. */
export function withNewStat(draft: SchemaDraft, gridId: string): { draft: SchemaDraft; uid: string } | null {
  const grid = draft.stat_grids.find((one) => one.id === gridId);
  if (!grid) return null;
  const unnamed = draft.fields.find(({ id, name }) => grid.field_ids.includes(id) && name.trim() === "");
  if (unnamed) return { draft, uid: unnamed._uid };
  const field: DraftField = {
    ...newFieldDef(fieldIdFor(draft, "", "attribute"), "", "number"),
    _idAuto: true,
  };
  const withField = { ...draft, fields: [...draft.fields, field] };
  const next = withGrid(withField, gridId, (one) => ({ ...one, field_ids: [...one.field_ids, field.id] }));
  return { draft: next, uid: field._uid };
}

/** After a save: what was saved is new no more, and everything typed since stays. */
export function afterSave(draft: SchemaDraft, saved: Schema): SchemaDraft {
  const ids = new Set(saved.fields.map((field) => field.id));
  const fields = draft.fields.map((field) => {
    if (!field.isNew || !ids.has(field.id)) return field;
    const { isNew: _saved, _idAuto, ...settled } = field;
    return settled as DraftField;
  });
  return { ...draft, fields };
}

export function fieldLabel({ name, id }: Pick<SchemaFieldDef, "name" | "id">): string {
  return name.trim() === "" ? id : name;
}

function fieldIdFor(draft: SchemaDraft, name: string, fallback: string, except?: string): string {
  const others = draft.fields.filter((field) => field._uid !== except).map((field) => field.id);
  return freeId(name, fallback, new Set([...others, ...RESERVED_KEYS]));
}

/**
 * What entries keep for something else under such a key would show up in the new field, and be overwritten there. Under
 * `body`, findings and the studio know the text of an entry.
 */
const RESERVED_KEYS: ReadonlySet<string> = new Set([...KNOWN_KEYS, "body", "constructor", "prototype"]);

function withIdInGrids(grids: readonly SchemaStatGrid[], from: string, to: string): SchemaStatGrid[] {
  return grids.map((grid) => ({ ...grid, field_ids: grid.field_ids.map((id) => (id === from ? to : id)) }));
}

/** A grid goes with its last field. */
function withoutIdInGrids(grids: readonly SchemaStatGrid[], gone: string): SchemaStatGrid[] {
  return grids
    .map((grid) => ({ ...grid, field_ids: grid.field_ids.filter((id) => id !== gone) }))
    .filter((grid) => grid.field_ids.length > 0);
}

/** Why a draft cannot be saved as it is: one sentence for the first thing to mend, and the field it is about. */
export function draftProblem(draft: SchemaDraft): { sentence: string; uid?: string } | null {
  if (draft.name.trim() === "") return { sentence: "Give the entry type a name." };
  const seen = new Set<string>();
  for (const field of draft.fields) {
    const uid = field._uid;
    if (field.isNew && field.name.trim() === "") return { sentence: "Give every field a name.", uid };
    const problem = fieldProblem(field, seen);
    if (problem) return { sentence: `“${fieldLabel(field)}”: ${problem}`, uid };
    seen.add(field.id);
  }
  for (const grid of draft.stat_grids) {
    if (grid.title.trim() === "") return { sentence: "Give every stat grid a title." };
    if (grid.field_ids.length === 0) {
      return { sentence: `Add a stat to “${grid.title}”, or remove the grid.` };
    }
  }
  return null;
}

function fieldProblem(field: DraftField, seen: ReadonlySet<string>): string | null {
  if (seen.has(field.id)) return `another field has the id ${field.id} already.`;
  if (field.isNew && field.type !== "classes") {
    if (!/^[a-z][a-z0-9_]*$/.test(field.id)) {
      return "its id must be lower-case letters, digits and underscores.";
    }
    if (RESERVED_KEYS.has(field.id)) return `Tavro keeps something else under the id ${field.id}.`;
  }
  if (field.type === "choice") {
    const options = field.options.map((option) => option.trim());
    if (options.length === 0 || options.includes("")) return "every choice needs a text.";
    if (new Set(options).size < options.length) return "two choices are the same.";
  }
  if (field.type === "data_table") {
    if (field.columns.length === 0) return "a table needs at least one column.";
    if (field.columns.some((column) => column.name.trim() === "")) return "every column needs a name.";
    if (field.row_mode === "fixed" && !field.fixed_rows) return "say how many rows the table has.";
    if ((field.min_rows ?? 0) > (field.max_rows ?? Infinity)) {
      return "the fewest rows are more than the most.";
    }
  }
  return null;
}
