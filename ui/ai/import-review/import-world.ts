/** The open world as a review reads it and writes to it. */
import { shallow } from "zustand/shallow";

import type { CandidateType } from "../../../common/ai/proposals/extraction.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { EnumList } from "../../../common/one-file.ts";
import type { Schema } from "../../../common/schemas.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { isText } from "../../../common/unknown-values.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { fileIdOf, type LoadedEntry } from "../../store/loaded-entry.ts";
import { keepReplaced, replacedBy } from "../../store/replaced-texts.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import { isEntryHidden, shownEntry, shownEntryName, type Reader } from "../../store/rules/visible-entries.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import {
  candidateTypesFromSchemas,
  type PickListResolver,
  sortSchemas,
} from "../extraction/candidate-types.ts";
import type { WriteOperations } from "./apply-review.ts";
import { createEntityMatcher, type EntityMatcher } from "./entity-matcher.ts";
import { type ExistingEntry, existingKey, type MappingContext } from "./field-values.ts";

export interface ImportWorld {
  candidateTypes: CandidateType[];
  context: MappingContext;
  matcher: EntityMatcher;
}

/**
 * All that the answer depends on. `sharedImportWorld` compares these one by one, so anything new
 * that `importWorldContext` reads has to be added here, or a stale world is handed out.
 */
export interface WorldFacts {
  schemas: readonly Schema[];
  entries: readonly LoadedEntry[];
  pickLists: readonly EnumList[];
  threshold: SpoilerThreshold;
  calendar: CalendarDefinition | undefined;
}

export function importWorldContext(facts: WorldFacts): ImportWorld {
  const { schemas, entries, pickLists, threshold, calendar } = facts;
  // An asset stands for a file, and no text brings one.
  const sortedSchemas = sortSchemas(schemas.filter(({ id }) => id !== "asset"));
  // A source that no list answers to gives an empty list, just like a list without values.
  const pickList: PickListResolver = (source) =>
    pickLists.find(({ id }) => id === source)?.values.map(({ value }) => value) ?? [];
  // Saving an entry whose file could not be understood would lose what was not.
  const matchable = entries
    .filter((row) => row.parseErrors.length === 0)
    .map((row) => existingOf(row, facts));
  // Built from the readable entries alone, so one with parse errors is neither offered as a match
  // nor found by name for a link.
  const matcher = createEntityMatcher(matchable);
  return {
    candidateTypes: candidateTypesFromSchemas(sortedSchemas, pickList),
    matcher,
    context: {
      schemas: sortedSchemas,
      existing: new Map(matchable.map((entry) => [existingKey(entry.type, entry.id), entry])),
      pickList,
      calendar,
      named: matcher.named,
      // Looks through all entries, including those kept from the matcher, since a stored link may
      // point to one of them.
      nameOf: (id, type) => shownEntryName(entries, id, threshold, type),
    },
  };
}

/**
 * Keeps two views of one entry. `values` is whole, so that `compare` notices a value it would
 * replace even if the reader cannot see it; `visible` is what may be shown. A hidden entry has an
 * empty `visible` and thus no aliases, but it is still matched by its name.
 */
function existingOf(row: LoadedEntry, reader: Reader): ExistingEntry {
  const { id, name } = row.entry;
  const visible: ExistingEntry["visible"] = isEntryHidden(row, reader.threshold)
    ? {}
    : shownEntry(row, reader).entry;
  // A match by a hidden alias would tell who goes by it.
  const aliases = textsIn(visible["aliases"]);
  return { id, type: row.type, name: isText(name) ? name : id, aliases, values: row.entry, visible };
}

/**
 * Keyed weakly by the list of entries, so a world goes when its list is no longer held elsewhere.
 * Each list has one world, that of the facts last asked for.
 */
const worlds = new WeakMap<readonly LoadedEntry[], { facts: WorldFacts; world: ImportWorld }>();

/** A reading and its review both ask, and the answer takes a walk over every entry. */
function sharedImportWorld(facts: WorldFacts): ImportWorld {
  // The facts object is new on each call, so its members are compared instead. Another threshold
  // over the same entries builds the world again.
  const known = worlds.get(facts.entries);
  if (known && shallow(known.facts, facts)) return known.world;
  const world = importWorldContext(facts);
  worlds.set(facts.entries, { facts, world });
  return world;
}

/** Until it `isReady`, the pick lists are missing from it. */
export function useImportWorld(): ImportWorld & { isReady: boolean } {
  // An error ends the wait too, or a failed load would keep `isReady` false.
  const status = useLoaded(useEnumListsStore);
  const pickLists = useEnumListsStore((state) => state.lists);
  const schemas = useSchemasStore((state) => state.schemas);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const calendar = useCalendarsStore((state) => state.activeCalendar());
  // While no fact changes, `context` and `matcher` stay the same objects from render to render;
  // only the outer object is new.
  const world = sharedImportWorld({ schemas, entries, pickLists, threshold, calendar });
  return { ...world, isReady: status === "ready" || status === "error" };
}

/**
 * Read at the moment of the call, without subscribing. An entry's id and its file's may differ,
 * and both are taken; doubles are not removed.
 */
export const takenEntryIds = (): string[] =>
  useWorldStore.getState().entries.flatMap((row) => [row.entry.id, fileIdOf(row)]);

/** They write to the world at `path` and refuse any other. */
export function writeOperationsFor(path: string | null): WriteOperations {
  // Asked again at each use of the store, because another world may be opened during an `await`.
  // What it throws rejects the write, and `applyWritePlan` reports that as failed.
  function world() {
    const state = useWorldStore.getState();
    if (state.path !== path) throw new Error("Another world is open now, so nothing was saved.");
    return state;
  }
  return {
    async bulkCreate(writes) {
      const created = await world().bulkCreateEntries(writes);
      // Whatever is not among the created entries is told as a failure under its proposal's key;
      // an empty map means that all landed.
      const leftOut = writes.filter(({ type, base }) => !findEntryById(created, base.id, type));
      return new Map(leftOut.map(({ key, base }) => [key, `"${base.name}" could not be saved.`]));
    },
    async updateEntry({ type, entryId, patch }) {
      // Looked up when the write is due, not when the review began, so changes made since then are
      // kept in all fields outside the patch.
      const row = findEntryById(world().entries, entryId, type);
      if (!row || row.parseErrors.length > 0)
        throw new Error(`The entry "${entryId}" could not be found any more.`);
      // The patch replaces whole fields: `{ a: 1, b: 2 }` with the patch `{ b: 3 }` becomes `{ a:
      // 1, b: 3 }`. A list in it must therefore already contain the items that are to stay.
      const next = { ...row, entry: { ...row.entry, ...patch } };
      // Comes before the update, while the store still has the old texts to compare with. If it
      // rejects, the entry is not written.
      await keepReplaced(replacedBy([next], entryIndexOf(world().entries)), "a document was read");
      await world().updateEntry(next);
    },
  };
}
