// What moving a world to another game-system template would do, found by reading alone. The same plan makes the preview the
// person sees and the writes of the switch, so the two cannot differ.

import { addTo } from "../../common/groups.ts";
import type { EnumList } from "../../common/one-file.ts";
import type { FrontMatter } from "../../common/entries.ts";
import { freeEntryFolder } from "../../common/new-ids.ts";
import type { Schema, SchemaFieldDef } from "../../common/schemas.ts";
import type { TemplateSwitchPreview, TemplateSwitchRefusal } from "../../common/template-switch.ts";
import { hasText, isMapping, messageOf } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { loadAllEntries } from "../formats/entry-file-format.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { ENUM_LISTS_FOLDER_NAME, parseEnumListYaml } from "../formats/pick-list-format.ts";
import {
  GAME_SYSTEM_CONFIG_DIRNAME,
  GAME_SYSTEM_CONFIG_FILENAME,
  resolveActiveTemplate,
} from "../formats/entry-types/game-system-config.ts";
import {
  canonicalEnumText,
  canonicalSchemaText,
  holdsShippedNotice,
  isShippedEnumVersion,
  isShippedSchemaVersion,
  shippedSchemaAddress,
  templateFileAddress,
} from "../formats/entry-types/retired-shipped-versions.ts";
import { parseSchemaYaml } from "../formats/entry-types/schema-format.ts";
import {
  loadOfferedTemplate,
  resolveTemplateSchemaSet,
  summariseTemplate,
  TEMPLATE_ATTRIBUTION_FILENAME,
} from "../formats/entry-types/system-templates.ts";
import type { GameSystemTemplate, TemplateSchemaSet } from "../formats/entry-types/system-templates.ts";
import { backupKind, fieldLabel, previewToken, readWorldSchemas } from "./world-type-changes.ts";
import type { WorldSchemaFile, WorldSchemaFiles } from "./world-type-changes.ts";

/**
 * Relative to the world's root. `buildPlan` reads the file here only to bind the token to its
 * text.
 */
export const GAME_SYSTEM_RECORD = `${GAME_SYSTEM_CONFIG_DIRNAME}/${GAME_SYSTEM_CONFIG_FILENAME}`;

/**
 * The preview is for showing; the other members carry what the writes need, so that nothing has to
 * be compared a second time.
 */
export interface TemplateSwitchWork {
  preview: TemplateSwitchPreview;
  target: GameSystemTemplate;
  files: WorldSchemaFiles;
  /** The versions to write, in the order of the preview. */
  schemaWrites: readonly Schema[];
  /** With the text that each replaces; null where there is none. */
  enumWrites: readonly { path: string; list: EnumList; prior: string | null }[];
  /** Null when the licence notice stays as it is. */
  attributionText: string | null;
}

/**
 * `template` and `set` are either both present or both undefined. `from` is present in both cases,
 * with the problem in place of an id when the template did not load.
 */
interface WorldBefore {
  /** Undefined when the world's record names a template that does not load. */
  template: GameSystemTemplate | undefined;
  set: TemplateSchemaSet | undefined;
  from: TemplateSwitchPreview["from"];
}

/** Front matter by type. */
type EntriesByType = ReadonlyMap<string, readonly FrontMatter[]>;

type TypeChanges = Pick<
  TemplateSwitchPreview,
  "added" | "changed" | "edited" | "removed" | "keptOld" | "stranded" | "reinterpreted" | "unreadable"
>;

/**
 * Collects the world's types, entries, pick lists, notice and record, compares them with the
 * target template, and seals the result with a token. Anything that stops the comparison early
 * comes back as a refusal with its reason. Nothing is written here.
 */
