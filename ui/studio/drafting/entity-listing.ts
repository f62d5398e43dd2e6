/** Asks which entries a pack should hold, and sets the answer against what the world has already. */
import { slugify } from "../../../common/new-ids.ts";
import { decodeObject, type Reading } from "../../../common/ai/proposals/model-json.ts";
import type { LibraryDigestEntry } from "../../../common/ai/proposals/studio-calls.ts";
import { counted } from "../../../common/display-words.ts";
import { ENTITY_TIERS, type EntityTier } from "../../../common/studio/drafting.ts";
import { hasText, isMapping, isOneOf } from "../../../common/unknown-values.ts";
import { nameKey, uniqueBy } from "../../ai/extraction/name-keys.ts";
import { fileIdOf, type LoadedEntry } from "../../store/loaded-entry.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import { type IdMaker, isWritableType, nameOfRow, plannedIdMaker } from "../shared/studio-entries.ts";
import { fillTemplate, LISTING_SYSTEM_TEXT, PROMPT_LIBRARY } from "./prompt-library.ts";
import type { BrokerDispatcher, PipelineRunContext } from "./run-context.ts";

/**
 * A proposal that has passed parseEntityListing. A source id is present only if it was among the
 * ids offered, so its absence can also mean that the model named an unknown one.
 */
export interface ListedEntity {
  name: string;
  entry_type: string;
  tier: EntityTier;
  rationale: string;
  source_a_id?: string;
  source_b_id?: string;
}

/**
 * schemaTypes and libraryDigest serve twice: they fill the prompt, and afterwards they limit which
 * types and source ids are accepted from the answer.
 */
export interface EntityListRequest {
  context: Pick<PipelineRunContext, "packMeta" | "archetype">;
  schemaTypes: readonly string[];
  excludeEntities: readonly string[];
  libraryDigest: readonly LibraryDigestEntry[];
  /** How many the author wants. Without it, as many as the subject deserves. */
  count?: number | undefined;
}

/**
 * Writes one block of six lines per source. Free text goes through JSON.stringify, so a quote or
 * line break in a title is escaped and cannot break the layout, while id and type are written
 * bare.
 */
export function libraryDigestText(rows: readonly LibraryDigestEntry[]): string {
  if (rows.length === 0) return "# (no library digest)";
  const quoted = (text: string) => JSON.stringify(text);
  return rows
    .flatMap(({ id, title, author, era, type, topics }) => [
      `- id: ${id}`,
      `  title: ${quoted(title)}`,
      `  author: ${quoted(author)}`,
      `  era: ${quoted(era)}`,
      `  type: ${type}`,
      `  topics: [${topics.map(quoted).join(", ")}]`,
    ])
    .join("\n");
}

/**
 * An empty library switches to the template that works without sources. The pack's metadata is
 * spread first, so the keys set after it win if a name occurs twice.
 */
export function entityListingPrompt(request: EntityListRequest): string {
  const { context, schemaTypes, excludeEntities, libraryDigest, count } = request;
  const { entityListingTemplate, entityListingTrainingDataTemplate } = PROMPT_LIBRARY;
  const text = fillTemplate(
    libraryDigest.length > 0 ? entityListingTemplate : entityListingTrainingDataTemplate,
    {
      ...context.packMeta,
      pack_archetype: context.archetype,
      schema_types: schemaTypes.join(", "),
      exclude_entities_block: excludeEntities.map((name) => `- ${name}`).join("\n") || "(none)",
      library_count: String(libraryDigest.length),
      library_digest: libraryDigestText(libraryDigest),
    },
  );
  // Only undefined means "no wish": a count of 0 would still add the closing line.
  return count === undefined ? text : `${text}\n\nList ${counted(count, "entity", "entities")}.`;
}

const LONGEST_NAME = 200;

/**
 * Fails as a whole only if the answer is no readable object or has no entities array. Faulty items
 * are dropped one by one, so success with an empty list is possible.
 */
export function parseEntityListing(
  answer: string,
  types: readonly string[],
  sourceIds: readonly string[],
): Reading<{ entities: ListedEntity[] }> {
  const read = decodeObject(answer);
  if (!read.ok) return read;
  const listed = read.value["entities"];
  if (!Array.isArray(listed)) return { ok: false, reason: 'Model response is missing the "entities" array.' };
  const entities = listed.filter(isMapping).flatMap((item): ListedEntity[] => {
    const { name, entry_type, tier, rationale, source_a_id, source_b_id } = item;
    // A name of 200 characters still passes and one of 201 drops the item. It is dropped, not
    // shortened, since a cut name would be a different name.
    if (!hasText(name) || name.length > LONGEST_NAME || !hasText(rationale)) return [];
    if (!isOneOf(types, entry_type) || !isOneOf(ENTITY_TIERS, tier)) return [];
    // An unknown source id costs the item only that id. Spreading false adds no key, so the
    // property is absent instead of undefined.
    const sources = {
      ...(isOneOf(sourceIds, source_a_id) && { source_a_id }),
      ...(isOneOf(sourceIds, source_b_id) && { source_b_id }),
    };
    // Built from the checked values alone, so extra keys in the model's item go no further.
    return [{ name, entry_type, tier, rationale, ...sources }];
  });
  return { ok: true, entities };
}

