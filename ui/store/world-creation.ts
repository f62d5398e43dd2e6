/*
 * Makes rows out of new entries and saves them, singly or in bulk, on their own or together with a
 * change to a pack's member list. The actions take a handle on the open world before they send
 * anything, and the answered rows are applied to the store with such a handle. A row is prepared
 * against the entry that already holds the same type and id, if there is one, and takes over its
 * path, hash and object_uid. For packs, the entries and the registry change travel in one request,
 * and the pack store is read again only when that change was part of it.
 */
import type { FrontMatter } from "../../common/entries.ts";
import { inOrderOfType } from "../../common/new-entry-fields.ts";
import { ABSENT } from "../../common/persistence.ts";
import { isEntryKey } from "../../common/studio/entry-facts.ts";
import { entryFactsKey } from "../../common/studio/registry.ts";
import { entryIndexOf } from "./entry-index.ts";
import { entryKey, type EntryRecord, type LoadedEntry, packRefOf } from "./loaded-entry.ts";
import { entryHasText, markPackEntriesWriting, packRegistryMember } from "./pack-entries.ts";
import { refreshPacksIfRead } from "./pack-registry-store.ts";
import { schemaOf, useSchemasStore } from "./schemas-store.ts";
import {
  applySavedRows,
  beginSave,
  crossFamilyResult,
  entryMember,
  landedPathsOf,
  sendCrossFamily,
  withSaveResult,
  saveEntryRows,
  updatedStamp,
  type SaveRow,
  type StoreAccess,
} from "./world-saves.ts";
import type { ForeignMember, NewEntry, WorldActions } from "./world-state.ts";

type CreationActions = Pick<
  WorldActions,
  "createEntry" | "bulkCreateEntries" | "createEntryInPack" | "createEntriesInPack"
>;

