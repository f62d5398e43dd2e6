// Which note an import made each entry from: `_world/imported-notes.yaml`. Notes and entries of one name are told apart by
// it when the notes come in again.

import type { ImportedNotes } from "../../common/documents/migration.ts";
import { isMapping, isText } from "../../common/unknown-values.ts";
import { yamlSettingsFile } from "./yaml-settings-file.ts";

export const importedNotesFile = yamlSettingsFile<ImportedNotes, { notes: ImportedNotes }>({
  family: "imported-notes",
  empty: {},
  understand(document) {
    if (!isMapping(document) || document["version"] !== 1) return null;
    const { notes } = document;
    return isMapping(notes) && Object.values(notes).every(isText) ? (notes as ImportedNotes) : null;
  },
  documentOf: (notes) => ({ version: 1, notes }),
  apply: (before, { notes }) => ({ next: { ...before, ...notes } }),
  lineWidth: -1,
});
