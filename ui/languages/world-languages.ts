import { useMemo } from "react";

import type { FrontMatter } from "../../common/entries.ts";
import { type LanguageEntry, readLanguageEntry } from "../../common/languages/language-entry.ts";
import { mapStringsDeep } from "../../common/unknown-values.ts";
import { fileIdOf, type LoadedEntry } from "../store/loaded-entry.ts";
import { shownEntry, withHiddenUnnamed } from "../store/rules/visible-entries.ts";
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
          const fields = mapStringsDeep(shownEntry(row, reader).entry, (text) =>
            withHiddenUnnamed(text, reader),
          );
          const shown = readLanguageEntry(fields as FrontMatter, id);
          return { ...shown, translator_enabled, writing_system, id, row };
        })
        .sort((one, other) => one.name.localeCompare(other.name)),
    [rows, reader],
  );
}

/** Registers or modes, as a select offers them. */
export const choicesOf = (rows: readonly { id: string; name: string }[]) =>
  rows.map(({ id, name }) => ({ value: id, label: name }));