export async function buildPlan(
  root: string,
  templateId: string,
): Promise<TemplateSwitchWork | TemplateSwitchRefusal> {
  const loaded = await loadOfferedTemplate(templateId);
  if (!loaded.ok) return refuse(loaded.reason, loaded.problems.join("; "));
  const target = loaded.template;
  const targetSet = resolveTemplateSchemaSet(target);
  const before = await readWorldBefore(root);
  // When the world's own template does not load, `from.id` is null and equals no target, so such a
  // world can still be moved to a template that does load.
  if (before.from.id === target.manifest.id) {
    return refuse("same-template", `this world already uses ${target.manifest.name}`);
  }

  let files: WorldSchemaFiles;
  try {
    files = await readWorldSchemas(root);
  } catch (error) {
    return refuse("unreadable-world", `the world's entry types could not be read (${messageOf(error)})`);
  }
  let entries: EntriesByType;
  try {
    // Needs the types first: their folders tell which type an entry belongs to.
    entries = await readEntriesByType(root, files);
  } catch (error) {
    return refuse("unreadable-world", `the world's entries could not be read (${messageOf(error)})`);
  }

  // The entries matter here because a type or field counts differently once something is stored
  // under it.
  const types = compareTypes({ files, entries, before, targetSet });
  const lists = await compareEnumLists(root, target, before.template);
  const notice = await compareAttribution(root, target);
  const record = await readEntryFile(root, GAME_SYSTEM_RECORD);

  // The token is made of this record's JSON, so the order of its keys is part of it.
  const { added, changed, edited, removed, keptOld, stranded, reinterpreted, unreadable } = types.changes;
  // Lacks `status` and `token`, since the token is computed from this very object.
  const shown: Omit<TemplateSwitchPreview, "status" | "token"> = {
    from: before.from,
    to: summariseTemplate(target),
    added,
    changed,
    edited,
    removed,
    keptOld,
    stranded,
    reinterpreted,
    enums: lists.changes,
    unreadable,
    attribution: notice.attribution,
    backup: await backupKind(root),
  };
  // Covers both what was read and what is shown. A changed byte in a type file, in a pick list of
  // the target, in the notice or in the record gives other input, even if the preview would look
  // the same. Entries are not hashed themselves; they count only through what `shown` says of
  // them.
  const token = previewToken([
    ...[...files.values()].map(({ rel, raw }) => `${rel}:${entryByteHash(raw)}`),
    ...lists.tokens,
    `attr:${hashOrAbsent(notice.prior)}`,
    `config:${hashOrAbsent(record)}`,
    JSON.stringify(shown),
  ]);
  return {
    preview: { status: "ready", ...shown, token },
    target,
    files,
    schemaWrites: types.writes,
    enumWrites: lists.writes,
    attributionText: notice.text,
  };
}

async function readWorldBefore(root: string): Promise<WorldBefore> {
  const active = await resolveActiveTemplate(root);
  if (!active.ok) {
    // The person still sees why the old template is unknown. Without a set, the later steps find
    // no old types, so nothing is listed as removed or kept from it.
    const from = { id: null, name: null, version: null, problem: active.detail };
    return { template: undefined, set: undefined, from };
  }
  const { id, name, version } = active.template.manifest;
  return { template: active.template, set: active.set, from: { id, name, version } };
}

async function readEntriesByType(root: string, files: WorldSchemaFiles): Promise<EntriesByType> {
  // A type file that did not parse has no `value` and so no folder here. Its entries are therefore
  // not counted under its id, which `typesOfOldAlone` has to allow for.
  const folderToType = Object.fromEntries(
    [...files.values()].flatMap(({ value }) => (value ? [[value.folder, value.id]] : [])),
  );
  const byType = new Map<string, FrontMatter[]>();
  for (const { type, frontmatter } of await loadAllEntries(root, folderToType)) {
    addTo(byType, type, frontmatter);
  }
  return byType;
}

/**
 * Walks the target's types and sorts each into added, unreadable, unchanged, edited or changed;
 * types that only the old template has are settled beforehand. `writes` grows in the same order as
 * the walk.
 */
