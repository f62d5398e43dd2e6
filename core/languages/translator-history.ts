/** The translations that this person made on this computer, in whichever world: one JSON list, newest first. */
import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";

import type { TranslatorHistoryEntry } from "../../common/languages/translator.ts";
import { isMapping, isText } from "../../common/unknown-values.ts";
import { renamePatiently } from "../base/patient-rename.ts";
import { readStateFile, withStateFile } from "../base/state-files.ts";

const HISTORY_FILE = "halvek-translator-history.json";
const MAX_ENTRIES = 500;
const REQUIRED_TEXTS = ["id", "timestamp", "source_language", "target_language", "input", "translation"];

type History = TranslatorHistoryEntry[];

export type TranslatorHistory = ReturnType<typeof createTranslatorHistory>;

export function createTranslatorHistory(dataFolder: string) {
  const path = join(dataFolder, HISTORY_FILE);

  /** `edit` answers the new list, or the very one it was given to leave the file alone. */
  function change(edit: (history: History) => History): Promise<History> {
    return withStateFile(path, async (file) => {
      const reading = await readStateFile(path, parseHistory);
      const before = reading.state === "read" ? reading.value : [];
      const after = edit(before);
      if (after === before) return after;
      await mkdir(dataFolder, { recursive: true });
      // It may hold months of translations that somebody can still get out of it.
      if (reading.state === "unreadable") await renamePatiently(path, `${path}.${randomUUID()}.damaged`);
      await file.write(JSON.stringify(after, null, 2));
      return after;
    });
  }

  return {
    async listHistory(): Promise<History> {
      try {
        const reading = await withStateFile(path, () => readStateFile(path, parseHistory));
        if (reading.state === "unreadable") throw new Error("the file holds no list of translations");
        return reading.state === "read" ? reading.value : [];
      } catch (error) {
        console.warn("[devadidov] could not read translator history:", error);
        return [];
      }
    },

    addHistoryEntry: (entry: unknown): Promise<History> =>
      change((history) => (isHistoryEntry(entry) ? [entry, ...history].slice(0, MAX_ENTRIES) : history)),

    /** The record may have been deleted while its words were still being reviewed. That changes nothing. */
    recordAcceptedWords: (id: string, wordIds: readonly string[]): Promise<History> =>
      change((history) => {
        const changed = history.map((entry) => (entry.id === id ? withWords(entry, wordIds) : entry));
        return changed.some((entry, position) => entry !== history[position]) ? changed : history;
      }),

    /** False when there was no such record. */
    async deleteHistoryEntry(id: string): Promise<boolean> {
      let removed = false;
      await change((history) => {
        removed = history.some((entry) => entry.id === id);
        return removed ? history.filter((entry) => entry.id !== id) : history;
      });
      return removed;
    },

    async clearHistory(): Promise<void> {
      await change(() => []);
    },
  };
}

function parseHistory(text: string): History | null {
  const value: unknown = JSON.parse(text);
  return Array.isArray(value) ? value.filter(isHistoryEntry) : null;
}

function isHistoryEntry(value: unknown): value is TranslatorHistoryEntry {
  return isMapping(value) && REQUIRED_TEXTS.every((key) => isText(value[key]));
}

function withWords(entry: TranslatorHistoryEntry, wordIds: readonly string[]): TranslatorHistoryEntry {
  const listed: unknown[] = Array.isArray(entry.new_words_added) ? entry.new_words_added : [];
  if (wordIds.every((id) => listed.includes(id))) return entry;
  return { ...entry, new_words_added: [...new Set([...listed, ...wordIds])] };
}
