import type { FrontMatter } from "../../common/entries.ts";
import { ABSENT } from "../../common/persistence.ts";
import { entryIndexOf } from "./entry-index.ts";
import { entryKey, type EntryRecord, type LoadedEntry } from "./loaded-entry.ts";
import {
  applySavedRows,
  beginSave,
  saveEntryRows,
  updatedStamp,
  type SaveRow,
  type StoreAccess,
} from "./world-saves.ts";
import type { NewEntry, WorldActions } from "./world-state.ts";

type CreationActions = Pick<WorldActions, "createEntry" | "bulkCreateEntries">;

/** How entries come into the world. */
export function createCreationActions(store: StoreAccess): CreationActions {
  const prepare = (type: string, fields: NewEntry["base"], body: string, updated: string): SaveRow => {
    const occupying = entryIndexOf(store.get().entries).byKey.get(entryKey(type, fields.id));
    return newEntryRow(type, fields, body, updated, occupying);
  };

  return {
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
      const stamp = updatedStamp();
      // A later item of the same type and id takes the place of the earlier one.
      const rows = new Map<string, SaveRow>();
      for (const { type, base, body = "" } of items) {
        rows.set(entryKey(type, base.id), prepare(type, base, body, stamp));
      }
      const intent = `Imported ${rows.size} entries`;
      const saved = await saveEntryRows(intent, "bulkCreateEntries", [...rows.values()]);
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
  const entry = {
    name: fields.id,
    ...fields,
    ...keptIdentity(occupying),
    entry_type: type,
    updated,
  } as EntryRecord;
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
  const uid = occupying?.entry["object_uid"];
  return uid === undefined ? {} : { object_uid: uid };
}