function compareTypes(world: {
  files: WorldSchemaFiles;
  entries: EntriesByType;
  before: WorldBefore;
  targetSet: TemplateSchemaSet;
}): { changes: TypeChanges; writes: Schema[] } {
  const { files, entries, before, targetSet } = world;
  const { removed, keptOld } = typesOfOldAlone(world);
  const changes: TypeChanges = {
    added: [],
    changed: [],
    edited: [],
    removed,
    keptOld,
    stranded: [],
    reinterpreted: [],
    unreadable: [],
  };
  const writes: Schema[] = [];
  const oldTypes = parsedById(before.set);
  // The folder of a type about to be removed counts as free, so a new type may take it over. That
  // type has no entries, or it would have been kept.
  const takenFolders = new Set(
    [...files.values()].flatMap(({ id, value }) =>
      value && !removed.some((type) => type.id === id) ? [value.folder] : [],
    ),
  );

  for (const theirs of parsedById(targetSet).values()) {
    const { id } = theirs;
    const file = files.get(id);
    if (!file) {
      changes.added.push({ id, name: theirs.name });
      const folder = freeEntryFolder(theirs.folder, takenFolders);
      // Reserved at once, so that two added types that want the same folder do not both get it.
      takenFolders.add(folder);
      writes.push({ ...theirs, folder });
      continue;
    }
    const mine = file.value;
    // A file that cannot be read is reported and gets no write, so its content is not replaced
    // unseen.
    if (!mine) {
      changes.unreadable.push(file.rel);
      continue;
    }
    // The entries lie in the world's folder, and the template's may be that of another type.
    const inMyFolder = (type: Schema): Schema => ({ ...type, folder: mine.folder });
    // Both template versions are put in the world's folder before comparing. Otherwise a type that
    // differs in its folder alone would count as changed.
    const shipped = oldTypes.get(id);
    const old = shipped && inMyFolder(shipped);
    const theirText = canonicalSchemaText(inMyFolder(theirs));
    // Already equal to the target's version, so there is neither a change to show nor a file to
    // write.
    if (canonicalSchemaText(mine) === theirText) continue;
    // The two templates agree on this type, so whatever the person made of it stays.
    if (old && canonicalSchemaText(old) === theirText) continue;

    const held = entries.get(id) ?? [];
    // Tested against the old and the target set, so a file that matches a shipped version of
    // either counts as unedited.
    const isEdited = !isAsShipped(mine, old, [before.set, targetSet]);
    const change = {
      id,
      name: mine.name,
      fieldsAdded: fieldsWithout(theirs, mine).map(fieldLabel),
      fieldsRemoved: fieldsWithout(mine, theirs).map(fieldLabel),
    };
    if (isEdited) changes.edited.push({ ...change, yourChanges: describeYourChanges(old, mine) });
    else changes.changed.push(change);
    // Edited types get a write as well. Their consequences below carry `onlyIfTheirs`, because
    // they come about only if the template's version is taken.
    writes.push(inMyFolder(theirs));

    const theirFields = new Map(theirs.fields.map((field) => [field.id, field]));
    // Finds fields that both versions have but define differently, and that some entry has filled
    // in. If `score` goes from a maximum of 10 to one of 20, a stored 8 stays 8 but is read on
    // another scale. Where no entry holds a value, there is nothing to reinterpret and the field
    // is left out.
    const reread = mine.fields.flatMap((field) => {
      const next = theirFields.get(field.id);
      const isOther = next !== undefined && definitionKey(next) !== definitionKey(field);
      return isOther && isHeldIn(held, field) ? [{ field, next }] : [];
    });
    if (reread.length > 0) {
      changes.reinterpreted.push({
        id,
        name: mine.name,
        fields: reread.map(({ field, next }) => ({
          label: fieldLabel(field),
          was: describeDefinition(field),
          now: describeDefinition(next),
        })),
        entries: countHolding(
          held,
          reread.map(({ field }) => field),
        ),
        onlyIfTheirs: isEdited,
      });
    }
    // Fields the target lacks although entries have values in them. Fields that no entry uses
    // appear only in `fieldsRemoved`.
    const leftAlone = fieldsWithout(mine, theirs).filter((field) => isHeldIn(held, field));
    if (leftAlone.length > 0) {
      // Also conditional when fields are reinterpreted, even if the type itself was not edited.
      changes.stranded.push({
        id,
        name: mine.name,
        fields: leftAlone.map(fieldLabel),
        entries: countHolding(held, leftAlone),
        onlyIfTheirs: isEdited || reread.length > 0,
      });
    }
  }
  return { changes, writes };
}

/** The types that only the template before has. One with entries stays, and so does one that cannot be read. */
function typesOfOldAlone(world: {
  files: WorldSchemaFiles;
  entries: EntriesByType;
  before: WorldBefore;
  targetSet: TemplateSchemaSet;
}): Pick<TypeChanges, "removed" | "keptOld"> {
  const { files, entries, before, targetSet } = world;
  const removed: TypeChanges["removed"] = [];
  const keptOld: TypeChanges["keptOld"] = [];
  const staying = new Set(targetSet.schemas.map((schema) => schema.id));
  // Without an old set the loop does not run and both lists stay empty: a type whose origin is
  // unknown is not offered for removal.
  for (const { id } of before.set?.schemas ?? []) {
    const file: WorldSchemaFile | undefined = files.get(id);
    // Skips types the target has too, which `compareTypes` handles, and types the world has no
    // file for.
    if (staying.has(id) || !file) continue;
    const name = file.value?.name ?? id;
    const count = entries.get(id)?.length ?? 0;
    // An unreadable type may show 0 entries merely because its folder is unknown, so it is kept
    // whatever the count says.
    if (count > 0 || !file.value) keptOld.push({ id, name, entries: count });
    else removed.push({ id, name });
  }
  return { removed, keptOld };
}

