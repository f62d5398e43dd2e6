import type { CrossFamilySave } from "../../store/world-state.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { SavedType } from "./open-entry-type.ts";

const CLASS_DATA_KEYS = ["classes", "class_stats", "class_values", "class_entries", "class_show_total"];

/**
 * Takes the classes out of the Character type and out of every character, or changes nothing at all. The type is written
 * as its file stands: what else the person has changed in the editor is theirs to save.
 */
export function classesRemoval(saved: SavedType, characters: readonly LoadedEntry[]): CrossFamilySave {
  const { schema, edit } = saved;
  const fields = schema?.fields.filter((field) => field.id !== "classes") ?? [];
  return {
    intent: "Remove classes from Character",
    subsystem: "ui:schema-classes-removal",
    authored:
      schema && fields.length < schema.fields.length
        ? [
            {
              family: "one-file",
              writer: "schema",
              address: { kind: "schema", id: schema.id },
              data: { ...schema, object_uid: undefined, fields },
              expected: edit.token,
              derivation: "authored",
            },
          ]
        : [],
    entryEdits: characters.map((row) => ({ ...row, entry: withoutClassData(row.entry) })),
  };
}

function withoutClassData(entry: LoadedEntry["entry"]): LoadedEntry["entry"] {
  const kept = Object.entries(entry).filter(([key]) => !CLASS_DATA_KEYS.includes(key));
  return Object.fromEntries(kept) as LoadedEntry["entry"];
}
