/*
 * Draws words as lines of buttons, in the order given, so sorting and filtering have to happen
 * before. For a long list `useWindowedGrid` measures the `ul` and says which slice to draw, and
 * padding above and below takes the place of the lines left out. A click hands the word to
 * `onOpen`, while the arrow keys only move the focus. `ListingFailure` is the notice for a listing
 * that failed.
 */
import { type KeyboardEvent, type ReactNode, useRef } from "react";

import { displayWords } from "../../../common/display-words.ts";
import type { VocabularyIndexEntry } from "../../../common/languages/vocabulary.ts";
import { maskedExcerpt } from "../../entries/entry-excerpt.ts";
import { useWindowedGrid } from "../../entries/home-grid-window.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { refreshVocabulary } from "../../store/vocabulary-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Icon } from "../../widgets/icon.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";

/**
 * The window is worked out for a grid. No list is as wide as this minimum, so there is room for
 * one column only and each word is a row.
 */
const ONE_COLUMN = { minColumnWidth: Number.MAX_SAFE_INTEGER, gap: 0 };

export interface WordListProps {
  words: readonly VocabularyIndexEntry[];
  /** The last column, if the list has one of its own. */
  detail?: { head: string; cell: (word: VocabularyIndexEntry) => ReactNode } | undefined;
  /** What stands beside a headword. */
  runesOf?: ((headword: string) => string) | undefined;
  /**
   * Null, undefined or an id that is not listed marks no line as current.
   */
  openId?: string | null | undefined;
  onOpen: (word: VocabularyIndexEntry) => void;
}

/** A word a line. Of a long list only the lines in view are drawn. */
export function WordList({ words, detail, runesOf, openId, onOpen }: WordListProps) {
  const list = useRef<HTMLUListElement>(null);
  // What `maskedExcerpt` needs to mask the meanings for this reader. Headwords are drawn as they
  // are.
  const reader = { entries: useWorldStore((world) => world.entries), threshold: useSpoilerThreshold() };
  const { isWindowed, view } = useWindowedGrid(list, words.length, ONE_COLUMN);
  const first = view?.startIndex ?? 0;
  // With a start of 40 and an end of 70, words 40 to 69 are drawn and the first is announced as
  // number 41 of the full count. A windowed list that has no view yet draws its first word alone,
  // from `slice(0, 1)`.
  const drawn = isWindowed ? words.slice(first, view?.endIndex ?? 1) : words;
  return (
    <div className="word-list">
      <div className="word-line word-line--head" aria-hidden>
        <span>Word</span>
        <span>Meaning</span>
        <span className="word-line__part">Part of speech</span>
        {detail && <span>{detail.head}</span>}
      </div>
      <ul
        ref={list}
        aria-label="Words"
        data-testid="word-list"
        style={{ paddingTop: view?.paddingTop, paddingBottom: view?.paddingBottom }}
      >
        {drawn.map((word, position) => (
          <li key={word.relativePath} aria-posinset={first + position + 1} aria-setsize={words.length}>
            <button
              type="button"
              className="word-line"
              aria-current={word.id === openId || undefined}
              onClick={() => onOpen(word)}
              onKeyDown={moveWithArrows}
            >
              <span className="hvk-clip">
                <span className="language-word">{word.headword}</span>{" "}
                {runesOf && (
                  <span className="language-runes" aria-hidden>
                    {runesOf(word.headword)}
                  </span>
                )}
                {word.addedBy === "ai-generated" && (
                  <span
                    className="word-line__author"
                    role="img"
                    aria-label="Coined by Tavro AI"
                    title="Coined by Tavro AI"
                  >
                    <Icon name="feather" />
                  </span>
                )}
              </span>
              <span className="hvk-clip">
                {word.meanings?.map(({ english }) => maskedExcerpt(english, reader)).join("; ")}
              </span>
              <span className="hvk-clip word-line__part">{displayWords(word.partOfSpeech ?? "")}</span>
              {detail && <span className="hvk-clip">{detail.cell(word)}</span>}
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * Moves the focus from a line's button to the one above or below. It goes by the list items in the
 * page, so only lines that are drawn can be reached.
 */
function moveWithArrows(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
  const line = event.currentTarget.parentElement;
  // Null at the first and last drawn line; the focus then stays where it is.
  const next = event.key === "ArrowDown" ? line?.nextElementSibling : line?.previousElementSibling;
  // Keeps the arrow key from also scrolling the list, at its ends too.
  event.preventDefault();
  next?.querySelector("button")?.focus();
}

/**
 * The retry lists the whole vocabulary again through `refreshVocabulary`; `message` follows the
 * fixed sentence as the reason.
 */
export function ListingFailure({ message }: { message: string }) {
  return (
    <SeverityNotice severity="danger" live actions={<RetryButton onRetry={refreshVocabulary} />}>
      The words could not be listed. {message}
    </SeverityNotice>
  );
}