function isAsShipped(
  mine: Schema,
  old: Schema | undefined,
  sets: readonly (TemplateSchemaSet | undefined)[],
): boolean {
  // `old` arrives already moved to the world's folder, so a type that was only given another
  // folder still matches here.
  if (old && canonicalSchemaText(old) === canonicalSchemaText(mine)) return true;
  return sets.some(
    (set) => set !== undefined && isShippedSchemaVersion(shippedSchemaAddress(set, mine.id), mine),
  );
}

/**
 * Looks only at the lists the target brings. Lists that only the old template or the person has
 * are not touched or mentioned.
 */
async function compareEnumLists(
  root: string,
  target: GameSystemTemplate,
  old: GameSystemTemplate | undefined,
) {
  const changes: TemplateSwitchPreview["enums"] = { added: [], replaced: [], keptYours: [] };
  const writes: { path: string; list: EnumList; prior: string | null }[] = [];
  const tokens: string[] = [];
  for (const { id, filename, list } of target.enums) {
    const path = `${ENUM_LISTS_FOLDER_NAME}/${filename}`;
    const prior = await readEntryFile(root, path);
    // Taken before any `continue`, so lists that need no write are part of the token too.
    tokens.push(`enum:${id}:${hashOrAbsent(prior)}`);
    if (prior === null) {
      changes.added.push(list.name);
      writes.push({ path, list, prior });
      continue;
    }
    const mine = parseEnumListYaml(prior);
    // Same content in canonical form, so the list appears nowhere in the preview.
    if (mine && canonicalEnumText(mine) === canonicalEnumText(list)) continue;

    const ofOld = old?.enums.find((shipped) => shipped.list.id === list.id)?.list;
    // A list is replaced only if it is known to be a template's own: the old template's present
    // version, or a shipped version under either template's address. A list that does not parse
    // gives null and so counts as the person's.
    const isShipped =
      mine !== null &&
      ((ofOld !== undefined && canonicalEnumText(ofOld) === canonicalEnumText(mine)) ||
        [old, target].some(
          (template) =>
            template !== undefined &&
            isShippedEnumVersion(templateFileAddress(template.manifest.id, path), mine),
        ));
    if (isShipped) {
      changes.replaced.push(list.name);
      // `prior` goes along so that the write knows which text it replaces.
      writes.push({ path, list, prior });
    } else changes.keptYours.push(mine?.name ?? list.name);
  }
  return { changes, writes, tokens };
}

/**
 * Decides among three outcomes: "none" when neither side has a notice, "keep" when the present
 * file may stay, and "write" with the full new text. `prior` is returned in each case, for the
 * token.
 */
async function compareAttribution(
  root: string,
  target: GameSystemTemplate,
): Promise<{
  attribution: TemplateSwitchPreview["attribution"];
  prior: string | null;
  text: string | null;
}> {
  const prior = await readEntryFile(root, TEMPLATE_ATTRIBUTION_FILENAME);
  const notice = target.attribution;
  if (notice === null) return { attribution: prior === null ? "none" : "keep", prior, text: null };
  if (prior === null) return { attribution: "write", prior, text: notice };
  const address = templateFileAddress(target.manifest.id, TEMPLATE_ATTRIBUTION_FILENAME);
  // Trimmed, so that blank space at the ends does not make a notice count as absent. The file may
  // hold more than this notice, as it does after an earlier switch joined two of them.
  if (prior.includes(notice.trim()) || holdsShippedNotice(prior, address)) {
    return { attribution: "keep", prior, text: null };
  }
  // The entries may still hold what the earlier notice speaks of.
  return { attribution: "write", prior, text: `${notice.trimEnd()}\n\n---\n\n${prior}` };
}

/** Keys of a field that are wording. Any other difference changes what a stored value means. */
const PRESENTATION_KEYS: readonly string[] = [
  "name",
  "hint",
  "description",
  "group",
  "sort_order",
  "object_uid",
  "placeholder",
];

/**
 * Two fields with the same key treat a stored value alike. Wording is dropped and the rest sorted
 * by key, so the order in the file does not matter: type "number" with max 5 gives the same text
 * as max 5 with type "number". Only the top level is sorted; nested values are compared in the
 * order they have.
 */
function definitionKey(field: SchemaFieldDef): string {
  const meaning = Object.entries(field).filter(([key]) => !PRESENTATION_KEYS.includes(key));
  return JSON.stringify(meaning.toSorted(([a], [b]) => (a < b ? -1 : 1)));
}

