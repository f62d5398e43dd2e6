import { useEffect } from "react";

import { bridgeIfPresent } from "../../bridge/devadidov.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { shownEntries } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** Teaches the spell checker the names of the open world, so that it does not mark them as mistakes. */

const SETTLE_MS = 2_000;
/** The core takes no more at once. */
const BATCH_SIZE = 500;
/** The checker takes some thousands more, so there is room for names that are new in a large world. */
const MOST_WORDS = 15_000;

/** What was handed over since the world was opened. Then the checker forgets the names of the one before. */
const learnedWords = new Set<string>();

export function useSpellCheckerWorldNames(): void {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const status = useWorldStore((world) => world.status);
  const opening = useWorldStore((world) => world.loadGeneration);
  useEffect(() => () => learnedWords.clear(), [opening]);
  useEffect(() => {
    if (status !== "ready") return;
    // What it knows, it also suggests.
    const teach = () => void teachNames(shownEntries({ entries, threshold }));
    const timer = setTimeout(teach, SETTLE_MS);
    return () => clearTimeout(timer);
  }, [entries, threshold, status]);
}

export async function teachNames(entries: readonly AnyEntry[]): Promise<void> {
  const learn = bridgeIfPresent()?.spellLearnWords;
  if (!learn) return;
  const words = [...wordsFor(entries)].filter((word) => !learnedWords.has(word));
  for (const word of words) learnedWords.add(word);
  for (let at = 0; at < words.length; at += BATCH_SIZE) {
    try {
      await learn(words.slice(at, at + BATCH_SIZE));
    } catch (error) {
      console.warn("[devadidov] the spell checker did not take the world's names:", error);
      // They are offered again after the next change.
      for (const word of words.slice(at)) learnedWords.delete(word);
      return;
    }
  }
}

function wordsFor(entries: readonly AnyEntry[]): Set<string> {
  const words = new Set<string>();
  for (const word of formsOf(namesOf(entries))) {
    if (words.size === MOST_WORDS) break;
    words.add(word);
  }
  return words;
}

/** The checker parts a text at its hyphens. */
function namesOf(entries: readonly AnyEntry[]): Set<string> {
  const names = new Set<string>();
  for (const { entry } of entries) {
    for (const name of [entry.name, entry["aliases"]].flat()) {
      if (typeof name !== "string") continue;
      for (const [word] of name.replaceAll("’", "'").matchAll(/[\p{L}\p{M}]+(?:'[\p{L}\p{M}]+)*/gu)) {
        if (word.length > 1) names.add(word);
      }
    }
  }
  return names;
}

/**
 * The checker does not work out whose something is, and takes every apostrophe and capital as it stands; screenplays name
 * people and places in capitals. What is met most comes first.
 */
function* formsOf(names: ReadonlySet<string>): Generator<string> {
  for (const inCapitals of [false, true]) {
    for (const ending of ["", "'s", "’s"]) {
      for (const name of names) {
        for (const written of [name, name.replaceAll("'", "’")]) {
          yield inCapitals ? (written + ending).toUpperCase() : written + ending;
        }
      }
    }
  }
}
