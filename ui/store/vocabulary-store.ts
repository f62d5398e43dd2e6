/** The words of the open world's languages. None is read before a screen shows it. */
import { useEffect } from "react";
import { create } from "zustand";

import type { VocabularyIndexEntry } from "../../common/languages/vocabulary.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { fileIdOf, type LoadedEntry } from "./loaded-entry.ts";
import { resetWithWorld } from "./world-reset.ts";

export type VocabularyListing =
  | { kind: "loading" }
  | { kind: "failed"; message: string }
  | { kind: "ready"; words: readonly VocabularyIndexEntry[] };

/** In place of a language's id: the words of all languages. */
export const EVERY_LANGUAGE = Symbol("every language");
type Scope = string | typeof EVERY_LANGUAGE;

interface VocabularyState {
  listings: ReadonlyMap<Scope, VocabularyListing>;
  /** Goes up whenever words may have changed on the disk. */
  revision: number;
}

export const useVocabularyStore = create<VocabularyState>()(() => ({ listings: new Map(), revision: 0 }));

resetWithWorld(() =>
  useVocabularyStore.setState(({ revision }) => ({ listings: new Map(), revision: revision + 1 })),
);

/** Makes whatever shows words read them again. */
export function refreshVocabulary(): void {
  useVocabularyStore.setState(({ revision }) => ({ revision: revision + 1 }));
}

const LOADING: VocabularyListing = { kind: "loading" };

/** Shows what was listed last while it lists again: another program may have changed the files since. */
export function useVocabulary(scope: Scope): VocabularyListing {
  const revision = useVocabularyStore((state) => state.revision);
  useEffect(() => {
    void readListing(scope).then((listing) =>
      useVocabularyStore.setState((state) =>
        state.revision === revision ? { listings: new Map(state.listings).set(scope, listing) } : state,
      ),
    );
  }, [scope, revision]);
  return useVocabularyStore((state) => state.listings.get(scope)) ?? LOADING;
}

/** The words of a language are files of their own, which stay behind when its entry is copied. */
export async function tellOfWordsNotCopied(original: LoadedEntry): Promise<void> {
  if (original.type !== "language") return;
  const listing = await readListing(fileIdOf(original));
  if (listing.kind !== "ready" || listing.words.length === 0) return;
  const message = `The words of “${original.entry.name || original.entry.id}” were not copied. Its copy begins without any.`;
  useNotificationStore.getState().push({ kind: "problem", message, isResult: true });
}

async function readListing(scope: Scope): Promise<VocabularyListing> {
  try {
    const words = await (scope === EVERY_LANGUAGE
      ? bridge().listAllVocabulary()
      : bridge().listVocabulary(scope));
    return { kind: "ready", words };
  } catch (error) {
    return { kind: "failed", message: messageOf(error) };
  }
}