/** How entries come into the world. */
export function createCreationActions(store: StoreAccess): CreationActions {
  // Looks for the occupying entry in the store as it is at the time of the call, so the hash a row
  // expects is the one known just before saving.
  const prepare = (type: string, fields: NewEntry["base"], body: string, updated: string): SaveRow => {
    const occupying = entryIndexOf(store.get().entries).byKey.get(entryKey(type, fields.id));
    return newEntryRow(type, fields, body, updated, occupying);
  };

  /** A later item of the same type and id takes the place of the earlier one. */
  function prepareAll(items: readonly NewEntry[]): SaveRow[] {
    // Taken once, so that all rows of a batch carry the same time.
    const stamp = updatedStamp();
    const rows = items.map(
      ({ type, base, body = "" }) => [entryKey(type, base.id), prepare(type, base, body, stamp)] as const,
    );
    // A Map keeps the place of the first key but the value of the last: items A1, B, A2 give the
    // rows A2, B. There can thus be fewer rows than items, and callers must count the rows.
    return [...new Map(rows).values()];
  }

  async function saveIntoPack(
    rows: readonly SaveRow[],
    joining: ForeignMember | null,
    save: { intent: string; subsystem: string; commit: string; producedBy: "human" | "ai" },
  ): Promise<LoadedEntry[]> {
    const world = beginSave(store);
    const entries = rows.map((row) => ({ ...entryMember(row), producedBy: save.producedBy }));
    // The joining member goes last, because the results are matched to the rows by index below.
    // Put in front, it would shift every entry to its neighbour's result.
    const answer = await sendCrossFamily(
      save.intent,
      save.subsystem,
      joining ? [...entries, joining] : entries,
    );
    const saved = rows.map(({ row }, index) => withSaveResult(row, crossFamilyResult(answer, index)));
    // The paths come from all results, so that of the registry change is included although it has
    // no row.
    applySavedRows(store, world, saved, save.commit, { furtherPaths: answer.results.flatMap(landedPathsOf) });
    if (joining) await refreshPacksIfRead();
    return saved;
  }

  return {
    async createEntryInPack(type, fields, body, { packId, registryToken, alreadyMember, producedBy }) {
      const { id } = fields;
      const joining = alreadyMember
        ? null
        : packRegistryMember({ kind: "add-member", pack_id: packId, ref: { type, id } }, registryToken, 0);
      const [saved] = await saveIntoPack(prepareAll([{ type, base: fields, body }]), joining, {
        intent: `Generate ${id} into pack ${packId}`,
        subsystem: "author:pack-run",
        commit: `Create ${id}`,
        producedBy,
      });
      // One item gives one row, and one entry comes back for each row, so the first is there.
      return saved!;
    },

    async createEntriesInPack(items, { packId, registryToken, members, intent }) {
      if (items.length === 0) return [];
      // saveIntoPack takes a handle of its own; this one serves the check after it.
      const world = beginSave(store);
      const rows = prepareAll(items);
      const listed = new Set(members.map(entryFactsKey));
      // The action carries the whole list, old members included, so only those not yet listed are
      // appended. With members a and b, importing b and c adds c and sends a, b, c. When nothing
      // is added, the registry stays out of the request.
      const added = rows.map(({ row }) => packRefOf(row)).filter((ref) => !listed.has(entryFactsKey(ref)));
      const action = { kind: "set-membership", pack_id: packId, entry_ids: [...members, ...added] } as const;
      const joining = added.length > 0 ? packRegistryMember(action, registryToken, 0) : null;
      const saved = await saveIntoPack(rows, joining, {
        intent,
        subsystem: "studio:import",
        commit: intent,
        producedBy: "human",
      });
      // The entries are saved either way, but what follows reads the schemas and notes progress
      // for a pack of the world that was left.
      if (!world.isStillOpen()) return saved;

      const fieldsOf = new Map(useSchemasStore.getState().schemas.map(({ id, fields }) => [id, fields]));
      const written = saved.filter(({ type, entry, body }) =>
        entryHasText(fieldsOf.get(type) ?? [], entry, body),
      );
      // The entries are saved by now, so this must not read as a failed import.
      await markPackEntriesWriting(
        packId,
        written.map(packRefOf).map(entryFactsKey).filter(isEntryKey),
        "written",
      ).catch((error: unknown) =>
        console.warn("[devadidov] new entries of a pack were not noted as written:", error),
      );
      return saved;
    },

    async createEntry(type, fields, body = "") {
      const world = beginSave(store);
      const intent = `Create ${fields.id}`;
      const row = prepare(type, fields, body, updatedStamp());
      const [saved] = await saveEntryRows(intent, "createEntry", [row]);
      applySavedRows(store, world, [saved!], intent);
      return saved!;
    },

    async bulkCreateEntries(items) {
      if (items.length === 0) return [];
      const world = beginSave(store);
      const rows = prepareAll(items);
      // Counts the rows after duplicates have merged: three items, two of them with the same type
      // and id, read as 2 entries.
      const intent = `Imported ${rows.length} entries`;
      const saved = await saveEntryRows(intent, "bulkCreateEntries", rows);
      applySavedRows(store, world, saved, intent);
      return saved;
    },
  };
}

function newEntryRow(
  type: string,
  fields: NewEntry["base"],
  body: string,
  updated: string,
  occupying: LoadedEntry | undefined,
): SaveRow {
  const typeFields = schemaOf(useSchemasStore.getState().schemas, type)?.fields ?? [];
  // Later spreads win. The id stands in as name unless the fields bring one, a kept object_uid
  // replaces one from the input, and type and time come last so that the input cannot override
  // them.
  const entry = {
    ...inOrderOfType({ name: fields.id, ...fields }, typeFields),
    ...keptIdentity(occupying),
    entry_type: type,
    updated,
  } as EntryRecord;
  // Where the key is free, the path is empty and the expected hash is ABSENT. Otherwise both come
  // from the occupying entry, so the save names the state it means to replace.
  return {
    row: {
      type,
      relativePath: occupying?.relativePath ?? "",
      entry,
      body,
      rawFrontmatter: {},
      parseErrors: [],
      byteHash: occupying?.byteHash ?? ABSENT,
    },
    expected: occupying?.byteHash ?? ABSENT,
    derivation: "authored",
  };
}

/** An entry that takes another's place is still the same object to everything that refers to it. */
function keptIdentity(occupying: LoadedEntry | undefined): FrontMatter {
  // Without a uid the result is an empty object: a key with the value undefined would wipe out an
  // object_uid given in the fields when it is spread over them.
  const uid = occupying?.entry["object_uid"];
  return uid === undefined ? {} : { object_uid: uid };
}
