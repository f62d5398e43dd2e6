/** The open world as a campaign reads it: every entry whole, whatever the game master's own spoiler filter hides. */
import type { FrontMatter } from "../../common/entries.ts";
import { pictureFieldOf, type Schema } from "../../common/schemas.ts";
import type { EnumList } from "../../common/one-file.ts";
import { textOrEmpty } from "../../common/unknown-values.ts";
import { slashedPath } from "../editing/assets/asset-entries.ts";
import { useEnumListsStore } from "../store/enum-lists-store.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { type ClassContext, classContextOf } from "../store/rules/classes/class-data.ts";
import { UNHIDEABLE_FIELDS } from "../store/rules/spoilers.ts";
import { asText } from "../store/rules/stored-values.ts";
import { schemaOf, useSchemasStore } from "../store/schemas-store.ts";
import { useLoaded } from "../store/world-data.ts";
import { useWorldStore } from "../store/world-store.ts";
import type { ObjectNames } from "./audience/audience-choices.ts";

export interface SourceInput {
  label: string;
  /** Empty when the entry has none. */
  objectUid: string;
  entryType: string;
  path: string;
  /** As the file has it, so not always a level. */
  spoilerLevel?: string;
  fields: FrontMatter;
  /** The field of the picture that stands for the entry. */
  pictureField?: string | undefined;
  body?: string;
}

export interface CampaignWorldFacts {
  rows: readonly LoadedEntry[];
  ctx: ClassContext;
  /** By object uid. */
  characters: ReadonlyMap<string, LoadedEntry>;
  typeNames: ReadonlyMap<string, string>;
}

export interface CampaignWorld {
  loaded: boolean;
  inputs: readonly SourceInput[];
  facts: CampaignWorldFacts;
  objectNames: ObjectNames;
  /** What the world calls its pictures and other files, by path. */
  fileNames: ReadonlyMap<string, string>;
  /** The first entry that carries each object uid. */
  rowsByUid: ReadonlyMap<string, LoadedEntry>;
}

export const objectUidOf = (row: LoadedEntry): string => textOrEmpty(row.entry["object_uid"]);
export const entryLabel = ({ entry }: LoadedEntry): string => asText(entry.name) || entry.id;

const NOT_DETAILS = new Set([
  // They hold the paths of files, or rows that the class sheet tells in its own way.
  "hero_image",
  "file_path",
  "drawing",
  "classes",
  // What the writer notes for themselves.
  "designer_notes",
  "needs_followup",
]);

/** The keys that say something about the thing itself, and not about its file. */
export function detailKeys(fields: FrontMatter): string[] {
  return Object.keys(fields).filter((key) => !UNHIDEABLE_FIELDS.has(key) && !NOT_DETAILS.has(key));
}

export function sourceInputOf(row: LoadedEntry): SourceInput {
  const { type: entryType, relativePath: path, entry: fields, body, parseErrors } = row;
  // One slip in the front matter of a hidden entry, and it has no level at all. What is no level is shown to nobody.
  const level = parseErrors.length > 0 ? "unreadable" : (fields["spoiler_level"] ?? undefined);
  return {
    label: entryLabel(row),
    objectUid: objectUidOf(row),
    entryType,
    path,
    fields,
    pictureField: pictureFieldOf(schemaOf(useSchemasStore.getState().schemas, entryType)),
    ...(level !== undefined && { spoilerLevel: typeof level === "string" ? level : JSON.stringify(level) }),
    ...(body !== "" && { body }),
  };
}

const inputsByRows = new WeakMap<readonly LoadedEntry[], readonly SourceInput[]>();

/** The same list for the same rows, so that what is worked out from it can be kept. */
export function sourceInputsOf(rows: readonly LoadedEntry[]): readonly SourceInput[] {
  const inputs = inputsByRows.get(rows) ?? rows.map(sourceInputOf);
  inputsByRows.set(rows, inputs);
  return inputs;
}

function firstByUid(rows: readonly LoadedEntry[]): Map<string, LoadedEntry> {
  const found = new Map<string, LoadedEntry>();
  for (const row of rows) {
    const uid = objectUidOf(row);
    if (uid !== "" && !found.has(uid)) found.set(uid, row);
  }
  return found;
}

export function buildCampaignWorldFacts(
  rows: readonly LoadedEntry[],
  ctx: ClassContext,
  typeNames: ReadonlyMap<string, string>,
): CampaignWorldFacts {
  return { rows, ctx, typeNames, characters: firstByUid(rows.filter(({ type }) => type === "character")) };
}

export function buildCampaignWorld(
  rows: readonly LoadedEntry[],
  lists: readonly EnumList[] = [],
  schemas: readonly Schema[] = [],
  loaded = true,
): CampaignWorld {
  const rowsByUid = firstByUid(rows);
  const typeNames = new Map(schemas.map(({ id, name }) => [id, name]));
  return {
    loaded,
    rowsByUid,
    inputs: sourceInputsOf(rows),
    facts: buildCampaignWorldFacts(rows, classContextOf(rows, lists), typeNames),
    objectNames: new Map([...rowsByUid].map(([uid, row]) => [uid, entryLabel(row)])),
    fileNames: new Map(
      rows
        .filter(({ type }) => type === "asset")
        .map((row) => [slashedPath(row.entry["file_path"]), entryLabel(row)]),
    ),
  };
}

type WorldParts = Required<Parameters<typeof buildCampaignWorld>>;
const built = new WeakMap<readonly LoadedEntry[], { parts: WorldParts; world: CampaignWorld }>();

/** Many parts of the screen ask; the world is walked once. */
function worldOf(...parts: WorldParts): CampaignWorld {
  const known = built.get(parts[0]);
  if (known?.parts.every((part, index) => part === parts[index])) return known.world;
  const world = buildCampaignWorld(...parts);
  built.set(parts[0], { parts, world });
  return world;
}

export function campaignWorld(): CampaignWorld {
  const { entries, status } = useWorldStore.getState();
  return worldOf(
    entries,
    useEnumListsStore.getState().lists,
    useSchemasStore.getState().schemas,
    status === "ready",
  );
}

export function useCampaignWorld(): CampaignWorld {
  useLoaded(useEnumListsStore);
  return worldOf(
    useWorldStore((world) => world.entries),
    useEnumListsStore((state) => state.lists),
    useSchemasStore((state) => state.schemas),
    useWorldStore((world) => world.status === "ready"),
  );
}
