import { useMemo } from "react";

import { type LanguageEntry, readLanguageEntry } from "../../common/languages/language-entry.ts";
import { fileIdOf, type LoadedEntry } from "../store/loaded-entry.ts";
import { shownEntry } from "../store/rules/visible-entries.ts";
import { useReader, useVisibleEntriesOfType } from "../store/use-visible-entries.ts";

export interface WorldLanguage extends LanguageEntry {
  /** The name of the entry's file, which also names the folder of its words. */
  id: string;
  row: LoadedEntry;
}

/** By name. A language that the reader chose not to see is left out, and its words with it. */
export function useLanguages(): readonly WorldLanguage[] {
  const rows = useVisibleEntriesOfType("language");
  const reader = useReader();
  return useMemo(
    () =>
      rows
        .map((row): WorldLanguage => {
          const id = fileIdOf(row);
          // These two decide what is offered and what is saved, so hiding them must not switch them off.
          const { translator_enabled, writing_system } = readLanguageEntry(row.entry, id);
          const shown = readLanguageEntry(shownEntry(row, reader).entry, id);
          return { ...shown, translator_enabled, writing_system, id, row };
        })
        .sort((one, other) => one.name.localeCompare(other.name)),
    [rows, reader],
  );
}

/** Registers or modes, as a select offers them. */
export const choicesOf = (rows: readonly { id: string; name: string }[]) =>
  rows.map(({ id, name }) => ({ value: id, label: name }));