/**
 * Tells a filled-in value from an empty one. Empty lists and empty mappings do not count, while 0
 * and false do, since they can be real answers.
 */
function hasValue(value: unknown): boolean {
  if (typeof value === "string") return hasText(value);
  if (Array.isArray(value)) return value.length > 0;
  if (isMapping(value)) return Object.keys(value).length > 0;
  return value !== undefined && value !== null;
}

/**
 * Asks for an own property, so a field whose id is also the name of something every object
 * inherits, such as `constructor`, is not taken as filled in.
 */
function holds(entry: FrontMatter, field: SchemaFieldDef): boolean {
  return Object.hasOwn(entry, field.id) && hasValue(entry[field.id]);
}

function isHeldIn(entries: readonly FrontMatter[], field: SchemaFieldDef): boolean {
  return entries.some((entry) => holds(entry, field));
}

/**
 * Counts entries, not values: one that holds two of the fields adds 1.
 */
function countHolding(entries: readonly FrontMatter[], fields: readonly SchemaFieldDef[]): number {
  return entries.filter((entry) => fields.some((field) => holds(entry, field))).length;
}

/** One sentence on what the person made of a type; `old` is the template's version they began with. */
export function describeYourChanges(old: Schema | undefined, mine: Schema): string {
  // No old version to compare with: the old template did not load or lacks this type.
  if (!old) return "Differs from the template’s version.";
  // Compares the whole field, wording included, unlike `definitionKey`. A renamed label is the
  // person's work too, even though it leaves stored values as they are.
  const oldFields = new Map(old.fields.map((field) => [field.id, JSON.stringify(field)]));
  const changed = mine.fields.filter((field) => {
    const before = oldFields.get(field.id);
    // Fields absent from the old version are left out here, as they are already reported as added.
    return before !== undefined && before !== JSON.stringify(field);
  });
  // Groups without fields yield no sentence. One new field Mood and one lost field Age give: You
  // added “Mood”. You removed “Age”.
  const parts = [
    { verb: "added", fields: fieldsWithout(mine, old) },
    { verb: "removed", fields: fieldsWithout(old, mine) },
    { verb: "changed", fields: changed },
  ].flatMap(({ verb, fields }) => (fields.length > 0 ? [`You ${verb} ${quoteList(fields)}.`] : []));
  // Reached with no parts when the fields are the same but the type still differs, for instance in
  // its name.
  return parts.join(" ") || "You changed its name, folder or other settings.";
}

/** What a field asks for, in a phrase: its hint, or its type and range. */
export function describeDefinition(field: SchemaFieldDef): string {
  if (hasText(field.hint)) return field.hint.trim();
  // The cast lets both bounds be read from any kind of field; the `typeof` tests then accept only
  // numbers.
  const { min, max } = field as { min?: unknown; max?: unknown };
  // Tested by type and not by truth, so a bound of 0 counts: min 0 and max 10 on a number field
  // give "number from 0 to 10".
  const [hasMin, hasMax] = [typeof min === "number", typeof max === "number"];
  if (hasMin && hasMax) return `${field.type} from ${String(min)} to ${String(max)}`;
  if (hasMin) return `${field.type} of ${String(min)} or more`;
  return hasMax ? `${field.type} up to ${String(max)}` : field.type;
}

/** The fields of one version that the other lacks. */
function fieldsWithout(schema: Schema, other: Schema): SchemaFieldDef[] {
  // Compares ids alone. A field that kept its id but was redefined is not listed here.
  const others = new Set(other.fields.map((field) => field.id));
  return schema.fields.filter((field) => !others.has(field.id));
}

function quoteList(fields: readonly SchemaFieldDef[]): string {
  return fields.map((field) => `“${fieldLabel(field)}”`).join(", ");
}

/**
 * An undefined set gives an empty map, so callers need no separate case. The map keeps the order
 * of the set, which sets the order of the preview and the writes.
 */
function parsedById(set: TemplateSchemaSet | undefined): Map<string, Schema> {
  return new Map((set?.schemas ?? []).map(({ id, yaml }) => [id, parseSchemaYaml(yaml)]));
}

/**
 * A file that is not there gets a word of its own, so that creating or deleting it changes the
 * token.
 */
function hashOrAbsent(text: string | null): string {
  return text === null ? "absent" : entryByteHash(text);
}

export function refuse(reason: TemplateSwitchRefusal["reason"], detail: string): TemplateSwitchRefusal {
  return { status: "refused", reason, detail };
}