/**
 * A failed call comes back as a failed reading with the dispatcher's message, so callers handle it
 * like an unreadable answer.
 */
export async function requestEntityListing(
  request: EntityListRequest,
  dispatch: BrokerDispatcher,
): Promise<Reading<{ entities: ListedEntity[] }>> {
  const answer = await dispatch({
    stage: "entity-listing",
    packId: request.context.packMeta.pack_id,
    system: LISTING_SYSTEM_TEXT,
    user: entityListingPrompt(request),
  });
  if (!answer.ok) return { ok: false, reason: answer.message };
  return parseEntityListing(
    answer.content,
    request.schemaTypes,
    request.libraryDigest.map(({ id }) => id),
  );
}

export interface WorldMatch {
  type: string;
  id: string;
  name: string;
  /**
   * Which index gave the hit. They are tried in this order, so "alias" means that no entry bears
   * the name itself.
   */
  via: "name" | "alias" | "id";
}

export type WorldMatcher = (name: string) => WorldMatch | undefined;

/**
 * The indexes are built once, from the entries given here. Entries added later are not found until
 * a new matcher is made.
 */
export function worldEntryMatcher(all: readonly LoadedEntry[]): WorldMatcher {
  // A picture or a map is mostly called after what it shows.
  const entries = all.filter(({ type }) => isWritableType({ id: type }));
  // A Map keeps the last value set for a key. With rows A and B sharing a name, the reversed order
  // sets B first and then A, so A is found.
  const lookup = (via: WorldMatch["via"], keysOf: (row: LoadedEntry) => string[]) =>
    // Backwards, so that the first entry with a key keeps it.
    new Map(
      entries
        .toReversed()
        .flatMap((row) =>
          keysOf(row).map(
            (key) => [key, { type: row.type, id: fileIdOf(row), name: nameOfRow(row), via }] as const,
          ),
        ),
    );
  const byName = lookup("name", (row) => [nameKey(nameOfRow(row))]);
  const byAlias = lookup("alias", ({ entry }) => textsIn(entry["aliases"]).map(nameKey));
  // Two forms of each id are stored: the raw one is met by the slug of a name, the other by its
  // name key.
  const byId = lookup("id", ({ entry }) => [entry.id, nameKey(entry.id)]);
  return (name) => {
    const key = nameKey(name);
    // An empty key stops here, or a blank name could match an entry whose own name or alias also
    // reduces to nothing.
    return key === ""
      ? undefined
      : (byName.get(key) ?? byAlias.get(key) ?? byId.get(slugify(name)) ?? byId.get(key));
  };
}

/**
 * A row is either a match with an empty entryId or a new entry with an id of its own, and never
 * both.
 */
export interface DraftSelectionRow {
  entity: ListedEntity;
  /** Empty for a match. */
  entryId: string;
  match?: WorldMatch;
}

export function selectEntitiesToDraft(
  entities: readonly ListedEntity[],
  count: number,
  newId: IdMaker,
  matcher: WorldMatcher,
): DraftSelectionRow[] {
  // The sort is stable, so entities of one tier stay in the model's order. It has to come before
  // the cut, or a high tier listed late could be lost.
  const ranked = entities
    .filter(({ name }) => nameKey(name) !== "")
    .toSorted((one, other) => ENTITY_TIERS.indexOf(one.tier) - ENTITY_TIERS.indexOf(other.tier));
  // The type is part of the key, so one name may stand under two types. The cut comes before the
  // matching, so matches take up places: a count of 5 with 2 matches leaves 3 new entries.
  return uniqueBy(ranked, ({ entry_type, name }) => `${entry_type}/${nameKey(name)}`)
    .slice(0, count)
    .map((listed) => {
      const entity = { ...listed, name: listed.name.trim() };
      const match = matcher(entity.name);
      // newId is called only for entities without a match, so a match uses up no id.
      return match ? { entity, entryId: "", match } : { entity, entryId: newId(entity.name) };
    });
}

/** A match becomes a new entry under a name that nothing else has. Without one it stays a match. */
export function applyReviewRenames(
  rows: readonly DraftSelectionRow[],
  renames: ReadonlyMap<DraftSelectionRow, string>,
  takenKeys: readonly string[],
  matcher: WorldMatcher,
): DraftSelectionRow[] {
  const fresh = rows.filter(({ match }) => !match);
  const names = new Set(fresh.map(({ entity }) => nameKey(entity.name)));
  // Ids already planned for the new rows count as taken along with takenKeys, so a renamed row
  // cannot be given one of them.
  const newId = plannedIdMaker([
    ...takenKeys,
    ...fresh.map(({ entity, entryId }) => `${entity.entry_type}/${entryId}`),
  ]);
  return rows.map((row) => {
    // Renames are looked up by the row object itself, so the caller must pass the same objects as
    // in rows. An equal copy would find nothing.
    const name = renames.get(row)?.trim() ?? "";
    // The row stays as it is if it was no match, if the new name is blank, if the world already
    // has that name, or if another new row bears it.
    if (!row.match || nameKey(name) === "" || matcher(name) || names.has(nameKey(name))) return row;
    // Recorded at once for the rows that follow: if two matches are both renamed "Pike", the first
    // becomes a new entry and the second stays a match.
    names.add(nameKey(name));
    return { entity: { ...row.entity, name }, entryId: newId(name) };
  });
}
